/*
 * Answers CalDAV requests for the calendars of an account, from listing and searching to writing
 * events and their attachments. `handle` takes the path apart, finds the owner and the calendars
 * that the user can see, and passes the request on by its method. Events are kept in the owner's
 * store, and each change to them is recorded there. The content of attachments is kept in a map of
 * this class, while the events only have links to it.
 */
import { overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { type Reply, reply } from '../http.ts'
import type { Account } from '../store/account.ts'
import type { Calendar, CalendarEvent } from '../store/calendars.ts'
import { formatTime } from '../store/clock.ts'
import type { Store } from '../store/store.ts'
import { recurrenceIdFileForm, toStoredEvent } from '../store/stored-event.ts'
import { isOrganizedBy } from './participants.ts'
import { readIcalendar } from './read-icalendar.ts'
import { icalendarOf } from './write-icalendar.ts'

export interface DavRequest {
  method: string
  url: URL
  headers: Record<string, unknown>
  body: Buffer
}

/** Attachments of events need an extension (RFC 8607) that Stalwart lacks. A switch turns it on. */
const MANAGED_TOKEN = 'calendar-managed-attachments'
const DAV_FEATURES =
  '1, 2, 3, access-control, extended-mkcol, calendar-access, calendar-auto-schedule, calendar-no-timezone, addressbook'
const NAMESPACES = 'xmlns:D="DAV:" xmlns:A="urn:ietf:params:xml:ns:caldav"'

/** The calendars of an account over CalDAV, as far as attachments of events and phones need them. */
export class CalDav {
  readonly #store: Store
  /**
   * This is a function because it is called for each request that depends on it, so the switch can
   * change while the server runs.
   */
  readonly #acceptsAttachments: () => boolean
  /**
   * The keys are URL paths in their encoded form, as `#getFile` looks them up without decoding.
   */
  readonly #files = new Map<string, { owner: Account; type: string; content: Buffer }>()

  constructor(store: Store, acceptsAttachments: () => boolean) {
    this.#store = store
    this.#acceptsAttachments = acceptsAttachments
  }

  /** Returns undefined for paths that belong neither to a calendar nor to an attachment. */
  handle(user: Account, request: DavRequest): Reply | undefined {
    const { method, url, body } = request
    const [, , kind, login = '', collection = '', resource = ''] = url.pathname.split('/').map(decodeURIComponent)
    if (kind === 'file') return this.#getFile(user, url.pathname)
    const owner = this.#store.findByLogin(login)
    if (kind !== 'cal' || !owner) return undefined
    if (method === 'OPTIONS')
      return reply(200, '', { dav: this.#acceptsAttachments() ? `${DAV_FEATURES}, ${MANAGED_TOKEN}` : DAV_FEATURES })
    const visible = owner.calendars.calendarsFor(user)
    // This comes before the calendar is looked up, so the response is the whole list, whatever
    // follows the login in the path.
    if (method === 'PROPFIND') return listCalendars(owner, visible)
    // A calendar that the user can't see gets the same response as one that doesn't exist.
    const calendar = visible.find((one) => pathName(owner, one) === collection)
    if (!calendar) return reply(404, '')
    if (method === 'PUT') return this.#putEvent(owner, calendar, body.toString())
    if (method === 'REPORT') return searchEvents(owner, calendar, body.toString())
    const event = owner.calendars.events.get(resource.replace(/\.ics$/, ''))
    if (event && method === 'GET') return reply(200, eventFile(event), { etag: `"${event.id}"` })
    if (event && method === 'HEAD') return reply(200, '', event.isUnscheduled ? {} : { 'schedule-tag': '"1"' })
    return event && method === 'POST' ? this.#changeAttachments(owner, event, request) : undefined
  }

  /**
   * The uid in the file decides whether an event is created or replaced. The file name in the URL
   * has no influence.
   */
  #putEvent(owner: Account, calendar: Calendar, file: string): Reply {
    const { calendars } = owner
    const [entry, ...others] = readIcalendar(file) ?? []
    if (!entry) return reply(415, '')
    const now = formatTime(this.#store.clock.now())
    const dateExceptions = others.filter(({ uid, iCalendar }) => uid === entry.uid && iCalendar)
    // An event without an organizer counts as the owner's. `applyCancellation` changes only events
    // where this is false.
    const isOrigin = !entry.organizerCalendarAddress || isOrganizedBy(entry, owner)
    const content = withFileRecurrenceIds(toStoredEvent(entry, now, false))
    // The match extends from the first BEGIN to the last END, so several time zones are kept as
    // one block. `eventFile` inserts it again.
    const timeZones = /BEGIN:VTIMEZONE.*END:VTIMEZONE\r\n/s.exec(file)?.[0] ?? ''
    const changes = { content, dateExceptions, isUnchangedFile: true, isOrigin, timeZones }
    const existing = calendars.events.all().find(({ content }) => content.uid === entry.uid)
    if (!existing) calendars.addEvent({ ...changes, calendarIds: new Set([calendar.id]) })
    else {
      // `changes` has no `calendarIds`, so an existing event stays in its calendars.
      Object.assign(existing, changes)
      calendars.events.recordUpdate(existing.id)
    }
    return reply(existing ? 204 : 201, '')
  }

  #changeAttachments(owner: Account, event: CalendarEvent, { url, headers, body }: DavRequest): Reply {
    if (!this.#acceptsAttachments()) return reply(412, '')
    const { links } = event.content
    const currentLinks = isObject(links) ? Object.entries(links) : []
    const action = url.searchParams.get('action')
    if (action === 'attachment-remove') {
      // The slashes around the id make it match as a whole segment of the path that was created
      // when the attachment was added.
      const folder = `/.attachments/${url.searchParams.get('managed-id')}/`
      return this.#saveLinks(
        owner,
        event,
        currentLinks.filter(([, link]) => !String((link as JsonObject).href).includes(folder)),
      )
    }
    if (action !== 'attachment-add') return reply(400, '')
    const id = crypto.randomUUID().replaceAll('-', '')
    const name = /filename="([^"]*)"/.exec(String(headers['content-disposition']))?.[1] ?? 'file'
    // Encoding keeps a slash in the file name from adding a segment. The path is both the key of
    // the map and part of the link, so the two must stay the same.
    const path = `/dav/file/${encodeURIComponent(owner.login)}/.attachments/${id}/${encodeURIComponent(name)}`
    const type = String(headers['content-type'] ?? 'application/octet-stream')
    this.#files.set(path, { owner, type, content: body })
    const link = { '@type': 'Link', href: new URL(path, url).href, contentType: type, size: body.length }
    // A new random key keeps the link from replacing another one.
    return this.#saveLinks(owner, event, [...currentLinks, [crypto.randomUUID(), link]])
  }

  /**
   * Replaces all links of the event, so callers have to pass those that remain as well.
   */
  #saveLinks(owner: Account, event: CalendarEvent, links: [string, unknown][]): Reply {
    event.content = { ...event.content, links: Object.fromEntries(links) }
    owner.calendars.events.recordUpdate(event.id)
    return reply(201, '')
  }

  /** The attachments of events are among the owner's files. Users who can only see the event can't read them. */
  #getFile(user: Account, path: string): Reply | undefined {
    const file = this.#files.get(path)
    if (!file) return undefined
    // Another user gets a 403 for an existing file, whereas an unknown path results in undefined.
    return file.owner === user ? reply(200, file.content, { 'content-type': file.type }) : reply(403, '')
  }
}

/**
 * The all-day occurrences of a series with times keep the RECURRENCE-ID of their file until the event is written again.
 */
function withFileRecurrenceIds(content: JsonObject): JsonObject {
  const dates = Object.entries(overridesOf(content))
  // Only a series with times that has at least one all-day override needs the change. Other
  // content is returned as it is.
  if (content.showWithoutTime === true || !dates.some(([, patch]) => patch.showWithoutTime === true)) return content
  const overrides = dates.map(([recurrenceId, patch]) => {
    return [
      recurrenceId,
      patch.showWithoutTime === true ? { ...patch, iCalendar: recurrenceIdFileForm(recurrenceId) } : patch,
    ]
  })
  return { ...content, recurrenceOverrides: Object.fromEntries(overrides) }
}

/**
 * The first calendar of an account is called "default" in paths, and the others go by their id.
 * `handle` compares with this name, so links must be created with it too.
 */
const pathName = ({ calendars }: Account, { id }: Calendar) =>
  calendars.calendars.all()[0]?.id === id ? 'default' : id
const homePath = ({ login }: Account) => `/dav/cal/${encodeURIComponent(login)}/`
/**
 * The ampersand has to be first. Otherwise "<" would become "&lt;" and then "&amp;lt;".
 */
const escapeXml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/**
 * `properties` is inserted as XML, so callers have to escape the text in it. Only `href` is
 * escaped here.
 */
function multistatus(responses: { href: string; properties: string }[]): Reply {
  const parts = responses.map(
    ({ href, properties }) =>
      `<D:response><D:href>${escapeXml(href)}</D:href><D:propstat><D:prop>${properties}</D:prop>` +
      '<D:status>HTTP/1.1 200 OK</D:status></D:propstat></D:response>',
  )
  const body = `<?xml version="1.0" encoding="UTF-8"?><D:multistatus ${NAMESPACES}>${parts.join('')}</D:multistatus>`
  return reply(207, body, { 'content-type': 'application/xml; charset=utf-8' })
}

function listCalendars(owner: Account, calendars: Calendar[]): Reply {
  const entry = (href: string, type: string, name: string) => ({
    href,
    properties: `<D:resourcetype><D:collection/>${type}</D:resourcetype><D:displayname>${escapeXml(name)}</D:displayname>`,
  })
  return multistatus([
    entry(homePath(owner), '', owner.displayName),
    ...calendars.map((calendar) =>
      entry(
        `${homePath(owner)}${pathName(owner, calendar)}/`,
        '<A:calendar/>',
        owner.calendars.viewOf(calendar, owner).name,
      ),
    ),
  ])
}

/** Returns the events whose uid contains the text of a query, even if it isn't the whole uid. */
function searchEvents(owner: Account, calendar: Calendar, query: string): Reply {
  const [, pattern = ''] = /text-match[^>]*>([^<]*)</.exec(query) ?? []
  // All entities are replaced in one pass, so "&amp;lt;" correctly becomes "&lt;" and not "<".
  const text = pattern.replace(/&(amp|lt|gt|quot|apos);/g, (_, name: string) => ENTITIES[name]!)
  const events = owner.calendars.events.all().filter(({ calendarIds, content }) => {
    return calendarIds.has(calendar.id) && content['@type'] === 'Event' && String(content.uid).includes(text)
  })
  // CDATA lets the calendar file contain "&" and "<" without escaping. The name in `href` is the
  // id of the event, by which `handle` finds it again.
  return multistatus(
    events.map((event) => ({
      href: `${homePath(owner)}${pathName(owner, calendar)}/${event.id}.ics`,
      properties: `<D:getetag>"${event.id}"</D:getetag><A:calendar-data><![CDATA[${eventFile(event)}]]></A:calendar-data>`,
    })),
  )
}

/** Only messages have a METHOD. */
const eventFile = ({ content, dateExceptions, timeZones = '' }: CalendarEvent) =>
  icalendarOf(content, 'PUBLISH', 0, dateExceptions).replace('METHOD:PUBLISH\r\n', timeZones)

/**
 * These are the names that the expression in `searchEvents` matches. A name that is added there
 * needs an entry here.
 */
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
