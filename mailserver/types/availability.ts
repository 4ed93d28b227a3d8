/*
 * Answers when a person is busy without revealing why. The events and tasks that block time for
 * the asking user are expanded into occurrences, turned into spans in UTC, limited to the
 * requested period and merged. Each resulting span has null as its event.
 */
import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { type Occurrence, occurrencesOf, restOfDay, spanOf } from '../calendar/occurrences.ts'
import { type Context, type DataType, requireAccount } from '../protocol/context.ts'
import type { Account } from '../store/account.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { formatTime } from '../store/clock.ts'

/** Returns when somebody is busy. This method of principals has its own capability. */
export const availability: DataType = {
  name: 'Principal',
  methods: {
    getAvailability(args, context) {
      requireAccount(args, context)
      // Principals share their ids with accounts, so the id is looked up directly among the
      // accounts.
      const person = context.store.account(String(args.id))
      if (!person) throw new MethodError('serverUnavailable', 'No such principal.')
      if (Array.isArray(args.eventProperties) && args.eventProperties.length > 0) {
        throw new MethodError('invalidArguments', "Details of events aren't available.")
      }
      // A time that can't be parsed becomes NaN. All comparisons with it are false, so the list is
      // then empty.
      const [from, to] = [args.utcStart, args.utcEnd].map((time) => Date.parse(String(time))) as [number, number]
      const spans = person.calendars.events
        .all()
        .filter((event) => blocksTime(person, event, context.user))
        .flatMap((event) =>
          occurrencesOf(event, context.isStandard)
            .map((occurrence) => withDuration(occurrence, event.content))
            .map((occurrence) => spanOf(occurrence, 'Etc/UTC')),
        )
        .filter((span) => span.from < to && span.to > from)
      // Spans that overlap the period are kept whole, so the first may start before utcStart and
      // the last end after utcEnd.
      const list = mergeSpans(spans).map((span) => ({
        utcStart: formatTime(span.from),
        utcEnd: formatTime(span.to),
        busyStatus: 'confirmed',
        event: null,
      }))
      return { list }
    },
  },
}

/** A task takes time until it is due, or for the rest of the day. */
function withDuration(occurrence: Occurrence, { '@type': type, start, due }: JsonObject): Occurrence {
  if (type !== 'Task') return occurrence
  const isTimed = typeof start === 'string' && typeof due === 'string'
  // From a start at 09:00 to a due time of 11:30 on the same day, the duration is PT2H30M.
  const duration = isTimed ? Temporal.PlainDateTime.from(start).until(due).toString() : restOfDay(occurrence.start)
  return { ...occurrence, duration }
}

/** Whether an entry makes its owner busy, and the user is allowed to know that. */
function blocksTime({ calendars }: Account, { content, calendarIds }: CalendarEvent, user: Context['user']): boolean {
  // Events are canceled through their status, tasks through their progress.
  if (content.status === 'cancelled' || content.progress === 'cancelled') return false
  if (content.freeBusyStatus === 'free' || content.privacy === 'secret') return false
  // One calendar that counts and that the user may read is enough, even if the entry is also in
  // others.
  return [...calendarIds].some((id) => {
    const calendar = calendars.calendars.get(id)!
    // Takes the setting from the first view stored for the calendar, not from that of the asking
    // user.
    const { includeInAvailability } = [...calendar.views.values()][0]!
    return includeInAvailability !== 'none' && calendars.rightsOf(calendar, user).mayReadFreeBusy
  })
}

/**
 * Joins spans that overlap or touch: 1–3, 3–5 and 7–8 become 1–5 and 7–8. Sorting by start means
 * that only the last result can still grow.
 */
function mergeSpans(spans: { from: number; to: number }[]): { from: number; to: number }[] {
  const result: { from: number; to: number }[] = []
  for (const span of spans.toSorted((a, b) => a.from - b.from)) {
    const last = result.at(-1)
    if (last && span.from <= last.to) last.to = Math.max(last.to, span.to)
    else result.push({ ...span })
  }
  return result
}
