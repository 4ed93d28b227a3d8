import type {
  ContactComponent,
  ContactPostalAddress,
  ContactStructure,
} from '../../../shared/contacts/contact-structures.ts'
import type {
  AddressBookItem,
  ContactAction,
  ContactEditorFields,
  ContactEditorView,
  ContactFields,
} from '../../../shared/contacts/contacts.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { followingText, isOwnText, nameTexts, rankOf } from './derived-text.ts'

/** What the editor holds: the card as it is read, and the one picture that the next save changes. */
export interface ContactForm extends ContactEditorFields {
  /** Absent for a new card. */
  uses?: ContactEditorView['uses']
  photoChange?: ContactFields['photoChange']
}

/** The card that a form is about: a new one has only a uid. */
export type EditedCard = { id: string; revision: string } | { id?: undefined; uid: string }

export const MOST_ROWS = 50
/** The characters that a part surely takes. */
const LONGEST_PART = 500

const emptyStructure = (): ContactStructure => ({ components: [], ordered: false, separator: ' ' })
export const blankEmail = () => ({ id: randomUuid(), address: '', label: '' })
export const blankPhone = () => ({ id: randomUuid(), number: '', label: '' })
export const blankOrganization = () => ({ id: randomUuid(), name: '' })
export const blankTitle = () => ({ id: randomUuid(), name: '', kind: 'title', organizationId: '' })
export const blankNote = () => ({ id: randomUuid(), note: '' })
export const blankDate = () =>
  ({ id: randomUuid(), kind: 'birth', dateType: 'partial', year: '', month: '', day: '', utc: '' }) as const
export const blankAddress = (): ContactPostalAddress => ({
  // Short, so that other programs do not break the line in which Stalwart writes it.
  id: `a${randomUuid().slice(0, 7)}`,
  full: '',
  countryCode: '',
  coordinates: '',
  timeZone: '',
  contexts: [],
  ...emptyStructure(),
})
export const blankComponent = (kind: string): ContactComponent => ({
  key: randomUuid(),
  sourceIndex: null,
  kind,
  value: '',
})

/** A new contact, in the book that is shown when that takes one. */
export function newContact(books: AddressBookItem[], shownBook: string, kind: 'individual' | 'group'): ContactForm {
  const writable = books.filter(({ myRights }) => myRights.mayWrite)
  const book = writable.find(({ id }) => id === shownBook) ?? writable.find(({ isDefault }) => isDefault) ?? writable[0]
  return {
    contactKind: kind,
    ...(kind === 'group' && { members: [] }),
    name: '',
    emails: [],
    phones: [],
    organizations: [],
    titles: [],
    notes: [],
    categories: [],
    anniversaries: [],
    addresses: [],
    photos: [],
    structuredName: emptyStructure(),
    addressBookIds: book ? [book.id] : [],
  }
}

/** The fields of a card, without entries that say nothing, and with a place to type the first address and number. */
export function formOf(card: ContactEditorView | ContactForm): ContactForm {
  const { id: _id, uid: _uid, revision: _revision, ...fields } = { id: '', uid: '', revision: '', ...card }
  const titles = fields.titles.filter(({ name }) => filled(name))
  const notes = fields.notes.filter(({ note }) => filled(note))
  const emails = fields.emails.length ? fields.emails : [blankEmail()]
  const phones = fields.phones.length ? fields.phones : [blankPhone()]
  return { ...fields, titles, notes, emails, phones }
}

/** What is sent: rows that nobody filled in are left out. */
export function saveAction(
  card: EditedCard,
  { photos: _photos, uses: _uses, ...form }: ContactForm,
  shown: ContactForm,
): ContactAction {
  return {
    kind: 'save',
    ...card,
    ...form,
    structuredName: withTypedName(form, card.id === undefined || form.name !== shown.name, shown),
    emails: form.emails.filter(({ address }) => filled(address)),
    phones: form.phones.filter(({ number }) => filled(number)),
    organizations: form.organizations.filter((company) => filled(company.name) || isNameless(company, shown)),
    titles: form.titles.filter(({ name }) => filled(name)),
    notes: form.notes.filter(({ note }) => filled(note)),
    anniversaries: form.anniversaries.filter(
      ({ dateType, year, month, day }) => dateType !== 'partial' || year || month || day,
    ),
    addresses: form.addresses
      .map((address) => {
        const before = shown.addresses.find(({ id }) => id === address.id)
        return withTypedText(cleanParts(address, before), address.full !== before?.full)
      })
      .filter(
        ({ full, components, countryCode, coordinates, timeZone }) =>
          filled(full) || components.length > 0 || countryCode || coordinates || timeZone,
      ),
  }
}

function filled(text: string): boolean {
  return text.trim() !== ''
}

/** Whether a company came without a name, as phones store it that know only the department. */
export function isNameless({ id, name }: ContactForm['organizations'][number], shown: ContactForm): boolean {
  return name === '' && shown.organizations.some((company) => company.id === id && company.name === '')
}

/** What was edited without parts that are empty, and separators that then separate nothing. */
function cleanParts<Structure extends ContactStructure>(edited: Structure, shown?: ContactStructure): Structure {
  if (edited.components === shown?.components) return edited
  const parts = edited.components.filter(({ kind, value }) => kind === 'separator' || value.trim() !== '')
  const components = parts.filter(
    ({ kind }, index) =>
      kind !== 'separator' || (index > 0 && index < parts.length - 1 && parts[index - 1]?.kind !== 'separator'),
  )
  return { ...edited, components }
}

/** Phones and other programs know a name by its parts alone, so one that was typed as a whole gets them. */
function withTypedName(
  { name, contactKind, structuredName }: Pick<ContactForm, 'name' | 'contactKind' | 'structuredName'>,
  isTyped: boolean,
  shown: ContactForm,
): ContactStructure {
  const structure = cleanParts(structuredName, shown.structuredName)
  const [first] = structure.components
  // The groups of phones have theirs as a family name, and the editor shows no parts of it.
  if (isTyped && contactKind === 'group' && first)
    return { ...structure, components: [{ ...first, value: name.trim() }] }
  if (!isTyped || contactKind !== 'individual' || first) return structure
  // Where it says more than a name, nobody could tell what is what.
  const [, given = name.trim(), surname] = /^([\p{L}\p{M}.'’ -]+) ([\p{L}\p{M}'’-]+)$/u.exec(name.trim()) ?? []
  const parts = [{ ...blankComponent('given'), value: given }]
  return { ...structure, components: surname ? [...parts, { ...blankComponent('surname'), value: surname }] : parts }
}

/** The same for an address: they would show an empty one. */
function withTypedText(address: ContactPostalAddress, isTyped: boolean): ContactPostalAddress {
  const { full, components } = address
  if (!isTyped || components.length > 0 || !filled(full) || full.length > LONGEST_PART) return address
  return { ...address, components: [{ ...blankComponent('name'), value: full.trim() }] }
}

/** The text of one part of a name, which several components can make up. */
export function namePart({ components }: ContactStructure, kind: string): string {
  return components
    .filter((component) => component.kind === kind)
    .map(({ value }) => value)
    .join(' ')
}

type NameFields = Pick<ContactForm, 'name' | 'structuredName'>

/** Changes one part of a name. */
export function withNamePart(shown: NameFields, now: NameFields, kind: string, value: string): NameFields {
  const { components, ordered } = now.structuredName
  // A part that was emptied stays until the form is sent.
  const first = components.find((component) => component.kind === kind)
  const kept = components
    .filter((component) => component.kind !== kind || component === first)
    .map((component) => (component === first ? { ...component, value } : component))
  const changed = first || !value ? kept : [...kept, { ...blankComponent(kind), value }]
  const next = ordered ? changed : changed.toSorted((a, b) => rankOf(a) - rankOf(b))
  return withNameParts(shown, now, { ...now.structuredName, components: next })
}

/** Changes the parts of a name. The full name follows from the one that was shown first, unless another was typed. */
export function withNameParts(shown: NameFields, now: NameFields, structuredName: ContactStructure): NameFields {
  const stored = { text: shown.name, structure: shown.structuredName }
  const follows = now.name === '' || now.name === followingText(stored, now.structuredName, nameTexts)
  return { structuredName, name: follows ? followingText(stored, structuredName, nameTexts) : now.name }
}

/** Whether the name is edited by its parts: other programs and phones go by them. */
export function hasNameParts({ name, structuredName, contactKind }: ContactForm): boolean {
  return contactKind !== 'group' && !isOwnText({ text: name, structure: structuredName }, nameTexts)
}
