import type { JsonObject } from '../../shared/lib/json.ts'

/** The card of a person. Its uid is the name. */
export function person(name: string, more: JsonObject = {}): JsonObject {
  const [given, surname] = name.split(' ')
  const components = [
    { kind: 'given', value: given },
    ...(surname === undefined ? [] : [{ kind: 'surname', value: surname }]),
  ]
  return { uid: name, kind: 'individual', name: { components }, ...more }
}

export function group(name: string, members: string[]): JsonObject {
  const set = Object.fromEntries(members.map((member) => [member, true]))
  return { uid: name, kind: 'group', name: { full: name }, members: set }
}

/** The email addresses of a card, in order of preference. */
export function emails(...addresses: string[]): JsonObject {
  return { emails: Object.fromEntries(addresses.map((address, index) => [`e${index}`, { address, pref: index + 1 }])) }
}
