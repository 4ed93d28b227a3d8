import type { PublicAccount } from '../../../shared/accounts/session.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { type DavRequest, davRequest } from '../../jmap/dav-request.ts'
import { discard, readBody } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'
import { type ICalendar, parseIcalendar, stringifyIcalendar, unescaped, valueIn } from '../conversion/icalendar-text.ts'
import { type DavEntry, davEntries, escapeXml } from './dav-answers.ts'

const LARGEST_ANSWER = 10_485_760
/** Nobody waits long for the details of an event only to learn whether it can have files. */
const PATIENCE = 3000
const XML = '<?xml version="1.0" encoding="utf-8"?>'
const COLLECTIONS = `${XML}<D:propfind xmlns:D="DAV:"><D:prop><D:resourcetype/></D:prop></D:propfind>`

/**
 * The server compares parts of a text only, so it has to tell whose uid it found. It reads all events of a calendar for
 * that, unless it is told on which `day` this one begins.
 */
const searchFor = (uid: string, day?: Temporal.PlainDate) =>
  `${XML}<C:calendar-query xmlns:D="DAV:" xmlns:C="urn:ietf:params:xml:ns:caldav"><D:prop><D:getetag/>` +
  '<C:calendar-data><C:comp name="VCALENDAR"><C:comp name="VEVENT"><C:prop name="UID"/></C:comp></C:comp></C:calendar-data>' +
  '</D:prop><C:filter><C:comp-filter name="VCALENDAR"><C:comp-filter name="VEVENT">' +
  (day ? `<C:time-range start="${midnight(day, -1)}" end="${midnight(day, 2)}"/>` : '') +
  '<C:prop-filter name="UID">' +
  `<C:text-match collation="i;octet">${escapeXml(uid)}</C:text-match>` +
  '</C:prop-filter></C:comp-filter></C:comp-filter></C:filter></C:calendar-query>'

function midnight(day: Temporal.PlainDate, later: number): string {
  return `${day.add({ days: later }).toString().replaceAll('-', '')}T000000Z`
}

/** An event as it lies in calendar storage. */
export interface DavFile {
  path: string
  /** Names the version of the file. */
  etag: string
  calendar: ICalendar
}

/** The calendars of an account over CalDAV, by which alone events can have files. */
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
      return await davRequest(this.#connection, method, path, options)
    } catch (error) {
      if (error instanceof Failure) throw error
      throw new Failure(502, 'ATTACHMENT_UNREACHABLE', 'The calendar server could not be reached.')
    }
  }

  /** Whether events can have files here (RFC 8607). */
  async keepsFiles(): Promise<boolean> {
    const response = await this.request('OPTIONS', this.#home, { timeout: PATIENCE })
    discard(response)
    const offered = (response.headers.get('dav') ?? '').split(',').map((token) => token.trim().toLowerCase())
    return response.status < 400 && offered.includes('calendar-managed-attachments')
  }

  /** Whether the mail server itself tells the others of an event what happens to it (RFC 6638, section 3.2.10). */
  async isScheduled(uid: string, day: Temporal.PlainDate): Promise<boolean> {
    const response = await this.request('HEAD', await this.#placeOf(uid, day))
    discard(response)
    return response.status >= 400 || response.headers.has('schedule-tag')
  }

  async file(uid: string, day: Temporal.PlainDate): Promise<DavFile> {
    const path = await this.#placeOf(uid, day)
    const response = await this.request('GET', path)
    const content = String(await readBody(response, LARGEST_ANSWER))
    if (response.status !== 200) throw unavailable()
    return { path, etag: response.headers.get('etag') ?? '', calendar: parseIcalendar(content) }
  }

  /** Writes a file back. False when somebody else has changed it since it was read. */
  async replace({ path, etag, calendar }: DavFile): Promise<boolean> {
    const headers = { 'content-type': 'text/calendar; charset=utf-8', 'if-match': etag }
    const response = await this.request('PUT', path, { headers, body: stringifyIcalendar(calendar) })
    discard(response)
    if (response.status >= 400 && response.status !== 412) throw unavailable()
    return response.status !== 412
  }

  /** A series can have lost its first date. */
  async #placeOf(uid: string, day: Temporal.PlainDate): Promise<string> {
    return this.resource(uid, day).catch(() => this.resource(uid))
  }

  /** Where an event lies: the ids of one protocol say nothing in the other. */
  async resource(uid: string, day?: Temporal.PlainDate): Promise<string> {
    const listing = await this.#list('PROPFIND', this.#home, COLLECTIONS)
    if (!listing) throw unavailable()
    for (const { href } of listing.filter(({ isCalendar }) => isCalendar)) {
      const found = await this.#list('REPORT', href, searchFor(uid, day))
      const event = found?.find(({ calendar }) => hasUid(calendar, uid))
      if (event) return event.href
    }
    throw new Failure(404, 'EVENT_GONE', 'This event could not be found in calendar storage. Refresh the calendar.')
  }

  async #list(method: string, path: string, body: string): Promise<DavEntry[] | undefined> {
    const headers = { depth: '1', 'content-type': 'application/xml; charset=utf-8' }
    const response = await this.request(method, path, { headers, body })
    if (response.status === 207) return davEntries(String(await readBody(response, LARGEST_ANSWER)))
    discard(response)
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
