import { ATTACHMENT_LIMIT } from '../../../shared/attachment-limit.ts'
import { INLINE_IMAGE_LIMIT, rasterSignature } from '../../../shared/image-bytes.ts'
import { type JsonObject, whole } from '../../../shared/json.ts'
import type {
  ConversationPage,
  InlineImage,
  Mailbox,
  MessagePage,
  MessageSummary,
  QuotaItem,
  WritingOptions,
} from '../../../shared/mail.ts'
import { isPartId } from '../../../shared/mail-body-files.ts'
import type { MailAccount } from '../../../shared/session.ts'
import { transferTimeout } from '../../../shared/transfer-time.ts'
import { foundIds, foundObject, foundObjects, inOrder, invalidAnswer, isIdList } from '../../jmap/answers.ts'
import { MAIL, MAIL_SHARE, QUOTA, SUBMISSION } from '../../jmap/capabilities.ts'
import { JmapConnection } from '../../jmap/connection.ts'
import { downloadBlob } from '../../jmap/download-blob.ts'
import { Failure } from '../../jmap/failure.ts'
import { batches, isId } from '../../jmap/ids.ts'
import { callMethod, type MethodOutcome } from '../../jmap/method-call.ts'
import { nextPosition, refreshRequired, sameList, wholeList } from '../../jmap/paged-read.ts'
import { REQUEST_TIMEOUT, THREAD_MEMBER_LIMIT } from '../../jmap/protocol.ts'
import { downloadTemplate } from '../../jmap/url-template.ts'
import { embeddedImage } from './embedded-image.ts'
import { LONGEST_LIST, type MessageListOptions, messageQuery } from './message-query.ts'
import { MESSAGE_PROPERTIES, type StoredMessage, SUMMARY_PROPERTIES } from './message-record.ts'
import { quotaItems } from './quota-items.ts'
import {
  MESSAGE_FILE_PROPERTIES,
  messageFile,
  PART_FILE_PROPERTIES,
  partFile,
  type StoredFile,
} from './stored-files.ts'
import { threadMembers, withThreads } from './thread-summaries.ts'
import { IDENTITY_PROPERTIES, writingOptions } from './writing-options.ts'

const READS = new Set([
  'Email/changes',
  'Thread/get',
  'Mailbox/query',
  'Mailbox/get',
  'Email/query',
  'Email/get',
  'Identity/get',
  'Quota/get',
])
const MOST_FOLDERS = 10_000
const CONVERSATION_PAGE = 25
const FOLDER_PROPERTIES = ['id', 'name', 'parentId', 'role', 'sortOrder', 'totalEmails', 'unreadEmails', 'myRights']
/** Most bytes of each body text. */
const PREVIEW_BYTES = new Map([
  ['standard', 524_288],
  ['expanded', 2_097_152],
])

export interface WholeFile {
  name: string
  bytes: Buffer
}

/** Code and message for what can be wrong with a file. */
type FileWords = Record<'gone' | 'tooLarge' | 'incomplete', [code: string, message: string]>

/** Reads one user's mail. The services that also write extend it. */
export class ReadOnlyJmap extends JmapConnection {
  /** Refuses an id that is none of the connection's mail accounts. */
  account(id: unknown): asserts id is string {
    this.mailAccount(id)
  }

  mailAccount(id: unknown): MailAccount {
    const account = this.session.accounts.find((each) => each.id === id)
    if (!account) throw new Failure(400, 'INVALID_ACCOUNT', 'Choose an available account.')
    return account
  }

  /** One method call that changes nothing. */
  async call(method: string, accountId: string, args: JsonObject = {}): Promise<JsonObject> {
    this.account(accountId)
    if (!READS.has(method)) throw new Failure(405, 'READ_ONLY', 'This build only reads mail.')
    const using = this.#capabilities(method, accountId)
    const outcome = await callMethod(this, { method, accountId, args, using, callId: 'tavro' })
    if (outcome.kind === 'answer') return outcome.args
    throw readFailure(method, outcome)
  }

  quotaAvailable(accountId: string): boolean {
    return this.offers(accountId, QUOTA)
  }

  /** How full the account is. */
  async quota(accountId: string): Promise<{ items: QuotaItem[] }> {
    this.account(accountId)
    if (!this.quotaAvailable(accountId)) return { items: [] }
    const answer = await this.call('Quota/get', accountId, { ids: null })
    return { items: quotaItems(foundObjects(answer, 'Invalid quota data.')) }
  }

  async writingOptions(accountId: string): Promise<WritingOptions> {
    const { readOnly } = this.mailAccount(accountId)
    const submission = this.offers(accountId, SUBMISSION)
    const identities = submission ? await this.#identities(accountId) : []
    const { items: mailboxes } = await this.mailboxes(accountId)
    const { server, session } = this
    return writingOptions({ server, session, accountId, readOnly, submission, identities, mailboxes })
  }

  /** Shared mail may offer to send and still hide its senders: then there are none. */
  async #identities(accountId: string): Promise<JsonObject[] | undefined> {
    try {
      const answer = await this.call('Identity/get', accountId, { properties: IDENTITY_PROPERTIES })
      return foundObjects(answer, 'Invalid sender identity data.')
    } catch (error) {
      if (error instanceof Failure && error.code === 'PERMISSION_DENIED') return undefined
      throw error
    }
  }

  async mailboxes(accountId: string): Promise<{ items: Mailbox[] }> {
    const readPage = async (position: number) => {
      const answer = await this.call('Mailbox/query', accountId, {
        position,
        limit: this.session.batchSize,
        calculateTotal: true,
        sort: [
          { property: 'sortOrder', isAscending: true },
          { property: 'name', isAscending: true },
        ],
      })
      return { ids: foundIds(answer, 'Invalid mailbox list.'), state: answer.queryState, total: answer.total }
    }
    const folders = wholeList(readPage, {
      most: MOST_FOLDERS,
      changed: () => refreshRequired('Folders changed while loading. Refresh this view.'),
      tooLong: () => new Failure(502, 'MAILBOX_LIMIT', 'This account exceeds the current 10,000-folder limit.'),
    })
    // First all ids: the less time passes between their pages, the less often new mail changes the list meanwhile.
    const pages = await Array.fromAsync(folders)
    const answers = await Promise.all(
      pages.map((ids) => this.call('Mailbox/get', accountId, { ids, properties: FOLDER_PROPERTIES })),
    )
    return { items: answers.flatMap((answer) => foundObjects<Mailbox>(answer, 'Invalid mailbox data.')) }
  }

  /** One page of a folder or of a search. */
  async messages(accountId: string, options: MessageListOptions = {}): Promise<MessagePage> {
    const { position = 0, reverse = false, mailboxId, excludeMailboxId } = options
    const { filter, grouped } = messageQuery(options)
    const answer = await this.call('Email/query', accountId, {
      filter,
      position,
      limit: this.session.batchSize,
      sort: [{ property: 'receivedAt', isAscending: reverse }],
      calculateTotal: true,
      collapseThreads: grouped,
    })
    // Every id costs a read, so one page is never more than was asked for.
    const ids = foundIds(answer, 'Invalid message list.').slice(0, this.session.batchSize)
    const { queryState } = answer
    if (typeof queryState !== 'string') throw invalidAnswer('Invalid message list.')
    sameList({ position, state: options.queryState }, queryState, 'Mail changed while loading. Refresh this view.')

    const items = inOrder(ids, await this.#summaries(accountId, ids, 'Invalid message summaries.'))
    const total = whole(answer.total) ? answer.total : null
    return {
      items: grouped && mailboxId ? await this.threadSummaries(accountId, items, mailboxId, excludeMailboxId) : items,
      ...(grouped && { grouped }),
      queryState,
      total,
      nextPosition: nextPosition(position, ids.length, total),
    }
  }

  /** Adds to each row of a folder page what else its conversation holds. */
  async threadSummaries(
    accountId: string,
    items: MessageSummary[],
    mailboxId: string,
    excludeMailboxId?: string,
  ): Promise<MessageSummary[]> {
    const threads = await this.#threads(accountId, [...new Set(items.map(({ threadId }) => threadId))])
    const wanted = threadMembers(threads, items)
    const read = wanted.slice(0, THREAD_MEMBER_LIMIT)
    const members = inOrder(read, await this.#summaries(accountId, read, 'Invalid conversation messages.'))
    const skipped = new Set(wanted.slice(THREAD_MEMBER_LIMIT))
    return withThreads(items, { threads, members, skipped, mailboxId, excludeMailboxId })
  }

  /** One page of the messages of a conversation, newest first. */
  async conversation(accountId: string, id: string, position = 0, state?: string | null): Promise<ConversationPage> {
    if (!isId(id) || !whole(position, 0, LONGEST_LIST))
      throw new Failure(400, 'INVALID_THREAD', 'Invalid conversation.')
    const answer = await this.call('Thread/get', accountId, { ids: [id] })
    const thread = foundObjects(answer, 'Invalid conversation data.').find((each) => each.id === id)
    if (!thread) throw new Failure(404, 'THREAD_GONE', 'This conversation is no longer available.')
    if (!isIdList(thread.emailIds) || typeof answer.state !== 'string')
      throw invalidAnswer('Invalid conversation data.')
    sameList(
      { position, state, stateNeeded: true },
      answer.state,
      'This conversation changed. Reload it to see the latest messages.',
    )

    // Servers list a conversation oldest first.
    const ids = [...new Set(thread.emailIds)].reverse()
    const page = ids.slice(position, position + Math.min(this.session.batchSize, CONVERSATION_PAGE))
    const list = await this.#summaries(accountId, page, 'Invalid conversation messages.')
    if (list.some((message) => message.threadId !== id || !page.includes(message.id)))
      throw invalidAnswer('Invalid conversation messages.')
    return {
      items: inOrder(page, list),
      total: ids.length,
      state: answer.state,
      nextPosition: nextPosition(position, page.length, ids.length),
    }
  }

  async #threads(accountId: string, threadIds: unknown[]): Promise<Map<string, string[]>> {
    const threads = new Map<string, string[]>()
    const wanted = threadIds.filter(isId)
    for (const ids of batches(wanted, this.session.batchSize)) {
      const answer = await this.call('Thread/get', accountId, { ids })
      for (const thread of inOrder(ids, foundObjects(answer, 'Invalid conversation data.')))
        if (isIdList(thread.emailIds)) threads.set(String(thread.id), [...new Set(thread.emailIds)])
    }
    return threads
  }

  async #summaries(accountId: string, ids: string[], complaint: string): Promise<MessageSummary[]> {
    // All at once: a folder page waits for its conversations, and each answer costs a way to the server and back.
    const answers = await Promise.all(
      batches(ids, this.session.batchSize).map((batch) =>
        this.call('Email/get', accountId, { ids: batch, properties: SUMMARY_PROPERTIES }),
      ),
    )
    return answers.flatMap((answer) => foundObjects<MessageSummary>(answer, complaint))
  }

  /** Reads one message; nothing when it is gone. */
  async email(accountId: string, id: string, args: JsonObject): Promise<JsonObject | undefined> {
    return foundObject(await this.call('Email/get', accountId, { ...args, ids: [id] }), id)
  }

  /** The whole message for the reader. */
  async message(accountId: string, id: string, preview = 'standard'): Promise<StoredMessage> {
    const maxBodyValueBytes = PREVIEW_BYTES.get(preview)
    if (maxBodyValueBytes === undefined)
      throw new Failure(400, 'INVALID_PREVIEW', 'Choose an available message preview.')
    if (!isId(id)) throw new Failure(400, 'INVALID_ID', 'Invalid message.')
    const email = await this.email(accountId, id, {
      properties: MESSAGE_PROPERTIES,
      fetchTextBodyValues: true,
      fetchHTMLBodyValues: true,
      maxBodyValueBytes,
    })
    if (!email) throw new Failure(404, 'MESSAGE_GONE', 'This message is no longer available.')
    return email as unknown as StoredMessage
  }

  /** An image that the message shows inside its body; other attachments are not served here. */
  async inlineImage(accountId: string, id: string, partId: string): Promise<InlineImage> {
    downloadTemplate(this.session)
    if (!isId(id) || !isPartId(partId)) throw new Failure(400, 'INVALID_ID', 'Invalid embedded image.')
    const email = await this.email(accountId, id, { properties: ['id', 'attachments', 'textBody', 'htmlBody'] })
    const image = email && embeddedImage(email, partId)
    if (!image)
      throw new Failure(404, 'IMAGE_UNAVAILABLE', 'This embedded image is unavailable or exceeds the preview limit.')
    const { blobId, type, name } = image
    const bytes = await downloadBlob(this, { accountId, blobId, type, name }, { limit: INLINE_IMAGE_LIMIT })
    if (!rasterSignature(type, bytes))
      throw new Failure(502, 'INVALID_IMAGE', 'The embedded image did not match its declared format.')
    return { cid: image.cid, dataUrl: `data:${type};base64,${bytes.toString('base64')}` }
  }

  /** The message as it came over the wire. */
  async originalMessage(accountId: string, id: string): Promise<WholeFile> {
    downloadTemplate(this.session)
    if (!isId(id)) throw new Failure(400, 'INVALID_ID', 'Invalid message.')
    const email = await this.email(accountId, id, { properties: MESSAGE_FILE_PROPERTIES })
    return this.#wholeFile(accountId, email && messageFile(email), {
      gone: ['MESSAGE_UNAVAILABLE', 'This message is no longer available.'],
      tooLarge: ['MESSAGE_TOO_LARGE', 'Original-message downloads currently support messages up to 25 MiB.'],
      incomplete: ['INCOMPLETE_MESSAGE', 'The original message download was incomplete. Try again.'],
    })
  }

  async attachment(accountId: string, id: string, partId: string): Promise<WholeFile> {
    downloadTemplate(this.session)
    if (!isId(id) || !isPartId(partId)) throw new Failure(400, 'INVALID_ID', 'Invalid attachment.')
    const email = await this.email(accountId, id, { properties: PART_FILE_PROPERTIES })
    return this.#wholeFile(accountId, email && partFile(email, partId), {
      gone: ['ATTACHMENT_UNAVAILABLE', 'This attachment is no longer available.'],
      tooLarge: ['ATTACHMENT_TOO_LARGE', 'This preview supports downloads up to 25 MiB.'],
      incomplete: ['INCOMPLETE_ATTACHMENT', 'The attachment download was incomplete. Try again.'],
    })
  }

  async #wholeFile(accountId: string, file: StoredFile | undefined, words: FileWords): Promise<WholeFile> {
    if (!file) throw new Failure(404, ...words.gone)
    const { blobId, name, size } = file
    if (!whole(size, 0, ATTACHMENT_LIMIT)) throw new Failure(413, ...words.tooLarge)
    const bytes = await downloadBlob(
      this,
      { accountId, blobId, name, type: 'application/octet-stream' },
      { limit: ATTACHMENT_LIMIT, timeout: transferTimeout(size, REQUEST_TIMEOUT) },
    )
    if (bytes.length !== size) throw new Failure(502, ...words.incomplete)
    return { name, bytes }
  }

  /** Whether both the mail server and this account of it offer something. */
  offers(accountId: string, capability: string): boolean {
    const account = this.session.accounts.find(({ id }) => id === accountId)
    return this.session.capabilities.includes(capability) && account?.capabilities.includes(capability) === true
  }

  #capabilities(method: string, accountId: string): string[] {
    if (method.startsWith('Mailbox/'))
      return this.session.accountCapabilities[accountId]?.[MAIL_SHARE] ? [MAIL, MAIL_SHARE] : [MAIL]
    if (method === 'Quota/get') {
      if (this.quotaAvailable(accountId)) return [MAIL, QUOTA]
      throw new Failure(403, 'QUOTA_UNAVAILABLE', 'This account does not report storage use.')
    }
    if (method === 'Identity/get') {
      if (this.offers(accountId, SUBMISSION)) return [MAIL, SUBMISSION]
      throw new Failure(403, 'SUBMISSION_UNAVAILABLE', 'This account does not provide mail submission.')
    }
    return [MAIL]
  }
}

function readFailure(method: string, outcome: MethodOutcome): Failure {
  const type = outcome.kind === 'error' ? outcome.type : ''
  if (method === 'Email/changes' && type === 'cannotCalculateChanges')
    return new Failure(409, 'CHANGES_EXPIRED', 'Mail update history expired.')
  if (type === 'forbidden' || type === 'accountReadOnly')
    return new Failure(403, 'PERMISSION_DENIED', 'This account does not permit that read operation.')
  return new Failure(502, 'METHOD_FAILED', 'The mail server could not complete this read operation.')
}
