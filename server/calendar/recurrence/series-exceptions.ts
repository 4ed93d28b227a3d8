import {
  isChangedDate,
  mergeOverride,
  type OverridePatch,
  overrideAt,
  overridesOf,
  withOverrides,
} from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { chosenAlerts } from '../entries/calendar-alerts.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { earlierReplies, withGuestChanges, withRepliesToSeries } from '../entries/series-guests.ts'
import { changeZone } from '../local-time.ts'
import {
  isComplete,
  isSeriesMember,
  occurrenceAt,
  occurrenceMembers,
  withRepliesOfOthers,
} from './series-occurrences.ts'

/**
 * Returns the exception that changes members of one occurrence. On Stalwart it has to be complete, because it inherits
 * neither reminders nor duration nor guests from the series. `occurrence` is the one that the user saw.
 */
export function exceptionWith(
  series: JsonObject,
  occurrence: JsonObject,
  fields: JsonObject,
  isStalwart: boolean,
): OverridePatch {
  const recurrenceId = String(occurrence.recurrenceId)
  const patch = overrideAt(series, recurrenceId)
  if (!isStalwart) return mergeOverride(patch, fields)
  // Stalwart would return this exception in place of the series.
  if (series.showWithoutTime === true || fields.showWithoutTime === true)
    throw unavailable(
      'This server cannot store a change to one day of this series. Delete that day and create a new event for it.',
    )
  if (series.timeZone && fields.timeZone === null)
    throw unavailable('On this server, every occurrence of this series needs a time zone. Choose one.')

  const { start, timeZone } = { ...occurrence, ...fields }
  const complete = completeException(series, {
    ...occurrenceAt(series, recurrenceId, patch, true),
    ...fields,
    start,
    timeZone,
  })
  const isMoved = ['start', 'duration'].some((name) => name in fields && !same(fields[name], occurrence[name]))
  const isMovedBack = isMoved && complete.start === recurrenceId && complete.duration === series.duration
  return {
    ...complete,
    ...(patch?.created !== undefined && { created: patch.created }),
    ...(isMovedBack && series.isOrigin === true && earlierReplies(series)),
  }
}

const unavailable = (message: string) => new Failure(422, 'EVENT_OCCURRENCE_UNAVAILABLE', message)

/** Returns an exception with all members of an occurrence, since Stalwart inherits nothing from the series. */
export function completeException(series: JsonObject, occurrence: JsonObject): OverridePatch {
  const { participants, organizerCalendarAddress, sequence } = series
  const complete = {
    ...(participantsOf(series).length > 0 && { participants, organizerCalendarAddress }),
    ...inZoneOf(series, occurrence),
    // With another `sequence`, the exception would be listed in addition to the occurrence that it replaces.
    sequence,
  }
  const members = Object.entries(occurrenceMembers(complete)).filter(
    ([, value]) => value !== null && value !== undefined,
  )
  const isAllDay = occurrence.showWithoutTime === true && series.showWithoutTime !== true
  return { ...Object.fromEntries(members), ...(isAllDay && { showWithoutTime: true }) }
}

/** Converts an occurrence to the zone of its series. Stalwart loses the zone of an exception, but keeps its times. */
export function inZoneOf({ timeZone }: JsonObject, occurrence: JsonObject): JsonObject {
  if (!timeZone || !occurrence.timeZone || occurrence.timeZone === timeZone) return occurrence
  const times = ['start', 'due'].filter((name) => occurrence[name])
  const converted = times.map((name) => [
    name,
    changeZone(occurrence[name], String(occurrence.timeZone), String(timeZone)),
  ])
  return { ...occurrence, ...Object.fromEntries(converted), timeZone }
}

/**
 * Returns the exceptions of a series after a change to the series. On Stalwart they contain copies of its members,
 * which are updated here. Otherwise an occurrence that was once moved would keep the old title.
 *
 * If the mail server sends the change to the guests, the exceptions also get their replies to the series. Otherwise
 * guests would be asked again about these occurrences. They only get them then, because a later reply to the series
 * wouldn't replace them if the guests don't have the same exceptions.
 */
export function exceptionsAfterChange(
  series: JsonObject,
  patch: JsonObject,
  isStalwart: boolean,
  isSentToGuests = false,
): Record<string, OverridePatch> {
  // `moveExceptions` changes the times.
  const changes = Object.entries(patch).filter(([name]) => !isSeriesMember(name) && !['start', 'due'].includes(name))
  const changed = withOverrides(series, (exception, recurrenceId) => {
    if (!isChangedDate(exception)) return exception
    const restated =
      isStalwart && isSentToGuests
        ? withRepliesToSeries(withRepliesOfOthers(series, exception), series, recurrenceId)
        : exception
    const hasOwnValue = (name: string) => name in restated || name === 'alerts' || isComplete(restated)
    const isInherited = ([name]: [string, unknown]) =>
      isStalwart && hasOwnValue(name) && same(settingOf(restated, name), settingOf(series, name))
    const withGuests = 'participants' in patch ? withGuestChanges(restated, series, patch) : restated
    const members = Object.entries({ ...withGuests, ...Object.fromEntries(changes.filter(isInherited)) })
    return Object.fromEntries(members.filter(([, value]) => value !== null || !isStalwart))
  })
  return overridesOf(changed)
}

/** Returns a member as the user set it. Dismissing or snoozing a reminder doesn't change it. */
export function settingOf(event: JsonObject, name: string): unknown {
  return name === 'alerts' && isObject(event.alerts) ? chosenAlerts(event.alerts) : event[name]
}
