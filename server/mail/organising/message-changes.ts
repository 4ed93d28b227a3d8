import { type JsonObject, isNonEmptyString, trueKeys } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { type Check, isBoolean, listOf, record, variants } from '../../../shared/lib/record.ts'
import type { Mailbox, MailboxRights } from '../../../shared/mail/mail.ts'
import { SEND_PENDING, validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { KeywordAction, MembershipAction } from '../../../shared/mail/organising.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { isAttemptOver } from '../sending/send-status.ts'

const MOST_MAILBOXES = 1000
const FLAGS = ['$seen', '$flagged']

/** Where a message is kept and how it is marked. */
export interface StoredMessage {
  id: string
  mailboxIds: Record<string, boolean>
  keywords: Record<string, boolean>
}

/** With what only the server has to know. */
export interface ReadMessage extends StoredMessage {
  /** When it came in; of a draft, when it was saved. */
  receivedAt: number
  /** The keywords as the mail server tells them: it may know one only with its capitals. */
  written: string[]
}

export type Folders = ReadonlyMap<string, Pick<Mailbox, 'role' | 'myRights'>>

/** What somebody wants of one message. */
export interface MessageChange {
  id: string
  /** The folders that it is about, as far as the request names them. */
  folderIds: string[]
  /** Compares the message with what was shown and with what its folders allow; throws when it may not be changed. */
  plan: (message: ReadMessage, folders: Folders) => Plan
}

/** The message as it will be, and how to make it so: without a patch it is so already. */
export interface Plan {
  message: StoredMessage
  patch?: JsonObject
  /** It goes to the trash, and its delivery may still wait there for its time. */
  mayBeScheduled?: boolean
}

const isIdList = listOf(isId, MOST_MAILBOXES)
const ofMessage = { id: isId, expectedMailboxIds: isIdList }
const isMembershipAction = variants<MembershipAction>({
  move: { ...ofMessage, sourceId: isId, targetId: isId },
  add: { ...ofMessage, targetId: isId },
  remove: { ...ofMessage, targetId: isId },
  restore: { ...ofMessage, targetIds: isIdList },
})
const isFlagAction = keywordAction((keyword) => FLAGS.includes(keyword))
const isTagAction = keywordAction(validTagKeyword)

function keywordAction(accepts: (keyword: string) => boolean): Check<KeywordAction> {
  const isKeyword = (value: unknown): value is string => isNonEmptyString(value) && accepts(value)
  return record<KeywordAction>({ id: isId, keyword: isKeyword, value: isBoolean, expectedValue: isBoolean })
}

export function membershipChange(action: unknown): MessageChange {
  if (!isMembershipAction(action)) throw invalid('Choose a message and an available folder or label.')
  const targets = action.kind === 'restore' ? action.targetIds : [action.targetId]
  return {
    id: action.id,
    folderIds: [...action.expectedMailboxIds, ...targets],
    plan: ({ receivedAt, written: _, ...message }, folders) => planMembership(action, message, folders, receivedAt),
  }
}

/** Marks a message read or starred. */
export function flagChange(action: unknown): MessageChange {
  if (!isFlagAction(action)) throw invalid('Choose read/unread or star/unstar.')
  return keywordChange(action)
}

export function tagChange(action: unknown): MessageChange {
  if (!isTagAction(action)) throw invalid('Choose a valid message tag.')
  return keywordChange(action)
}

function keywordChange(action: KeywordAction): MessageChange {
  return {
    id: action.id,
    folderIds: [],
    plan: ({ receivedAt: _, written, ...message }, folders) => planKeyword(action, message, folders, written),
  }
}

function planMembership(action: MembershipAction, message: StoredMessage, folders: Folders, receivedAt: number): Plan {
  const held = new Set(trueKeys(message.mailboxIds))
  const wanted = membershipsAfter(action, held)
  if (wanted.size === 0)
    throw new Failure(400, 'LAST_MEMBERSHIP', 'A message must remain in at least one folder or label.')
  // Before the comparison with what was shown, so that a repeated request finds its own result.
  if (wanted.symmetricDifference(held).size === 0) return { message }
  const added = [...wanted.difference(held)]
  const removed = [...held.difference(wanted)]
  const isDraft = Boolean(message.keywords.$draft)
  if (isDraft) checkDraftMove({ ...message, receivedAt }, added, removed, folders)
  if (!shownAsHeld(action, held))
    throw messageChanged('Folders or labels changed in another session. Refresh before trying again.')

  const allows = (id: string, right: keyof MailboxRights) =>
    permits(folders, id, right) && (isDraft || folders.get(id)?.role !== 'drafts')
  if (!added.every((id) => allows(id, 'mayAddItems')) || !removed.every((id) => allows(id, 'mayRemoveItems')))
    throw new Failure(403, 'MAILBOX_PERMISSION', 'This folder does not permit that change.')
  return {
    message: { ...message, mailboxIds: Object.fromEntries([...wanted].map((id) => [id, true])) },
    patch: {
      ...Object.fromEntries(added.map((id) => [`mailboxIds/${escapePointer(id)}`, true])),
      ...Object.fromEntries(removed.map((id) => [`mailboxIds/${escapePointer(id)}`, null])),
    },
    mayBeScheduled:
      allHave('trash', added, folders) &&
      (Boolean(message.keywords[SEND_PENDING]) || [...held].some((id) => folders.get(id)?.role === 'sent')),
  }
}

/** Drafts can be thrown away, and be put back where they are edited. What is being sent stays. */
function checkDraftMove(
  message: StoredMessage & { receivedAt: number },
  added: string[],
  removed: string[],
  folders: Folders,
): void {
  const isThrownAway = allHave('trash', added, folders)
  const isPutBack = allHave('drafts', added, folders) && allHave('trash', removed, folders)
  if (!isThrownAway && !isPutBack)
    throw new Failure(403, 'DRAFT_ACTION', 'Keep drafts in Drafts while they are being edited.')
  if (isThrownAway && message.keywords[SEND_PENDING] && !isAttemptOver(message.receivedAt, Date.now()))
    throw new Failure(
      409,
      'SEND_UNCERTAIN',
      'This draft has a send attempt in progress. Check its status before moving it to Trash.',
    )
}

function allHave(role: string, ids: string[], folders: Folders): boolean {
  return ids.length > 0 && ids.every((id) => folders.get(id)?.role === role)
}

function planKeyword(action: KeywordAction, message: StoredMessage, folders: Folders, written: string[]): Plan {
  const { keyword, value, expectedValue } = action
  const now = message.keywords[keyword] === true
  if (now === value) return { message }
  if (now !== expectedValue)
    throw messageChanged('The message changed in another session. Refresh before trying again.')

  const right = keyword === '$seen' ? 'maySetSeen' : 'maySetKeywords'
  const held = trueKeys(message.mailboxIds)
  if (held.length === 0 || !held.every((id) => permits(folders, id, right)))
    throw new Failure(403, 'MAILBOX_PERMISSION', 'Every folder containing this message must permit that change.')
  const { [keyword]: _, ...others } = message.keywords
  const changed = value ? [keyword] : written.filter((each) => each.toLowerCase() === keyword)
  return {
    message: { ...message, keywords: value ? { ...others, [keyword]: true } : others },
    patch: Object.fromEntries(changed.map((each) => [`keywords/${escapePointer(each)}`, value || null])),
  }
}

function membershipsAfter(action: MembershipAction, held: Set<string>): Set<string> {
  if (action.kind === 'restore') return new Set(action.targetIds)
  const wanted = new Set(held)
  if (action.kind === 'remove') wanted.delete(action.targetId)
  if (action.kind === 'move') wanted.delete(action.sourceId)
  if (action.kind !== 'remove') wanted.add(action.targetId)
  return wanted
}

function shownAsHeld(action: MembershipAction, held: Set<string>): boolean {
  const { expectedMailboxIds: shown } = action
  const same = shown.length === held.size && held.isSubsetOf(new Set(shown))
  return same && (action.kind !== 'move' || held.has(action.sourceId))
}

function permits(folders: Folders, id: string, right: keyof MailboxRights): boolean {
  const rights = folders.get(id)?.myRights
  return rights?.mayReadItems === true && rights[right] === true
}

function invalid(message: string): Failure {
  return new Failure(400, 'INVALID_ACTION', message)
}

export function messageChanged(message: string): Failure {
  return new Failure(409, 'MESSAGE_CHANGED', message)
}
