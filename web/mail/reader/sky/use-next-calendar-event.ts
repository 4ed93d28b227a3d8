import { useEffect, useReducer, useState } from 'react'
import type { EventSummary } from '../../../../shared/calendar/calendar.ts'
import { initialAccount } from '../../../api/initial-account.ts'
import type { MailSource } from '../../../api/source.ts'
import { isCalendarVisible } from '../../../events/calendar-rights.ts'
import { eventStatusLabel, eventTiming } from '../../../lib/event-timing.ts'
import { localTimeZone } from '../../../lib/local-date-time.ts'
import { loadTemporal } from '../../../lib/temporal.ts'
import { useSource, useWorkspace } from '../../../workspace/use-workspace.ts'
import { useMail } from '../../use-mail.ts'
import { localDateTimeString } from './sky-phase.ts'

interface NextEvent {
  title: string
  start: Date
}

const DAYS_AHEAD = 3
/** Between two messages it is shown for a moment only, and then nothing is read. */
const PAUSE = 300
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

/** By calendar source, what was read last: it is there at once when a message closes. */
const lastRead = new WeakMap<object, NextEvent[]>()

/**
 * What the calendar has next within three days; nothing until that is known, null when there is nothing, and "unknown"
 * when it cannot be read.
 */
export function useNextCalendarEvent(now: Date): NextEvent | null | undefined | 'unknown' {
  const { calendar } = useSource()
  const accountId = initialAccount(calendar)?.id
  const events = calendar && lastRead.get(calendar)
  const [failed, setFailed] = useState(false)
  const [, update] = useReducer((times: number) => times + 1, 0)
  const round = localDateTimeString(now).slice(0, failed ? 16 : 13)
  const isMailShown = useMail((mail) => mail.isShown)
  const { environment } = useWorkspace()
  const [returns, comeBack] = useReducer((times: number) => times + 1, 0)
  useEffect(() => environment.onReturn(comeBack), [environment])
  // biome-ignore lint/correctness/useExhaustiveDependencies: who comes back from elsewhere may have changed the calendar there; else once an hour is enough, or each minute until it succeeds
  useEffect(() => {
    if (!calendar || !accountId || !isMailShown) return
    const load = new AbortController()
    const end = environment.clock.after(PAUSE, () => {
      readEvents(calendar, accountId, now, load.signal).then(
        (next) => {
          if (load.signal.aborted) return
          lastRead.set(calendar, next)
          setFailed(false)
          update()
        },
        () => load.signal.aborted || setFailed(true),
      )
    })
    return () => {
      end()
      load.abort()
    }
  }, [calendar, accountId, round, isMailShown, returns])
  if (!accountId) return null
  if (!events && failed) return 'unknown'
  return events && (events.find(({ start }) => start > now) ?? null)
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
  const shown = new Set(calendars.filter(isCalendarVisible).map(({ id }) => id))
  const events = items.filter(({ calendarIds }) => calendarIds.some((id) => shown.has(id)))
  return timedEvents(events, timeZone)
}

/** In their order. */
function timedEvents(items: EventSummary[], zone: string): NextEvent[] {
  return items
    .filter((event) => !eventStatusLabel(event))
    .flatMap((event) => {
      const instant = eventTiming(event, zone)?.startInstant
      return instant === undefined ? [] : [{ title: event.title, start: new Date(instant) }]
    })
    .sort((one, other) => one.start.getTime() - other.start.getTime())
}
