import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { hasControls } from '../../../shared/lib/plain-text.ts'
import { Failure } from '../../lib/failure.ts'

const MOST_VALUES = 100_000
/** Most values of all changed dates of a series together, each date with all that it takes from the series. */
const MOST_OF_DATES = 1_000_000
const DEEPEST = 30
const RESERVED = ['__proto__', 'constructor', 'prototype']
/** What a link, a place online or a guest is nothing without. */
const OWN_ADDRESSES = ['href', 'uri', 'calendarAddress']
const ADDRESSES = [...OWN_ADDRESSES, 'organizerCalendarAddress']
const IDENTIFIERS = ['email', 'prodId', 'uid']
const LONGEST_ADDRESS = 8192
const LONGEST_DATA = 16_777_216
const NAME = /^[A-Za-z0-9-]+$/
const ADDRESS = /^[A-Za-z][A-Za-z0-9+.-]*:[^ ]*$/

export function unfit(message: string): Failure {
  return new Failure(422, 'CALENDAR_EXPORT_FORMAT', message)
}

export const tooNested = () => unfit('This event contains too much nested data to export.')

/**
 * Refuses an entry that is too large to work on, or has a name that means something to JavaScript; a strict check also
 * refuses what could end a line of a calendar file and begin another.
 */
export function checkTree(entry: unknown, { strict = false } = {}): void {
  let visited = 0
  const visit = (value: unknown, depth: number): void => {
    if (++visited > MOST_VALUES || depth > DEEPEST) throw tooNested()
    if (Array.isArray(value)) for (const item of value) visit(item, depth + 1)
    if (!object(value)) return
    for (const [name, member] of Object.entries(value)) {
      if (RESERVED.includes(name)) throw unfit('This event contains a reserved field.')
      if (strict) checkMember(name, member)
      visit(member, depth + 1)
    }
  }
  visit(entry, 0)
}

/** Whether the changed dates of a series are too much to look at one by one, as a file can be made to have them. */
export function hasTooMuchInDates({ recurrenceOverrides, ...series }: JsonObject): boolean {
  const changed = Object.values(overridesOf({ recurrenceOverrides })).filter((patch) => patch?.excluded !== true)
  return changed.length * valuesIn(series) > MOST_OF_DATES
}

/** A long text weighs as much as some values. */
function valuesIn(value: unknown): number {
  if (typeof value === 'string') return 1 + value.length / 64
  if (typeof value !== 'object' || value === null) return 1
  return Object.values(value).reduce((sum: number, member) => sum + valuesIn(member), 1)
}

function checkMember(name: string, value: unknown): void {
  if (ADDRESSES.includes(name) && value !== null && !isSafeAddress(value))
    throw unfit('An event address cannot be exported safely.')
  if (IDENTIFIERS.includes(name) && typeof value === 'string' && hasControls(value))
    throw unfit('An event identifier cannot contain control characters.')
  if (['sendTo', 'replyTo'].includes(name) && object(value) && !Object.values(value).every(isSafeAddress))
    throw unfit('An event participant address is invalid.')
  if (name === 'iCalendar' && object(value)) checkPreserved(value)
}

/**
 * An entry without the links, guests and organizers whose address is none, such as a website without its "https://".
 * `isNone` tells which are.
 */
export function withoutBadAddresses<T>(value: T, isNone?: (address: string) => boolean): T
export function withoutBadAddresses(value: unknown, isNone = (address: string) => !isSafeAddress(address)): unknown {
  if (Array.isArray(value)) return value.map((each) => withoutBadAddresses(each, isNone))
  if (!object(value)) return value
  const isBad = (member: unknown) =>
    object(member) && OWN_ADDRESSES.some((name) => typeof member[name] === 'string' && isNone(member[name]))
  const isNothingElse = (member: unknown) =>
    object(member) && Object.keys(member).length > 0 && Object.values(member).every(isBad)
  const { organizerCalendarAddress: organizer, ...rest } = value
  const members = typeof organizer === 'string' && isNone(organizer) ? rest : value
  const kept = Object.entries(members).filter(([, member]) => !isBad(member) && !isNothingElse(member))
  return Object.fromEntries(kept.map(([name, member]) => [name, withoutBadAddresses(member, isNone)]))
}

/** What somebody has mistyped, and nobody has made up to add lines to a file. */
export function isMistyped(address: string): boolean {
  return !isSafeAddress(address) && !hasControls(address)
}

function isSafeAddress(value: unknown): boolean {
  if (typeof value !== 'string') return false
  return (
    value.length <= (value.startsWith('data:') ? LONGEST_DATA : LONGEST_ADDRESS) &&
    ADDRESS.test(value) &&
    !hasControls(value)
  )
}

/** What the mail server keeps of the file that an entry came from goes into the next file as it is. */
function checkPreserved({ properties, components }: JsonObject): void {
  if (properties !== undefined && !isRows(properties))
    throw unfit('A preserved calendar property cannot be exported safely.')
  if (components === undefined) return
  if (!Array.isArray(components)) throw unfit('Preserved calendar components are invalid.')
  components.forEach(checkComponent)
}

function checkComponent(row: unknown): void {
  const [name, properties, components] = Array.isArray(row) && row.length === 3 ? row : []
  if (typeof name !== 'string' || !NAME.test(name) || !Array.isArray(properties) || !Array.isArray(components))
    throw unfit('A preserved calendar component is invalid.')
  checkPreserved({ properties, components })
}

const isRows = (value: unknown) => Array.isArray(value) && value.every(isRow)

function isRow(row: unknown): boolean {
  if (!Array.isArray(row) || row.length < 4) return false
  const [name, parameters, , ...values] = row
  return (
    typeof name === 'string' &&
    NAME.test(name) &&
    object(parameters) &&
    // A property without a value comes as an empty list. Lines within a text are escaped when it is written: Apple puts
    // whole addresses into parameters.
    Object.entries(parameters).every(([key, value]) => NAME.test(key) && [value].flat().every(isText)) &&
    values.flat().every((value) => isText(value) || typeof value === 'number' || typeof value === 'boolean')
  )
}

const isText = (value: unknown) => typeof value === 'string' && !value.includes('\0')
