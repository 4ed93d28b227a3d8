/*
 * Simulates a mail account in memory behind the `LiveSource` interface. Message edits go through
 * `change`, which keeps the list sorted from newest to oldest and increments a state number. Pages
 * hand out that number as `queryState`, and a later request that carries an old one is refused.
 * Except for `foldersChanged`, the source's methods answer through `#respond`, which logs the
 * call, runs the test's hook and only then reads or edits the mailbox.
 */
import type { KeywordAction, MessageActionOutcome, MessageActionResult } from '../../shared/mail/organizing.ts'
import { membershipAfter } from './membership.ts'
import type { MailMessage } from './message.ts'
import { keywordFields } from './message-fields.ts'
import { ApiError } from './request.ts'
import type { LiveSource, MailFolder, MailQuery } from './source.ts'

const PAGE_SIZE = 50

/** A mail server with one account. Like real servers, it rejects the next page of a list that has changed. */
export class TestServer {
  /**
   * Newest first. `conversations` takes the first message of a thread as its newest, so a direct
   * assignment must keep this order.
   */
  messages: MailMessage[] = []
  folders = FOLDERS
  requests: string[] = []
  /** Called before a member responds, by its name. Can wait or fail. */
  beforeResponse: Record<string, () => unknown> = {}
  /**
   * Counts changes. Editing a single message is enough to outdate the `queryState` of all earlier
   * pages.
   */
  #state = 0

  constructor(count: number, unread = false) {
    // Message 1 is the newest: with a count of 3, messages 1, 2 and 3 get the minutes 2, 1 and 0.
    // The list is therefore sorted without a call to `change`.
    for (let number = 1; number <= count; number++) this.messages.push(createMessage(number, count - number, unread))
  }

  /** Changes the mailbox, as this or another program would. */
  change(edit: (messages: MailMessage[]) => MailMessage[]): void {
    this.messages = edit(this.messages).toSorted((one, other) => (one.receivedAt < other.receivedAt ? 1 : -1))
    this.#state++
  }

  /** Adds a new message. In an existing conversation, it replies to all messages there. */
  arrive(number: number, threadId = `t${number}`): void {
    const references = this.messages.filter((one) => one.threadId === threadId).flatMap(({ messageIds }) => messageIds)
    // The constructor's messages have minutes below `count`, so this one is newer than them for
    // counts up to 10,000, unless `change` has given them other dates.
    const message = { ...createMessage(number, 10_000 + number, true), threadId, references }
    this.change((messages) => [message, ...messages])
  }

  /** Returns the conversations of a folder, each represented by its newest message there. */
  conversations(mailboxId = 'inbox', filter = 'all'): MailMessage[] {
    const list = this.messages.filter((one) => one.mailboxIds[mailboxId] && (filter !== 'unread' || one.unread))
    // Groups keep the order in which their first messages occur, so conversations are sorted by
    // their newest message. `threadSize` counts only the messages that passed the filter.
    return [...Map.groupBy(list, ({ threadId }) => threadId).values()].flatMap(([newest, ...others]) => {
      const threadMembers = others.map((member) => ({ ...member, threadMember: true as const }))
      return newest ? [{ ...newest, threadSize: others.length + 1, threadMembers }] : []
    })
  }

  remove(id: string): void {
    this.change((messages) => messages.filter((old) => old.id !== id))
  }

  source(): LiveSource {
    // Belongs to this source alone. It is undefined until the folders are loaded, so
    // `foldersChanged` is true before the first load, and again after a change to the messages.
    let foldersState: number | undefined
    return {
      mode: 'live',
      draftScope: `test ${crypto.randomUUID()}`,
      accountId: 'a',
      accountName: 'Home',
      username: 'nora',
      mailState: () => this.#respond('mailState', () => String(this.#state)),
      mailboxes: () =>
        this.#respond('mailboxes', () => {
          foldersState = this.#state
          return this.folders
        }),
      foldersChanged: () => foldersState !== this.#state,
      exportMessages: (ids) => this.#respond('exportMessages', () => ({ name: `${ids.join()}.zip`, size: 1, url: '' })),
      manageMailbox: () =>
        this.#respond('manageMailbox', () => {
          // The requested action is ignored: the default folders are put back, and the returned id
          // is fixed.
          this.folders = FOLDERS
          return { id: 'archive' }
        }),
      writingOptions: () =>
        this.#respond(
          'writingOptions',
          () => ({ mailActionsEnabled: true, draftsEnabled: true, identities: [] }) as never,
        ),
      page: (query) => this.#respond('page', () => this.#page(query)),
      conversations: (rows, mailboxId) =>
        this.#respond('conversations', () => {
          const messagesByThread = Map.groupBy(
            this.messages.filter(({ mailboxIds }) => mailboxIds[mailboxId]),
            ({ threadId }) => threadId,
          )
          return rows.map(({ id, threadId }) => {
            // A conversation that is gone from all folders gets only its id back. One that exists
            // only in other folders gets a `threadSize` of 1 and no members.
            if (!this.messages.some((message) => message.threadId === threadId)) return { id }
            const others = (messagesByThread.get(threadId) ?? []).filter((member) => member.id !== id)
            const threadMembers = others.map((member) => ({ ...member, threadMember: true as const }))
            return { id, threadSize: others.length + 1, threadMembers }
          })
        }),
      message: (id) => this.#respond('message', () => this.#find(id)),
      flag: (actions) => this.#each('flag', actions, (action) => this.#setKeyword(action)),
      tag: (actions) => this.#each('tag', actions, (action) => this.#setKeyword(action)),
      membership: (actions) =>
        this.#each('membership', actions, (action) => {
          const places = membershipAfter(this.#find(action.id), action)
          return this.#save(action.id, { mailboxIds: Object.fromEntries(places.map((id) => [id, true])) })
        }),
    }
  }

  async #respond<T>(member: string, work: () => T): Promise<T> {
    this.requests.push(member)
    // A hook that fails prevents the work. One that waits lets the mailbox change meanwhile, and
    // the response then shows the changed mailbox.
    await this.beforeResponse[member]?.()
    // Without the copy, a caller could edit the server's own messages through the response.
    return structuredClone(work())
  }

  /** Records one request per message and returns one outcome each, unless the sign-in has ended. */
  async #each<Action extends { id: string }>(
    member: string,
    actions: Action[],
    work: (action: Action) => MessageActionResult,
  ): Promise<MessageActionOutcome[]> {
    const outcomes: MessageActionOutcome[] = []
    // Actions run one after another. When a 401 ends the loop, the changes made before it remain.
    for (const action of actions)
      outcomes.push(
        await this.#respond(member, () => work(action)).catch((error) => {
          // An error without its own status or code, such as a plain one thrown by a hook, counts
          // as a refusal with 409.
          const { status = 409, code = 'REFUSED', message } = error
          if (status === 401) throw error
          return { id: action.id, status, code, message }
        }),
      )
    return outcomes
  }

  #find(id: string): MailMessage {
    const message = this.messages.find((one) => one.id === id)
    if (!message) throw new ApiError(404, 'MESSAGE_GONE', 'This message is no longer available.')
    return message
  }

  #setKeyword({ id, keyword, value }: KeywordAction): MessageActionResult {
    // The keyword is removed first and added back only if `value` is true, so a cleared keyword is
    // absent rather than false.
    const { [keyword]: _, ...others } = this.#find(id).keywords
    return this.#save(id, keywordFields(value ? { ...others, [keyword]: true } : others))
  }

  #save(id: string, patch: Partial<MailMessage>): MessageActionResult {
    // Increments the state once per message, so flagging three messages raises it by 3. Callers
    // look up the id first, so an unknown one fails before anything changes.
    this.change((messages) => messages.map((one) => (one.id === id ? { ...one, ...patch } : one)))
    const { mailboxIds, keywords } = this.#find(id)
    return { id, mailboxIds, keywords }
  }

  #page({ mailboxId, filter, query, position = 0, queryState, rowsFirst }: MailQuery) {
    const state = String(this.#state)
    if (queryState !== undefined && queryState !== state)
      throw new ApiError(409, 'REFRESH_REQUIRED', 'Mail changed while loading. Refresh this view.')
    const list = this.conversations(mailboxId, filter)
    const end = position + PAGE_SIZE
    // With 120 conversations, pages start at 0, 50 and 100. The last one would end at 150, so it
    // returns null.
    const nextPosition = end < list.length ? end : null
    const items = list.slice(position, end).map((row): MailMessage => {
      const { threadSize, threadMembers, ...alone } = row
      // The conversation fields are left out and marked as pending. The source's `conversations`
      // supplies them for these rows.
      return rowsFirst && !query ? { ...alone, threadPending: true } : row
    })
    return { items, state: position ? undefined : state, queryState: state, total: list.length, nextPosition }
  }
}

const RIGHTS = {
  mayReadItems: true,
  mayAddItems: true,
  mayRemoveItems: true,
  maySetSeen: true,
  maySetKeywords: true,
} as MailFolder['myRights']

/**
 * All servers start with this same array, so a test that needs other folders must assign a new one
 * instead of editing it.
 */
const FOLDERS = ['inbox', 'archive', 'trash'].map(
  (role) => ({ id: role, name: role, role, parentId: null, myRights: RIGHTS }) as MailFolder,
)

/**
 * Gives each message a conversation of its own. Minutes above 59 roll over into hours and days.
 */
function createMessage(number: number, minutes: number, unread: boolean): MailMessage {
  return {
    ...keywordFields(unread ? {} : { $seen: true }),
    id: `m${number}`,
    threadId: `t${number}`,
    receivedAt: new Date(Date.UTC(2026, 0, 1, 0, minutes)).toISOString(),
    subject: `Message ${number}`,
    mailboxIds: { inbox: true },
    addresses: { from: [], to: [], cc: [], bcc: [], replyTo: [] },
    recipients: [],
    messageIds: [`${number}@test`],
    references: [],
    inReplyTo: [],
    files: [],
  } as unknown as MailMessage
}
