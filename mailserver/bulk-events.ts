import type { JsonObject } from '../shared/lib/json.ts'

const TIME_ZONE = 'Europe/Berlin'

/**
 * Creates events for a large calendar, always the same ones. Up to the 1600th, every fortieth is a series on working
 * days around `week`, which is a Monday. Of the others, one in seventy is in that week, and the rest in the years
 * before.
 */
export function* bulkEvents({ count, week }: { count: number; week: string }): Generator<JsonObject> {
  const monday = Temporal.PlainDate.from(week)
  for (let index = 0; index < count; index++) {
    const time = `${String(8 + (index % 10)).padStart(2, '0')}:${index % 2 ? '30' : '00'}:00`
    const base = {
      '@type': 'Event',
      uid: `${index}@bulk.example.org`,
      title: `Event ${index}`,
      duration: 'PT30M',
      timeZone: TIME_ZONE,
    }
    const isRecurring = index % 40 === 0 && index < 1600
    const day =
      isRecurring || index % 70 === 1 ? monday.add({ days: index % 5 }) : monday.subtract({ days: 7 + (index % 1500) })
    const start = `${isRecurring ? monday.subtract({ weeks: 2 }) : day}T${time}`
    const rule = { frequency: 'weekly', byDay: ['mo', 'tu', 'we', 'th'].map((name) => ({ day: name })), count: 40 }
    yield {
      ...base,
      start,
      description: `What event ${index} is about. `.repeat(8),
      ...(isRecurring && { recurrenceRule: rule }),
    }
  }
}

/** Creates weekly events from morning to evening. Each week around now has `count` of them. */
export function weeklyEvents(count: number, now: Date): JsonObject[] {
  const first = Temporal.PlainDate.from(now.toISOString().slice(0, 10)).subtract({ weeks: 8 })
  return Array.from({ length: count }, (_, index) => ({
    '@type': 'Event',
    uid: `weekly-${index}@bulk.example.org`,
    title: `Visit ${index}`,
    start: first
      .toPlainDateTime('07:00')
      .add({ days: index % 7, minutes: Math.floor(index / 7) * 10 })
      .toString({ smallestUnit: 'second' }),
    duration: 'PT45M',
    timeZone: TIME_ZONE,
    recurrenceRule: { frequency: 'weekly', count: 16 },
  }))
}
