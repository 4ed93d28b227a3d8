/*
 * Passes changes to messages, folders and folder sharing on to the accounts they belong to.
 * Callers use combined ids, which hold an account key and the account's own id. Each path finds
 * the account by that key, checks that it allows mail actions, converts the ids, calls the
 * account's source and converts the result back. Message changes can span several accounts, while
 * a folder request concerns exactly one.
 */
import { isNonEmptyString } from '../../shared/lib/json.ts'
import type {
  KeywordAction,
  MailboxAction,
  MembershipAction,
  MessageActionOutcome,
} from '../../shared/mail/organizing.ts'
import { errorMessage } from '../lib/error-message.ts'
import { ApiError } from './request.ts'
import type { FolderAction, LiveSource } from './source.ts'
import {
  parseUnifiedId,
  type UnifiedAccount,
  type UnifiedAccounts,
  unifiedId,
  unifiedMailboxIds,
} from './unified-accounts.ts'
import type { UnifiedPages } from './unified-pages.ts'

type FolderSharing = NonNullable<LiveSource['mailboxSharing']>

/** Returns a function that changes messages in their accounts. If one account fails, the others are still changed. */
export function createMessageChanger<Action extends KeywordAction | MembershipAction>(
  accounts: UnifiedAccounts,
  member: (source: LiveSource) => ((actions: Action[]) => Promise<MessageActionOutcome[]>) | undefined,
  errorText: string,
) {
  // Being async, it turns its own exceptions into rejections, which the caller can catch
  // separately for each account.
  const changeInAccount = async (account: UnifiedAccount, actions: Action[]): Promise<MessageActionOutcome[]> => {
    const change = member(account.source)
    // Uses the options as last loaded, without loading them here. Until a load has succeeded, mail
    // actions count as disabled and the change is refused.
    if (!change || !account.options.mailActionsEnabled) throw new Error(errorText)
    // The order of the spreads matters: the converted folder ids and message id must overwrite the
    // combined ones from `action`.
    const ownActions = actions.map((action) => ({
      ...action,
      ...toAccountFolderIds(accounts, account, action),
      id: accounts.owner(action.id).id,
    }))
    return (await change(ownActions)).map((outcome) => ({
      ...outcome,
      id: unifiedId(account.key, outcome.id),
      ...('mailboxIds' in outcome && { mailboxIds: unifiedMailboxIds(account.key, outcome.mailboxIds) }),
    }))
  }
  return async (actions: Action[]): Promise<MessageActionOutcome[]> => {
    // An id without a known account throws here, before any account is changed.
    const byAccount = [...Map.groupBy(actions, ({ id }) => accounts.owner(id).account)]
    // With a single account, a failure rejects the whole call. With several, it becomes one
    // outcome per message of the failed account. An empty list of actions returns an empty list.
    if (byAccount.length === 1) return changeInAccount(...byAccount[0]!)
    const outcomes = byAccount.map(([account, accountActions]) =>
      changeInAccount(account, accountActions).catch((error) =>
        accountActions.map(({ id }) => rejectedOutcome(id, error)),
      ),
    )
    return (await Promise.all(outcomes)).flat()
  }
}

function rejectedOutcome(id: string, error: unknown): MessageActionOutcome {
  // Errors that are not an `ApiError`, such as a missing permission found above, get status 0. The
  // id is still the combined one and needs no conversion.
  const { status, code } = error instanceof ApiError ? error : { status: 0, code: '' }
  return { id, status, code, message: errorMessage(error, 'The change could not be saved.') }
}

export function createFolderManager(accounts: UnifiedAccounts, pages: UnifiedPages) {
  return async (action: FolderAction) => {
    await accounts.load()
    // A new folder has no id yet, so its account comes from `originKey`. A malformed id yields no
    // key and ends in the error below.
    const account = accounts.byKey(action.kind === 'create' ? action.originKey : parseUnifiedId(action.id)[0])
    const manage = account?.source.manageMailbox
    if (!manage || account.error !== undefined || !account.options.mailActionsEnabled)
      throw new Error('Choose an available account that permits folder management.')
    const toAccountId = (folderId: string) => toAccountFolderId(accounts, account, folderId)
    try {
      const { id, ...result } = await manage(toAccountAction(action, toAccountId))
      // A new folder may have any id that isn't empty. For other actions, the server must return
      // the id of the folder that was requested.
      if (!isNonEmptyString(id) || (action.kind !== 'create' && id !== toAccountId(action.id)))
        throw new Error('The server returned a different folder. Refresh to check the result.')
      return { ...result, id: unifiedId(account.key, id) }
    } finally {
      // Even a failed change may have been made.
      accounts.forget()
      pages.forget()
    }
  }
}

export function createFolderSharing(accounts: UnifiedAccounts): FolderSharing {
  const sharingOf = async (folderId: string, signal?: AbortSignal) => {
    await accounts.load(signal)
    // The default id never reaches a server: without an id there is no key either, so no account
    // is found.
    const [key, id = ''] = parseUnifiedId(folderId)
    const account = accounts.byKey(key)
    const sharing = account?.source.mailboxSharing
    if (!sharing || account.error !== undefined || !account.options.mailActionsEnabled)
      throw new Error('Folder sharing is unavailable for this account.')
    return { sharing, id }
  }
  return {
    async load(folderId, signal) {
      const { sharing, id } = await sharingOf(folderId, signal)
      const detail = await sharing.load(id, signal)
      if (detail.id !== id) throw new Error('The server returned a different folder. Refresh sharing.')
      return { ...detail, id: folderId }
    },
    async people(folderId, query, signal) {
      const { sharing, id } = await sharingOf(folderId, signal)
      // The result is returned as it is, without the id check that `load` and `save` make.
      return sharing.people(id, query, signal)
    },
    async save(action) {
      const { sharing, id } = await sharingOf(action.id)
      const result = await sharing.save({ ...action, id })
      if (result.id !== id)
        throw new Error('The server returned a different folder. Refresh sharing to check the result.')
      return { ...result, id: action.id }
    },
  }
}

/** Returns the folder ids of an action as its account uses them. */
function toAccountFolderIds(
  accounts: UnifiedAccounts,
  account: UnifiedAccount,
  action: KeywordAction | MembershipAction,
) {
  // Keyword actions contain no folder ids, so there is nothing to overwrite.
  if ('keyword' in action) return {}
  const toAccountId = (folderId: string) => toAccountFolderId(accounts, account, folderId)
  // Optional ids are added only if the action has them, so no undefined fields are sent.
  return {
    expectedMailboxIds: action.expectedMailboxIds.map(toAccountId),
    ...('targetId' in action && { targetId: toAccountId(action.targetId) }),
    ...('sourceId' in action && { sourceId: toAccountId(action.sourceId) }),
    ...('targetIds' in action && { targetIds: action.targetIds.map(toAccountId) }),
  }
}

/**
 * Builds the action field by field, so that `originKey` isn't passed on to the account. A parent
 * of null stays null.
 */
function toAccountAction(action: FolderAction, toAccountId: (folderId: string) => string): MailboxAction {
  const parent = (id: string | null) => (id === null ? null : toAccountId(id))
  const { kind } = action
  if (kind === 'create') {
    const { name, parentId, role } = action
    return { kind, name, parentId: parent(parentId), ...(role && { role }) }
  }
  const { id, expectedName, expectedParentId } = action
  const expected = { id: toAccountId(id), expectedName, expectedParentId: parent(expectedParentId) }
  if (kind === 'delete') return { kind, ...expected }
  return { kind, name: action.name, parentId: parent(action.parentId), ...expected }
}

function toAccountFolderId(accounts: UnifiedAccounts, { key }: UnifiedAccount, folderId: string): string {
  const { account, id } = accounts.owner(folderId)
  // Stops a move or a new parent from crossing accounts. Keys are compared, not objects, because a
  // reload replaces the account objects while a request may still be running.
  if (account.key !== key) throw new Error('Choose a folder in this message’s mailbox.')
  return id
}
