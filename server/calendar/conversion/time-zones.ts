import { Failure } from '../../jmap/failure.ts'
import { isZone, stamp } from '../local-time.ts'
import { type Component, type Property, property } from './icalendar-text.ts'

/** A change of a zone's clock. */
interface Change {
  /** What the clock shows when it is put forward or back. */
  at: Temporal.PlainDateTime
  from: string
  to: string
  daylight: boolean
}

const FIRST_YEAR = 1850
/**
 * In 28 years every date falls on every weekday, so they show which days a rule can mean. The first year lies behind the
 * last exception that governments have announced.
 */
const RULE_YEARS = { first: 2101, last: 2128 }
const WEEKDAYS = ['MO', 'TU', 'WE', 'TH', 'FR', 'SA', 'SU']

const definitions = new Map<string, Component[]>()

/**
 * A zone as calendar files define it (VTIMEZONE), under the name it was asked for: all its changes so far, and the rules
 * that hold from now on, without end. Made from the time-zone database of the platform.
 */
export function calendarTimeZone(tzid: string): Component {
  if (!isZone(tzid))
    throw new Failure(
      422,
      'CALENDAR_EXPORT_FORMAT',
      'This time zone cannot be represented in a calendar file. Download a full JSON backup instead.',
    )
  const observances = definitions.get(tzid) ?? observancesOf(tzid)
  definitions.set(tzid, observances)
  return { name: 'VTIMEZONE', properties: [property('TZID', tzid)], components: structuredClone(observances) }
}

function observancesOf(zone: string): Component[] {
  const first = Temporal.PlainDateTime.from({ year: FIRST_YEAR, month: 1, day: 1 }).toZonedDateTime(zone)
  const changes = changesOf(first)
  const rules = Map.groupBy(
    changes.filter(({ at }) => at.year >= RULE_YEARS.first),
    ruleKey,
  )
  // Rules hold from after the last change that follows none, and after the last year without changes.
  const other = changes.findLastIndex(
    (change, index) => !matches(change, rules.get(ruleKey(change))) || isLast(change, changes[index + 1]),
  )
  const [single, regular] = [changes.slice(0, other + 1), changes.slice(other + 1)]
  const begin = { at: first.toPlainDateTime(), from: offsetOf(first), to: offsetOf(first), daylight: false }
  const ruled = Map.groupBy(regular, ruleKey)
  return [
    ...[...Map.groupBy([begin, ...single], observanceKey).values()].map((all) => observance(all[0]!, datesOf(all))),
    ...[...ruled].map(([key, [start]]) => observance(start!, [ruleOf(rules.get(key)!)])),
  ]
}

function changesOf(first: Temporal.ZonedDateTime): Change[] {
  const changes: Change[] = []
  let last = first
  for (let next = first.getTimeZoneTransition('next'); next; next = next.getTimeZoneTransition('next')) {
    if (next.year > RULE_YEARS.last) break
    const before = next.subtract({ nanoseconds: 1 })
    if (before.offsetNanoseconds !== next.offsetNanoseconds) {
      const at = next.toPlainDateTime().add({ nanoseconds: before.offsetNanoseconds - next.offsetNanoseconds })
      const daylight = next.offsetNanoseconds > before.offsetNanoseconds
      changes.push({ at, from: offsetOf(before), to: offsetOf(next), daylight })
    }
    last = next
  }
  return last === first ? [] : changes
}

/** "+0100", with seconds where the zone once had them. */
function offsetOf({ offset }: Temporal.ZonedDateTime): string {
  return offset.replaceAll(':', '')
}

const observanceKey = ({ from, to }: Change) => `${from} ${to}`
const ruleKey = ({ at, from, to }: Change) => [from, to, at.month, at.dayOfWeek, at.toPlainTime()].join(' ')

function matches({ at }: Change, rule: Change[] | undefined): boolean | undefined {
  return rule?.some((change) => change.at.day === at.day)
}

/** Whether the clock then stayed as it was for a year. */
function isLast({ at }: Change, next: Change | undefined): boolean {
  return next !== undefined && Temporal.PlainDateTime.compare(at.add({ months: 11 }), next.at) < 0
}

function observance({ at, from, to, daylight }: Change, when: Property[]): Component {
  const properties = [
    property('DTSTART', compact(at)),
    property('TZOFFSETFROM', from),
    property('TZOFFSETTO', to),
    ...when,
  ]
  return { name: daylight ? 'DAYLIGHT' : 'STANDARD', properties, components: [] }
}

function datesOf([, ...others]: Change[]): Property[] {
  return others.length > 0 ? [property('RDATE', others.map(({ at }) => compact(at)).join())] : []
}

/** The weekday of a rule with all days of the month on which it can fall: that also holds for the odd ones. */
function ruleOf(changes: Change[]): Property {
  const { month, dayOfWeek } = changes[0]!.at
  const days = [...new Set(changes.map(({ at }) => at.day))].sort((a, b) => a - b)
  const byDay = `BYMONTH=${month};BYDAY=${WEEKDAYS[dayOfWeek - 1]}`
  return property('RRULE', `FREQ=YEARLY;${byDay};BYMONTHDAY=${days.join()}`)
}

const compact = (time: Temporal.PlainDateTime) => stamp(time).replace(/[-:]/g, '')
