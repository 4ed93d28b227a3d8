import { anniversaryInput } from '../../../shared/contacts/contact-dates.ts'
import type { ContactPostalAddress, ContactStructure } from '../../../shared/contacts/contact-structures.ts'
import type { ContactDetails } from '../../../shared/contacts/contacts.ts'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { asString, categoriesOf, entriesOf } from './card-entries.ts'

/** The fields of a card that both the contact's details and the editor show. */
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

/** A stored name or address as the editor shows it. Each component has its index in the stored list. */
export function contactStructure(stored: unknown): ContactStructure {
  const { components, isOrdered, defaultSeparator } = objectOf(stored)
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

/**
 * Decodes line breaks and quotation marks in the text of an address. Other programs encode them as RFC 6868 says, and
 * Stalwart doesn't decode them.
 */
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
