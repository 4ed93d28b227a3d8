/*
 * Turns an event into the short texts that describe it: badges, start and end, time zone,
 * calendars and reminder. Times are first converted to the displayed zone and then formatted in
 * one place, so the facts, the forward panel and the email draft show the same start.
 */
import type { CalendarItem, EventSummary } from '../../shared/calendar/calendar.ts'
import { formatLongDate, isSameTimeZone } from '../lib/calendar-dates.ts'
import { eventTiming } from '../lib/event-timing.ts'
import { timeZoneName } from '../lib/local-date-time.ts'

/** Special properties of an event, in a word or two each. */
export function EventBadges({ event }: { event: EventSummary }) {
  // Conditions that don't apply leave false or undefined in the list, which the filter removes. A
  // repeating all-day event gives "All day · Repeating event".
  const badges = [
    event.showWithoutTime && 'All day',
    event.recurring && 'Repeating event',
    event.status === 'cancelled' && 'Cancelled',
    event.isDraft && 'Draft',
    event.privacy === 'private' && 'Private',
  ].filter(Boolean)
  return badges.length > 0 && <p>{badges.join(' · ')}</p>
}

interface EventFactsProps {
  event: EventSummary
  /** For the names of the event's calendars. */
  calendars: CalendarItem[]
  /** The time zone its times are shown in. */
  zone: string
  /**
   * Left out while the details are loading. The row is then missing instead of empty.
   */
  reminder?: string
}

/** The times and the calendar of an event. */
export function EventFacts({ event, calendars, zone, reminder }: EventFactsProps) {
  const timing = eventTiming(event, zone)
  // The end of an all-day event is the day after its last one, hence "Ends before": an event on 11
  // May ends before 12 May.
  const facts = [
    ['Starts', startText(event, zone)],
    [event.showWithoutTime ? 'Ends before' : 'Ends', formatEventTime(timing?.end, event)],
    ['Time zone', zoneText(event, zone)],
    ['Calendar', calendarNames(event, calendars)],
    ...(reminder ? [['Reminder', reminder]] : []),
  ]
  return <FactList facts={facts} />
}

/**
 * Names must be unique within a list, because they are the React keys. `bdi` keeps right-to-left
 * values from reordering the text around them.
 */
export function FactList({ facts }: { facts: string[][] }) {
  return (
    <dl className="event-facts">
      {facts.map(([name, value]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>
            <bdi>{value}</bdi>
          </dd>
        </div>
      ))}
    </dl>
  )
}

/**
 * An id that isn't in the list still gets an entry, so an event in "Work" and an unknown calendar
 * gives "Work, Calendar".
 */
export function calendarNames({ calendarIds }: EventSummary, calendars: CalendarItem[]): string {
  return calendarIds.map((id) => calendars.find((calendar) => calendar.id === id)?.name ?? 'Calendar').join(', ')
}

export function startText(event: EventSummary, zone: string): string {
  return formatEventTime(eventTiming(event, zone)?.start, event)
}

/**
 * The undefined locale means the default of the browser.
 */
export function formatEventTime(time: Temporal.PlainDateTime | undefined, { showWithoutTime }: EventSummary): string {
  if (!time) return 'Time unavailable'
  const date = formatLongDate(time.toPlainDate().toString())
  return showWithoutTime ? date : `${date} · ${time.toLocaleString(undefined, { hour: 'numeric', minute: '2-digit' })}`
}

/**
 * The order matters: an all-day event is answered first, whether or not it has a time zone, and a
 * missing zone must be handled before the comparison. The original zone is added only if it
 * differs from the displayed one.
 */
function zoneText({ showWithoutTime, timeZone }: EventSummary, visibleZone: string): string {
  if (showWithoutTime) return 'All-day dates stay fixed'
  const name = timeZoneName(visibleZone)
  if (!timeZone) return `${name} · Floating local time`
  return isSameTimeZone(timeZone, visibleZone) ? name : `${name} · Original: ${timeZoneName(timeZone)}`
}
