import { isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { occurrences } from '../recurrence/occurrences.ts'
import { alertInstant } from './alert-instant.ts'

/** The prefix of the ids of snoozed reminders, which are due only once. */
export const SNOOZED_PREFIX = 'tavro-'

const DAY = 86_400_000
/**
 * How many days to search back, in turn: a frequent series has an occurrence in the first, a yearly one in the last.
 */
const SEARCH_DAYS = [2, 40, 400]
/** Nobody snoozes the reminders of a series with more occurrences. */
const MAX_OCCURRENCES = 1000

export function alertOf(alerts: unknown, id: string): JsonObject | undefined {
  const alert = isObject(alerts) && Object.hasOwn(alerts, id) ? alerts[id] : undefined
  return isObject(alert) ? alert : undefined
}

/** The ids of the reminders that a snoozed one repeats. */
export function snoozedAlertIds(alert: JsonObject | undefined): string[] {
  const related = isObject(alert?.relatedTo) ? Object.entries(alert.relatedTo) : []
  return related
    .filter(([, relation]) => isObject(relation) && trueKeys(relation.relation).includes('snooze'))
    .map(([id]) => id)
}

/**
 * Finds the occurrence that a snoozed reminder of a series is for: the last one whose reminder was due when it was
 * snoozed. The snoozed reminder is stored in the series, so mail servers may send it for any occurrence, or for all.
 */
export function findSnoozedOccurrence(series: JsonObject, alertId: string, zone: string): string | undefined {
  const [parent] = series.recurrenceRule ? snoozedAlertIds(alertOf(series.alerts, alertId)) : []
  const parentAlert = parent === undefined ? undefined : alertOf(series.alerts, parent)
  const acknowledged = Date.parse(String(parentAlert?.acknowledged))
  const alertTime = parentAlert && alertInstant(series, parentAlert, zone)
  const startTime = alertInstant(series, { trigger: { '@type': 'OffsetTrigger', offset: 'PT0S' } }, zone)
  if (!parentAlert || Number.isNaN(acknowledged) || alertTime === undefined || startTime === undefined) return undefined
  const latestStart = acknowledged + startTime - alertTime
  try {
    for (const days of SEARCH_DAYS) {
      const window = { from: latestStart - days * DAY, to: latestStart + DAY, timeZone: zone, limit: MAX_OCCURRENCES }
      const candidates = occurrences(series, window)
      if (candidates.length === MAX_OCCURRENCES) return undefined
      const snoozed = candidates.findLast((occurrence) => {
        const instant = alertInstant(occurrence.object, parentAlert, zone)
        return alertOf(occurrence.object.alerts, alertId) && instant !== undefined && instant <= acknowledged
      })
      if (snoozed) return snoozed.recurrenceId
    }
  } catch {
    // The rule cannot be evaluated, so the recurrence id from the mail server is used.
  }
  return undefined
}
