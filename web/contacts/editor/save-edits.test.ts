/*
 * Checks how `saveEdits` merges a user's edits into a contact that has changed since it was
 * opened. Each test supplies three states: the form as it was shown, the form as typed, and the
 * card as now stored. A simulated server refuses the outdated revision, so the edits have to be
 * combined with the stored card and sent again. The tests then look at the last request, or expect
 * the conflict to be reported if both sides changed the same thing.
 */
import { expect, test } from 'vitest'
import type { ContactAction, ContactEditorView } from '../../../shared/contacts/contacts.ts'
import { ApiError } from '../../api/request.ts'
import { type ContactForm, formOf, newContact } from './contact-form.ts'
import { saveEdits } from './save-edits.ts'

const email = (id: string, address: string) => ({ id, address, label: '' })
const card: ContactEditorView = {
  ...newContact([], '', 'individual'),
  ...{ id: 'c', revision: 'first', uses: { emails: {}, phones: {} } },
  name: 'Ann Fox',
  emails: [email('e1', 'ann@home.example'), email('e2', 'ann@work.example')],
  categories: ['Chess'],
}

/** Saves edits of a card that was changed elsewhere since it was opened. Returns the last request. */
async function saveOnChangedCard(
  changes: Partial<ContactEditorView>,
  edits: Partial<ContactForm>,
  initial = formOf(card),
): Promise<ContactAction> {
  const stored = { ...card, ...changes, revision: 'second' }
  const sent: ContactAction[] = []
  const save = async (_: string, action: ContactAction) => {
    sent.push(action)
    // Accepts only a save of the existing contact with the revision "second". The edits start from
    // "first", so sending them unchanged always ends in the 409 error.
    if (action.kind !== 'save' || action.id === undefined || action.revision !== stored.revision)
      throw new ApiError(409, 'CONTACT_CHANGED', 'This contact changed elsewhere.')
    return { id: card.id }
  }
  const changed = {
    card: { id: card.id, revision: card.revision },
    shown: initial,
    typed: { ...initial, ...edits },
  }
  await saveEdits({ save, editor: async () => stored }, 'a', changed)
  // The last request is the accepted one. If `saveEdits` rejects, the error reaches the test
  // before this line.
  return sent.at(-1)!
}

const [home, work] = card.emails as [ContactForm['emails'][number], ContactForm['emails'][number]]

test('combines the edits with changes by a phone', async () => {
  const phones = [{ id: 'p1', number: '+49 30 1', label: '' }]
  const now = { phones, emails: [home, work, email('e3', 'ann@club.example')], categories: ['Chess', 'Choir'] }
  // The user changes "e1", removes "e2" and clears the categories. "e3" and "Choir" were never
  // shown in the form, so their absence from it must not count as a removal.
  const typed = { notes: [{ id: 'n', note: 'Left-handed' }], emails: [email('e1', 'ann@new.example')], categories: [] }
  expect(await saveOnChangedCard(now, typed)).toMatchObject({
    phones,
    notes: typed.notes,
    emails: [email('e1', 'ann@new.example'), email('e3', 'ann@club.example')],
    categories: ['Choir'],
  })
})

test('adds a first phone number while a phone adds another one', async () => {
  // The blank phone row gets a new id on each call of `formOf`. The same form therefore has to
  // serve as the initial state and as the source of the typed row.
  const shown = formOf(card)
  const phones = [{ ...shown.phones[0]!, number: '+49 170 1' }]
  const now = { phones: [{ id: 'k1', number: '+49 30 1', label: '' }] }
  expect(await saveOnChangedCard(now, { phones }, shown)).toMatchObject({ phones: [...now.phones, ...phones] })
  expect(await saveOnChangedCard({ categories: [] }, { phones }, shown)).toMatchObject({
    phones: [{ number: '+49 170 1' }],
  })
})

test('removes an address although a phone has removed another one and changed the ids', async () => {
  // The stored "e1" now holds the address that was "e2" when the form was opened. Removing the
  // work address must empty the list, and removing the home address must leave it as it is, so the
  // id alone can't identify a row.
  const now = { emails: [email('e1', 'ann@work.example')] }
  expect(await saveOnChangedCard(now, { emails: [home] })).toMatchObject({ emails: [] })
  expect(await saveOnChangedCard(now, { emails: [work] })).toMatchObject(now)
})

test("doesn't add rows again after a lost response", async () => {
  const emails = [home, work, email('e3', 'ann@club.example')]
  // The row was already stored under the id "e3", while the form still has it as "new". The
  // category removed elsewhere must also stay removed, although the form still lists it.
  const typed = { emails: [home, work, email('new', 'ann@club.example')] }
  expect(await saveOnChangedCard({ emails, categories: [] }, typed)).toMatchObject({ emails, categories: [] })
  // The mail server stores the use of a phone number as a feature or context instead of the entered label.
  const shown = formOf(card)
  const phones = [{ ...shown.phones[0]!, number: '1', label: 'Mobile' }]
  const second = { id: 'p2', number: '2', label: 'Work' }
  // Both numbers are already stored, but with empty labels. The request must contain two rows, not
  // four, with the labels that the user entered.
  const stored = { phones: [...phones, second].map((phone) => ({ ...phone, label: '' })), categories: [] }
  const sent = await saveOnChangedCard(stored, { phones: [...phones, second] }, shown)
  expect(sent).toHaveProperty('phones', [...phones, second])
})

test('recognizes an address after the server has appended an underscore to its id', async () => {
  const address = (id: string, value: string, key = '0') => ({
    ...{ id, full: '', countryCode: '', coordinates: '', timeZone: '', contexts: [], ordered: false, separator: ' ' },
    components: [{ key, sourceIndex: null, kind: 'locality', value }],
  })
  const [ulm, bonn] = [address('a1_', 'Ulm'), address('a2', 'Bonn')]
  // The ids and the component keys differ, but the typed address is still the stored "a1_", so Ulm
  // appears once and Bonn is kept.
  const sent = await saveOnChangedCard({ addresses: [ulm, bonn] }, { addresses: [address('a1', 'Ulm', 'new')] })
  expect(sent).toMatchObject({ addresses: [{ id: 'a1_' }, { id: 'a2' }] })

  const shown = formOf({ ...card, addresses: [address('a1', 'Aachen')] })
  // "a1_" is taken for the "a1" that the user removed. Its town has changed from Aachen to Ulm in
  // the meantime, so removing it would discard that change.
  const removed = saveOnChangedCard({ addresses: [ulm] }, { addresses: [] }, shown)
  await expect(removed).rejects.toMatchObject({ code: 'CONTACT_CHANGED' })

  // If the card contains both ids, they belong to different addresses.
  const both = formOf({ ...card, addresses: [address('a1', 'Aachen'), ulm] })
  // Only "a1" is removed here. Ulm has to survive even though its id differs just by the
  // underscore.
  const merged = await saveOnChangedCard({ addresses: [...both.addresses, bonn] }, { addresses: [ulm] }, both)
  expect(merged).toMatchObject({ addresses: [ulm, bonn] })
})

// In each case both sides changed the same value, or one side removed what the other changed.
// Neither version may win silently, so the save is rejected.
test.each<[string, Partial<ContactEditorView>, Partial<ContactForm>]>([
  [
    'one address',
    { emails: [email('e1', 'a@phone.example'), work] },
    { emails: [email('e1', 'a@page.example'), work] },
  ],
  ['a removed address', { emails: [email('e1', 'a@phone.example'), work] }, { emails: [work] }],
  ['the name', { name: 'Ann Wolf' }, { name: 'Ann Fox-Wolf' }],
])("doesn't overwrite a conflicting change of %s", async (_, now, typed) => {
  await expect(saveOnChangedCard(now, typed)).rejects.toMatchObject({ code: 'CONTACT_CHANGED' })
})
