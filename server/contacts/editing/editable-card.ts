import type { ContactStructure } from '../../../shared/contacts/contact-structures.ts'
import {
  type ContactEditorFields,
  type ContactEditorView,
  type ContactKind,
  contactKinds,
} from '../../../shared/contacts/contacts.ts'
import { longUid } from '../../../shared/contacts/uid-forms.ts'
import { type JsonObject, isObject, asObject, trueKeys } from '../../../shared/lib/json.ts'
import { contactDetails } from '../cards/card-details.ts'
import { entriesOf, textOf } from '../cards/card-rows.ts'
import { withLastingIds } from '../cards/entry-ids.ts'
import { plainLabel, usageOf } from '../cards/entry-label.ts'
import { canonicalJson } from '../cards/fingerprint.ts'
import { contactPhotos } from '../people/contact-photos.ts'

/** The kind of a card, or nothing when the editor has no fields for it. */
export function editableKind({ kind }: JsonObject): ContactKind | undefined {
  return contactKinds.find((known) => known === (kind ?? 'individual'))
}

/** What the editor shows of a card. */
export function editable(card: JsonObject): ContactEditorFields {
  const contactKind = editableKind(card) ?? 'individual'
  return {
    photos: contactPhotos(card),
    ...contactDetails(card),
    contactKind,
    ...(contactKind === 'group' ? { members: trueKeys(card.members).sort() } : {}),
    name: nameOf(card.name),
    emails: entriesOf(card.emails).map(([id, { address, label }]) => ({
      id,
      address: textOf(address),
      label: plainLabel(textOf(label)),
    })),
    phones: entriesOf(card.phones).map(([id, { number, label }]) => ({
      id,
      number: textOf(number),
      label: plainLabel(textOf(label)),
    })),
    organizations: entriesOf(card.organizations).map(([id, { name }]) => ({ id, name: textOf(name) })),
    addressBookIds: trueKeys(card.addressBookIds).sort(),
  }
}

/** What the stored addresses and numbers are for that have no label, by their ids: the editor leaves that as it is. */
export function usesOf({ emails, phones }: JsonObject): ContactEditorView['uses'] {
  const uses = (map: unknown) => Object.fromEntries(entriesOf(map).map(([id, entry]) => [id, usageOf(entry)]))
  return { emails: uses(emails), phones: uses(phones) }
}

/** Whether two cards say the same in everything that the editor shows. */
export function isSameCard(one: JsonObject, other: JsonObject): boolean {
  return canonicalJson([editable(one), usesOf(one)]) === canonicalJson([editable(other), usesOf(other)])
}

/**
 * Whether a card is what a request wanted, as the mail server keeps it: it orders all parts of names and addresses,
 * gives a role the one company there is, and leaves out fractions of seconds. Groups of phones name their members in
 * their own way, and some entries get other ids when they are written.
 */
export function isKeptAs(card: JsonObject, patched: JsonObject): boolean {
  const [stored, wanted] = [withLastingIds(card), withLastingIds(patched)]
  const [one, other] = [editable(stored), editable(wanted)]
  const [links, otherLinks] = [one, other].map(
    ({ titles }) => new Map(titles.map(({ id, organizationId }) => [id, organizationId])),
  ) as [Map<string, string>, Map<string, string>]
  const kept = (fields: ContactEditorFields) => ({
    ...fields,
    members: fields.members?.map(longUid).sort(),
    structuredName: partsOf(fields.structuredName),
    addresses: fields.addresses.map((address) => ({ ...address, ...partsOf(address) })),
    titles: fields.titles.map((title) => ({
      ...title,
      organizationId: links.get(title.id) && otherLinks.get(title.id) ? title.organizationId : '',
    })),
    anniversaries: fields.anniversaries.map((date) => ({ ...date, utc: date.utc.replace(/\.\d+Z$/, 'Z') })),
  })
  return canonicalJson([kept(one), usesOf(stored)]) === canonicalJson([kept(other), usesOf(wanted)])
}

function partsOf({ components }: ContactStructure) {
  return { components: components.map(({ kind, value }) => [kind, value]), ordered: true, separator: '' }
}

function nameOf(name: unknown): string {
  const { full, components } = asObject(name)
  const parts = Array.isArray(components) ? components.filter(isObject) : []
  return textOf(full) || parts.map(({ value }) => textOf(value)).join(' ')
}
