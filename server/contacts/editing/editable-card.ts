import type { ContactStructure } from '../../../shared/contacts/contact-structures.ts'
import {
  type ContactEditorFields,
  type ContactEditorView,
  type ContactKind,
  contactKinds,
} from '../../../shared/contacts/contacts.ts'
import { longUid } from '../../../shared/contacts/uid-forms.ts'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { same } from '../../lib/revision.ts'
import { contactDetails } from '../cards/card-details.ts'
import { asString, entriesOf } from '../cards/card-entries.ts'
import { withSafeIds } from '../cards/entry-ids.ts'
import { readableLabel, usageLabel } from '../cards/entry-label.ts'
import { withStreets } from '../cards/whole-addresses.ts'
import { contactPhotos } from '../people/contact-photos.ts'

/** The kind of a card. Undefined if the editor doesn't support it. */
export function editableKind({ kind }: JsonObject): ContactKind | undefined {
  return contactKinds.find((each) => each === (kind ?? 'individual'))
}

/** The fields of a card that the editor shows. */
export function editable(card: JsonObject): ContactEditorFields {
  const contactKind = editableKind(card) ?? 'individual'
  return {
    photos: contactPhotos(card),
    ...contactDetails(card),
    contactKind,
    ...(contactKind === 'group' ? { members: trueKeys(card.members).sort() } : {}),
    name: displayNameOf(card.name),
    emails: entriesOf(card.emails).map(([id, { address, label }]) => ({
      id,
      address: asString(address),
      label: readableLabel(asString(label)),
    })),
    phones: entriesOf(card.phones).map(([id, { number, label }]) => ({
      id,
      number: asString(number),
      label: readableLabel(asString(label)),
    })),
    organizations: entriesOf(card.organizations).map(([id, { name }]) => ({ id, name: asString(name) })),
    addressBookIds: trueKeys(card.addressBookIds).sort(),
  }
}

/** The uses of phone numbers and email addresses as text, by id. The editor shows them for entries without a label. */
export function usageLabels({ emails, phones }: JsonObject): ContactEditorView['uses'] {
  const labels = (map: unknown) => Object.fromEntries(entriesOf(map).map(([id, entry]) => [id, usageLabel(entry)]))
  return { emails: labels(emails), phones: labels(phones) }
}

/** Whether two cards are equal in everything that the editor shows. */
export function hasSameFields(a: JsonObject, b: JsonObject): boolean {
  return same([editable(a), usageLabels(a)], [editable(b), usageLabels(b)])
}

/**
 * Whether a card is the result of a request. Mail servers store some things differently than requested: components are
 * always ordered, a role is assigned to the only organization, fractions of seconds are removed, members of Apple's
 * groups have longer uids, and some entries have other ids.
 */
export function matchesRequest(card: JsonObject, requested: JsonObject): boolean {
  const [stored, expected] = [withSafeIds(withStreets(card)), withSafeIds(withStreets(requested))]
  const [storedFields, expectedFields] = [editable(stored), editable(expected)]
  const [organizationIds, expectedOrganizationIds] = [storedFields, expectedFields].map(
    ({ titles }) => new Map(titles.map(({ id, organizationId }) => [id, organizationId])),
  ) as [Map<string, string>, Map<string, string>]
  const comparable = (fields: ContactEditorFields) => ({
    ...fields,
    members: fields.members?.map(longUid).sort(),
    structuredName: comparableStructure(fields.structuredName),
    addresses: fields.addresses.map((address) => ({ ...address, ...comparableStructure(address) })),
    titles: fields.titles.map((title) => ({
      ...title,
      organizationId:
        organizationIds.get(title.id) && expectedOrganizationIds.get(title.id) ? title.organizationId : '',
    })),
    anniversaries: fields.anniversaries.map((date) => ({ ...date, utc: date.utc.replace(/\.\d+Z$/, 'Z') })),
  })
  return same([comparable(storedFields), usageLabels(stored)], [comparable(expectedFields), usageLabels(expected)])
}

function comparableStructure({ components }: ContactStructure) {
  return { components: components.map(({ kind, value }) => [kind, value]), ordered: true, separator: '' }
}

function displayNameOf(name: unknown): string {
  const { full, components } = objectOf(name)
  const parts = Array.isArray(components) ? components.filter(isObject) : []
  return asString(full) || parts.map(({ value }) => asString(value)).join(' ')
}
