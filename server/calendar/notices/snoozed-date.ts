import { type JsonObject, object, trueKeys } from '../../../shared/lib/json.ts'
import { occurrences } from '../recurrence/occurrences.ts'
import { alertInstant } from './alert-instant.ts'

/** How the ids of snoozed reminders begin. Each is due once. */
export const SNOOZED = 'tavro-'

const DAY = 86_400_000
/** In days, one after the other: a dense series has its date in the first, a yearly one in the last. */
const LOOKS_BACK = [2, 40, 400]
/** A series with more dates than that is no reminder that anybody snoozes. */
const MOST_DATES = 1000

export function alertOf(alerts: unknown, id: string): JsonObject | undefined {
  const alert = object(alerts) && Object.hasOwn(alerts, id) ? alerts[id] : undefined
  return object(alert) ? alert : undefined
}

/** The reminders that a snoozed one repeats. */
export function snoozedBy(alert: JsonObject | undefined): string[] {
  const related = object(alert?.relatedTo) ? Object.entries(alert.relatedTo) : []
  return related
    .filter(([, relation]) => object(relation) && trueKeys(relation.relation).includes('snooze'))
    .map(([id]) => id)
}

/**
 * The date that a snoozed reminder of a series is about: the last whose reminder was due when it was snoozed. It stands
 * in the series, so that mail servers tell it for any date, or for all.
 */
export function snoozedDate(series: JsonObject, alertId: string, zone: string): string | undefined {
  const [parent] = series.recurrenceRule ? snoozedBy(alertOf(series.alerts, alertId)) : []
  const seen = parent === undefined ? undefined : alertOf(series.alerts, parent)
  const acknowledged = Date.parse(String(seen?.acknowledged))
  const ahead = seen && alertInstant(series, seen, zone)
  const first = alertInstant(series, { trigger: { '@type': 'OffsetTrigger', offset: 'PT0S' } }, zone)
  if (!seen || Number.isNaN(acknowledged) || ahead === undefined || first === undefined) return undefined
  const latest = acknowledged + first - ahead
  try {
    for (const days of LOOKS_BACK) {
      const window = { from: latest - days * DAY, to: latest + DAY, timeZone: zone, limit: MOST_DATES }
      const dates = occurrences(series, window)
      if (dates.length === MOST_DATES) return undefined
      const due = dates.findLast((date) => {
        const instant = alertInstant(date.object, seen, zone)
        return alertOf(date.object.alerts, alertId) && instant !== undefined && instant <= acknowledged
      })
      if (due) return due.recurrenceId
    }
  } catch {
    // The rule cannot be followed here: the date that the mail server has told must do.
  }
  return undefined
}
