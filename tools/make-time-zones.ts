import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { globSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { offsetAt } from '../server/calendar/conversion/file-zones.ts'
import { type Component, componentText, type Property, property } from '../server/calendar/conversion/icalendar-text.ts'
import { formatLocalTime } from '../server/calendar/local-time.ts'

/**
 * Writes the table of time zones that calendar files take their definitions from. Run it when governments have changed
 * their clocks: `npm run time-zones`, on a Debian system whose package lists are up to date.
 */

/** A change of a zone's clock. */
interface Change {
  /** What the clock shows when it is put forward or back. */
  at: Temporal.PlainDateTime
  from: string
  to: string
  name: string
  daylight: boolean
}

const TABLE = join(import.meta.dirname, '../server/calendar/conversion/calendar-timezones.json')
/** Debian's own data has a history for each name of the past; this package knows which names mean the same. */
const NAMES = 'tzdata@1.0.51'
/**
 * In 28 years every date falls on every weekday, so they show which days a rule can mean. The first year lies behind the
 * last exception that governments have announced.
 */
const RULE_YEARS = { first: 2101, last: 2128 }
const WEEKDAYS = ['MO', 'TU', 'WE', 'TH', 'FR', 'SA', 'SU']

function makeTable(): void {
  const folder = mkdtempSync(join(tmpdir(), 'time-zones-'))
  const run = (program: string, ...words: string[]) => execFileSync(program, words, { cwd: folder, encoding: 'utf8' })
  const [, source] = /'(.+?)'/.exec(run('apt-get', 'download', '--print-uris', 'tzdata')) ?? []
  run('apt-get', 'download', 'tzdata')
  const archive = globSync('*.deb', { cwd: folder })[0]!
  run('dpkg', '-x', archive, 'system')
  const rules = 'system/usr/share/zoneinfo/tzdata.zi'
  run('zic', '-b', 'slim', '-d', 'compiled', rules)
  run('tar', 'xf', run('npm', 'pack', '--silent', NAMES).trim())
  const known = JSON.parse(readFileSync(join(folder, 'package/timezone-data.json'), 'utf8')) as {
    zones: Record<string, unknown>
  }

  const zones = Object.keys(known.zones)
    .filter((name) => name !== 'Factory')
    .sort()
    .map((name) => {
      const meant = known.zones[name]
      const isAlias = typeof meant === 'string'
      const listing = run(
        'zdump',
        '-i',
        '-c',
        `1800,${RULE_YEARS.last + 1}`,
        join(folder, 'compiled', isAlias ? meant : name),
      )
      return [name, definition(name, isAlias ? meant : undefined, listing)]
    })
  const [, version] = /^# version (\S+)/.exec(readFileSync(join(folder, rules), 'utf8')) ?? []
  const sourceSha256 = createHash('sha256')
    .update(readFileSync(join(folder, archive)))
    .digest('hex')
  const generator = `tools/make-time-zones.ts: zic -b slim, zdump -i, names of ${NAMES}`
  const table = { version, source, sourceSha256, generator, zones: Object.fromEntries(zones) }
  writeFileSync(TABLE, `${JSON.stringify(table, null, 2)}\n`)
}

function definition(name: string, meant: string | undefined, listing: string): string {
  const [first, ...changes] = changesIn(listing)
  const zone = {
    name: 'VTIMEZONE',
    properties: [
      property('TZID', name),
      ...(meant ? [property('TZID-ALIAS-OF', meant)] : []),
      property('X-LIC-LOCATION', name),
      property('X-PROLEPTIC-TZNAME', first!.name),
    ],
    components: changes.length > 0 ? observancesOf(changes) : [observance(first!, [])],
  }
  if (!meant) check(zone, changes)
  return componentText(zone).trimEnd()
}

/** Reads what `zdump -i` lists: date, time and offset after each change, the zone's short name, and whether it is summer time. */
function changesIn(listing: string): Change[] {
  const changes: Change[] = []
  let wasSummer = false
  for (const line of listing.split('\n').filter((line) => /^[-\d]/.test(line))) {
    const [date = '', time = '', offset = '', short, summer] = line.split('\t')
    const name = (short || offset).replaceAll('"', '')
    // "-00" tells that nobody lived there yet; calendar files know no such offset.
    const to = offset.replace(/^-00$/, '+00').padEnd(5, '0')
    const last = changes.at(-1)
    if (!last) {
      const at = Temporal.PlainDateTime.from('1601-01-01T00:00')
      changes.push({ at, from: to, to, name, daylight: false })
    } else if (last.to !== to || last.name !== name) {
      const shown = Temporal.PlainDateTime.from(`${date}T${time}`)
      const at = shown.subtract({ seconds: secondsOf(to) - secondsOf(last.to) })
      // Ireland's winter counts as the exception there; other programs expect the later clock to be summer time.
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

function observancesOf(changes: Change[]): Component[] {
  const rules = Map.groupBy(
    changes.filter(({ at }) => at.year >= RULE_YEARS.first),
    ruleKey,
  )
  // Rules hold from after the last change that follows none, and after the last year without changes.
  const other = changes.findLastIndex(
    (change, index) => !matches(change, rules.get(ruleKey(change))) || isLast(change, changes[index + 1]),
  )
  const single = Map.groupBy(changes.slice(0, other + 1), ({ from, to, name, daylight }) =>
    [from, to, name, daylight].join(' '),
  )
  const ruled = Map.groupBy(changes.slice(other + 1), ruleKey)
  return [
    ...[...single.values()].map((all) => observance(all[0]!, datesOf(all))),
    ...[...ruled].map(([key, [start]]) => observance(start!, [ruleOf(rules.get(key)!)])),
  ]
}

const ruleKey = ({ at, from, to, name }: Change) => [from, to, name, at.month, at.dayOfWeek, at.toPlainTime()].join(' ')

function matches({ at }: Change, rule: Change[] | undefined): boolean | undefined {
  return rule?.some((change) => change.at.day === at.day)
}

/** Whether the clock then stayed as it was for a year. */
function isLast({ at }: Change, next: Change | undefined): boolean {
  return next !== undefined && Temporal.PlainDateTime.compare(at.add({ months: 11 }), next.at) < 0
}

function observance({ at, from, to, name, daylight }: Change, when: Property[]): Component {
  const properties = [
    property('TZNAME', name),
    property('TZOFFSETFROM', from),
    property('TZOFFSETTO', to),
    property('DTSTART', compact(at)),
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

/** The finished text must say what the system's own tool says, a day after each change. */
function check(zone: Component, changes: Change[]): void {
  for (const [index, { at, to }] of changes.entries()) {
    const later = at.add({ days: 1 })
    const next = changes[index + 1]
    if (at.year > 2060 || (next && Temporal.PlainDateTime.compare(next.at, later) < 0)) continue
    if (offsetAt(zone, formatLocalTime(later)) !== to) throw new Error(`${zone.properties[0]?.value} is wrong at ${later}`)
  }
}

const compact = (time: Temporal.PlainDateTime) => formatLocalTime(time).replace(/[-:]/g, '')

makeTable()
