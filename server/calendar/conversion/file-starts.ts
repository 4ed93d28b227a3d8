import { overrideAt, overridesOf } from '../../../shared/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/json.ts'
import { inZone } from '../local-time.ts'

/** Whether a series has a date whose start the main peer may have read wrongly (`withFileStarts`). */
export function hasMovedDates(entry: JsonObject): boolean {
  return Boolean(entry.timeZone) && Object.values(overridesOf(entry)).some(({ start }) => start !== undefined)
}

/**
 * The main peer forgets the zone that a changed date has for itself: it reads its start as if it were on the clock of the
 * series, and names it by its time in that zone. Takes both from the file itself, as far as that could be read.
 */
export function withFileStarts(entries: JsonObject[], written: JsonObject[] = []): JsonObject[] {
  return entries.map((entry) => {
    const source = hasMovedDates(entry) && written.find(({ uid }) => uid === entry.uid)
    if (!source) return entry
    const recurrenceOverrides = { ...overridesOf(entry) }
    for (const [date, { start = date, timeZone }] of Object.entries(overridesOf(source))) {
      if (!timeZone) continue
      const [own, zone] = [String(timeZone), String(entry.timeZone)]
      const name = [date, inZone(date, zone, own)].find((each) => overrideAt(entry, each))
      if (!name) continue
      delete recurrenceOverrides[name]
      recurrenceOverrides[date] = { ...overrideAt(entry, name), start: inZone(start, own, zone) }
    }
    return { ...entry, recurrenceOverrides }
  })
}
