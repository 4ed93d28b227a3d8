import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'

import type { Card } from './merge-plan.ts'

/** The name of a contact, with its translations. */
export interface NameCandidate {
  card: Card
  value: { name: JsonObject; translations: JsonObject }
}

/** Removes names if another one contains all of it. Of equal ones, the first is kept. */
export function withoutContainedNames(candidates: NameCandidate[]): NameCandidate[] {
  return candidates.filter(
    (candidate, index) =>
      !candidates.some(
        (other, otherIndex) =>
          other !== candidate &&
          isNameWithin(candidate, other) &&
          (otherIndex < index || !isNameWithin(other, candidate)),
      ),
  )
}

/**
 * Whether a name has nothing that the other one doesn't have. Phones store the last name first, so the order is
 * ignored.
 */
function isNameWithin({ value: inner }: NameCandidate, { value: outer }: NameCandidate): boolean {
  const componentFacts = ({ kind, value, ...details }: JsonObject) =>
    kind === 'separator' ? [] : [[kind, value], ...Object.entries(details).map((detail) => [kind, value, ...detail])]
  const factsOf = ({ components, isOrdered: _, defaultSeparator: _separator, ...others }: JsonObject) => [
    ...(Array.isArray(components) ? components.map(objectOf).flatMap(componentFacts) : []),
    ...Object.entries(others).filter(([, value]) => value !== ''),
  ]
  const outerFacts = new Set(factsOf(outer.name).map(contactFingerprint))
  return (
    factsOf(inner.name).every((fact) => outerFacts.has(contactFingerprint(fact))) &&
    (Object.keys(inner.translations).length === 0 ||
      contactFingerprint(inner.translations) === contactFingerprint(outer.translations))
  )
}

/** Removes empty names, and those that are equal to another one but less detailed, by versions 2 to 6 of the rules. */
export function withoutRedundantNames(candidates: NameCandidate[]): NameCandidate[] {
  const partsOf = ({ components }: JsonObject) =>
    (Array.isArray(components) ? components.filter(isObject) : []).map(({ kind, value }) => [kind, value])
  const isEmpty = ({ name }: NameCandidate['value']) => !name.full && partsOf(name).length === 0
  const isRedundant = ({ value: a }: NameCandidate, { value: b }: NameCandidate) => {
    const [components, otherComponents] = [partsOf(a.name), partsOf(b.name)]
    if (isEmpty(a)) return !isEmpty(b)
    const areSameComponents = contactFingerprint(components) === contactFingerprint(otherComponents)
    const hasMoreDetail =
      (components.length === 0 && otherComponents.length > 0) || Object.keys(b.name).length > Object.keys(a.name).length
    return (
      a.name.full === b.name.full &&
      (components.length === 0 || areSameComponents) &&
      hasMoreDetail &&
      (Object.keys(a.translations).length === 0 ||
        contactFingerprint(a.translations) === contactFingerprint(b.translations))
    )
  }
  return candidates.filter((candidate) => !candidates.some((other) => isRedundant(candidate, other)))
}

export function nameTranslations({ localizations }: Card): JsonObject {
  const languages = Object.entries(objectOf(localizations)).map(([language, patch]) => {
    return [language, Object.fromEntries(Object.entries(objectOf(patch)).filter(([path]) => isNamePath(path)))]
  })
  return Object.fromEntries(languages.filter(([, patch]) => Object.keys(patch as JsonObject).length > 0))
}

export function isNamePath(path: string): boolean {
  return path === 'name' || path.startsWith('name/')
}
