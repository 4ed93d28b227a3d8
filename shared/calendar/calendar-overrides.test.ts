import { expect, test } from 'vitest'
import type { JsonObject } from '../lib/json.ts'
import { applyOverride, mergeOverride, withoutOccurrenceReminders } from './calendar-overrides.ts'

const series = { title: 'Walk', start: '2025-03-03T09:00:00', locations: { l1: { name: 'Room 1', note: 'x' } } }

test.each<[string, JsonObject | null, JsonObject]>([
  ['no changes', null, series],
  ['a nested property', { 'locations/l1/name': 'Hall' }, { ...series, locations: { l1: { name: 'Hall', note: 'x' } } }],
  [
    'escaped keys',
    { 'keywords/a~1b': true, 'keywords/~01': true },
    { ...series, keywords: { 'a/b': true, '~1': true } },
  ],
  ['a removal inside a missing property', { 'links/l9/name': null }, { ...series, links: { l9: {} } }],
  ['a pointer into an array', { 'rules/0/count': 3 }, { ...series, rules: { 0: { count: 3 } } }],
  [
    'two changes of the same property, of which the later one counts',
    { locations: { l1: { name: 'A' } }, 'locations/l1/name': 'B' },
    { ...series, locations: { l1: { name: 'B' } } },
  ],
])('applies an exception with %s', (_, patch, expected) => {
  const before = structuredClone(series)
  expect(applyOverride({ ...series, rules: [1] }, patch)).toEqual({ rules: [1], ...expected })
  expect(series).toEqual(before)
})

test('an exception can change nothing but the occurrence', () => {
  const hostile = JSON.parse('{"__proto__/polluted": true, "constructor/prototype/polluted": true}') as JsonObject
  const result = applyOverride({}, hostile)
  expect(Object.keys(result)).toEqual(['__proto__', 'constructor'])
  expect({}).not.toHaveProperty('polluted')
  const deep = (steps: number) => ({ [Array(steps).fill('a').join('/')]: 1 })
  expect(() => applyOverride({}, deep(50))).not.toThrow()
  expect(() => applyOverride({}, deep(51))).toThrow('Override nesting is too deep')
})

test('a property that is set as a whole replaces earlier changes inside it', () => {
  const previous = { 'locations/l1/name': 'Old', title: 'Run', titleColor: 'red' }
  expect(mergeOverride(previous, { locations: null, title: 'Ride' })).toEqual({
    titleColor: 'red',
    locations: null,
    title: 'Ride',
  })
})

test('removes the reminders of one occurrence', () => {
  const event = {
    recurrenceOverrides: {
      a: { start: 'x', alerts: null, 'alerts/1/acknowledged': 'y' },
      b: { useDefaultAlerts: true },
    },
  }
  expect(withoutOccurrenceReminders(event, 'a').recurrenceOverrides).toEqual({
    a: { start: 'x' },
    b: { useDefaultAlerts: true },
  })
  expect(withoutOccurrenceReminders({}, 'a')).toEqual({ recurrenceOverrides: {} })
})
