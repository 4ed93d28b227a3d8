import { type JsonObject, text, trueKeys } from '../../../shared/json.ts'
import type { Mailbox, MailboxRights } from '../../../shared/mail.ts'
import { validTagKeyword } from '../../../shared/mail-tags.ts'
import type {
  KeywordAction,
  MembershipAction,
  MessageActionOutcome,
  MessageActionResult,
} from '../../../shared/organising.ts'
import { type Check, isBoolean, listOf, record, variants } from '../../../shared/record.ts'
import { foundObject, foundObjects, outcomeOf } from '../../jmap/answers.ts'
import { MAIL } from '../../jmap/capabilities.ts'
import { Failure } from '../../jmap/failure.ts'
import { batches, isId } from '../../jmap/ids.ts'
import { guardedWrite } from '../../jmap/method-call.ts'
import { pointer } from '../../jmap/patches.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

const MOST_MAILBOXES = 1000
const MOST_ACTIONS = 1000
const FLAGS = ['$seen', '$flagged']
const MOST_TRIES = 3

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

const isActionList = (value: unknown): value is { id: string }[] =>
  listOf(record<{ id: string }>({ id: isId }), MOST_ACTIONS)(value) &&
  new Set(value.map(({ id }) => id)).size === value.length

interface Message {
  id: string
  mailboxIds: Record<string, boolean>
  keywords: Record<string, boolean>
}

/** Changes where a message is kept and how it is marked; never makes or deletes one. */
export class MailActions extends ReadOnlyJmap {
  /** Refuses an account whose mail may not be organised. */
  enabled(accountId: unknown): asserts accountId is string {
    if (this.mailAccount(accountId).readOnly || this.server.mailActions !== true)
      throw new Failure(403, 'ACTIONS_DISABLED', 'Mail organization is not enabled for this connection.')
  }

  async membership(accountId: unknown, action: unknown): Promise<MessageActionResult> {
    this.enabled(accountId)
    if (!isMembershipAction(action)) throw invalid('Choose a message and an available folder or label.')
    return whileMailArrives(() => this.#updateMembership(accountId, action))
  }

  /** Marks a message read or starred. */
  async flag(accountId: unknown, action: unknown): Promise<MessageActionResult> {
    this.enabled(accountId)
    if (!isFlagAction(action)) throw invalid('Choose read/unread or star/unstar.')
    return whileMailArrives(() => this.#updateKeyword(accountId, action))
  }

  async tag(accountId: unknown, action: unknown): Promise<MessageActionResult> {
    this.enabled(accountId)
    if (!isTagAction(action)) throw invalid('Choose a valid message tag.')
    return whileMailArrives(() => this.#updateKeyword(accountId, action))
  }

  /** The same for many messages; each is answered for itself. */
  memberships(accountId: unknown, actions: unknown) {
    return this.#each(actions, (action) => this.membership(accountId, action))
  }

  flags(accountId: unknown, actions: unknown) {
    return this.#each(actions, (action) => this.flag(accountId, action))
  }

  tags(accountId: unknown, actions: unknown) {
    return this.#each(actions, (action) => this.tag(accountId, action))
  }

  async #each(actions: unknown, change: (action: unknown) => Promise<MessageActionResult>) {
    if (!isActionList(actions)) throw invalid('Choose up to 1,000 messages, each once.')
    const items: MessageActionOutcome[] = []
    for (const action of actions)
      items.push(
        await change(action).catch((error: unknown) => {
          if (!(error instanceof Failure) || error.status === 401) throw error
          const { status, code, message } = error
          return { id: action.id, status, code, message }
        }),
      )
    return { items }
  }

  async #updateMembership(accountId: string, action: MembershipAction): Promise<MessageActionResult> {
    const { message, state } = await this.#message(accountId, action.id)
    if (message.keywords.$draft)
      throw new Failure(403, 'DRAFT_ACTION', 'Keep drafts in Drafts while they are being edited.')

    const held = holders(message)
    const wanted = membershipsAfter(action, held)
    if (wanted.size === 0)
      throw new Failure(400, 'LAST_MEMBERSHIP', 'A message must remain in at least one folder or label.')
    // Before the comparison with what was shown, so that a repeated request finds its own result.
    if (wanted.symmetricDifference(held).size === 0) return { ...message, unchanged: true }
    if (!shownAsHeld(action, held))
      throw changed('Folders or labels changed in another session. Refresh before trying again.')

    const added = [...wanted.difference(held)]
    const removed = [...held.difference(wanted)]
    const mailboxes = await this.#folders(accountId, [...added, ...removed])
    const allows = (id: string, right: keyof MailboxRights) =>
      permits(mailboxes.get(id), right) && mailboxes.get(id)?.role !== 'drafts'
    if (!added.every((id) => allows(id, 'mayAddItems')) || !removed.every((id) => allows(id, 'mayRemoveItems')))
      throw new Failure(403, 'MAILBOX_PERMISSION', 'This folder does not permit that change.')

    await this.#update(accountId, action.id, state, {
      ...Object.fromEntries(added.map((id) => [`mailboxIds/${pointer(id)}`, true])),
      ...Object.fromEntries(removed.map((id) => [`mailboxIds/${pointer(id)}`, null])),
    })
    return { ...message, mailboxIds: Object.fromEntries([...wanted].map((id) => [id, true])) }
  }

  async #updateKeyword(accountId: string, action: KeywordAction): Promise<MessageActionResult> {
    const { id, keyword, value, expectedValue } = action
    const { message, state } = await this.#message(accountId, id)
    const now = message.keywords[keyword] === true
    if (now === value) return { ...message, unchanged: true }
    if (now !== expectedValue) throw changed('The message changed in another session. Refresh before trying again.')

    const right = keyword === '$seen' ? 'maySetSeen' : 'maySetKeywords'
    const held = [...holders(message)]
    const mailboxes = await this.#folders(accountId, held)
    if (held.length === 0 || !held.every((mailboxId) => permits(mailboxes.get(mailboxId), right)))
      throw new Failure(403, 'MAILBOX_PERMISSION', 'Every folder containing this message must permit that change.')

    await this.#update(accountId, id, state, { [`keywords/${pointer(keyword)}`]: value || null })
    const { [keyword]: _, ...others } = message.keywords
    return { ...message, keywords: value ? { ...others, [keyword]: true } : others }
  }

  async #message(accountId: string, id: string): Promise<{ message: Message; state: string }> {
    const answer = await this.call('Email/get', accountId, { ids: [id], properties: ['id', 'mailboxIds', 'keywords'] })
    const { state } = answer
    const found: Partial<Message> | undefined = foundObject(answer, id)
    if (!found || typeof state !== 'string') throw changed('This message is no longer available. Refresh the mailbox.')
    return { message: { id, mailboxIds: found.mailboxIds ?? {}, keywords: found.keywords ?? {} }, state }
  }

  /** Only those that a change is about: some accounts have thousands, and people change many messages at once. */
  async #folders(accountId: string, ids: string[]): Promise<Map<string, Mailbox>> {
    const folders = new Map<string, Mailbox>()
    for (const batch of batches(ids, this.session.batchSize)) {
      const answer = await this.call('Mailbox/get', accountId, { ids: batch, properties: ['id', 'role', 'myRights'] })
      for (const folder of foundObjects<Mailbox>(answer, 'Invalid mailbox data.')) folders.set(folder.id, folder)
    }
    return folders
  }

  async #update(accountId: string, id: string, state: string, patch: JsonObject): Promise<void> {
    const unclear = () => uncertain('The change could not be confirmed. Refresh to check the message.')
    const answer = await guardedWrite(
      this,
      {
        method: 'Email/set',
        accountId,
        args: { ifInState: state, update: { [id]: patch } },
        using: [MAIL],
        callId: 'organize',
      },
      {
        changed: () => new Overtaken(),
        lost: () => uncertain('The change could not be confirmed. Refresh to check the message before retrying.'),
        unclear,
      },
    )
    if (outcomeOf(answer, 'notUpdated', id))
      throw new Failure(
        403,
        'ACTION_REJECTED',
        'The server rejected this message change. Refresh and check your permissions.',
      )
    if (!outcomeOf(answer, 'updated', id)) throw unclear()
  }
}

/** Some mail of the account changed between the read and the write, so that nothing was written. */
class Overtaken extends Failure {
  constructor() {
    super(409, 'MESSAGE_CHANGED', 'Mail changed during the update. Refresh and try again.')
  }
}

/**
 * Looks at the message anew when the account has changed meanwhile: mostly that was other mail coming in,
 * and a change of this very message shows in the comparison with what the user saw.
 */
async function whileMailArrives<T>(change: () => Promise<T>): Promise<T> {
  for (let tries = 1; ; tries++) {
    try {
      return await change()
    } catch (error) {
      if (!(error instanceof Overtaken) || tries === MOST_TRIES) throw error
    }
  }
}

function keywordAction(accepts: (keyword: string) => boolean): Check<KeywordAction> {
  const isKeyword = (value: unknown): value is string => text(value) && accepts(value)
  return record<KeywordAction>({ id: isId, keyword: isKeyword, value: isBoolean, expectedValue: isBoolean })
}

/** The folders and labels that a message is in. */
function holders({ mailboxIds }: Message): Set<string> {
  return new Set(trueKeys(mailboxIds))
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

function permits(mailbox: Mailbox | undefined, right: keyof MailboxRights): boolean {
  return mailbox?.myRights?.mayReadItems === true && mailbox.myRights[right] === true
}

function invalid(message: string): Failure {
  return new Failure(400, 'INVALID_ACTION', message)
}

function changed(message: string): Failure {
  return new Failure(409, 'MESSAGE_CHANGED', message)
}

function uncertain(message: string): Failure {
  return new Failure(409, 'ACTION_UNCERTAIN', message)
}
