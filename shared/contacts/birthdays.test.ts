/*
 * Checks which days `birthdayOccurrences` returns for a range, which age goes with them, and which
 * ranges it rejects.
 */
import { expect, test } from 'vitest'
import { birthdayOccurrences } from './birthdays.ts'

const leap = { contactId: 'c', uid: 'u', name: 'Ida', dateId: 'b', year: 2024, month: 2, day: 29 }
/**
 * Without `as const`, the type would widen to string and not fit `ContactBirthday`.
 */
const birthday = { ...leap, dateType: 'partial' as const }

test.each([
  ['2023-01-01', '2028-12-31', ['2024-02-29 0', '2028-02-29 4']],
  ['2024-02-29', '2024-03-01', ['2024-02-29 0']],
  ['2024-01-01', '2024-02-29', []],
])('a birthday on February 29 occurs from %s until %s on %j', (after, before, expected) => {
  // The birthday is passed twice but expected once per year, because occurrences with the same
  // contact, date id and day share one key.
  const occurrences = birthdayOccurrences([birthday, birthday], after, before)
  expect(occurrences.map(({ date, age }) => `${date} ${age}`)).toEqual(expected)
})

test('there is no age without a year, and invalid ranges are rejected', () => {
  const [first] = birthdayOccurrences([{ ...birthday, year: null, day: 1 }], '2025-01-01', '2026-01-01')
  expect(first).toMatchObject({ date: '2025-02-01', age: null })
  // In order: six calendar years apart, a day that doesn't exist, and an empty range.
  for (const [after, before] of [
    ['2020-01-01', '2026-01-01'],
    ['2025-02-29', '2025-03-01'],
    ['2025-01-01', '2025-01-01'],
  ] as const)
    expect(() => birthdayOccurrences([], after, before)).toThrow(RangeError)
})
