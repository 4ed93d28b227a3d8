import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { globSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { offsetAt } from '../server/calendar/conversion/file-zones.ts'
import { type Component, componentText, type Property, property } from '../server/calendar/conversion/icalendar-text.ts'
import { formatLocalTime } from '../server/calendar/local-time.ts'

/**
 * Writes the table of time-zone definitions for calendar files. Run it when the rules of a time zone have changed:
 * `npm run time-zones`, on a Debian system with up-to-date package lists.
 */

/** A change of a time zone's UTC offset or name. */
interface Transition {
  /** The local time of the change, according to the old offset. */
  at: Temporal.PlainDateTime
  from: string
  to: string
  name: string
  daylight: boolean
}

const TABLE_PATH = join(import.meta.dirname, '../server/calendar/conversion/calendar-timezones.json')
/** This package lists which names are aliases. In Debian's data, each of them has its own history. */
const NAMES_PACKAGE = 'tzdata@1.0.51'
/**
 * The years from which the recurrence rules are derived. In 28 years, every date falls on every weekday, so all
 * possible days of a rule occur. The first year is later than any exception that a government has announced.
 */
const RULE_YEARS = { first: 2101, last: 2128 }
const WEEKDAYS = ['MO', 'TU', 'WE', 'TH', 'FR', 'SA', 'SU']

function writeTable(): void {
  const folder = mkdtempSync(join(tmpdir(), 'time-zones-'))
  const run = (program: string, ...args: string[]) => execFileSync(program, args, { cwd: folder, encoding: 'utf8' })
  const [, source] = /'(.+?)'/.exec(run('apt-get', 'download', '--print-uris', 'tzdata')) ?? []
  run('apt-get', 'download', 'tzdata')
  const archive = globSync('*.deb', { cwd: folder })[0]!
  run('dpkg', '-x', archive, 'system')
  const rules = 'system/usr/share/zoneinfo/tzdata.zi'
  run('zic', '-b', 'slim', '-d', 'compiled', rules)
  run('tar', 'xf', run('npm', 'pack', '--silent', NAMES_PACKAGE).trim())
  const nameData = JSON.parse(readFileSync(join(folder, 'package/timezone-data.json'), 'utf8')) as {
    zones: Record<string, unknown>
  }

  const zones = Object.keys(nameData.zones)
    .filter((name) => name !== 'Factory')
    .sort()
    .map((name) => {
      const aliasTarget = nameData.zones[name]
      const isAlias = typeof aliasTarget === 'string'
      const listing = run(
        'zdump',
        '-i',
        '-c',
        `1800,${RULE_YEARS.last + 1}`,
        join(folder, 'compiled', isAlias ? aliasTarget : name),
      )
      return [name, createDefinition(name, isAlias ? aliasTarget : undefined, listing)]
    })
  const [, version] = /^# version (\S+)/.exec(readFileSync(join(folder, rules), 'utf8')) ?? []
  const sourceSha256 = createHash('sha256')
    .update(readFileSync(join(folder, archive)))
    .digest('hex')
  const generator = `tools/make-time-zones.ts: zic -b slim, zdump -i, names of ${NAMES_PACKAGE}`
  const table = { version, source, sourceSha256, generator, zones: Object.fromEntries(zones) }
  writeFileSync(TABLE_PATH, `${JSON.stringify(table, null, 2)}\n`)
}

function createDefinition(name: string, aliasTarget: string | undefined, listing: string): string {
  const [first, ...changes] = parseTransitions(listing)
  const zone = {
    name: 'VTIMEZONE',
    properties: [
      property('TZID', name),
      ...(aliasTarget ? [property('TZID-ALIAS-OF', aliasTarget)] : []),
      property('X-LIC-LOCATION', name),
      property('X-PROLEPTIC-TZNAME', first!.name),
    ],
    components: changes.length > 0 ? createObservances(changes) : [createObservance(first!, [])],
  }
  if (!aliasTarget) verifyDefinition(zone, changes)
  return componentText(zone).trimEnd()
}

/**
 * Parses the output of `zdump -i`: the date, time and offset after each change, the zone's abbreviation, and whether it
 * is daylight saving time.
 */
function parseTransitions(listing: string): Transition[] {
  const changes: Transition[] = []
  let wasSummer = false
  for (const line of listing.split('\n').filter((line) => /^[-\d]/.test(line))) {
    const [date = '', time = '', offset = '', short, summer] = line.split('\t')
    const name = (short || offset).replaceAll('"', '')
    // "-00" means that the place was uninhabited. Calendar files don't support that offset.
    const to = offset.replace(/^-00$/, '+00').padEnd(5, '0')
    const last = changes.at(-1)
    if (!last) {
      const at = Temporal.PlainDateTime.from('1601-01-01T00:00')
      changes.push({ at, from: to, to, name, daylight: false })
    } else if (last.to !== to || last.name !== name) {
      const newLocalTime = Temporal.PlainDateTime.from(`${date}T${time}`)
      const at = newLocalTime.subtract({ seconds: secondsOf(to) - secondsOf(last.to) })
      // In the database, Ireland has standard time in summer and a negative daylight saving time in winter. Other
      // programs expect that daylight saving time is the one with the greater offset.
      const daylight = (wasSummer || summer === '1') && secondsOf(to) > secondsOf(last.to)
      changes.push({ at, from: last.to, to, name, daylight })
    }
    wasSummer = summer === '1'
  }
  return changes
}

function secondsOf(offset: string): number {
  const [hours, minutes, seconds = 0] = offset.slice(1).match(/../g)!.map(Number) as [number, number, number?]
  return (offset.startsWith('-') ? -1 : 1) * (hours * 3600 + minutes * 60 + seconds)
}

function createObservances(changes: Transition[]): Component[] {
  const rules = Map.groupBy(
    changes.filter(({ at }) => at.year >= RULE_YEARS.first),
    ruleKey,
  )
  // The rules start after the last change that doesn't follow them, and after the last year without changes.
  const lastIrregular = changes.findLastIndex(
    (change, index) =>
      !followsRule(change, rules.get(ruleKey(change))) || isFollowedByPause(change, changes[index + 1]),
  )
  const irregular = Map.groupBy(changes.slice(0, lastIrregular + 1), ({ from, to, name, daylight }) =>
    [from, to, name, daylight].join(' '),
  )
  const regular = Map.groupBy(changes.slice(lastIrregular + 1), ruleKey)
  return [
    ...[...irregular.values()].map((all) => createObservance(all[0]!, createDates(all))),
    ...[...regular].map(([key, [start]]) => createObservance(start!, [createRule(rules.get(key)!)])),
  ]
}

const ruleKey = ({ at, from, to, name }: Transition) =>
  [from, to, name, at.month, at.dayOfWeek, at.toPlainTime()].join(' ')

function followsRule({ at }: Transition, rule: Transition[] | undefined): boolean | undefined {
  return rule?.some((change) => change.at.day === at.day)
}

/** Whether there were no further changes for about a year. */
function isFollowedByPause({ at }: Transition, next: Transition | undefined): boolean {
  return next !== undefined && Temporal.PlainDateTime.compare(at.add({ months: 11 }), next.at) < 0
}

function createObservance({ at, from, to, name, daylight }: Transition, when: Property[]): Component {
  const properties = [
    property('TZNAME', name),
    property('TZOFFSETFROM', from),
    property('TZOFFSETTO', to),
    property('DTSTART', formatCompact(at)),
    ...when,
  ]
  return { name: daylight ? 'DAYLIGHT' : 'STANDARD', properties, components: [] }
}

function createDates([, ...others]: Transition[]): Property[] {
  return others.length > 0 ? [property('RDATE', others.map(({ at }) => formatCompact(at)).join())] : []
}

/**
 * Writes a rule such as "the second Sunday" or "the last Sunday". Unusual ones list all days of the month on which the
 * weekday can fall, which Outlook can't read.
 */
function createRule(changes: Transition[]): Property {
  const { month, dayOfWeek, daysInMonth } = changes[0]!.at
  const days = [...new Set(changes.map(({ at }) => at.day))].sort((a, b) => a - b)
  const [first, last] = [days[0]!, days.at(-1)!]
  const isWeek = last - first === 6
  const position = isWeek && last % 7 === 0 ? last / 7 : isWeek && last === daysInMonth ? -1 : ''
  const byDay = `BYMONTH=${month};BYDAY=${position}${WEEKDAYS[dayOfWeek - 1]}`
  return property('RRULE', `FREQ=YEARLY;${byDay}${position ? '' : `;BYMONTHDAY=${days.join()}`}`)
}

/** Checks that the definition results in the same offsets as `zdump`, a day after each change. */
function verifyDefinition(zone: Component, changes: Transition[]): void {
  for (const [index, { at, to }] of changes.entries()) {
    const later = at.add({ days: 1 })
    const next = changes[index + 1]
    if (at.year > 2060 || (next && Temporal.PlainDateTime.compare(next.at, later) < 0)) continue
    if (offsetAt(zone, formatLocalTime(later)) !== to)
      throw new Error(`${zone.properties[0]?.value} is wrong at ${later}`)
  }
}

const formatCompact = (time: Temporal.PlainDateTime) => formatLocalTime(time).replace(/[-:]/g, '')

writeTable()
