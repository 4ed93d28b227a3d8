import type { EventAttachment, EventDetail } from '../../../shared/calendar/calendar.ts'
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import { attachmentName } from '../../jmap/attachment-name.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { discard, fetchBytes, REQUEST_TIMEOUT, trustedUrl } from '../../jmap/protocol.ts'
import { perSignIn } from '../../jmap/sign-in-memory.ts'
import { Failure } from '../../lib/failure.ts'
import { CalendarDav } from '../reading/calendar-dav.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'

/** What a server adds to a file on its way. */
const MARGIN = 1_048_576
const TYPE = /^[\w.+-]+\/[\w.+-]+$/
const LONGEST_NAME = 120

/** Whether the mail server keeps files for events, once it was asked. */
const keeping = perSignIn((): { known?: boolean } => ({}))

interface SentFile {
  name: string
  type: string
  bytes: Buffer<ArrayBuffer>
}

const changed = () => new Failure(409, 'CALENDAR_CHANGED', 'The event changed on another device. Try again.')
export const tooLarge = () => new Failure(413, 'ATTACHMENT_TOO_LARGE', 'Event attachments can be up to 25 MB.')
const failed = (message: string) => new Failure(502, 'ATTACHMENT_FAILED', message)
const unavailable = () => new Failure(404, 'DOWNLOAD_UNAVAILABLE', 'This attachment is no longer available.')

/** Adds files to events, removes them and hands them out. */
export class CalendarAttachments {
  readonly #actions: CalendarActions
  readonly #dav: CalendarDav
  readonly #readOnly: boolean

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId, { looking: true })
    const account = connection.session.calendarAccounts.find(({ id }) => id === accountId)!
    this.#dav = new CalendarDav(connection, account)
    this.#readOnly = account.readOnly
  }

  /** Whether files can be added; a server that cannot be asked now is asked again the next time. */
  async writable(): Promise<boolean> {
    return this.#actions.isWritable && (await this.#keepsFiles())
  }

  async add(id: unknown, { name, type, bytes }: SentFile): Promise<EventDetail> {
    await this.#permit()
    if (this.#readOnly) throw new Failure(403, 'CALENDAR_PERMISSION', 'This calendar is read-only.')
    if (bytes.length === 0) throw new Failure(400, 'ATTACHMENT_EMPTY', 'Choose a file that is not empty.')
    if (bytes.length > ATTACHMENT_LIMIT) throw tooLarge()
    const path = await this.#dav.resource((await this.#event(id)).uid)
    const headers = {
      'content-type': TYPE.test(type) ? type : 'application/octet-stream',
      'content-disposition': `attachment; filename="${attachmentFileName(name)}"`,
    }
    const response = await this.#dav.request('POST', `${path}?action=attachment-add`, { headers, body: bytes })
    discard(response)
    if (response.status === 413) throw tooLarge()
    settle(response, 'The file could not be attached. Try again.')
    return this.#event(id)
  }

  async remove(id: unknown, linkId: unknown): Promise<EventDetail> {
    await this.#permit()
    const event = await this.#event(id)
    const attachment = event.attachments.find((each) => each.id === linkId)
    if (!attachment) return event
    if (!attachment.managedId)
      throw new Failure(
        400,
        'ATTACHMENT_NOT_MANAGED',
        'This attachment was added by another app and cannot be removed here.',
      )
    const path = await this.#dav.resource(event.uid)
    const action = `action=attachment-remove&managed-id=${attachment.managedId}`
    const response = await this.#dav.request('POST', `${path}?${action}`)
    discard(response)
    settle(response, 'The attachment could not be removed. Try again.')
    return this.#event(id)
  }

  async download(id: unknown, linkId: unknown): Promise<{ name: string; bytes: Buffer }> {
    const { name, url } = await this.#locate(id, linkId)
    const { server, authorization, fetcher } = this.#actions.calendars.connection
    const limits = { limit: ATTACHMENT_LIMIT + MARGIN, timeout: transferTimeout(ATTACHMENT_LIMIT, REQUEST_TIMEOUT) }
    try {
      const headers = { authorization: await authorization() }
      return { name: attachmentName(name), bytes: await fetchBytes(server, url, { headers }, fetcher, limits) }
    } catch (error) {
      // The files of an event lie among its owner's, where guests may not look.
      if (error instanceof Failure && error.upstreamStatus === 403) throw unavailable()
      throw error
    }
  }

  async #locate(id: unknown, linkId: unknown): Promise<EventAttachment & { url: string }> {
    const { calendars } = this.#actions
    const attachment = (await this.#event(id)).attachments.find((each) => each.id === linkId)
    if (!attachment?.internal) throw unavailable()
    const { list } = await calendars.readEvents([id])
    const links = list.find((event) => event.id === id)?.links
    const link = object(links) ? (links[attachment.id] as JsonObject | undefined) : undefined
    if (!link) throw unavailable()
    return { ...attachment, url: trustedUrl(calendars.connection.server, String(link.href)) }
  }

  async #permit(): Promise<void> {
    if (this.#actions.calendars.connection.server.mailActions !== true) this.#actions.permitWriting()
    if (!(await this.#keepsFiles()))
      throw new Failure(403, 'ATTACHMENTS_UNAVAILABLE', 'This server does not accept event attachments.')
  }

  async #keepsFiles(): Promise<boolean> {
    const keeps = keeping(this.#actions.calendars.connection.session)
    try {
      keeps.known ??= await this.#dav.keepsFiles()
      return keeps.known
    } catch {
      return false
    }
  }

  async #event(id: unknown): Promise<EventDetail> {
    const event = await this.#actions.calendars.event(id)
    if (event.uid) return event
    throw new Failure(404, 'EVENT_GONE', 'This event is no longer available. Refresh the calendar.')
  }
}

/** Only a plain yes is one: a redirect has done nothing. */
function settle({ ok, status }: Response, complaint: string): void {
  if (status === 412) throw changed()
  if (!ok) throw failed(complaint)
}

/** A name that fits into a header and that the server keeps as it is. */
export function attachmentFileName(name: string): string {
  const plain = name
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^ -~]|["\\/:*?<>|]/gu, '_')
  return (
    plain
      .trim()
      .slice(0, LONGEST_NAME)
      .replace(/^[_. ]+/, '')
      .replace(/(?<![_. ])[_. ]+$/, '') || 'attachment'
  )
}
