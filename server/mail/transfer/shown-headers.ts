import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'

/** The subject of a message in a list of imports. */
export function shownSubject(subject: unknown): string {
  return isNonEmptyString(subject) ? subject.slice(0, 500) : '(No subject)'
}

/** The first people of an address header, by name where they have one. */
export function shownAddresses(header: unknown, most: number): string {
  const people = Array.isArray(header) ? header.slice(0, most).filter(isObject) : []
  const names = people.map(({ name, email }) => [name, email].find((each) => isNonEmptyString(each)) ?? '')
  return names
    .map((name) => String(name).slice(0, 200))
    .filter(Boolean)
    .join(', ')
}
