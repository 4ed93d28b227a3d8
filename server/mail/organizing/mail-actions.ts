import { type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { listOf, record } from '../../../shared/lib/record.ts'
import type { Mailbox } from '../../../shared/mail/mail.ts'
import type { MessageActionOutcome, MessageActionResult } from '../../../shared/mail/organizing.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { waitBeforeRetry } from '../../jmap/guarded-write.ts'
import { batches, isId } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { updateObjects, type WriteFailures } from '../../jmap/object-write.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { normalizeKeywords } from '../reading/keywords.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { Submissions } from '../sending/submissions.ts'
import { editableMail } from './editable-mail.ts'
import {
  type CurrentMessage,
  type Folders,
  flagChange,
  type MessageChange,
  type MessageMetadata,
  membershipChange,
  messageChanged,
  tagChange,
} from './message-changes.ts'

const MAX_ACTIONS = 1000
/** Another program may be changing the same messages one by one. */
const MAX_ATTEMPTS = 20
/** Enough for most accounts. Further folders are only read if a message is in them. */
const FIRST_FOLDERS = 100
const MESSAGE_PROPERTIES = ['id', 'mailboxIds', 'keywords', 'receivedAt']
const FOLDER_PROPERTIES = ['id', 'role', 'myRights']

type EmailResponse = MessageMetadata & { receivedAt: string }
type Outcome = MessageActionResult | Failure

const isActionList = listOf(record<{ id: string }>({ id: isId }), MAX_ACTIONS)

/** Changes the folders and keywords of messages. Never creates or deletes a message. */
export class MailActions {
  readonly #mail: ReadOnlyJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#mail = editableMail(connection, accountId)
  }

  membership(action: unknown): Promise<MessageActionResult> {
    return this.#changeOne(action, membershipChange)
  }

  flag(action: unknown): Promise<MessageActionResult> {
    return this.#changeOne(action, flagChange)
  }

  tag(action: unknown): Promise<MessageActionResult> {
    return this.#changeOne(action, tagChange, tagFailures)
  }

  /** Changes many messages. Each has its own result. */
  memberships(actions: unknown) {
    return this.#changeMany(actions, membershipChange)
  }

  flags(actions: unknown) {
    return this.#changeMany(actions, flagChange)
  }

  tags(actions: unknown) {
    return this.#changeMany(actions, tagChange, tagFailures)
  }

  async #changeOne(
    action: unknown,
    parseChange: (action: unknown) => MessageChange,
    failures = defaultFailures,
  ): Promise<MessageActionResult> {
    const change = parseChange(action)
    const outcome = (await this.#applyChanges([change], failures)).get(change.id)!
    if (outcome instanceof Failure) throw outcome
    return outcome
  }

  async #changeMany(actions: unknown, parseChange: (action: unknown) => MessageChange, failures = defaultFailures) {
    const isValid = isActionList(actions) && new Set(actions.map(({ id }) => id)).size === actions.length
    if (!isValid) throw new Failure(400, 'INVALID_ACTION', 'Choose up to 1,000 different messages.')
    const items: MessageActionOutcome[] = []
    for (const changes of batches(actions.map(parseChange), maxObjectsPerCall(this.#mail.connection))) {
      // If a batch fails, the results of the previous ones still have to be returned.
      const outcomes = await this.#applyChanges(changes, failures).catch(toFailure)
      for (const { id } of changes)
        items.push(resultItem(id, outcomes instanceof Failure ? outcomes : outcomes.get(id)!))
    }
    return { items }
  }

  /**
   * Reads everything that the changes depend on in one request, and writes them in a second one. If the account has
   * changed in between, mostly because of new mail, it tries again with the messages that weren't written. Each action
   * contains what the user saw, which shows whether these messages have changed.
   */
  async #applyChanges(changes: MessageChange[], failures: WriteFailures, attempts = 1): Promise<Map<string, Outcome>> {
    const outcomes = new Map<string, Outcome>()
    const { messages, folders, state } = await this.#read(changes)
    const changedMessages = new Map<string, MessageMetadata>()
    const patches: Record<string, JsonObject> = {}
    const movedToTrash = new Set<string>()
    for (const { id, plan } of changes) {
      const result = tryPlan(() => plan(messages.get(id) ?? throwMessageGone(), folders))
      if (result instanceof Failure) outcomes.set(id, result)
      else if (!result.patch) outcomes.set(id, { ...result.message, unchanged: true })
      else {
        changedMessages.set(id, result.message)
        patches[id] = result.patch
        if (result.mayBeScheduled) movedToTrash.add(id)
      }
    }
    for (const id of await this.#findScheduled(movedToTrash)) {
      outcomes.set(id, messageScheduled())
      changedMessages.delete(id)
      delete patches[id]
    }
    if (changedMessages.size === 0) return outcomes

    const results = await this.#write(state, patches, failures).catch(toFailure)
    const idsWithoutTags = results instanceof Failure ? [] : await this.#findDroppedTags(messages, changedMessages)
    for (const [id, message] of changedMessages) {
      const outcome = results instanceof Failure ? results : results.get(id)
      if (outcome instanceof MailChanged && attempts < MAX_ATTEMPTS) continue
      if (outcome instanceof Failure) outcomes.set(id, outcome)
      else outcomes.set(id, idsWithoutTags.includes(id) ? tagsFull() : message)
    }
    const remaining = changes.filter(({ id }) => !outcomes.has(id))
    if (remaining.length === 0) return outcomes
    await waitBeforeRetry(attempts)
    // If this fails, the results of the messages that were written still have to be returned.
    const retried = await this.#applyChanges(remaining, failures, attempts + 1).catch(toFailure)
    for (const { id } of remaining) outcomes.set(id, retried instanceof Failure ? retried : retried.get(id)!)
    return outcomes
  }

  /** Returns the messages that are scheduled for sending, which would be sent from any folder. */
  async #findScheduled(ids: Set<string>): Promise<string[]> {
    const { connection, account } = this.#mail
    if (ids.size === 0 || !this.#mail.supports(SUBMISSION)) return []
    try {
      return await new Submissions(connection, account.id).findScheduled([...ids], Date.now())
    } catch (error) {
      // A shared account may allow everything but sending.
      if (error instanceof Failure && error.code === 'SENDING_DISABLED') return []
      throw error
    }
  }

  /**
   * Returns the messages whose new tags are missing. Some servers have a maximum number of tags and silently ignore
   * further ones.
   */
  async #findDroppedTags(
    oldMessages: Map<string, MessageMetadata>,
    changedMessages: Map<string, MessageMetadata>,
  ): Promise<string[]> {
    const newTags = new Map(
      [...changedMessages].flatMap(([id, { keywords }]) => {
        const oldKeywords = oldMessages.get(id)?.keywords ?? {}
        const tags = trueKeys(keywords).filter((keyword) => !keyword.startsWith('$') && !oldKeywords[keyword])
        return tags.length > 0 ? [[id, tags]] : []
      }),
    )
    if (newTags.size === 0) return []
    const request = this.#mail.call('Email/get', { ids: [...newTags.keys()], properties: ['id', 'keywords'] })
    const response = await request.catch(() => undefined)
    if (!response) return []
    return objectsIn<MessageMetadata>(response, 'Invalid message data.').flatMap(({ id, keywords }) => {
      const savedKeywords = trueKeys(keywords).map((keyword) => keyword.toLowerCase())
      return newTags.get(id)?.every((tag) => savedKeywords.includes(tag.toLowerCase())) ? [] : [id]
    })
  }

  async #read(
    changes: MessageChange[],
  ): Promise<{ messages: Map<string, CurrentMessage>; folders: Folders; state: string }> {
    const ids = changes.map(({ id }) => id)
    const emails = this.#mail.call('Email/get', { ids, properties: MESSAGE_PROPERTIES })
    const requestedFolderIds = [...new Set(changes.flatMap(({ folderIds }) => folderIds))]
    const firstFolderIds = () => resultReference(this.#mail.call('Mailbox/query', { limit: FIRST_FOLDERS }), '/ids')
    const folderRequest = awaitLater(
      this.#folders(requestedFolderIds.length > 0 ? requestedFolderIds : firstFolderIds()),
    )

    const response = await emails
    const messages = new Map(objectsIn<EmailResponse>(response, 'Invalid message data.').map(readMessage))
    const { state } = response
    if (typeof state !== 'string') return throwMessageGone()
    const folders = new Map(await folderRequest)
    const usedFolderIds = new Set([...messages.values()].flatMap(({ mailboxIds }) => trueKeys(mailboxIds)))
    const missing = [...usedFolderIds].filter((id) => !folders.has(id) && !requestedFolderIds.includes(id))
    if (missing.length > 0) for (const [id, folder] of await this.#folders(missing)) folders.set(id, folder)
    return { messages, folders, state }
  }

  async #folders(ids: unknown): Promise<Folders> {
    const response = await this.#mail.call('Mailbox/get', { ids, properties: FOLDER_PROPERTIES })
    return new Map(objectsIn<Mailbox>(response, 'Invalid mailbox data.').map((folder) => [folder.id, folder]))
  }

  #write(state: string, patches: Record<string, JsonObject>, failures: WriteFailures) {
    const { connection, account } = this.#mail
    return updateObjects(connection, { type: 'Email', using: [MAIL], accountId: account.id, state }, patches, failures)
  }
}

const MAIL_CHANGED = [409, 'MESSAGE_CHANGED', 'Mail changed during the update. Refresh and try again.'] as const

/** Messages of the account changed between the read and the write, so this message was not written. */
class MailChanged extends Failure {
  constructor() {
    super(...MAIL_CHANGED)
  }
}

const defaultFailures: WriteFailures = {
  changed: () => new MailChanged(),
  busy: () => new Failure(...MAIL_CHANGED),
  noResponse: () => uncertain('The change could not be confirmed. Refresh to check the message before retrying.'),
  unconfirmed: () => uncertain('The change could not be confirmed. Refresh to check the message.'),
  // If several messages were changed, these errors can concern a single one that somebody else has changed or deleted.
  rejected: ({ type }) =>
    type === 'notFound' || type === 'stateMismatch'
      ? new MailChanged()
      : new Failure(
          403,
          'ACTION_REJECTED',
          'The server rejected this message change. Refresh and check your permissions.',
        ),
}

const tagFailures: WriteFailures = {
  ...defaultFailures,
  rejected: (error) =>
    error.type === 'invalidProperties'
      ? new Failure(409, 'TAGS_UNSUPPORTED', 'This mail server cannot store tags.')
      : defaultFailures.rejected(error),
}

function readMessage({ id, mailboxIds, keywords, receivedAt }: EmailResponse): [string, CurrentMessage] {
  const message = { id, mailboxIds: mailboxIds ?? {}, keywords: normalizeKeywords(keywords) }
  return [id, { ...message, receivedAt: Date.parse(receivedAt), originalKeywords: trueKeys(keywords) }]
}

function resultItem(id: string, outcome: Outcome): MessageActionOutcome {
  if (!(outcome instanceof Failure)) return outcome
  const { status, code, message } = outcome
  return { id, status, code, message }
}

/** Returns the failure as the result of an action. An expired sign-in is thrown, since it affects all of them. */
function toFailure(error: unknown): Failure {
  if (error instanceof Failure && error.status !== 401) return error
  throw error
}

function tryPlan<T>(plan: () => T): T | Failure {
  try {
    return plan()
  } catch (error) {
    return toFailure(error)
  }
}

function throwMessageGone(): never {
  throw messageChanged('This message is no longer available. Refresh the mailbox.')
}

function tagsFull(): Failure {
  return new Failure(
    409,
    'TAGS_FULL',
    'The mail server did not save this tag. This account already has the maximum number of different tags.',
  )
}

function messageScheduled(): Failure {
  return new Failure(
    409,
    'SEND_SCHEDULED',
    'This message is scheduled and would be sent even from the Trash. Cancel its delivery first.',
  )
}

function uncertain(message: string): Failure {
  return new Failure(409, 'ACTION_UNCERTAIN', message)
}
