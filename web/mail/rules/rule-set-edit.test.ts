/*
 * Checks that programOf trims a space after a condition's value, but keeps it if the value also
 * starts with one.
 */
import { expect, test } from 'vitest'
import { NEW_CONDITION, NEW_RULE, programOf } from './rule-set-edit.ts'

test.each([
  ['Invoice ', 'Invoice'],
  [' art ', ' art '],
])('searches for %j as %j', (value, expected) => {
  const conditions = [{ ...NEW_CONDITION, value }]
  const model = { version: 1, rules: [{ ...NEW_RULE, conditions }] } as const
  const set = { name: '', mode: 'visual', source: '', reserved: false, active: false, revision: '' } as const
  // Copies the rules because `as const` makes the array readonly.
  expect(programOf({ ...set, model: { ...model, rules: [...model.rules] } })).toMatchObject({
    model: { rules: [{ conditions: [{ value: expected }] }] },
  })
})
