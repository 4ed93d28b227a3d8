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

const MOST_TRIES = 8
const PAUSE = 5
/** After these a save may have happened: the same request is sent again. */
const OPEN_SAVE = ['LOST', 'SAVE_UNCERTAIN', 'CONNECTION_FAILED']
/** They tell nothing of an earlier attempt. */
const UNHEARD = ['DRAFT_BUSY', 'DRAFT_CHANGED', 'AUTH_REQUIRED', 'SESSION_EXPIRED', 'INVALID_CSRF', 'RATE_LIMITED']
/** Asking again would not help. */
const HOPELESS = ['ATTACHMENT_CHANGED', 'REVISION_REUSED']
/** The message was certainly not sent. */
const REFUSED = ['DRAFT_CHANGED', 'UNSUPPORTED_DRAFT', 'INVALID_DRAFT', 'INVALID_CSRF']

/** What a user writes; the writer adds the rest. */
export type Text = Omit<DraftSaveInput, 'operationId' | 'identityId' | 'mailboxId'>

/** What the user was told in the end. */
export type SendAnswer = SendStatus['status'] | 'refused'

/** Writes and sends as a patient user of the page does: what is not confirmed is asked again. */
export class Writer {
  readonly client: Client
  readonly accountId: string
  /** A user who waits no longer; the server goes on with the request. */
  patience = new AbortController()
  /** The last text that a save has confirmed. */
  confirmed = ''
  #options: WritingOptions | undefined
  readonly #signIn: () => Promise<unknown>

  constructor(client: Client, accountId: string, signIn: () => Promise<unknown> = () => Promise.resolve()) {
    this.client = client
    this.accountId = accountId
    this.#signIn = signIn
  }

  async upload(name: string, type: string, bytes: Uint8Array<ArrayBuffer>): Promise<DraftUpload> {
    const query = new URLSearchParams({ accountId: this.accountId, name, type })
    return this.#insist(() => this.#ask<DraftUpload>(`api/draft-upload?${query}`, { method: 'POST', body: bytes }))
  }

  async save(text: Text): Promise<SavedDraft> {
    this.#options ??= await this.#insist(() => this.#get<WritingOptions>('api/writing-options'))
    const { identities, draftMailboxes } = this.#options
    let draft = {
      ...text,
      identityId: identities[0]!.id,
      mailboxId: draftMailboxes[0]!.id,
      operationId: randomUUID(),
    }
    let isOpen = false
    return this.#insist(async () => {
      const reply = await this.#post<SavedDraft>('api/draft-save', { draft })
      if (reply.status === 200) this.confirmed = reply.body.body
      isOpen = OPEN_SAVE.includes(codeOf(reply)) || (isOpen && UNHEARD.includes(codeOf(reply)))
      if (!isOpen) draft = { ...draft, operationId: randomUUID() }
      return reply
    })
  }

  /** Sends a saved draft, and asks how that went until it is known or has stayed unknown for long. */
  async send(draft: { id: string; draftId: string; sendAt?: string }): Promise<SendAnswer> {
    let told: SendAnswer = 'not-started'
    for (let tries = 0; tries < MOST_TRIES; tries++) {
      const isCheck: boolean = told === 'unknown'
      const reply: Reply<SendStatus> = isCheck
        ? await this.#get<SendStatus>('api/send-status', { id: draft.id, draftId: draft.draftId })
        : await this.#post<SendStatus>('api/send', { draft })
      if (reply.status === 200) told = reply.body.status
      else if (codeOf(reply) === 'SEND_REJECTED') {
        if (!saysLater(reply)) return 'refused'
        told = 'not-started'
      } else told = !isCheck && REFUSED.includes(codeOf(reply)) ? 'refused' : 'unknown'
      if (['accepted', 'scheduled', 'canceled'].includes(told)) return told
    }
    return told
  }

  async scheduled(emailId: string): Promise<ScheduledItem | undefined> {
    const page = await this.#insist(() => this.#get<ScheduledPage>('api/scheduled'))
    return page.items.find((item) => item.emailId === emailId)
  }

  async cancel({ id, emailId, draftId, sendAt }: ScheduledItem): Promise<ScheduledCancelResult> {
    const action = { id, emailId, draftId, sendAt }
    return this.#insist(async () => {
      const reply = await this.#post<ScheduledCancelResult>('api/scheduled-cancel', { action })
      return reply.body.restoredDraft === false ? { ...reply, status: 409 } : reply
    })
  }

  async #insist<T>(ask: () => Promise<Reply<T>>): Promise<T> {
    let code = ''
    for (let tries = 0; tries < MOST_TRIES && !HOPELESS.includes(code); tries++) {
      const reply = await ask()
      if (reply.status === 200) return reply.body
      code = codeOf(reply)
    }
    throw new Error(code)
  }

  #get<T>(path: string, query: Record<string, string> = {}): Promise<Reply<T>> {
    return this.#ask<T>(`${path}?${new URLSearchParams({ accountId: this.accountId, ...query })}`)
  }

  #post<T>(path: string, body: object): Promise<Reply<T>> {
    const headers = { 'content-type': 'application/json' }
    return this.#ask<T>(path, { method: 'POST', headers, body: JSON.stringify({ accountId: this.accountId, ...body }) })
  }

  async #ask<T>(path: string, init: RequestInit = {}): Promise<Reply<T>> {
    this.patience = new AbortController()
    const lost = { status: 0, headers: new Headers(), body: { code: 'LOST' } as T }
    const reply = await this.client.request<T>(path, { ...init, signal: this.patience.signal }).catch(() => lost)
    if (reply.status === 401) await this.#signIn()
    if (reply.status !== 200) await sleep(PAUSE)
    return reply
  }
}

function codeOf({ body }: Reply<unknown>): string {
  return (body as { code: string }).code
}

/** Nothing was sent, and nothing is wrong with the message. */
function saysLater({ body }: Reply<unknown>): boolean {
  return (body as { message: string }).message.endsWith('Try again later.')
}
