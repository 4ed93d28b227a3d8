import { type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { listOf, record } from '../../../shared/lib/record.ts'
import type { Mailbox } from '../../../shared/mail/mail.ts'
import type { MessageActionOutcome, MessageActionResult } from '../../../shared/mail/organising.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { waitBeforeRetry } from '../../jmap/guarded-write.ts'
import { batches, isId } from '../../jmap/ids.ts'
import { resultReference, awaitLater } from '../../jmap/batched-reads.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { updateObjects, type WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { plainKeywords } from '../reading/keywords.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { Submissions } from '../sending/submissions.ts'
import {
  type Folders,
  flagChange,
  type MessageChange,
  membershipChange,
  messageChanged,
  type ReadMessage,
  type StoredMessage,
  tagChange,
} from './message-changes.ts'
import { organisableMail } from './organisable-mail.ts'

const MOST_ACTIONS = 1000
/** Another program may be at work on the same messages, one after the other. */
const MOST_TRIES = 20
/** Most accounts have no more folders; what else a message is in is asked for when it matters. */
const USUAL_FOLDERS = 100
const MESSAGE_PROPERTIES = ['id', 'mailboxIds', 'keywords', 'receivedAt']
const FOLDER_PROPERTIES = ['id', 'role', 'myRights']

type EmailAnswer = StoredMessage & { receivedAt: string }
type Outcome = MessageActionResult | Failure

const isActionList = listOf(record<{ id: string }>({ id: isId }), MOST_ACTIONS)

/** Changes where messages are kept and how they are marked; never makes or deletes one. */
export class MailActions {
  readonly #mail: ReadOnlyJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#mail = organisableMail(connection, accountId)
  }

  membership(action: unknown): Promise<MessageActionResult> {
    return this.#one(action, membershipChange)
  }

  flag(action: unknown): Promise<MessageActionResult> {
    return this.#one(action, flagChange)
  }

  tag(action: unknown): Promise<MessageActionResult> {
    return this.#one(action, tagChange)
  }

  /** The same for many messages; each is answered for itself. */
  memberships(actions: unknown) {
    return this.#many(actions, membershipChange)
  }

  flags(actions: unknown) {
    return this.#many(actions, flagChange)
  }

  tags(actions: unknown) {
    return this.#many(actions, tagChange)
  }

  async #one(action: unknown, asChange: (action: unknown) => MessageChange): Promise<MessageActionResult> {
    const change = asChange(action)
    const outcome = (await this.#carryOut([change])).get(change.id)!
    if (outcome instanceof Failure) throw outcome
    return outcome
  }

  async #many(actions: unknown, asChange: (action: unknown) => MessageChange) {
    const valid = isActionList(actions) && new Set(actions.map(({ id }) => id)).size === actions.length
    if (!valid) throw new Failure(400, 'INVALID_ACTION', 'Choose up to 1,000 messages, each once.')
    const items: MessageActionOutcome[] = []
    for (const changes of batches(actions.map(asChange), maxObjectsPerCall(this.#mail.connection))) {
      // What was done before has to be told all the same.
      const outcomes = await this.#carryOut(changes).catch(refusal)
      for (const { id } of changes) items.push(told(id, outcomes instanceof Failure ? outcomes : outcomes.get(id)!))
    }
    return { items }
  }

  /**
   * Reads in one request all that the changes depend on, and writes them in a second. When the account has changed in
   * between, mostly by other mail that came in, it looks again: a change of these very messages shows in what was shown.
   */
  async #carryOut(changes: MessageChange[]): Promise<Map<string, Outcome>> {
    const outcomes = new Map<string, Outcome>()
    for (let tries = 1; ; tries++) {
      const open = changes.filter(({ id }) => !outcomes.has(id))
      const { messages, folders, state } = await this.#read(open)
      const wanted = new Map<string, StoredMessage>()
      const patches: Record<string, JsonObject> = {}
      const leaving = new Set<string>()
      for (const { id, plan } of open) {
        const planned = attempt(() => plan(messages.get(id) ?? gone(), folders))
        if (planned instanceof Failure) outcomes.set(id, planned)
        else if (!planned.patch) outcomes.set(id, { ...planned.message, unchanged: true })
        else {
          wanted.set(id, planned.message)
          patches[id] = planned.patch
          if (planned.mayBeScheduled) leaving.add(id)
        }
      }
      for (const id of await this.#scheduled(leaving)) {
        outcomes.set(id, scheduled())
        wanted.delete(id)
        delete patches[id]
      }
      if (wanted.size === 0) return outcomes

      const written = await this.#write(state, patches).catch(refusal)
      if (written instanceof Overtaken && tries < MOST_TRIES) {
        await waitBeforeRetry(tries)
        continue
      }
      const dropped = written instanceof Failure ? [] : await this.#dropped(messages, wanted)
      for (const [id, message] of wanted) {
        const outcome = written instanceof Failure ? written : written.get(id)
        if (outcome instanceof Failure) outcomes.set(id, outcome)
        else outcomes.set(id, dropped.includes(id) ? tagsFull() : message)
      }
      return outcomes
    }
  }

  /** Those of the messages that the mail server holds until their time: they would leave from any folder. */
  async #scheduled(ids: Set<string>): Promise<string[]> {
    const { connection, account } = this.#mail
    if (ids.size === 0 || !this.#mail.offers(SUBMISSION)) return []
    try {
      return await new Submissions(connection, account.id).scheduled([...ids], Date.now())
    } catch (error) {
      // Somebody else's mail may be shared with all but its sending.
      if (error instanceof Failure && error.code === 'SENDING_DISABLED') return []
      throw error
    }
  }

  /** Some servers keep a number of tags only, and take further ones without a word: the messages that lack theirs. */
  async #dropped(before: Map<string, StoredMessage>, wanted: Map<string, StoredMessage>): Promise<string[]> {
    const added = new Map(
      [...wanted].flatMap(([id, { keywords }]) => {
        const had = before.get(id)?.keywords ?? {}
        const tags = trueKeys(keywords).filter((keyword) => !keyword.startsWith('$') && !had[keyword])
        return tags.length > 0 ? [[id, tags]] : []
      }),
    )
    if (added.size === 0) return []
    const reading = this.#mail.call('Email/get', { ids: [...added.keys()], properties: ['id', 'keywords'] })
    const answer = await reading.catch(() => undefined)
    if (!answer) return []
    return objectsIn<StoredMessage>(answer, 'Invalid message data.').flatMap(({ id, keywords }) => {
      const kept = trueKeys(keywords).map((keyword) => keyword.toLowerCase())
      return added.get(id)?.every((tag) => kept.includes(tag.toLowerCase())) ? [] : [id]
    })
  }

  async #read(
    changes: MessageChange[],
  ): Promise<{ messages: Map<string, ReadMessage>; folders: Folders; state: string }> {
    const ids = changes.map(({ id }) => id)
    const emails = this.#mail.call('Email/get', { ids, properties: MESSAGE_PROPERTIES })
    const named = [...new Set(changes.flatMap(({ folderIds }) => folderIds))]
    const usual = () => resultReference(this.#mail.call('Mailbox/query', { limit: USUAL_FOLDERS }), '/ids')
    const first = awaitLater(this.#folders(named.length > 0 ? named : usual()))

    const answer = await emails
    const messages = new Map(objectsIn<EmailAnswer>(answer, 'Invalid message data.').map(readMessage))
    const { state } = answer
    if (typeof state !== 'string') return gone()
    const folders = new Map(await first)
    const holders = new Set([...messages.values()].flatMap(({ mailboxIds }) => trueKeys(mailboxIds)))
    const missing = [...holders].filter((id) => !folders.has(id) && !named.includes(id))
    if (missing.length > 0) for (const [id, folder] of await this.#folders(missing)) folders.set(id, folder)
    return { messages, folders, state }
  }

  async #folders(ids: unknown): Promise<Folders> {
    const answer = await this.#mail.call('Mailbox/get', { ids, properties: FOLDER_PROPERTIES })
    return new Map(objectsIn<Mailbox>(answer, 'Invalid mailbox data.').map((folder) => [folder.id, folder]))
  }

  #write(state: string, patches: Record<string, JsonObject>) {
    const { connection, account } = this.#mail
    return updateObjects(connection, { type: 'Email', using: [MAIL], accountId: account.id, state }, patches, failures)
  }
}

const OVERTAKEN = [409, 'MESSAGE_CHANGED', 'Mail changed during the update. Refresh and try again.'] as const

/** Some mail of the account changed between the read and the write, so that nothing was written. */
class Overtaken extends Failure {
  constructor() {
    super(...OVERTAKEN)
  }
}

const failures: WriteFailures = {
  changed: () => new Overtaken(),
  busy: () => new Failure(...OVERTAKEN),
  noResponse: () => uncertain('The change could not be confirmed. Refresh to check the message before retrying.'),
  unconfirmed: () => uncertain('The change could not be confirmed. Refresh to check the message.'),
  // Of several messages, somebody else may have changed or taken away one alone.
  rejected: ({ type }) =>
    type === 'notFound' || type === 'stateMismatch'
      ? new Overtaken()
      : new Failure(
          403,
          'ACTION_REJECTED',
          'The server rejected this message change. Refresh and check your permissions.',
        ),
}

function readMessage({ id, mailboxIds, keywords, receivedAt }: EmailAnswer): [string, ReadMessage] {
  const message = { id, mailboxIds: mailboxIds ?? {}, keywords: plainKeywords(keywords) }
  return [id, { ...message, receivedAt: Date.parse(receivedAt), written: trueKeys(keywords) }]
}

function told(id: string, outcome: Outcome): MessageActionOutcome {
  if (!(outcome instanceof Failure)) return outcome
  const { status, code, message } = outcome
  return { id, status, code, message }
}

/** Gives back a refusal as the outcome; a sign-in that is over ends everything. */
function refusal(error: unknown): Failure {
  if (error instanceof Failure && error.status !== 401) return error
  throw error
}

function attempt<T>(plan: () => T): T | Failure {
  try {
    return plan()
  } catch (error) {
    return refusal(error)
  }
}

function gone(): never {
  throw messageChanged('This message is no longer available. Refresh the mailbox.')
}

function tagsFull(): Failure {
  return new Failure(
    409,
    'TAGS_FULL',
    'The mail server did not keep this tag: it holds as many different tags as it allows for this account.',
  )
}

function scheduled(): Failure {
  return new Failure(
    409,
    'SEND_SCHEDULED',
    'This message is scheduled and would be sent from the Trash too. Cancel its delivery first.',
  )
}

function uncertain(message: string): Failure {
  return new Failure(409, 'ACTION_UNCERTAIN', message)
}
