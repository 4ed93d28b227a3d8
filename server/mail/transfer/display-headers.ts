import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'

/** Returns a subject for the list of imports. */
export function displaySubject(subject: unknown): string {
  return isNonEmptyString(subject) ? subject.slice(0, 500) : '(No subject)'
}

/** Returns the names of the first people in an address header, or their addresses if they have none. */
export function displayAddresses(header: unknown, maxCount: number): string {
  const people = Array.isArray(header) ? header.slice(0, maxCount).filter(isObject) : []
  const names = people.map(({ name, email }) => [name, email].find((each) => isNonEmptyString(each)) ?? '')
  return names
    .map((name) => String(name).slice(0, 200))
    .filter(Boolean)
    .join(', ')
}
