import { useEffect, useReducer, useState } from 'react'
import type { EventSummary } from '../../../../shared/calendar/calendar.ts'
import { initialAccount } from '../../../api/initial-account.ts'
import type { MailSource } from '../../../api/source.ts'
import { isCalendarVisible } from '../../../events/calendar-rights.ts'
import { eventStatusLabel, eventTiming } from '../../../lib/event-timing.ts'
import { localTimeZone } from '../../../lib/local-date-time.ts'
import { pollWhileVisible } from '../../../lib/poll-while-visible.ts'
import { loadTemporal } from '../../../lib/temporal.ts'
import { useSource, useWorkspace } from '../../../workspace/use-workspace.ts'
import { useMail } from '../../use-mail.ts'
import { localDateTimeString } from './sky-phase.ts'

interface NextEvent {
  title: string
  start: Date
  /** When an event that lasts all day is over. */
  allDayEnd?: Date
}

const DAYS_AHEAD = 3
/** The panel may be visible only for a moment between two messages. Nothing is loaded then. */
const LOAD_DELAY_MS = 300
const MINUTE = 60_000

/** The current time, updated at the start of each minute. */
export function useMinuteClock(): Date {
  const [now, setNow] = useState(() => new Date())
  useEffect(() => {
    const timer = setTimeout(() => setNow(new Date()), MINUTE - (Number(now) % MINUTE) + 50)
    return () => clearTimeout(timer)
  }, [now])
  return now
}

/** The last events by calendar source, so that they appear immediately when a message closes. */
const cachedEvents = new WeakMap<object, NextEvent[]>()

/**
 * The next event within three days, or one that lasts all day if no other follows. Undefined while loading, null if there
 * is none, and "unknown" if the calendar could not load.
 */
export function useNextCalendarEvent(now: Date): NextEvent | null | undefined | 'unknown' {
  const { calendar } = useSource()
  const accountId = initialAccount(calendar)?.id
  const events = calendar && cachedEvents.get(calendar)
  const [failed, setFailed] = useState(false)
  const [, update] = useReducer((times: number) => times + 1, 0)
  const isMailShown = useMail((mail) => mail.isShown)
  const { environment } = useWorkspace()
  const [reloads, reload] = useReducer((times: number) => times + 1, 0)
  useEffect(() => pollWhileVisible(environment, MINUTE, reload), [environment])
  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads regularly, as an event may have been added or moved elsewhere
  useEffect(() => {
    if (!calendar || !accountId || !isMailShown) return
    const load = new AbortController()
    const cancel = environment.clock.after(LOAD_DELAY_MS, () => {
      readEvents(calendar, accountId, now, load.signal).then(
        (next) => {
          if (load.signal.aborted) return
          cachedEvents.set(calendar, next)
          setFailed(false)
          update()
        },
        () => load.signal.aborted || setFailed(true),
      )
    })
    return () => {
      cancel()
      load.abort()
    }
  }, [calendar, accountId, isMailShown, reloads])
  if (!accountId) return null
  if (!events && failed) return 'unknown'
  return events && (events.find(({ start, allDayEnd }) => (allDayEnd ?? start) > now) ?? null)
}

type CalendarSource = NonNullable<MailSource['calendar']>

async function readEvents(
  calendar: CalendarSource,
  accountId: string,
  now: Date,
  signal: AbortSignal,
): Promise<NextEvent[]> {
  const timeZone = localTimeZone()
  const last = new Date(now)
  last.setDate(last.getDate() + DAYS_AHEAD)
  const range = { after: localDateTimeString(now), before: localDateTimeString(last), timeZone }
  const [{ items }, calendars] = await Promise.all([
    calendar.list(accountId, range, signal),
    calendar.calendars(accountId, signal),
    loadTemporal(),
  ])
  const visibleCalendars = new Set(calendars.filter(isCalendarVisible).map(({ id }) => id))
  const events = items.filter(({ calendarIds }) => calendarIds.some((id) => visibleCalendars.has(id)))
  return nextEvents(events, timeZone)
}

/** Returns the events sorted by start, first those that have a time. */
function nextEvents(items: EventSummary[], zone: string): NextEvent[] {
  const toDate = (time: Temporal.PlainDateTime) => new Date(time.toZonedDateTime(zone).epochMilliseconds)
  return items
    .filter((event) => !eventStatusLabel(event))
    .flatMap((event): NextEvent[] => {
      const timing = eventTiming(event, zone)
      if (!timing) return []
      const { start, end, allDay } = timing
      return [{ title: event.title, start: toDate(start), ...(allDay && { allDayEnd: toDate(end) }) }]
    })
    .sort(
      (one, other) => Number(!!one.allDayEnd) - Number(!!other.allDayEnd) || Number(one.start) - Number(other.start),
    )
}
