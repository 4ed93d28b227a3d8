import {
  type ContactComponent,
  type ContactPostalAddress,
  type ContactStructure,
  isFamilyNameFirst,
} from '../../../shared/contacts/contact-structures.ts'
import type {
  AddressBookItem,
  ContactAction,
  ContactEditorFields,
  ContactEditorView,
  ContactFields,
} from '../../../shared/contacts/contacts.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { deriveText, isIndependentText, kindRank, nameVariants } from './derived-text.ts'

/** The fields of the editor. */
export interface ContactForm extends ContactEditorFields {
  /** Undefined for a new contact. */
  uses?: ContactEditorView['uses']
  photoChange?: ContactFields['photoChange']
}

/** Identifies the edited contact. A new one has only a uid. */
export type EditedCard = { id: string; revision: string } | { id?: undefined; uid: string }

export const MAX_ROWS = 50
/** A component may have 2000 bytes. In any language, that is enough for this number of characters. */
const MAX_COMPONENT_LENGTH = 500
/** Family names can begin with several of these, as in "Annelie du Plessis" and "Jan van der Merwe". */
const NAME_PREFIXES =
  'af|ait|aït|al|ap|av|ben|da|dal|dalla|das|de|degli|dei|del|della|delle|den|der|des|di|do|dos|du|el|la|las|le|lo|' +
  "los|mac|ní|nic|ó|'t|’t|te|ten|ter|uí|van|vande|vanden|vander|von|wa|zu|zum|zur|אבן|בן|בר|بن"
/**
 * In Spanish, another last name follows these, as in "Carmen Hernández Guzmán". Without the accent, they can also be middle
 * names, as in the Philippines.
 */
const SPANISH_NAMES = String.raw`garcía|díaz|muñoz|(?=\p{L}*[áéíóú])\p{L}+ez`
/** U+3000 is the wide space of East Asian keyboards. */
const FAMILY_NAME_LAST = new RegExp(
  String.raw`^(?<given>[\p{L}\p{M}.'’ \u3000-]+?)[ \u3000](?<surname>(?:(?:${NAME_PREFIXES}|${SPANISH_NAMES}) )*[\p{L}\p{M}'’-]+)$`,
  'iu',
)
/** Excludes names that are also written in Latin letters, such as "Anna Wang 王安娜". Their order varies. */
const FAMILY_NAME_FIRST =
  /^(?!.*\p{Script=Latin})(?<surname>[\p{L}\p{M}'’-]+)[ \u3000](?<given>[\p{L}\p{M}.'’ \u3000-]+)$/u
/** What can follow a name, as in "Ann Fox Jr." and "Ann Fox, Ph.D., MBA". */
const NAME_SUFFIX =
  /(?:,? (?<generation>[JS]n?r\.?|III?|IV))?(?:,? (?<credential>(?:(?:[BM]\.A|[BM]\.?(?:Ed|Sc)|CPA|CSc|DDS|DiS|DrSc|Esq|JD|LL\.?M|MBA|M\.?D|MPH|Ph\.? ?D|RN)\.?(?:,? |$))+))?$/
/** Two words of one Arabic name, as in "سمير عبد الله" and "محمد نور الدين". */
const INSEPARABLE_END = /(?:(?<!\S)(?:عبد|أبو|ابو)\s\S+|\s(?:الله|الدين))$/u

/** Malay names have no last name, as in "Nurul Ain binti Abdullah". Arabic ones can have one, as in "Ali bin Hassan Al Farsi". */
const MALAY_NAME = /\sb(?:in(?:ti)?|te?)\s(?!.*\b[ae]l\b)/iu
/**
 * Three words of one syllable, such as "Tan Mei Lin". They begin with the last name, but if it was stored separately, phones
 * would show "Mei Lin Tan".
 */
const CHINESE_NAME = new RegExp(
  String.raw`^(?:(?!(?:${NAME_PREFIXES})\s)(?:[b-df-hj-np-tv-z]{0,3}[aeiou]+(?:ck|ng|[hkmnprtw])?|ng)(?:\s|$)){3}$`,
  'iu',
)

const emptyStructure = (): ContactStructure => ({ components: [], ordered: false, separator: ' ' })
export const blankEmail = () => ({ id: nextEntryId(), address: '', label: '' })
export const blankPhone = () => ({ id: nextEntryId(), number: '', label: '' })
export const blankOrganization = () => ({ id: nextEntryId(), name: '' })
export const blankTitle = () => ({ id: nextEntryId(), name: '', kind: 'title', organizationId: '' })
export const blankNote = () => ({ id: nextEntryId(), note: '' })
export const blankDate = () =>
  ({ id: nextEntryId(), kind: 'birth', dateType: 'partial', year: '', month: '', day: '', utc: '' }) as const
export const blankAddress = (): ContactPostalAddress => ({
  id: nextEntryId(),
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

let lastEntryNumber = 0

/**
 * Returns an id that comes after those of existing entries. Entries are shown in the order of their ids, because mail
 * servers return them in any order. The id is short, because other programs fold the line in which Stalwart writes an
 * address.
 */
function nextEntryId(): string {
  lastEntryNumber = Math.max(lastEntryNumber + 1, Date.now())
  return `t${lastEntryNumber.toString(36)}`
}

/** A new contact in the selected address book, or in the default one if that is read-only. */
export function newContact(
  books: AddressBookItem[],
  selectedBookId: string,
  kind: 'individual' | 'group',
): ContactForm {
  const writable = books.filter(({ myRights }) => myRights.mayWrite)
  const book =
    writable.find(({ id }) => id === selectedBookId) ?? writable.find(({ isDefault }) => isDefault) ?? writable[0]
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

/**
 * The initial fields of the editor. Empty entries are removed, and there is always a row for an email address and a
 * phone number.
 */
export function formOf(card: ContactEditorView | ContactForm): ContactForm {
  const { id: _id, uid: _uid, revision: _revision, ...fields } = { id: '', uid: '', revision: '', ...card }
  const titles = fields.titles.filter(({ name }) => isFilled(name))
  const notes = fields.notes.filter(({ note }) => isFilled(note))
  const emails = fields.emails.length ? fields.emails : [blankEmail()]
  const phones = fields.phones.length ? fields.phones : [blankPhone()]
  return { ...fields, titles, notes, emails, phones }
}

/** The action that saves the form, without the rows that are still empty. */
export function saveAction(
  card: EditedCard,
  { photos: _photos, uses: _uses, ...form }: ContactForm,
  initial: ContactForm,
): ContactAction {
  return {
    kind: 'save',
    ...card,
    ...form,
    structuredName: withTypedName(form, card.id === undefined || form.name !== initial.name, initial),
    emails: form.emails.filter(({ address }) => isFilled(address)),
    phones: form.phones.filter(({ number }) => isFilled(number)),
    organizations: form.organizations.filter((company) => isFilled(company.name) || isNameless(company, initial)),
    titles: form.titles.filter(({ name }) => isFilled(name)),
    notes: form.notes.filter(({ note }) => isFilled(note)),
    anniversaries: form.anniversaries
      .filter(({ dateType, year, month, day }) => dateType !== 'partial' || year || month || day)
      .map((date) => ({ ...date, year: completeYear(date.year) })),
    addresses: form.addresses
      .map((address) => {
        const initialAddress = initial.addresses.find(({ id }) => id === address.id)
        const { countryCode } = address
        return {
          ...withTypedText(cleanComponents(address, initialAddress), address.full !== initialAddress?.full),
          countryCode: countryCode === initialAddress?.countryCode ? countryCode : countryCode.toUpperCase(),
        }
      })
      .filter(
        ({ full, components, countryCode, coordinates, timeZone }) =>
          isFilled(full) || components.length > 0 || countryCode || coordinates || timeZone,
      ),
  }
}

/** People type "17" for 2017 and "85" for 1985. Phones would show a child of 2,010 years. */
function completeYear(year: string): string {
  if (!/^\d\d$/.test(year)) return year
  const isPast = Number(year) <= new Date().getFullYear() % 100
  return `${isPast ? 20 : 19}${year}`
}

function isFilled(text: string): boolean {
  return text.trim() !== ''
}

/** Whether a company was stored without a name. Phones do this if somebody enters only a department. */
export function isNameless({ id, name }: ContactForm['organizations'][number], initial: ContactForm): boolean {
  return name === '' && initial.organizations.some((company) => company.id === id && company.name === '')
}

/** Removes empty components, and separators that no longer separate anything. */
function cleanComponents<Structure extends ContactStructure>(edited: Structure, initial?: ContactStructure): Structure {
  if (edited.components === initial?.components) return edited
  const parts = edited.components.filter(({ kind, value }) => kind === 'separator' || value.trim() !== '')
  const components = parts.filter(
    ({ kind }, index) =>
      kind !== 'separator' || (index > 0 && index < parts.length - 1 && parts[index - 1]?.kind !== 'separator'),
  )
  return { ...edited, components }
}

/**
 * Phones and other programs display only the components of a name. So a name that was typed as a whole is split into
 * components.
 */
function withTypedName(
  { name, contactKind, structuredName }: Pick<ContactForm, 'name' | 'contactKind' | 'structuredName'>,
  isTyped: boolean,
  initial: ContactForm,
): ContactStructure {
  const structure = cleanComponents(structuredName, initial.structuredName)
  const [first] = structure.components
  // Phones store the name of a group as a family name, which the editor doesn't show.
  if (isTyped && contactKind === 'group' && first)
    return { ...structure, components: [{ ...first, value: name.trim() }] }
  if (!isTyped || contactKind !== 'individual' || first) return structure
  // Only simple names can be split reliably. Others are stored as the first name.
  const pattern = isFamilyNameFirst(name) ? FAMILY_NAME_FIRST : FAMILY_NAME_LAST
  const typed = name.trim()
  const suffix = NAME_SUFFIX.exec(typed)!
  const isInseparable = [INSEPARABLE_END, MALAY_NAME, CHINESE_NAME].some((form) => form.test(typed))
  const names = isInseparable ? undefined : pattern.exec(typed.slice(0, suffix.index))?.groups
  const parts = Object.entries(names ? { ...names, ...suffix.groups } : { given: typed })
  const components = parts
    .filter(([, value]) => value)
    .map(([kind, value]) => ({ ...blankComponent(kind), value: value.trim() }))
  return { ...structure, components }
}

/** Does the same for addresses, which would be empty in other programs. */
function withTypedText(address: ContactPostalAddress, isTyped: boolean): ContactPostalAddress {
  const { full, components } = address
  if (!isTyped || components.length > 0 || !isFilled(full) || full.length > MAX_COMPONENT_LENGTH) return address
  return { ...address, components: [{ ...blankComponent('name'), value: full.trim() }] }
}

/** The text of a part of a name. It can consist of several components of the same kind. */
export function namePart({ components }: ContactStructure, kind: string): string {
  return components
    .filter((component) => component.kind === kind)
    .map(({ value }) => value)
    .join(' ')
}

type NameFields = Pick<ContactForm, 'name' | 'structuredName'>

/** Changes a part of a name. */
export function withNamePart(initial: NameFields, current: NameFields, kind: string, value: string): NameFields {
  const { components, ordered } = current.structuredName
  // An empty component is kept until the contact is saved.
  const first = components.find((component) => component.kind === kind)
  const remaining = components
    .filter((component) => component.kind !== kind || component === first)
    .map((component) => (component === first ? { ...component, value } : component))
  const changed = first || !value ? remaining : [...remaining, { ...blankComponent(kind), value }]
  // The full name may start with the family name, as in Japanese, and keeps that order.
  const isWestern = components.every((part, index) => index === 0 || kindRank(components[index - 1]!) <= kindRank(part))
  const sorted = ordered || !isWestern ? changed : changed.toSorted((a, b) => kindRank(a) - kindRank(b))
  return withNameStructure(initial, current, { ...current.structuredName, components: sorted })
}

/** Changes the components of a name. The full name is derived from them, unless the user has edited it. */
export function withNameStructure(
  initial: NameFields,
  current: NameFields,
  structuredName: ContactStructure,
): NameFields {
  const stored = { text: initial.name, structure: initial.structuredName }
  const isDerived = current.name === '' || current.name === deriveText(stored, current.structuredName, nameVariants)
  return { structuredName, name: isDerived ? deriveText(stored, structuredName, nameVariants) : current.name }
}

/** Whether the editor has separate fields for the first and last name, which is what other programs display. */
export function isEditedByParts({ name, structuredName, contactKind }: ContactForm): boolean {
  return contactKind !== 'group' && !isIndependentText({ text: name, structure: structuredName }, nameVariants)
}
