import { anniversaryInput } from '../../../shared/contacts/contact-dates.ts'
import type { ContactPostalAddress, ContactStructure } from '../../../shared/contacts/contact-structures.ts'
import type { ContactDetails } from '../../../shared/contacts/contacts.ts'
import { asObject, isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { asString, categoriesOf, entriesOf } from './card-entries.ts'

/** What the details and the editor show of a card. */
export function contactDetails(card: JsonObject): ContactDetails {
  return {
    structuredName: contactStructure(card.name),
    addresses: entriesOf(card.addresses).map(([id, address]) => toPostalAddress(id, address)),
    anniversaries: entriesOf(card.anniversaries).map(([id, stored]) => anniversaryInput(id, stored)),
    titles: entriesOf(card.titles).map(([id, { name, kind, organizationId }]) => ({
      id,
      name: asString(name),
      kind: asString(kind) || 'title',
      organizationId: asString(organizationId),
    })),
    notes: entriesOf(card.notes).map(([id, { note }]) => ({ id, note: asString(note) })),
    categories: categoriesOf(card),
  }
}

/** A stored name or address in its parts, each of which remembers where it stood. */
export function contactStructure(stored: unknown): ContactStructure {
  const { components, isOrdered, defaultSeparator } = asObject(stored)
  const editorComponents = (Array.isArray(components) ? components : []).flatMap((component, index) =>
    isObject(component)
      ? { key: String(index), sourceIndex: index, kind: asString(component.kind), value: asString(component.value) }
      : [],
  )
  return {
    components: editorComponents,
    ordered: isOrdered === true,
    separator: typeof defaultSeparator === 'string' ? defaultSeparator : ' ',
  }
}

/** So other programs write the ends of lines and quotation marks, which Stalwart keeps as they came. */
export function decodeAddressText(full: string): string {
  return full.replaceAll('^n', '\n').replaceAll("^'", '"')
}

function toPostalAddress(id: string, address: JsonObject): ContactPostalAddress {
  return {
    id,
    full: decodeAddressText(asString(address.full)),
    coordinates: asString(address.coordinates),
    timeZone: asString(address.timeZone),
    countryCode: asString(address.countryCode),
    contexts: trueKeys(address.contexts).sort(),
    ...contactStructure(address),
  }
}
