/*
 * Reduces a card to a small record for lists, shortening texts and capping the number of emails,
 * phones and organizations. A name without usable parts leads to a fallback text, not an error.
 * `currentProperties` also compares the display name to detect a renamed card, so changing how it
 * is built affects which vCard copies are removed there.
 */
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { shortText } from '../../jmap/responses.ts'
import { categoriesOf, entriesOf } from './card-entries.ts'
import { entryLabel } from './entry-label.ts'

/**
 * If `contactSummary` reads a property that this list lacks, cards fetched with the list don't
 * contain it, and the summary silently shows a fallback.
 */
export const SUMMARY_PROPERTIES = [
  'id',
  'uid',
  'name',
  'kind',
  'addressBookIds',
  'emails',
  'phones',
  'organizations',
  'keywords',
]

/**
 * Applied before blank entries are dropped and before sorting, so a 51st address is left out even
 * if its `pref` is 1.
 */
const MAX_ENTRIES = 50
const MAX_ORGANIZATIONS = 20
/** The preference of email addresses that have none. */
const LOWEST_PREFERENCE = 100

/** The fields of a card that lists show. They are limited in size, however large the card is. */
export function contactSummary(card: JsonObject): ContactSummary {
  const { id, uid, name, kind, addressBookIds, emails, phones, organizations } = card
  return {
    id: String(id),
    uid: typeof uid === 'string' ? uid : '',
    name: displayName(name) || 'Unnamed contact',
    kind: shortText(kind) || 'individual',
    givenName: componentValue(name, 'given'),
    familyName: componentValue(name, 'surname'),
    categories: categoriesOf(card),
    addressBookIds: trueKeys(addressBookIds),
    emails: entriesOf(emails)
      .slice(0, MAX_ENTRIES)
      .map(([, entry]) => ({
        address: shortText(entry.address, 320),
        label: entryLabel(entry),
        pref: Number.isInteger(entry.pref) ? (entry.pref as number) : LOWEST_PREFERENCE,
      }))
      .filter(({ address }) => address !== '')
      .sort((a, b) => a.pref - b.pref),
    phones: entriesOf(phones)
      .slice(0, MAX_ENTRIES)
      .map(([, entry]) => ({ number: shortText(entry.number, 200).replace(/^tel:/i, ''), label: entryLabel(entry) }))
      .filter(({ number }) => number !== ''),
    organizations: entriesOf(organizations)
      .slice(0, MAX_ORGANIZATIONS)
      .map(([, { name }]) => shortText(name))
      .filter((name) => name !== ''),
  }
}

/**
 * A stored full name wins. Otherwise all components are joined in their order: "Ann" and "Lee"
 * give "Ann Lee".
 */
export function displayName(name: unknown): string {
  const { full } = objectOf(name)
  const parts = componentsOf(name).map(({ value }) => shortText(value))
  return shortText(full) || parts.join(' ')
}

/**
 * The first component of that kind wins. A name with only `full` has none to search.
 */
function componentValue(name: unknown, kind: string): string {
  return shortText(componentsOf(name).find((component) => component.kind === kind)?.value)
}

function componentsOf(name: unknown): JsonObject[] {
  return isObject(name) && Array.isArray(name.components) ? name.components.filter(isObject) : []
}
