import { overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { occurrenceId, parseEventId } from '../calendar/occurrence-id.ts'
import { isUtc, type Occurrence, occurrencesOf, spanOf } from '../calendar/occurrences.ts'
import { parseCalendarFiles } from '../calendar/parse-calendar-files.ts'
import { writeRule } from '../calendar/write-icalendar.ts'
import { changesMethod } from '../protocol/changes.ts'
import { type Context, type DataType, requireAccount } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { queryChangesMethod, queryMethod } from '../protocol/query.ts'
import type { Account } from '../store/account.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { EVENT_MEMBERS, isUnambiguous, toClientEvent } from '../store/stored-event.ts'
import { findEvents } from './calendar-event-query.ts'
import { setEvents } from './calendar-event-set.ts'

/** What an id refers to: an event, or an occurrence from an expanded query. */
interface EventOrOccurrence {
  id: string
  event: CalendarEvent
  occurrence?: Occurrence
}

function findEvent(
  visible: ReadonlyMap<string, CalendarEvent>,
  id: string,
  isStandard: boolean,
): EventOrOccurrence | undefined {
  const parsedId = parseEventId(id)
  const event = parsedId && visible.get(parsedId.eventId)
  if (!event || parsedId.index === undefined) return event && { id, event }
  const occurrence = occurrencesOf(event, isStandard)[parsedId.index]
  return occurrence && { id, event, occurrence }
}

export const calendarEvent: DataType = {
  name: 'CalendarEvent',
  methods: {
    get(args, context) {
      const account = requireAccount(args, context)
      const events = account.calendars.eventsFor(context.user)
      const visible = new Map(events.map((event) => [event.id, event]))
      const readerTimeZone = typeof args.timeZone === 'string' ? args.timeZone : 'Etc/UTC'
      const hasNamedProperties = Array.isArray(args.properties)
      const result = getObjects(args, context, {
        find: (id) => findEvent(visible, id, context.isStandard),
        all: () => events.map((event) => ({ id: event.id, event })),
        defaults: defaultMembers(context),
        value(item, property) {
          const value = propertyOf(item, property, context, readerTimeZone, hasNamedProperties)
          return hasNamedProperties ? value : withoutFileForm(value)
        },
      })
      return { accountId: account.id, state: account.journal.state('CalendarEvent'), ...result }
    },
    changes: changesMethod('CalendarEvent'),
    query: queryMethod('CalendarEvent', idsOf),
    queryChanges: queryChangesMethod('CalendarEvent', idsOf),
    set: setEvents,
    parse: parseCalendarFiles,
  },
}

function defaultMembers({ isStandard, switches }: Context): string[] {
  const alertFlag = isStandard && !switches.hidesDefaultAlertFlag ? ['useDefaultAlerts'] : []
  return [...EVENT_MEMBERS.filter((name) => name !== 'iCalendar'), 'calendarIds', 'isDraft', 'isOrigin', ...alertFlag]
}

function idsOf(account: Account, args: JsonObject, context: Context): string[] {
  return findEvents(account, args, context).map(({ event, index }) =>
    index === undefined ? event.id : occurrenceId(event, index),
  )
}

function propertyOf(
  item: EventOrOccurrence,
  property: string,
  context: Context,
  readerTimeZone: string,
  hasNamedProperties: boolean,
): unknown {
  const { id, event, occurrence } = item
  const clientEvent = toClientEvent(event.content, context.isStandard)
  const content = context.switches.hidesTaskRules ? withHiddenRule(clientEvent) : clientEvent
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
      // Stalwart doesn't store this property, and returns true for all events.
      return context.isStandard ? content.useDefaultAlerts === true : true
    case 'mayInviteSelf':
    case 'mayInviteOthers':
    case 'hideAttendees':
      return false
    case 'utcStart':
    case 'utcEnd': {
      const firstOccurrence = occurrence ?? occurrencesOf(event, context.isStandard)[0]
      if (!firstOccurrence) return undefined
      const { from, to } = spanOf(firstOccurrence, readerTimeZone)
      return new Date(property === 'utcStart' ? from : to).toISOString().replace('.000', '')
    }
    case 'alerts':
      return hasNamedProperties
        ? withFileForm((occurrence?.members ?? content).alerts)
        : (occurrence?.members ?? content).alerts
    default:
      return occurrence ? occurrenceMember(occurrence, property, context.isStandard, readerTimeZone) : content[property]
  }
}

/** Returns a task without a start with its recurrence rule only in the file form. */
function withHiddenRule(content: JsonObject): JsonObject {
  const { recurrenceRule, recurrenceOverrides, ...rest } = content
  if (content['@type'] !== 'Task' || content.start || !isObject(recurrenceRule)) return content
  const excluded = Object.entries(overridesOf({ recurrenceOverrides })).filter(([, patch]) => patch.excluded)
  const parameters = typeof content.timeZone === 'string' ? { tzid: content.timeZone } : {}
  const properties = [
    ['rrule', {}, 'unknown', writeRule(recurrenceRule)],
    ...excluded.map(([recurrenceId]) => ['exdate', parameters, 'unknown', recurrenceId.replace(/[-:]/g, '')]),
  ]
  return { ...rest, iCalendar: { name: 'vtodo', properties } }
}

const TIME_MEMBERS = ['start', 'timeZone', 'recurrenceId', 'recurrenceIdTimeZone']

/**
 * Returns a member of an occurrence. On Stalwart all occurrences have a time zone, and all-day ones aren't marked as
 * such.
 */
function occurrenceMember(
  original: Occurrence,
  property: string,
  isStandard: boolean,
  readerTimeZone: string,
): unknown {
  const occurrence = isStandard ? original : toVisibleZone(original, readerTimeZone)
  const { recurrenceId, start, timeZone, seriesTimeZone, duration, members } = occurrence
  const visibleTimeZone = isStandard ? timeZone : (timeZone ?? readerTimeZone)
  // In an hour that clocks skip or repeat, Stalwart returns only `utcStart` and `utcEnd`.
  const isTimed = isStandard || timeZone === undefined || isUnambiguous(start, timeZone)
  if (!isTimed && TIME_MEMBERS.includes(property)) return undefined
  switch (property) {
    case 'start':
      return start
    case 'duration':
      return members['@type'] === 'Task' && duration === 'PT0S' ? undefined : duration
    case 'timeZone':
      return visibleTimeZone
    case 'recurrenceId':
      return recurrenceId
    case 'recurrenceIdTimeZone':
      return recurrenceId && (isStandard ? seriesTimeZone : visibleTimeZone)
    case 'showWithoutTime':
      return isStandard ? members[property] : undefined
    default:
      return members[property]
  }
}

/**
 * Stalwart returns times in UTC in the reader's time zone, and the times of an event with an `endTimeZone` in that one.
 * The floating occurrences of a series with a time zone are converted to that from the reader's.
 */
function toVisibleZone(occurrence: Occurrence, readerTimeZone: string): Occurrence {
  const { recurrenceId, start, seriesTimeZone, members } = occurrence
  const isFloating = occurrence.timeZone === undefined && !isUtc(seriesTimeZone)
  const timeZone = isFloating ? readerTimeZone : occurrence.timeZone
  const visibleTimeZone = isFloating ? seriesTimeZone : isUtc(timeZone) ? readerTimeZone : members.endTimeZone
  if (!timeZone || typeof visibleTimeZone !== 'string') return occurrence
  const convert = (time: string) => {
    const zonedTime = Temporal.PlainDateTime.from(time).toZonedDateTime(timeZone).withTimeZone(visibleTimeZone)
    return zonedTime.toPlainDateTime().toString({ smallestUnit: 'second' })
  }
  return {
    ...occurrence,
    start: convert(start),
    recurrenceId: recurrenceId && convert(recurrenceId),
    timeZone: visibleTimeZone,
  }
}

/** The file form is only returned with members that are requested by name, except for that of locations. */
function withoutFileForm(value: unknown): unknown {
  if (!isObject(value)) return value
  const isLocationForm = (form: unknown) => isObject(form) && form.name === 'vlocation'
  const members = Object.entries(value).filter(([name, member]) => name !== 'iCalendar' || isLocationForm(member))
  return Object.fromEntries(members.map(([name, member]) => [name, withoutFileForm(member)]))
}

/** Adds the file form of alerts at a fixed time. It is returned if alerts are requested by name. */
function withFileForm(alerts: unknown): unknown {
  if (!alerts) return undefined
  const iCalendar = { convertedProperties: { trigger: { parameters: { value: 'DATE-TIME' } } }, name: 'valarm' }
  const entries = Object.entries(alerts as Record<string, JsonObject>)
  const hasTime = ({ trigger }: JsonObject) => (trigger as JsonObject | undefined)?.['@type'] === 'AbsoluteTrigger'
  return Object.fromEntries(entries.map(([id, alert]) => [id, hasTime(alert) ? { ...alert, iCalendar } : alert]))
}
