import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { Failure } from '../../lib/failure.ts'

const MAX_VALUES = 100_000
/** For all exceptions of a series together, each with all members that it inherits. */
const MAX_EXCEPTION_VALUES = 1_000_000
const MAX_DEPTH = 30
const RESERVED = ['__proto__', 'constructor', 'prototype']
/** Without these, a link, a virtual location or a guest is useless. */
const ESSENTIAL_ADDRESSES = ['href', 'uri', 'calendarAddress']
const ADDRESSES = [...ESSENTIAL_ADDRESSES, 'organizerCalendarAddress']
const IDENTIFIERS = ['email', 'prodId', 'uid']
const MAX_ADDRESS_LENGTH = 8192
const MAX_DATA_URL_LENGTH = 16_777_216
const NAME = /^[A-Za-z0-9-]+$/
const URI = /^[A-Za-z][A-Za-z0-9+.-]*:[^ ]*$/

export function notExportable(message: string): Failure {
  return new Failure(422, 'CALENDAR_EXPORT_FORMAT', message)
}

export const tooNested = () => notExportable('This event contains too much nested data to export.')

/**
 * Rejects an entry that is too large, or has a member with a name that is special in JavaScript. A strict check also
 * rejects values that could start a new line in a calendar file.
 */
export function checkTree(entry: unknown, { strict = false } = {}): void {
  let visited = 0
  const visit = (value: unknown, depth: number): void => {
    if (++visited > MAX_VALUES || depth > MAX_DEPTH) throw tooNested()
    if (Array.isArray(value)) for (const item of value) visit(item, depth + 1)
    if (!isObject(value)) return
    for (const [name, member] of Object.entries(value)) {
      if (RESERVED.includes(name)) throw notExportable('This event contains a reserved field.')
      if (strict) checkMember(name, member)
      visit(member, depth + 1)
    }
  }
  visit(entry, 0)
}

/** Whether it would take too long to look at each exception of a series. Someone can create such a file on purpose. */
export function hasTooManyExceptions({ recurrenceOverrides, ...series }: JsonObject): boolean {
  const changed = Object.values(overridesOf({ recurrenceOverrides })).filter((patch) => patch?.excluded !== true)
  return changed.length * countValues(series) > MAX_EXCEPTION_VALUES
}

/** Long texts count as several values. */
function countValues(value: unknown): number {
  if (typeof value === 'string') return 1 + value.length / 64
  if (typeof value !== 'object' || value === null) return 1
  return Object.values(value).reduce((sum: number, member) => sum + countValues(member), 1)
}

function checkMember(name: string, value: unknown): void {
  if (ADDRESSES.includes(name) && value !== null && !isSafeAddress(value))
    throw notExportable('An event address cannot be exported safely.')
  if (IDENTIFIERS.includes(name) && typeof value === 'string' && hasControlCharacters(value))
    throw notExportable('An event identifier cannot contain control characters.')
  if (['sendTo', 'replyTo'].includes(name) && isObject(value) && !Object.values(value).every(isSafeAddress))
    throw notExportable('An event participant address is invalid.')
  if (name === 'iCalendar' && isObject(value)) checkPreserved(value)
}

/** Removes links, guests and organizers with an invalid address, such as a website without "https://". */
export function withoutInvalidAddresses<T>(value: T, isInvalid?: (address: string) => boolean): T
export function withoutInvalidAddresses(
  value: unknown,
  isInvalid = (address: string) => !isSafeAddress(address),
): unknown {
  if (Array.isArray(value)) return value.map((each) => withoutInvalidAddresses(each, isInvalid))
  if (!isObject(value)) return value
  const hasInvalidAddress = (member: unknown) =>
    isObject(member) && ESSENTIAL_ADDRESSES.some((name) => typeof member[name] === 'string' && isInvalid(member[name]))
  const hasOnlyInvalidMembers = (member: unknown) =>
    isObject(member) && Object.keys(member).length > 0 && Object.values(member).every(hasInvalidAddress)
  const { organizerCalendarAddress: organizer, ...rest } = value
  const members = typeof organizer === 'string' && isInvalid(organizer) ? rest : value
  const kept = Object.entries(members).filter(
    ([, member]) => !hasInvalidAddress(member) && !hasOnlyInvalidMembers(member),
  )
  return Object.fromEntries(kept.map(([name, member]) => [name, withoutInvalidAddresses(member, isInvalid)]))
}

/** Whether an address is only mistyped, and doesn't try to add lines to a file. */
export function isMistyped(address: string): boolean {
  return !isSafeAddress(address) && !hasControlCharacters(address)
}

function isSafeAddress(value: unknown): boolean {
  if (typeof value !== 'string') return false
  return (
    value.length <= (value.startsWith('data:') ? MAX_DATA_URL_LENGTH : MAX_ADDRESS_LENGTH) &&
    URI.test(value) &&
    !hasControlCharacters(value)
  )
}

/** Checks the file form of an entry, because kept properties are exported without changes. */
function checkPreserved({ properties, components }: JsonObject): void {
  if (properties !== undefined && !areProperties(properties))
    throw notExportable('A preserved calendar property cannot be exported safely.')
  if (components === undefined) return
  if (!Array.isArray(components)) throw notExportable('Preserved calendar components are invalid.')
  components.forEach(checkComponent)
}

function checkComponent(row: unknown): void {
  const [name, properties, components] = Array.isArray(row) && row.length === 3 ? row : []
  if (typeof name !== 'string' || !NAME.test(name) || !Array.isArray(properties) || !Array.isArray(components))
    throw notExportable('A preserved calendar component is invalid.')
  checkPreserved({ properties, components })
}

const areProperties = (value: unknown) => Array.isArray(value) && value.every(isJcalProperty)

function isJcalProperty(row: unknown): boolean {
  if (!Array.isArray(row) || row.length < 4) return false
  const [name, parameters, , ...values] = row
  return (
    typeof name === 'string' &&
    NAME.test(name) &&
    isObject(parameters) &&
    // Empty properties have an empty list as their value. Line breaks are allowed, since they are escaped in the file:
    // Apple writes whole postal addresses into parameters.
    Object.entries(parameters).every(([key, value]) => NAME.test(key) && [value].flat().every(isSafeText)) &&
    values.flat().every((value) => isSafeText(value) || typeof value === 'number' || typeof value === 'boolean')
  )
}

const isSafeText = (value: unknown) => typeof value === 'string' && !value.includes('\0')
