import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { pointer } from '../../../shared/lib/json-pointer.ts'
import { participantsOf, repeats } from '../entries/calendar-records.ts'
import { inZone, isLocalTime } from '../local-time.ts'
import { formsOf, toldZone, zoneInFile } from '../reading/lost-zones.ts'
import { keepingFollowing } from '../recurrence/following-dates.ts'

/**
 * A change of an entry in such a zone. It is told in the zone that was found: then its reminders come in time. But a series with
 * guests stays in the zone of its file, by which its organizer goes on to name single dates, and all that is written goes there
 * as well. So does a meeting of somebody else: the mail server compares its new time with the one that it has, and would take
 * an earlier hour for the same. `stored` is the entry as the mail server has it, with its file form.
 */
export function inZoneOfFile(entry: JsonObject, patch: JsonObject, stored: JsonObject): JsonObject {
  const after = { ...entry, ...patch }
  const { timeZone = null, recurrenceRule, recurrenceOverrides } = after
  const isRetimed = timeZone !== (entry.timeZone ?? null) || after.showWithoutTime === true
  const isShared = repeats(after) ? participantsOf(after).length > 0 : after.isOrigin === false
  const isFound = timeZone !== (stored.timeZone ?? null)
  if (!isRetimed && (isShared || !isFound)) {
    const { timeZone: _, ...change } = patch
    return repeats(after) ? withNamedZone(entry, patch, stored) : change
  }
  // The times of the entry itself have been seen to where its zone changes.
  const forms = withoutZones(stored).filter(([name]) => !isRetimed || name.startsWith('recurrenceOverrides/'))
  return {
    ...{ ...patch, ...atForms(forms), timeZone },
    ...(recurrenceRule !== undefined && { recurrenceRule }),
    ...(recurrenceOverrides !== undefined && { recurrenceOverrides }),
  }
}

function withNamedZone(entry: JsonObject, patch: JsonObject, stored: JsonObject): JsonObject {
  const zone = { tzid: zoneInFile(entry) }
  const inZoneNamed = (form: unknown) => ({
    parameters: { ...(object(form) && object(form.parameters) && form.parameters), ...zone },
  })
  const named = (exception: JsonObject) => {
    const forms = formsOf(exception)
    const times = { start: { parameters: zone }, recurrenceId: inZoneNamed(forms.recurrenceId) }
    const known = object(exception.iCalendar) ? exception.iCalendar : { name: 'vevent' }
    return { ...exception, iCalendar: { ...known, convertedProperties: { ...forms, ...times } } }
  }
  const { timeZone: _, recurrenceRule: rule, recurrenceOverrides, ...change } = patch
  const dates = Object.entries(overridesOf({ ...entry, ...patch }))
  const isPlain = ({ excluded, ...own }: JsonObject) => excluded === true || Object.keys(own).length === 0
  const plain = dates.filter(([, exception]) => isPlain(exception))
  const written = dates.map(([date, exception]) => {
    const isNamed = isPlain(exception) || exception.showWithoutTime === true
    return [date, isNamed ? exception : named(exception)]
  })
  const hasEnd = object(rule) && isLocalTime(rule.until)
  const until = hasEnd && { until: inZone(rule.until, toldZone(entry), toldZone(stored)) }
  const following = Object.entries(keepingFollowing(stored)).map(([path, form]) => [path, inZoneNamed(form)])
  return {
    ...change,
    ...(rule !== undefined && { recurrenceRule: object(rule) ? { ...rule, ...until } : rule }),
    ...(recurrenceOverrides === undefined
      ? Object.fromEntries(following)
      : { recurrenceOverrides: Object.fromEntries(written) }),
    ...atForms(plain.map(([date]) => [`recurrenceOverrides/${date}`, { parameters: zone }])),
  }
}

/** The forms that tell a zone, without it. An end stays one: guests may not make a length of it. */
function withoutZones(stored: JsonObject): [name: string, form: unknown][] {
  return Object.entries(formsOf(stored)).flatMap(([name, form]) => {
    if (!object(form) || !object(form.parameters) || !('tzid' in form.parameters)) return []
    const { parameters: _, ...rest } = form
    return [[name, rest.name ? rest : null]]
  })
}

const atForms = (forms: [name: string, form: unknown][]) =>
  Object.fromEntries(forms.map(([name, form]) => [`iCalendar/convertedProperties/${pointer(name)}`, form]))
