/*
 * Checks how the contact editor's form is filled, edited and saved. Most tests follow one path:
 * `newContact` builds empty fields, `formOf` adds the rows to show, and `saveAction` compares the
 * edited form with the initial one to decide what is sent. The later tests cover the full name or
 * address text, which `withNamePart` and `deriveText` update when a component changes. Both work
 * from the stored text and the stored components, so those tests pass the initial state along with
 * the current one.
 */
import { expect, test } from 'vitest'
import type { ContactComponent } from '../../../shared/contacts/contact-structures.ts'
import type { AddressBookItem, ContactFields } from '../../../shared/contacts/contacts.ts'
import { blankAddress, blankDate, blankEmail, formOf, newContact, saveAction, withNamePart } from './contact-form.ts'
import { addressVariants, deriveText, isIndependentText } from './derived-text.ts'

/**
 * The key is made of kind and value, so "number101" and "block101" stay distinct although both
 * show "101". A copy with another value keeps its key, and `deriveText` relies on that to find the
 * new value of a component.
 */
const component = (kind: string, value: string): ContactComponent => ({
  key: kind + value,
  sourceIndex: 0,
  kind,
  value,
})
/**
 * The separator counts only if `ordered` is true. Otherwise names are joined with a space and
 * addresses with a comma and a space.
 */
const structure = (components: ContactComponent[], ordered = false) => ({ components, ordered, separator: ', ' })
const textsOf = (components: { value: string }[]) => components.map(({ value }) => value)

const book = (id: string, mayWrite: boolean, isDefault = false): AddressBookItem => ({
  id,
  name: id,
  isDefault,
  isSubscribed: true,
  myRights: { mayRead: true, mayWrite, mayDelete: false },
})

// Read-only books are dropped before anything is chosen. In the second case "c" comes first in the
// list, but the default "a" wins; in the third, the default itself is read-only, so the first
// writable book is taken.
test.each([
  ['the selected one', 'b', [book('a', true, true), book('b', true)], ['b']],
  ['the default one if that is read-only', 'b', [book('c', true), book('a', true, true), book('b', false)], ['a']],
  ['any other', 'b', [book('a', false, true), book('c', true)], ['c']],
  ['none', 'b', [book('a', false, true)], []],
])('adds a new contact to this address book: %s', (_, shown, books, ids) => {
  expect(newContact(books, shown, 'individual').addressBookIds).toEqual(ids)
})

test('removes empty rows and unnecessary separators', () => {
  // The name is set without components, and the date has neither year, month nor day. `formOf`
  // adds one blank email and one blank phone row, which saving has to drop again.
  const form = formOf({ ...newContact([], '', 'individual'), name: 'Ann', anniversaries: [blankDate()] })
  expect(form.emails).toHaveLength(1)
  // The blank first name is removed before the separators are checked. That leaves "-", "Fox" and
  // ",", where one separator is first and the other last, so both go.
  const structuredName = structure([
    component('separator', '-'),
    component('given', ' '),
    component('surname', 'Fox'),
    component('separator', ','),
  ])
  const action = saveAction({ uid: 'u' }, { ...form, structuredName }, form)
  expect(action).toMatchObject({ emails: [], phones: [], anniversaries: [], uid: 'u', kind: 'save' })
  // The contact is new, so its name counts as typed, but "Ann" is not split into components
  // because "Fox" is already there.
  expect(action.kind === 'save' && textsOf(action.structuredName?.components ?? [])).toEqual(['Fox'])
  expect(action).not.toHaveProperty('photos')
})

test('removes empty entries, except a stored company without a name', () => {
  const form = formOf({
    ...newContact([], '', 'individual'),
    organizations: [{ id: 'o', name: '' }],
    notes: [{ id: 'n', note: '' }],
  })
  // `formOf` drops the empty note at once but keeps the nameless company, because saving must
  // still recognize it by its id.
  expect(form.notes).toEqual([])
  // The stored company is kept because the initial form has the same id with an empty name. The
  // added one has no such counterpart, and its name is blank after trimming.
  const organizations = [...form.organizations, { id: 'new', name: ' ' }]
  expect(saveAction({ uid: 'u' }, { ...form, organizations }, form)).toMatchObject({ organizations: [{ id: 'o' }] })
})

test('completes the year of a birthday', () => {
  // Two digits up to those of the current year get "20" in front, higher ones "19". Longer years
  // and an empty one stay as they are, and the month and day keep the row without a year from
  // being dropped as empty.
  const anniversaries = ['17', '85', '1604', ''].map((year) => ({ ...blankDate(), month: '3', day: '4', year }))
  const form = { ...newContact([], '', 'individual'), anniversaries }
  const { anniversaries: saved } = saveAction({ uid: 'u' }, form, form) as ContactFields
  expect(saved?.map(({ year }) => year)).toEqual(['2017', '1985', '1604', ''])
})

test('saves a typed country code in capital letters, but keeps an invalid one that was stored', () => {
  const stored = { ...blankAddress(), countryCode: 'Portugal' }
  const form = formOf({ ...newContact([], '', 'individual'), addresses: [stored] })
  // The first address has the id and country code of the initial form, so its code is left alone.
  // The second has a new id, so its code counts as typed. Both have no other content and are kept
  // only for their code.
  const addresses = [stored, { ...blankAddress(), countryCode: 'pt' }]
  const saved = saveAction({ uid: 'u' }, { ...form, addresses }, form)
  expect(saved).toMatchObject({ addresses: [{ countryCode: 'Portugal' }, { countryCode: 'PT' }] })
})

test('renaming an Apple group also changes the component that phones display', () => {
  const structuredName = structure([component('surname', 'Choir')])
  const shown = formOf({ ...newContact([], '', 'group'), name: 'Choir', structuredName })
  // For a group, the first component takes over the whole typed name and any others are dropped.
  // Without this, the surname would still be "Choir" after the change.
  const action = saveAction({ uid: 'u' }, { ...shown, name: 'Old choir' }, shown)
  expect(action.kind === 'save' && textsOf(action.structuredName!.components)).toEqual(['Old choir'])
})

/** The sender of a message can have any name, and must not block the page. */
const HOSTILE_NAME = `Ann ${'áéíóúez '.repeat(30)}1`

// The suffix is cut off first: "Ann Fox Jr., MD" leaves "Ann Fox" to be split. Names that match a
// Malay, Chinese or inseparable Arabic form are then kept whole, as are those with characters the
// pattern lacks, such as the comma in "Fox, Ann". The first name is matched as short as possible,
// so "van der" goes to the last name. The long name ends in a digit, which no last name may
// contain, so each way to split its thirty repeated words has to fail before it is stored whole.
test.each([
  ['Ann Mary Fox', ['Ann Mary', 'Fox']],
  ['Ann Mary van der Merwe', ['Ann Mary', 'van der Merwe']],
  ["Ann van 't Fox", ['Ann', "van 't Fox"]],
  ['Ann Degli Fox', ['Ann', 'Degli Fox']],
  ['Ann Ní Fox', ['Ann', 'Ní Fox']],
  ['Ann Te Fox', ['Ann', 'Te Fox']],
  ['Ann ap Fox', ['Ann', 'ap Fox']],
  ['Ann wa Fox', ['Ann', 'wa Fox']],
  ['Ann zur Fox', ['Ann', 'zur Fox']],
  ['Ann Mary Hernández Fox', ['Ann Mary', 'Hernández Fox']],
  ['Ann Ben Fox', ['Ann', 'Ben Fox']],
  ['Van Fox', ['Van', 'Fox']],
  ['Ann Fox Jr., MD', ['Ann', 'Fox', 'Jr.', 'MD']],
  ['Ann Fox Jnr', ['Ann', 'Fox', 'Jnr']],
  ['Ann Fox BSc, M.A.', ['Ann', 'Fox', 'BSc, M.A.']],
  ['Ing. Ann Fox, Ph.D., MBA', ['Ing. Ann', 'Fox', 'Ph.D., MBA']],
  ['Mum', ['Mum']],
  ['Fox, Ann', ['Fox, Ann']],
  ['Ann Fox (chess)', ['Ann Fox (chess)']],
  ['Ain binti Ali', ['Ain binti Ali']],
  ['Ain bt Ali', ['Ain bt Ali']],
  ['Ali bin Ali Al Fox', ['Ali bin Ali', 'Al Fox']],
  ['Ng Mei Lin', ['Ng Mei Lin']],
  ['Jan Van Dam', ['Jan', 'Van Dam']],
  ['ジョン スミス', ['ジョン', 'スミス']],
  ['李小龙', ['李小龙']],
  ['Ann Fox 李小龙', ['Ann Fox 李小龙']],
  ['רון בן דוד', ['רון', 'בן דוד']],
  ['سمير بن علي', ['سمير', 'بن علي']],
  ['سمير عبد الله', ['سمير عبد الله']],
  ['أحمد أبو زيد', ['أحمد أبو زيد']],
  ['عبد الله سمير', ['عبد الله', 'سمير']],
  [HOSTILE_NAME, [HOSTILE_NAME]],
])('adds components for phones to a full name and address: %s', (name, parts) => {
  const form = formOf(newContact([], '', 'individual'))
  const addresses = [{ ...blankAddress(), full: '5 Lake St.\nAustin' }]
  const { structuredName, addresses: sent } = saveAction(
    { uid: 'u' },
    { ...form, name, addresses },
    form,
  ) as ContactFields
  expect(textsOf(structuredName!.components)).toEqual(parts)
  // The address has no components, so its full text, including the line break, becomes the value
  // of a single one.
  expect(sent?.[0]).toMatchObject({ full: '5 Lake St.\nAustin', components: [{ value: '5 Lake St.\nAustin' }] })
  const stored = { ...form, name, addresses }
  // Here the name and address equal the initial ones and only a category differs. Components are
  // added only to text that was typed, so saving an unrelated field leaves both lists empty.
  const unchanged = saveAction({ id: 'a', revision: 'r' }, { ...stored, categories: ['x'] }, stored) as ContactFields
  expect([unchanged.structuredName?.components, unchanged.addresses?.[0]?.components]).toEqual([[], []])
})

test.each(['佐藤 花子', '김　철수'])('starts with the family name in %s', (name) => {
  const form = formOf(newContact([], '', 'individual'))
  const { structuredName } = saveAction({ uid: 'u' }, { ...form, name }, form) as ContactFields
  // The second name contains the wide space U+3000, which `\s` also matches.
  const [surname, given] = name.split(/\s/)
  expect(structuredName!.components).toMatchObject([
    { kind: 'surname', value: surname },
    { kind: 'given', value: given },
  ])
})

test('new entries come after all others, in the order in which they were added', () => {
  // Ids created within one millisecond still differ, because each number is at least one higher
  // than the last. They begin with "t" and so sort after "k1", and base 36 keeps their order while
  // the length is the same.
  const ids = ['k1', ...Array.from({ length: 9 }, () => blankEmail().id)]
  expect(ids.toSorted()).toEqual(ids)
  expect(new Set(ids).size).toBe(10)
})

// If the name equals one of the variants formed from its components, the same variant is formed
// again. Otherwise only the changed values are replaced inside the text. Whole words are matched,
// so "Foxy" survives when "Fox" becomes "Holm". For the same reason "田中由紀" depends on the variant
// without spaces: "田中" is followed by another letter and would not be found.
test.each([
  [
    'is derived from the components',
    structure([component('given', 'Ann'), component('surname', 'Fox')]),
    'Ann Fox',
    'Ann Holm',
  ],
  [
    'is derived in Western order',
    structure([component('surname', 'Fox'), component('given', 'Ann')], true),
    'Ann Fox',
    'Ann Holm',
  ],
  [
    'keeps the family name first without an explicit order',
    structure([component('surname', '佐藤'), component('given', '花子')]),
    '佐藤 花子',
    'Holm 花子',
  ],
  [
    'keeps its order',
    structure([component('surname', 'Fox'), component('given', 'Ann')], true),
    'Fox, Ann',
    'Holm, Ann',
  ],
  [
    'is derived if it leaves out a component',
    structure([component('surname', 'Fox'), component('given', 'Ann'), component('title', 'Dr.')]),
    'Ann Fox',
    'Ann Holm',
  ],
  ['keeps additional text', structure([component('surname', 'Fox')]), 'Foxy Fox (chess)', 'Foxy Holm (chess)'],
  [
    'supports names with a hyphen',
    structure([component('given', 'Anne-Marie'), component('surname', 'Fox')]),
    'Anne-Marie Fox (chess)',
    'Anne-Marie Holm (chess)',
  ],
  [
    'is unchanged if it is independent',
    structure([component('given', 'Ann'), component('surname', 'Fox')]),
    'Mum',
    'Mum',
  ],
  [
    'has no spaces in Japanese',
    structure([component('surname', '田中'), component('given', '由紀')], true),
    '田中由紀',
    'Holm由紀',
  ],
  ['is created from the components', structure([]), '', 'Holm'],
])('the full name %s', (_, structuredName, name, expected) => {
  const shown = { name, structuredName }
  // Imitates typing, including a moment when the field is empty. Each step starts from the stored
  // name, not from the previous result, so "Foxy (chess)" can become "Foxy H (chess)" with the
  // last name back in its place.
  const typed = ['Fo', '', 'H', 'Holm'].reduce((now, value) => withNamePart(shown, now, 'surname', value), shown)
  expect(typed.name).toBe(expected)
  // A full name that differs from the derived one counts as edited by the user, and later changes
  // to a part leave it alone.
  const other = { ...typed, name: 'Other' }
  expect(withNamePart(shown, other, 'surname', 'Berg').name).toBe('Other')
})

test.each([
  ['101 Lake St., Austin 101', '103 Lake St., Austin 101', false],
  ['101\nLake St.\nAustin', '103\nLake St.\nAustin', false],
  ['Boathouse, 101 Lake St.', 'Boathouse, 103 Lake St.', true],
  ['', '', false],
])('the address %j becomes %j', (text, expected, isOwn) => {
  // Two components have the value "101". Matches in the text are assigned in component order, so
  // the first "101" is the number and becomes "103", while the second is the block and stays.
  const components = [
    component('number', '101'),
    component('name', 'Lake St.'),
    component('locality', 'Austin'),
    component('block', '101'),
  ]
  const stored = { text, structure: structure(components) }
  const after = structure([{ ...components[0]!, value: '103' }, ...components.slice(1)])
  // A text is independent if letters or digits remain once all components are taken out.
  // "Boathouse" remains in the third case; in the others at most punctuation does.
  expect([deriveText(stored, after, addressVariants), isIndependentText(stored, addressVariants)]).toEqual([
    expected,
    isOwn,
  ])
})

test('joins two components of the first name', () => {
  const structuredName = structure([component('given', 'Ann'), component('given', 'Lee'), component('surname', 'Fox')])
  const shown = { name: '', structuredName }
  // The field shows both first names as one text. The first component takes the whole value and
  // the second is removed, or "Lee" would be stored twice.
  const { structuredName: changed } = withNamePart(shown, shown, 'given', 'Ann Lee M')
  expect(textsOf(changed.components)).toEqual(['Ann Lee M', 'Fox'])
})
