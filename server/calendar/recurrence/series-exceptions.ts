import {
  mergeOverride,
  type OverridePatch,
  overrideAt,
  overridesOf,
} from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { chosenAlerts } from '../entries/calendar-alerts.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { withGuestsOf } from '../entries/series-guests.ts'
import { inZone } from '../local-time.ts'
import { dateOfSeries, isComplete, isOfSeries, ownMembers, withAnswers } from './series-dates.ts'

/**
 * The exception that gives one date of a series these members. Where exceptions stand alone, it is written whole: the
 * mail server would take nothing from the series, neither the reminders nor the length nor the guests. `date` is the
 * date as it was shown.
 */
export function exceptionWith(
  series: JsonObject,
  date: JsonObject,
  fields: JsonObject,
  standsAlone: boolean,
): OverridePatch {
  const recurrenceId = String(date.recurrenceId)
  const patch = overrideAt(series, recurrenceId)
  if (!standsAlone) return mergeOverride(patch, fields)
  // Such a server would show this one date in place of the whole series.
  if (series.showWithoutTime === true || fields.showWithoutTime === true)
    throw unavailable('This server does not preserve all-day event exceptions.')
  if (series.timeZone && fields.timeZone === null)
    throw unavailable('This server keeps every date in the time zone of its series. Choose a time zone for this one.')

  const { start, timeZone } = { ...date, ...fields }
  const whole = wholeException(series, {
    ...dateOfSeries(series, recurrenceId, patch, true),
    ...fields,
    start,
    timeZone,
  })
  return patch?.created ? { ...whole, created: patch.created } : whole
}

const unavailable = (message: string) => new Failure(422, 'EVENT_OCCURRENCE_UNAVAILABLE', message)

/** The exception that stands for a date alone, where the mail server takes nothing from the series. */
export function wholeException(series: JsonObject, date: JsonObject): OverridePatch {
  const { participants, organizerCalendarAddress, sequence } = series
  const whole = {
    ...(participantsOf(series).length > 0 && { participants, organizerCalendarAddress }),
    ...onClockOf(series, date),
    // With another count of its versions, the exception would stand beside its date instead of in its place.
    sequence,
  }
  const members = Object.entries(ownMembers(whole)).filter(([, value]) => value !== null && value !== undefined)
  const isDay = date.showWithoutTime === true && series.showWithoutTime !== true
  return { ...Object.fromEntries(members), ...(isDay && { showWithoutTime: true }) }
}

/** This server forgets the zone of an exception, but not its times: they have to be told on the clock of the series. */
export function onClockOf({ timeZone }: JsonObject, date: JsonObject): JsonObject {
  if (!timeZone || !date.timeZone || date.timeZone === timeZone) return date
  const times = ['start', 'due'].filter((name) => date[name])
  const moved = times.map((name) => [name, inZone(date[name], String(date.timeZone), String(timeZone))])
  return { ...date, ...Object.fromEntries(moved), timeZone }
}

/**
 * The exceptions of a series after a change of the series. Where they stand alone, each takes over what it had in common
 * with the series before; else a date that was once moved would keep the old title for good.
 */
export function exceptionsAfter(
  series: JsonObject,
  patch: JsonObject,
  standsAlone: boolean,
): Record<string, OverridePatch> {
  // The times of a date follow from those of the series (`movedExceptions`).
  const shared = Object.entries(patch).filter(([name]) => !isOfSeries(name) && !['start', 'due'].includes(name))
  const overrides = Object.entries(overridesOf(series)).map(([date, exception]) => {
    if (exception.excluded === true || Object.keys(exception).length === 0) return [date, exception]
    const stated = standsAlone ? withAnswers(series, exception) : exception
    const holds = (name: string) => name in stated || name === 'alerts' || isComplete(stated)
    const isTaken = ([name]: [string, unknown]) =>
      standsAlone && holds(name) && same(lasting(stated, name), lasting(series, name))
    const invited = 'participants' in patch ? withGuestsOf(stated, series, patch) : stated
    const members = Object.entries({ ...invited, ...Object.fromEntries(shared.filter(isTaken)) })
    return [date, Object.fromEntries(members.filter(([, value]) => value !== null || !standsAlone))]
  })
  return Object.fromEntries(overrides)
}

/** A member as somebody has decided on it: a reminder that was seen or put off is no other reminder. */
export function lasting(event: JsonObject, name: string): unknown {
  return name === 'alerts' && object(event.alerts) ? chosenAlerts(event.alerts) : event[name]
}
