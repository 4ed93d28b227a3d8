import type { PublicAccount } from '../../../shared/accounts/session.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { type DavRequest, sendDavRequest } from '../../jmap/dav-request.ts'
import { discardBody, readBody } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'
import { type ICalendar, parseIcalendar, stringifyIcalendar, unescaped, valueIn } from '../conversion/icalendar-text.ts'
import { type DavEntry, davEntries, escapeXml } from './dav-listing.ts'

const MAX_RESPONSE_SIZE = 10_485_760
/** Short, because the details of an event wait for it. */
const OPTIONS_TIMEOUT_MS = 3000
const XML = '<?xml version="1.0" encoding="utf-8"?>'
const COLLECTIONS_QUERY = `${XML}<D:propfind xmlns:D="DAV:"><D:prop><D:resourcetype/></D:prop></D:propfind>`

/**
 * The server also finds uids that only contain the text, so it has to return them. It reads all events of a calendar
 * unless the query has a period.
 */
const searchByUid = (uid: string, startDay?: Temporal.PlainDate) =>
  `${XML}<C:calendar-query xmlns:D="DAV:" xmlns:C="urn:ietf:params:xml:ns:caldav"><D:prop><D:getetag/>` +
  '<C:calendar-data><C:comp name="VCALENDAR"><C:comp name="VEVENT"><C:prop name="UID"/></C:comp></C:comp></C:calendar-data>' +
  '</D:prop><C:filter><C:comp-filter name="VCALENDAR"><C:comp-filter name="VEVENT">' +
  (startDay ? `<C:time-range start="${midnight(startDay, -1)}" end="${midnight(startDay, 2)}"/>` : '') +
  '<C:prop-filter name="UID">' +
  `<C:text-match collation="i;octet">${escapeXml(uid)}</C:text-match>` +
  '</C:prop-filter></C:comp-filter></C:comp-filter></C:filter></C:calendar-query>'

function midnight(day: Temporal.PlainDate, offset: number): string {
  return `${day.add({ days: offset }).toString().replaceAll('-', '')}T000000Z`
}

/** The file in which the mail server stores an event. */
export interface DavFile {
  path: string
  /** Identifies the version of the file. */
  etag: string
  calendar: ICalendar
}

/** The calendars of an account over CalDAV. JMAP has no access to files of events, nor to how events are stored. */
export class CalendarDav {
  readonly #connection: JmapConnection
  readonly #home: string

  constructor(connection: JmapConnection, { name }: PublicAccount) {
    this.#connection = connection
    const owner = name.includes('@') ? name : connection.session.username
    this.#home = `/dav/cal/${encodeURIComponent(owner)}/`
  }

  async request(method: string, path: string, options?: DavRequest): Promise<Response> {
    try {
      return await sendDavRequest(this.#connection, method, path, options)
    } catch (error) {
      if (error instanceof Failure) throw error
      throw new Failure(502, 'ATTACHMENT_UNREACHABLE', 'The calendar server could not be reached.')
    }
  }

  /** Whether the server supports files in events (RFC 8607). */
  async supportsAttachments(): Promise<boolean> {
    const response = await this.request('OPTIONS', this.#home, { timeout: OPTIONS_TIMEOUT_MS })
    discardBody(response)
    const capabilities = (response.headers.get('dav') ?? '').split(',').map((token) => token.trim().toLowerCase())
    return response.status < 400 && capabilities.includes('calendar-managed-attachments')
  }

  /** Whether the mail server itself notifies the participants of an event (RFC 6638, section 3.2.10). */
  async sendsSchedulingMail(uid: string, day: Temporal.PlainDate): Promise<boolean> {
    const response = await this.request('HEAD', await this.#findEventNear(uid, day))
    discardBody(response)
    return response.status >= 400 || response.headers.has('schedule-tag')
  }

  async file(uid: string, day: Temporal.PlainDate): Promise<DavFile> {
    const path = await this.#findEventNear(uid, day)
    const response = await this.request('GET', path)
    const content = String(await readBody(response, MAX_RESPONSE_SIZE))
    if (response.status !== 200) throw unavailable()
    return { path, etag: response.headers.get('etag') ?? '', calendar: parseIcalendar(content) }
  }

  /** Writes a file. Returns false if it has been changed since it was read. */
  async replace({ path, etag, calendar }: DavFile): Promise<boolean> {
    const headers = { 'content-type': 'text/calendar; charset=utf-8', 'if-match': etag }
    const response = await this.request('PUT', path, { headers, body: stringifyIcalendar(calendar) })
    discardBody(response)
    if (response.status >= 400 && response.status !== 412) throw unavailable()
    return response.status !== 412
  }

  /** Searches the whole calendar if necessary, because the first occurrence of a series may be excluded. */
  async #findEventNear(uid: string, day: Temporal.PlainDate): Promise<string> {
    return this.resource(uid, day).catch(() => this.resource(uid))
  }

  /** Returns the path of an event. It can't be derived from its JMAP id. */
  async resource(uid: string, day?: Temporal.PlainDate): Promise<string> {
    const resources = await this.#list('PROPFIND', this.#home, COLLECTIONS_QUERY)
    if (!resources) throw unavailable()
    for (const { href } of resources.filter(({ isCalendar }) => isCalendar)) {
      const matches = await this.#list('REPORT', href, searchByUid(uid, day))
      const event = matches?.find(({ calendar }) => hasUid(calendar, uid))
      if (event) return event.href
    }
    throw new Failure(404, 'EVENT_GONE', 'This event could not be found in calendar storage. Refresh the calendar.')
  }

  async #list(method: string, path: string, body: string): Promise<DavEntry[] | undefined> {
    const headers = { depth: '1', 'content-type': 'application/xml; charset=utf-8' }
    const response = await this.request(method, path, { headers, body })
    if (response.status === 207) return davEntries(String(await readBody(response, MAX_RESPONSE_SIZE)))
    discardBody(response)
    if (response.status === 401) throw new Failure(401, 'SESSION_EXPIRED', 'Your sign-in expired. Connect again.')
    return undefined
  }
}

const unavailable = () =>
  new Failure(502, 'ATTACHMENT_UNAVAILABLE', 'The calendar storage could not be read or written.')

function hasUid(calendar: string, uid: string): boolean {
  try {
    return parseIcalendar(calendar).entries.some((entry) => unescaped(valueIn(entry, 'UID') ?? '') === uid)
  } catch {
    return false
  }
}
