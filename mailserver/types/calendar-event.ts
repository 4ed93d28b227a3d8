import { overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import { occurrenceId, readEventId } from '../calendar/occurrence-id.ts'
import { isUtc, type Occurrence, occurrencesOf, spanOf } from '../calendar/occurrences.ts'
import { parseCalendarFiles } from '../calendar/parse-files.ts'
import { ruleText } from '../calendar/write-icalendar.ts'
import { changesOf } from '../protocol/changes.ts'
import { accountOf, type Context, type DataType } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { page, queryChanges } from '../protocol/query.ts'
import type { Account } from '../store/account.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { EVENT_MEMBERS, isUnambiguous, shownEvent } from '../store/stored-event.ts'
import { findEvents } from './calendar-event-query.ts'
import { setEvents } from './calendar-event-set.ts'

/** What a get finds under an id: an event, or one date of it from an expanded query. */
interface Found {
  id: string
  event: CalendarEvent
  occurrence?: Occurrence
}

function find(visible: ReadonlyMap<string, CalendarEvent>, id: string, standard: boolean): Found | undefined {
  const named = readEventId(id)
  const event = named && visible.get(named.eventId)
  if (!event || named.index === undefined) return event && { id, event }
  const occurrence = occurrencesOf(event, standard)[named.index]
  return occurrence && { id, event, occurrence }
}

export const calendarEvent: DataType = {
  name: 'CalendarEvent',
  methods: {
    get(args, context) {
      const account = accountOf(args, context)
      const events = account.calendars.eventsFor(context.user)
      const visible = new Map(events.map((event) => [event.id, event]))
      const reader = typeof args.timeZone === 'string' ? args.timeZone : 'Etc/UTC'
      const isNamed = Array.isArray(args.properties)
      const answer = getObjects(args, context, {
        find: (id) => find(visible, id, context.standard),
        all: () => events.map((event) => ({ id: event.id, event })),
        defaults: defaultMembers(context),
        value(found, property) {
          const value = propertyOf(found, property, context, reader, isNamed)
          return isNamed ? value : withoutFileForm(value)
        },
      })
      return { accountId: account.id, state: account.journal.state('CalendarEvent'), ...answer }
    },
    changes: changesOf('CalendarEvent'),
    query(args, context) {
      const account = accountOf(args, context)
      const queryState = account.journal.state('CalendarEvent')
      return {
        accountId: account.id,
        queryState,
        canCalculateChanges: true,
        ...page(args, idsOf(account, args, context)),
      }
    },
    queryChanges(args, context) {
      const account = accountOf(args, context)
      return queryChanges(account, 'CalendarEvent', args, idsOf(account, args, context))
    },
    set: setEvents,
    parse: parseCalendarFiles,
  },
}

function defaultMembers({ standard, switches }: Context): string[] {
  const ownFlag = standard && !switches.hidesDefaultAlertFlag ? ['useDefaultAlerts'] : []
  return [...EVENT_MEMBERS.filter((name) => name !== 'iCalendar'), 'calendarIds', 'isDraft', 'isOrigin', ...ownFlag]
}

function idsOf(account: Account, args: JsonObject, context: Context): string[] {
  return findEvents(account, args, context).map(({ event, index }) =>
    index === undefined ? event.id : occurrenceId(event, index),
  )
}

function propertyOf(found: Found, property: string, context: Context, reader: string, isNamed: boolean): unknown {
  const { id, event, occurrence } = found
  const shown = shownEvent(event.content, context.standard)
  const content = context.switches.hidesTaskRules ? withHiddenRule(shown) : shown
  switch (property) {
    case 'id':
      return id
    case 'baseEventId':
      return event.id
    case 'calendarIds':
      return Object.fromEntries([...event.calendarIds].map((calendarId) => [calendarId, true]))
    case 'isDraft':
    case 'isOrigin':
      return event[property]
    case 'useDefaultAlerts':
      // Without a flag of its own the server calls all events so.
      return context.standard ? content.useDefaultAlerts === true : true
    case 'mayInviteSelf':
    case 'mayInviteOthers':
    case 'hideAttendees':
      return false
    case 'utcStart':
    case 'utcEnd': {
      const only = occurrence ?? occurrencesOf(event, context.standard)[0]
      if (!only) return undefined
      const { from, to } = spanOf(only, reader)
      return new Date(property === 'utcStart' ? from : to).toISOString().replace('.000', '')
    }
    case 'alerts':
      return isNamed ? withFileForm((occurrence?.members ?? content).alerts) : (occurrence?.members ?? content).alerts
    default:
      return occurrence ? occurrenceMember(occurrence, property, context.standard, reader) : content[property]
  }
}

/** A task that is only due, with its rule in the form of the file alone. */
function withHiddenRule(content: JsonObject): JsonObject {
  const { recurrenceRule, recurrenceOverrides, ...rest } = content
  if (content['@type'] !== 'Task' || content.start || !isObject(recurrenceRule)) return content
  const excluded = Object.entries(overridesOf({ recurrenceOverrides })).filter(([, patch]) => patch.excluded)
  const zone = typeof content.timeZone === 'string' ? { tzid: content.timeZone } : {}
  const properties = [
    ['rrule', {}, 'unknown', ruleText(recurrenceRule)],
    ...excluded.map(([date]) => ['exdate', zone, 'unknown', date.replace(/[-:]/g, '')]),
  ]
  return { ...rest, iCalendar: { name: 'vtodo', properties } }
}

const TIMES = ['start', 'timeZone', 'recurrenceId', 'recurrenceIdTimeZone']

/** Every date has a zone here, all-day ones too; they do not say that they are all-day. */
function occurrenceMember(found: Occurrence, property: string, standard: boolean, reader: string): unknown {
  const occurrence = standard ? found : onToldClock(found, reader)
  const { recurrenceId, start, zone, seriesZone, duration, members } = occurrence
  const shownZone = standard ? zone : (zone ?? reader)
  // A date in the hour that comes twice is told in UTC alone.
  const isTimed = standard || zone === undefined || isUnambiguous(start, zone)
  if (!isTimed && TIMES.includes(property)) return undefined
  switch (property) {
    case 'start':
      return start
    case 'duration':
      return members['@type'] === 'Task' && duration === 'PT0S' ? undefined : duration
    case 'timeZone':
      return shownZone
    case 'recurrenceId':
      return recurrenceId
    case 'recurrenceIdTimeZone':
      return recurrenceId && (standard ? seriesZone : shownZone)
    case 'showWithoutTime':
      return standard ? members[property] : undefined
    default:
      return members[property]
  }
}

/** What is in UTC is told on the clock of whoever reads it, and what ends in another zone on the clock there. */
function onToldClock(date: Occurrence, reader: string): Occurrence {
  const { recurrenceId, start, zone, members } = date
  const told = isUtc(zone) ? reader : members.endTimeZone
  if (!zone || typeof told !== 'string') return date
  const there = (time: string) => {
    const moved = Temporal.PlainDateTime.from(time).toZonedDateTime(zone).withTimeZone(told)
    return moved.toPlainDateTime().toString({ smallestUnit: 'second' })
  }
  return { ...date, start: there(start), recurrenceId: recurrenceId && there(recurrenceId), zone: told }
}

/** How members stand in a file is told with those alone that are asked for by name. */
function withoutFileForm(value: unknown): unknown {
  if (!isObject(value)) return value
  const members = Object.entries(value).filter(([name]) => name !== 'iCalendar')
  return Object.fromEntries(members.map(([name, member]) => [name, withoutFileForm(member)]))
}

/** How an alert at a fixed time stands in iCalendar comes along when alerts are asked for by name. */
function withFileForm(alerts: unknown): unknown {
  if (!alerts) return undefined
  const iCalendar = { convertedProperties: { trigger: { parameters: { value: 'DATE-TIME' } } }, name: 'valarm' }
  const entries = Object.entries(alerts as Record<string, JsonObject>)
  const hasTime = ({ trigger }: JsonObject) => (trigger as JsonObject | undefined)?.['@type'] === 'AbsoluteTrigger'
  return Object.fromEntries(entries.map(([id, alert]) => [id, hasTime(alert) ? { ...alert, iCalendar } : alert]))
}
