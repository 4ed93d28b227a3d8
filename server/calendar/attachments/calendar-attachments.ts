/*
 * Adds files to calendar events, removes them and downloads them. Changes go over WebDAV: the
 * event is read for its UID, the UID leads to the path of its resource, and a POST to that path
 * adds or removes the file. Afterwards the event is read again, so callers get the attachments as
 * the server now lists them. Downloads need no WebDAV path, but follow the link in the event, and
 * they work without the permission checks that come before each change.
 */
import type { EventAttachment, EventDetail } from '../../../shared/calendar/calendar.ts'
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import { attachmentName } from '../../jmap/attachment-name.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { discardBody, fetchBytes, REQUEST_TIMEOUT_MS, trustedUrl } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'
import { CalendarDav } from '../reading/calendar-dav.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'

/** In bytes: a download may be a little larger than the file that was uploaded. */
const DOWNLOAD_MARGIN = 1_048_576
/**
 * Matches a type without parameters. A value such as `text/plain; charset=utf-8` doesn't match and
 * is sent as `application/octet-stream`.
 */
const MEDIA_TYPE = /^[\w.+-]+\/[\w.+-]+$/
/**
 * In characters, which are also bytes here, since the name is cut after it has been reduced to
 * ASCII.
 */
const MAX_NAME_LENGTH = 120

/** Caches whether the mail server can store files for events. */
const fileSupport = perSignIn((): { isSupported?: boolean } => ({}))

/**
 * Name and type are taken as the uploader gave them. Only `add()` turns them into values that fit
 * into headers.
 */
interface UploadedFile {
  name: string
  type: string
  bytes: Buffer<ArrayBuffer>
}

const changed = () => new Failure(409, 'CALENDAR_CHANGED', 'The event changed on another device. Try again.')
export const tooLarge = () => new Failure(413, 'ATTACHMENT_TOO_LARGE', 'Event attachments can be up to 25 MB.')
const failed = (message: string) => new Failure(502, 'ATTACHMENT_FAILED', message)
const unavailable = () => new Failure(404, 'DOWNLOAD_UNAVAILABLE', 'This attachment is no longer available.')

/** Adds, removes and downloads the attachments of events. */
export class CalendarAttachments {
  readonly #actions: CalendarActions
  readonly #dav: CalendarDav
  readonly #readOnly: boolean

  constructor(connection: JmapConnection, accountId: unknown) {
    // Downloads must work on a read-only connection, so it is accepted here and changes are
    // checked in `#checkPermissions()`.
    this.#actions = new CalendarActions(connection, accountId, { allowReadOnly: true })
    // The line above throws for an unknown account, so this search finds one. The order of the two
    // must stay.
    const account = connection.session.calendarAccounts.find(({ id }) => id === accountId)!
    this.#dav = new CalendarDav(connection, account)
    this.#readOnly = account.readOnly
  }

  /** Whether files can be added. False if the server does not respond, which is tried again next time. */
  async writable(): Promise<boolean> {
    return this.#actions.isWritable && (await this.#supportsFiles())
  }

  async add(id: unknown, { name, type, bytes }: UploadedFile): Promise<EventDetail> {
    await this.#checkPermissions()
    if (this.#readOnly) throw new Failure(403, 'CALENDAR_PERMISSION', 'This calendar is read-only.')
    // The size is checked before the event is read, so an unsuitable file causes no search for the
    // event.
    if (bytes.length === 0) throw new Failure(400, 'ATTACHMENT_EMPTY', 'Choose a file that is not empty.')
    if (bytes.length > ATTACHMENT_LIMIT) throw tooLarge()
    const path = await this.#dav.resource((await this.#event(id)).uid)
    const headers = {
      'content-type': MEDIA_TYPE.test(type) ? type : 'application/octet-stream',
      'content-disposition': `attachment; filename="${attachmentFileName(name)}"`,
    }
    const response = await this.#dav.request('POST', `${path}?action=attachment-add`, { headers, body: bytes })
    // The content of the answer isn't needed. It is discarded before the checks, so that this also
    // happens when they throw.
    discardBody(response)
    // Must come before `checkResponse()`, which would report this status as a general failure.
    if (response.status === 413) throw tooLarge()
    checkResponse(response, 'The file could not be attached. Try again.')
    return this.#event(id)
  }

  async remove(id: unknown, linkId: unknown): Promise<EventDetail> {
    await this.#checkPermissions()
    const event = await this.#event(id)
    const attachment = event.attachments.find((each) => each.id === linkId)
    // The attachment is already gone, for example after a repeated request. That is the desired
    // result, so it isn't an error.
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
    discardBody(response)
    checkResponse(response, 'The attachment could not be removed. Try again.')
    return this.#event(id)
  }

  async download(id: unknown, linkId: unknown): Promise<{ name: string; bytes: Buffer }> {
    const { name, url } = await this.#locate(id, linkId)
    const { server, authorization, fetcher } = this.#actions.calendars.connection
    // The time limit is based on the largest file allowed, not on the size of this one.
    const limits = {
      limit: ATTACHMENT_LIMIT + DOWNLOAD_MARGIN,
      timeout: transferTimeout(ATTACHMENT_LIMIT, REQUEST_TIMEOUT_MS),
    }
    try {
      const headers = { authorization: await authorization() }
      return { name: attachmentName(name), bytes: await fetchBytes(server, url, { headers }, fetcher, limits) }
    } catch (error) {
      // The files are stored in the account of the organizer, which guests can't access.
      if (error instanceof Failure && error.upstreamStatus === 403) throw unavailable()
      throw error
    }
  }

  /**
   * Reads the event twice: `event()` tells the name and whether the file is internal, but its
   * `url` is null for internal files. The address comes from the links of the unprocessed event,
   * under the same ID.
   */
  async #locate(id: unknown, linkId: unknown): Promise<EventAttachment & { url: string }> {
    const { calendars } = this.#actions
    const attachment = (await this.#event(id)).attachments.find((each) => each.id === linkId)
    if (!attachment?.internal) throw unavailable()
    const { list } = await calendars.readEvents([id])
    const links = list.find((event) => event.id === id)?.links
    const link = isObject(links) ? (links[attachment.id] as JsonObject | undefined) : undefined
    if (!link) throw unavailable()
    // The address is part of the event data, and `download()` sends the authorization header to
    // it. So it has to pass `trustedUrl()` first.
    return { ...attachment, url: trustedUrl(calendars.connection.server, String(link.href)) }
  }

  async #checkPermissions(): Promise<void> {
    // On a read-only connection this throws `CALENDAR_READ_ONLY`, before the server is asked what
    // it supports.
    if (this.#actions.calendars.connection.server.mailActions !== true) this.#actions.checkWritable()
    if (!(await this.#supportsFiles()))
      throw new Failure(403, 'ATTACHMENTS_UNAVAILABLE', 'This server does not accept event attachments.')
  }

  async #supportsFiles(): Promise<boolean> {
    // Instances with the same session share this object, so a later request doesn't have to ask
    // the server again.
    const support = fileSupport(this.#actions.calendars.connection.session)
    try {
      // A `false` is kept as well, since `??=` only replaces a missing value. If the call throws,
      // nothing is assigned.
      support.isSupported ??= await this.#dav.supportsAttachments()
      return support.isSupported
    } catch {
      return false
    }
  }

  /**
   * Reads an event that must exist. One without a UID counts as gone, and changes couldn't find
   * its WebDAV resource anyway.
   */
  async #event(id: unknown): Promise<EventDetail> {
    const event = await this.#actions.calendars.event(id)
    if (event.uid) return event
    throw new Failure(404, 'EVENT_GONE', 'This event is no longer available. Refresh the calendar.')
  }
}

/** Throws unless the request succeeded. A redirect is a failure, too: nothing has been changed. */
function checkResponse({ ok, status }: Response, complaint: string): void {
  // Has to be checked first, since 412 is not `ok` either and would be reported as a general
  // failure.
  if (status === 412) throw changed()
  if (!ok) throw failed(complaint)
}

/** Returns a name that fits into a header and that the server does not change. */
export function attachmentFileName(name: string): string {
  // NFKD splits accented letters, so `é` becomes `e` and a mark that is removed. Anything else
  // outside printable ASCII, and characters that are special in paths or quotes, become
  // underscores. With the `u` flag an emoji is replaced by one underscore instead of two.
  const plain = name
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^ -~]|["\\/:*?<>|]/gu, '_')
  // The end is stripped after the cut, because the cut can leave a space or dot there. The
  // lookbehind lets a match begin only at the start of such a run, so a long run inside the name
  // isn't scanned again from each of its characters.
  return (
    plain
      .trim()
      .slice(0, MAX_NAME_LENGTH)
      .replace(/^[_. ]+/, '')
      .replace(/(?<![_. ])[_. ]+$/, '') || 'attachment'
  )
}
