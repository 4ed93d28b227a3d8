import { expect, test } from 'vitest'
import { asObject } from '../../../shared/lib/json.ts'
import { contactVCard } from '../transfer/contact-vcard.ts'
import { cardPatch } from './card-patch.ts'
import { withSharedLabels } from './entry-groups.ts'

/** A card whose addresses all stand in one group, which says that the first one has a label. */
function cardOf(count: number, first: object) {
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

test('a card with thousands of addresses under one label is read and exported while others wait only a moment', () => {
  const began = performance.now()
  const card = withSharedLabels(cardOf(5000, { label: 'Boat' }))
  const text = contactVCard(card)
  expect(performance.now() - began).toBeLessThan(5000)
  expect(Object.values(asObject(card.emails)).every((email) => asObject(email).label === 'Boat')).toBe(true)
  expect(text.match(/ABLABEL:Boat/gi)).toHaveLength(5000)
})

test('thousands of labels that no phone has written yet get groups of their own while others wait only a moment', () => {
  const began = performance.now()
  const { emails, vCard } = cardOf(1, { label: 'Boat' })
  const phones = Object.fromEntries(Array.from({ length: 7000 }, (_, index) => [index, { number: '1', label: 'New' }]))
  const patch = cardPatch({ emails, phones, vCard }, { notes: { n: { note: 'x' } } }, false)
  expect(performance.now() - began).toBeLessThan(2000)
  const rows = asObject(patch.vCard).properties as [string, { group: string }][]
  expect(new Set(rows.map(([, { group }]) => group)).size).toBe(7001)
})

test('a label that another program has taken away is missed by nobody', () => {
  const card = cardOf(2, {})
  expect(withSharedLabels(card)).toEqual(card)
})
