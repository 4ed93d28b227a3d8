import { anniversaryInput } from '../../../shared/contacts/contact-dates.ts'
import type { ContactPostalAddress, ContactStructure } from '../../../shared/contacts/contact-structures.ts'
import type { ContactDetails } from '../../../shared/contacts/contacts.ts'
import { type JsonObject, isObject, asObject, trueKeys } from '../../../shared/lib/json.ts'
import { categoriesOf, entriesOf, textOf } from './card-rows.ts'

/** What the details and the editor show of a card. */
export function contactDetails(card: JsonObject): ContactDetails {
  return {
    structuredName: contactStructure(card.name),
    addresses: entriesOf(card.addresses).map(([id, address]) => postalAddress(id, address)),
    anniversaries: entriesOf(card.anniversaries).map(([id, stored]) => anniversaryInput(id, stored)),
    titles: entriesOf(card.titles).map(([id, { name, kind, organizationId }]) => ({
      id,
      name: textOf(name),
      kind: textOf(kind) || 'title',
      organizationId: textOf(organizationId),
    })),
    notes: entriesOf(card.notes).map(([id, { note }]) => ({ id, note: textOf(note) })),
    categories: categoriesOf(card),
  }
}

/** A stored name or address in its parts, each of which remembers where it stood. */
export function contactStructure(stored: unknown): ContactStructure {
  const { components, isOrdered, defaultSeparator } = asObject(stored)
  const parts = (Array.isArray(components) ? components : []).flatMap((component, index) =>
    isObject(component)
      ? { key: String(index), sourceIndex: index, kind: textOf(component.kind), value: textOf(component.value) }
      : [],
  )
  return {
    components: parts,
    ordered: isOrdered === true,
    separator: typeof defaultSeparator === 'string' ? defaultSeparator : ' ',
  }
}

/** So other programs write the ends of lines and quotation marks, which Stalwart keeps as they came. */
export function addressText(full: string): string {
  return full.replaceAll('^n', '\n').replaceAll("^'", '"')
}

function postalAddress(id: string, address: JsonObject): ContactPostalAddress {
  return {
    id,
    full: addressText(textOf(address.full)),
    coordinates: textOf(address.coordinates),
    timeZone: textOf(address.timeZone),
    countryCode: textOf(address.countryCode),
    contexts: trueKeys(address.contexts).sort(),
    ...contactStructure(address),
  }
}
