/*
 * Checks that splitting a shared vCard group and creating groups for new labels stay fast with
 * thousands of entries, and that a group whose label is gone is left alone. The time limits are
 * there to catch work that grows with the square of the entry count.
 */
import { expect, test } from 'vitest'
import { objectOf } from '../../../shared/lib/json.ts'
import { contactVCard } from '../transfer/contact-vcard.ts'
import { cardPatch } from './card-patch.ts'
import { withSharedLabels } from './entry-groups.ts'

/**
 * A card with all email addresses in the same vCard group. The label of that group is assigned to the first address.
 */
function cardWithSharedGroup(count: number, first: object) {
  const ids = Array.from({ length: count }, (_, index) => `e${index}`)
  const parameters = { group: 'item1' }
  return {
    emails: Object.fromEntries(ids.map((id) => [id, { address: `${id}@x.org`, ...(id === 'e0' && first) }])),
    vCard: {
      convertedProperties: {
        ...Object.fromEntries(ids.map((id) => [`emails/${id}/address`, { parameters }])),
        'emails/e0/label': { name: 'x-ablabel', parameters },
      },
      properties: [['x-note', parameters, 'text', 'Mine']],
    },
  }
}

test('a card with thousands of addresses under one label is read and exported quickly', () => {
  const start = performance.now()
  const card = withSharedLabels(cardWithSharedGroup(5000, { label: 'Boat' }))
  const text = contactVCard(card)
  expect(performance.now() - start).toBeLessThan(5000)
  expect(Object.values(objectOf(card.emails)).every((email) => objectOf(email).label === 'Boat')).toBe(true)
  // Each address is exported with its own label because only `e0` keeps `item1`, while the others
  // get `item1-1` to `item1-4999`.
  expect(text.match(/ABLABEL:Boat/gi)).toHaveLength(5000)
})

test('thousands of new labels each get their own group quickly', () => {
  const start = performance.now()
  const { emails, vCard } = cardWithSharedGroup(1, { label: 'Boat' })
  const phones = Object.fromEntries(Array.from({ length: 7000 }, (_, index) => [index, { number: '1', label: 'New' }]))
  const patch = cardPatch({ emails, phones, vCard }, { notes: { n: { note: 'x' } } }, false)
  expect(performance.now() - start).toBeLessThan(2000)
  const rows = objectOf(patch.vCard).properties as [string, { group: string }][]
  // The 7000 phone labels plus `item1` of the existing `x-note` row. Reusing a group would lower
  // the count.
  expect(new Set(rows.map(([, { group }]) => group)).size).toBe(7001)
})

// The conversion `emails/e0/label` still exists, so the group counts as shared, but no entry has a
// label to copy.
test('a label that another program has removed causes no error', () => {
  const card = cardWithSharedGroup(2, {})
  expect(withSharedLabels(card)).toEqual(card)
})
