import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type {
  DraftSaveInput,
  DraftUpload,
  SavedDraft,
  ScheduledCancelResult,
  ScheduledItem,
  ScheduledPage,
  SendStatus,
} from '../shared/mail/drafts.ts'
import type { WritingOptions } from '../shared/mail/mail.ts'
import type { Client, Reply } from './tavro.ts'

const MAX_ATTEMPTS = 8
const RETRY_DELAY_MS = 5
/** After these errors, the draft may have been saved, so the same request is sent again. */
const UNCONFIRMED_CODES = ['LOST', 'SAVE_UNCERTAIN', 'CONNECTION_FAILED']
/** These errors don't reveal whether an earlier attempt succeeded. */
const UNRELATED_CODES = [
  'DRAFT_BUSY',
  'DRAFT_CHANGED',
  'AUTH_REQUIRED',
  'SESSION_EXPIRED',
  'INVALID_CSRF',
  'RATE_LIMITED',
]
/** Retrying doesn't help after these errors. */
const PERMANENT_CODES = ['ATTACHMENT_CHANGED', 'REVISION_REUSED']
/** After these errors, the message was certainly not sent. */
const NOT_SENT_CODES = ['DRAFT_CHANGED', 'UNSUPPORTED_DRAFT', 'INVALID_DRAFT', 'INVALID_CSRF']

/** The content of a draft. `Writer` adds the other properties. */
export type DraftText = Omit<DraftSaveInput, 'operationId' | 'identityId' | 'mailboxId'>

/** The final status that the user sees. */
export type SendResult = SendStatus['status'] | 'refused'

/** Writes and sends messages like a patient user of the page, who retries whatever isn't confirmed. */
export class Writer {
  readonly client: Client
  readonly accountId: string
  /** Abort this to cancel the current request. The server continues with it. */
  requestController = new AbortController()
  /** The text of the last confirmed save. */
  confirmedBody = ''
  #options: WritingOptions | undefined
  readonly #signIn: () => Promise<unknown>

  constructor(client: Client, accountId: string, signIn: () => Promise<unknown> = () => Promise.resolve()) {
    this.client = client
    this.accountId = accountId
    this.#signIn = signIn
  }

  async upload(name: string, type: string, bytes: Uint8Array<ArrayBuffer>): Promise<DraftUpload> {
    const query = new URLSearchParams({ accountId: this.accountId, name, type })
    return this.#retry(() => this.#request<DraftUpload>(`api/draft-upload?${query}`, { method: 'POST', body: bytes }))
  }

  async save(text: DraftText): Promise<SavedDraft> {
    this.#options ??= await this.#retry(() => this.#get<WritingOptions>('api/writing-options'))
    const { identities, draftMailboxes } = this.#options
    let draft = {
      ...text,
      identityId: identities[0]!.id,
      mailboxId: draftMailboxes[0]!.id,
      operationId: randomUUID(),
    }
    let isUnconfirmed = false
    return this.#retry(async () => {
      const reply = await this.#post<SavedDraft>('api/draft-save', { draft })
      if (reply.status === 200) this.confirmedBody = reply.body.body
      isUnconfirmed =
        UNCONFIRMED_CODES.includes(errorCode(reply)) || (isUnconfirmed && UNRELATED_CODES.includes(errorCode(reply)))
      if (!isUnconfirmed) draft = { ...draft, operationId: randomUUID() }
      return reply
    })
  }

  /** Sends a saved draft and checks its status until that is known, or gives up after several attempts. */
  async send(draft: { id: string; draftId: string; sendAt?: string }): Promise<SendResult> {
    let result: SendResult = 'not-started'
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
      const isCheck: boolean = result === 'unknown'
      const reply: Reply<SendStatus> = isCheck
        ? await this.#get<SendStatus>('api/send-status', { id: draft.id, draftId: draft.draftId })
        : await this.#post<SendStatus>('api/send', { draft })
      if (reply.status === 200) result = reply.body.status
      else if (errorCode(reply) === 'SEND_REJECTED') {
        if (!isTemporary(reply)) return 'refused'
        result = 'not-started'
      } else result = !isCheck && NOT_SENT_CODES.includes(errorCode(reply)) ? 'refused' : 'unknown'
      if (['accepted', 'scheduled', 'canceled'].includes(result)) return result
    }
    return result
  }

  async scheduled(emailId: string): Promise<ScheduledItem | undefined> {
    const page = await this.#retry(() => this.#get<ScheduledPage>('api/scheduled'))
    return page.items.find((item) => item.emailId === emailId)
  }

  async cancel({ id, emailId, draftId, sendAt }: ScheduledItem): Promise<ScheduledCancelResult> {
    const action = { id, emailId, draftId, sendAt }
    return this.#retry(async () => {
      const reply = await this.#post<ScheduledCancelResult>('api/scheduled-cancel', { action })
      return reply.body.restoredDraft === false ? { ...reply, status: 409 } : reply
    })
  }

  async #retry<T>(request: () => Promise<Reply<T>>): Promise<T> {
    let code = ''
    for (let attempt = 0; attempt < MAX_ATTEMPTS && !PERMANENT_CODES.includes(code); attempt++) {
      const reply = await request()
      if (reply.status === 200) return reply.body
      code = errorCode(reply)
    }
    throw new Error(code)
  }

  #get<T>(path: string, query: Record<string, string> = {}): Promise<Reply<T>> {
    return this.#request<T>(`${path}?${new URLSearchParams({ accountId: this.accountId, ...query })}`)
  }

  #post<T>(path: string, body: object): Promise<Reply<T>> {
    const headers = { 'content-type': 'application/json' }
    return this.#request<T>(path, {
      method: 'POST',
      headers,
      body: JSON.stringify({ accountId: this.accountId, ...body }),
    })
  }

  async #request<T>(path: string, init: RequestInit = {}): Promise<Reply<T>> {
    this.requestController = new AbortController()
    const lostResponse = { status: 0, headers: new Headers(), body: { code: 'LOST' } as T }
    const reply = await this.client
      .request<T>(path, { ...init, signal: this.requestController.signal })
      .catch(() => lostResponse)
    if (reply.status === 401) await this.#signIn()
    if (reply.status !== 200) await sleep(RETRY_DELAY_MS)
    return reply
  }
}

function errorCode({ body }: Reply<unknown>): string {
  return (body as { code: string }).code
}

/** Whether the message wasn't sent but is valid, so that it can be sent again. */
function isTemporary({ body }: Reply<unknown>): boolean {
  return (body as { message: string }).message.endsWith('Try again later.')
}
