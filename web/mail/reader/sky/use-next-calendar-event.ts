import { useEffect, useState } from 'react'
import type { EventSummary } from '../../../../shared/calendar.ts'
import { accountToShow } from '../../../api/account-to-show.ts'
import { eventTiming } from '../../../lib/event-timing.ts'
import { ownTimeZone } from '../../../lib/local-date-time.ts'
import { loadTemporal } from '../../../lib/temporal.ts'
import { useSource } from '../../../workspace/use-workspace.ts'
import { localDateTimeString } from './sky-phase.ts'

interface NextEvent {
  title: string
  start: Date
}

const DAYS_AHEAD = 3
const MINUTE = 60_000

/** The time, told again as each minute begins. */
export function useMinuteClock(): Date {
  const [now, setNow] = useState(() => new Date())
  useEffect(() => {
    const timer = setTimeout(() => setNow(new Date()), MINUTE - (Date.now() % MINUTE) + 50)
    return () => clearTimeout(timer)
  })
  return now
}

/** What the calendar has next within three days; nothing until that is known, null when there is nothing. */
export function useNextCalendarEvent(now: Date): NextEvent | null | undefined {
  const { calendar } = useSource()
  const accountId = accountToShow(calendar)?.id
  const [events, setEvents] = useState<NextEvent[]>()
  const hour = localDateTimeString(now).slice(0, 13)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once an hour is enough
  useEffect(() => {
    if (!calendar || !accountId) return
    const load = new AbortController()
    const timeZone = ownTimeZone()
    const last = new Date(now)
    last.setDate(last.getDate() + DAYS_AHEAD)
    const range = { after: localDateTimeString(now), before: localDateTimeString(last), timeZone }
    Promise.all([calendar.list(accountId, range, load.signal), loadTemporal()]).then(
      ([{ items }]) => load.signal.aborted || setEvents(timedEvents(items, timeZone)),
      () => load.signal.aborted || setEvents([]),
    )
    return () => load.abort()
  }, [calendar, accountId, hour])
  if (!accountId) return null
  return events && (events.find(({ start }) => start > now) ?? null)
}

/** In their order. */
function timedEvents(items: EventSummary[], zone: string): NextEvent[] {
  return items
    .filter(({ status }) => status !== 'cancelled')
    .flatMap((event) => {
      const instant = eventTiming(event, zone)?.startInstant
      return instant === undefined ? [] : [{ title: event.title, start: new Date(instant) }]
    })
    .sort((one, other) => one.start.getTime() - other.start.getTime())
}
