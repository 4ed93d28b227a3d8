import { overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import { type Reply, reply } from '../http.ts'
import type { Account } from '../store/account.ts'
import type { Calendar, CalendarEvent } from '../store/calendars.ts'
import { timeText } from '../store/clock.ts'
import type { Store } from '../store/store.ts'
import { namedByTime, storedEvent } from '../store/stored-event.ts'
import { readIcalendar } from './read-icalendar.ts'
import { isOrganizedBy } from './scheduling.ts'
import { icalendarOf } from './write-icalendar.ts'

export interface DavRequest {
  method: string
  url: URL
  headers: Record<string, unknown>
  body: Buffer
}

/** Files of events need an extension (RFC 8607) that Stalwart lacks: a switch turns it on. */
const MANAGED_TOKEN = 'calendar-managed-attachments'
const OFFERED =
  '1, 2, 3, access-control, extended-mkcol, calendar-access, calendar-auto-schedule, calendar-no-timezone, addressbook'
const NAMESPACES = 'xmlns:D="DAV:" xmlns:A="urn:ietf:params:xml:ns:caldav"'

/** The calendars of an account over CalDAV, as far as event files need them, and phones that write entries. */
export class CalDav {
  readonly #store: Store
  readonly #takesFiles: () => boolean
  readonly #files = new Map<string, { owner: Account; type: string; content: Buffer }>()

  constructor(store: Store, takesFiles: () => boolean) {
    this.#store = store
    this.#takesFiles = takesFiles
  }

  /** Nothing for what is neither a calendar nor a file of an event. */
  answer(user: Account, request: DavRequest): Reply | undefined {
    const { method, url, body } = request
    const [, , kind, login = '', collection = '', resource = ''] = url.pathname.split('/').map(decodeURIComponent)
    if (kind === 'file') return this.#file(user, url.pathname)
    const owner = this.#store.byLogin(login)
    if (kind !== 'cal' || !owner) return undefined
    if (method === 'OPTIONS')
      return reply(200, '', { dav: this.#takesFiles() ? `${OFFERED}, ${MANAGED_TOKEN}` : OFFERED })
    const open = owner.calendars.calendarsFor(user)
    if (method === 'PROPFIND') return listed(owner, open)
    const calendar = open.find((one) => pathName(owner, one) === collection)
    if (!calendar) return reply(404, '')
    if (method === 'PUT') return this.#put(owner, calendar, body.toString())
    if (method === 'REPORT') return found(owner, calendar, body.toString())
    const event = owner.calendars.events.get(resource.replace(/\.ics$/, ''))
    if (event && method === 'GET') return reply(200, fileOf(event), { etag: `"${event.id}"` })
    if (event && method === 'HEAD') return reply(200, '', event.isUnscheduled ? {} : { 'schedule-tag': '"1"' })
    return event && method === 'POST' ? this.#change(owner, event, request) : undefined
  }

  #put(owner: Account, calendar: Calendar, file: string): Reply {
    const { calendars } = owner
    const [entry, ...others] = readIcalendar(file) ?? []
    if (!entry) return reply(415, '')
    const now = timeText(this.#store.clock.now())
    const days = others.filter(({ uid, iCalendar }) => uid === entry.uid && iCalendar)
    const isOrigin = !entry.organizerCalendarAddress || isOrganizedBy(entry, owner)
    const content = withReadDays(storedEvent(entry, now, false))
    const written = { content, days, isFile: true, isOrigin }
    const known = calendars.events.all().find(({ content }) => content.uid === entry.uid)
    if (!known) calendars.addEvent({ ...written, calendarIds: new Set([calendar.id]) })
    else {
      Object.assign(known, written)
      calendars.events.changed(known.id)
    }
    return reply(known ? 204 : 201, '')
  }

  #change(owner: Account, event: CalendarEvent, { url, headers, body }: DavRequest): Reply {
    if (!this.#takesFiles()) return reply(412, '')
    const { links } = event.content
    const before = isObject(links) ? Object.entries(links) : []
    const action = url.searchParams.get('action')
    if (action === 'attachment-remove') {
      const folder = `/.attachments/${url.searchParams.get('managed-id')}/`
      return this.#keep(
        owner,
        event,
        before.filter(([, link]) => !String((link as JsonObject).href).includes(folder)),
      )
    }
    if (action !== 'attachment-add') return reply(400, '')
    const id = crypto.randomUUID().replaceAll('-', '')
    const name = /filename="([^"]*)"/.exec(String(headers['content-disposition']))?.[1] ?? 'file'
    const path = `/dav/file/${encodeURIComponent(owner.login)}/.attachments/${id}/${encodeURIComponent(name)}`
    const type = String(headers['content-type'] ?? 'application/octet-stream')
    this.#files.set(path, { owner, type, content: body })
    const link = { '@type': 'Link', href: new URL(path, url).href, contentType: type, size: body.length }
    return this.#keep(owner, event, [...before, [crypto.randomUUID(), link]])
  }

  #keep(owner: Account, event: CalendarEvent, links: [string, unknown][]): Reply {
    event.content = { ...event.content, links: Object.fromEntries(links) }
    owner.calendars.events.changed(event.id)
    return reply(201, '')
  }

  /** Event files lie among the owner's other files: whoever sees the event only may not read them. */
  #file(user: Account, path: string): Reply | undefined {
    const file = this.#files.get(path)
    if (!file) return undefined
    return file.owner === user ? reply(200, file.content, { 'content-type': file.type }) : reply(403, '')
  }
}

/** Dates of a series with times that take the whole day: their own file names them as it did, until somebody writes it anew. */
function withReadDays(content: JsonObject): JsonObject {
  const dates = Object.entries(overridesOf(content))
  if (content.showWithoutTime === true || !dates.some(([, patch]) => patch.showWithoutTime === true)) return content
  const read = dates.map(([date, patch]) => {
    return [date, patch.showWithoutTime === true ? { ...patch, iCalendar: namedByTime(date) } : patch]
  })
  return { ...content, recurrenceOverrides: Object.fromEntries(read) }
}

const pathName = ({ calendars }: Account, { id }: Calendar) =>
  calendars.calendars.all()[0]?.id === id ? 'default' : id
const homeOf = ({ login }: Account) => `/dav/cal/${encodeURIComponent(login)}/`
const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

function multistatus(responses: { href: string; properties: string }[]): Reply {
  const parts = responses.map(
    ({ href, properties }) =>
      `<D:response><D:href>${escaped(href)}</D:href><D:propstat><D:prop>${properties}</D:prop>` +
      '<D:status>HTTP/1.1 200 OK</D:status></D:propstat></D:response>',
  )
  const body = `<?xml version="1.0" encoding="UTF-8"?><D:multistatus ${NAMESPACES}>${parts.join('')}</D:multistatus>`
  return reply(207, body, { 'content-type': 'application/xml; charset=utf-8' })
}

function listed(owner: Account, calendars: Calendar[]): Reply {
  const entry = (href: string, type: string, name: string) => ({
    href,
    properties: `<D:resourcetype><D:collection/>${type}</D:resourcetype><D:displayname>${escaped(name)}</D:displayname>`,
  })
  return multistatus([
    entry(homeOf(owner), '', owner.displayName),
    ...calendars.map((calendar) =>
      entry(
        `${homeOf(owner)}${pathName(owner, calendar)}/`,
        '<A:calendar/>',
        owner.calendars.viewOf(calendar, owner).name,
      ),
    ),
  ])
}

/** A search by uid also finds those that only hold the text. */
function found(owner: Account, calendar: Calendar, query: string): Reply {
  const [, wanted = ''] = /text-match[^>]*>([^<]*)</.exec(query) ?? []
  const text = wanted.replace(/&(amp|lt|gt|quot|apos);/g, (_, name: string) => ENTITIES[name]!)
  const events = owner.calendars.events.all().filter(({ calendarIds, content }) => {
    return calendarIds.has(calendar.id) && content['@type'] === 'Event' && String(content.uid).includes(text)
  })
  return multistatus(
    events.map((event) => ({
      href: `${homeOf(owner)}${pathName(owner, calendar)}/${event.id}.ics`,
      properties: `<D:getetag>"${event.id}"</D:getetag><A:calendar-data><![CDATA[${fileOf(event)}]]></A:calendar-data>`,
    })),
  )
}

/** Only letters name a method. */
const fileOf = ({ content, days }: CalendarEvent) =>
  icalendarOf(content, 'PUBLISH', 0, days).replace('METHOD:PUBLISH\r\n', '')

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
