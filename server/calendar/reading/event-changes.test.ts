/*
 * Checks that calendar data counts as equal when only its notation differs, and as changed when
 * its meaning does. The table of desired changes passes a current event and some desired members
 * to `differences`, and expects back either all of those members or none. Its fixtures are one
 * walk and exceptions that are keyed by their date. The last group follows reminders from the
 * user's choice to the stored alerts and their summary, since alerts take part in the comparison
 * too.
 */
import { describe, expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { normalizeAlerts, reminderFields, reminderSummary } from '../entries/calendar-alerts.ts'
import { calendarContentFingerprint, differences, eventFingerprint } from './event-changes.ts'

const timed = { start: '2025-01-01T10:00:00', duration: 'PT1H', title: 'Walk' }
/**
 * Without arguments this gives an empty map, which `differences` treats as an event that has no
 * exceptions.
 */
const days = (...dates: [string, JsonObject][]) => ({ recurrenceOverrides: Object.fromEntries(dates) })
const second = '2025-01-02T10:00:00'
const guest = { calendarAddress: 'mailto:a@example.org' }
const declined = { ...guest, participationStatus: 'declined' }

test('a fingerprint depends on values, not on the order of members', () => {
  // JavaScript lists integer keys first and in numeric order, so 9 comes before 10, although the
  // string "10" sorts before "9".
  expect(canonicalJson({ b: 1, a: [2, { d: 3, c: 4 }], 10: 0, 9: 0 })).toBe(
    '{"9":0,"10":0,"a":[2,{"c":4,"d":3}],"b":1}',
  )
  // `JSON.parse` creates an ordinary member named `__proto__`, while an object literal would set
  // the prototype. A copy made by plain assignment would lose the member, and two different events
  // could get the same fingerprint.
  expect(canonicalJson(JSON.parse('{"b":1,"__proto__":{"x":1}}'))).toBe('{"__proto__":{"x":1},"b":1}')
  const { title, ...rest } = timed
  expect(eventFingerprint({ title, ...rest })).toBe(eventFingerprint({ ...rest, title }))
  expect(eventFingerprint({ ...rest, title: 'Run' })).not.toBe(eventFingerprint(timed))
})

describe('a desired change', () => {
  // Each row has a name, the current event, the desired members and whether they count as a
  // change. Durations are compared in seconds from the start, so P1D and PT24H are both 86,400. In
  // the row with one location less, the current exception removes only l1 and the desired one
  // removes l1 and l2, so they must differ.
  test.each<[string, JsonObject, JsonObject, boolean]>([
    ['the same length in minutes', timed, { duration: 'PT60M' }, false],
    ['a day in hours', { ...timed, duration: 'P1D' }, { duration: 'PT24H' }, false],
    ['a minute more', timed, { duration: 'PT61M' }, true],
    [
      'default values',
      timed,
      { privacy: 'public', showWithoutTime: false, description: '', status: 'confirmed' },
      false,
    ],
    ['another name of the zone', { timeZone: 'Asia/Calcutta' }, { timeZone: 'Asia/Kolkata' }, false],
    ['an exception that restates the title', timed, days([second, { title: 'Walk' }]), false],
    ['an exception with another title', timed, days([second, { title: 'Run' }]), true],
    ['an excluded date', timed, days([second, { excluded: true, title: 'x' }]), true],
    [
      'pointers for whole members',
      { ...timed, ...days([second, { 'locations/l1/name': 'A' }]) },
      days([second, { locations: { l1: { name: 'A', '@type': 'Location' } } }]),
      false,
    ],
    [
      'a pointer where whole members restate the rest',
      { locations: { l1: { name: 'A' }, l2: { name: 'B' } }, ...days([second, { 'locations/l1/name': 'C' }]) },
      days([second, { locations: { l1: { name: 'C' }, l2: { name: 'B' } } }]),
      false,
    ],
    [
      'one location less, and then none',
      { locations: { l1: { name: 'A' }, l2: { name: 'B' } }, ...days([second, { 'locations/l1': null }]) },
      days([second, { locations: null }]),
      true,
    ],
    [
      'a guest without a role',
      { participants: { a: { name: 'A' } } },
      { participants: { a: { name: 'A', roles: { attendee: true } } } },
      false,
    ],
    [
      'a guest with an unknown role',
      { participants: { a: { name: 'A' } } },
      { participants: { a: { name: 'A', roles: { REQ_PARTICIPANT: true } } } },
      false,
    ],
    [
      'an optional guest',
      { participants: { a: { name: 'A' } } },
      { participants: { a: { name: 'A', roles: { optional: true } } } },
      true,
    ],
    [
      'a guest who is written differently, next to one who has declined',
      { participants: { a: guest, b: guest }, ...days([second, { participants: { a: declined, b: guest } }]) },
      days([second, { participants: { a: declined, b: { ...guest, roles: { attendee: true } } } }]),
      false,
    ],
    ['a patch that is too deep', timed, days([second, { [Array(51).fill('a').join('/')]: 1 }]), true],
  ])('%s', (_, current, desired, changes) => {
    // The result has the desired members as they were passed, not in their normalized form. A row
    // can't mix changed and unchanged members, because it expects either all of them or none.
    expect(differences(current, desired, false)).toEqual(changes ? desired : {})
  })

  test('on Stalwart, an occurrence without reminders inherits none', () => {
    const alerts = { 1: { action: 'display', trigger: { offset: '-PT10M' } } }
    const whole = { start: second, title: 'Walk', duration: 'PT1H' }
    // This exception is a whole occurrence without `alerts`. What that means depends on the last
    // argument of `differences`: no reminders if it is true, those of the series if it is false.
    const series = { ...timed, alerts, ...days([second, { ...whole, updated: 'x' }]) }
    expect(differences(series, days([second, { alerts: null }]), true)).toEqual({})
    expect(differences(series, days([second, { ...whole, alerts }]), true)).not.toEqual({})
    // With inherited reminders, the exception only restates the series on that date. It then
    // disappears from the comparison, which makes it equal to no exceptions at all.
    expect(differences(series, days(), false)).toEqual({})

    // The current exception keeps the first of two reminders and the desired one keeps neither.
    // Looking only at whether reminders were removed would miss this change.
    const both = { ...timed, alerts: { ...alerts, 2: alert('-PT5M') }, ...days([second, { ...whole, alerts }]) }
    expect(differences(both, days([second, whole]), true)).not.toEqual({})
  })
})

test('compares a meeting with thousands of guests and exceptions quickly', () => {
  // Checking 2,000 guests in each of 2,000 exceptions would take 4 million comparisons.
  const many = Array.from({ length: 2000 }, (_, index) => index)
  const dates = many.map((days): [string, JsonObject] => [
    Temporal.PlainDateTime.from(second).add({ days }).toString({ smallestUnit: 'second' }),
    { title: 'Other' },
  ])
  const participants = Object.fromEntries(many.map((id) => [id, { calendarAddress: `mailto:${id}@example.org` }]))
  const meeting = { ...timed, participants, ...days(...dates) }
  // The clock starts once the meeting has been built, so the limit covers little more than the
  // comparison.
  const begin = performance.now()
  expect(differences(meeting, days(...dates), true)).toEqual({})
  // It would take seconds to compare all guests of each occurrence.
  expect(performance.now() - begin).toBeLessThan(1500)
})

test('the fingerprint of the content is the same for all versions', () => {
  // `eventFingerprint` would tell these two apart, because it hashes members as they are written.
  // Here PT1H and PT60M both become 3,600 seconds, and `updated` and `sequence` are left out.
  const one = calendarContentFingerprint({ ...timed, updated: 'a', sequence: 1 }, false)
  expect(calendarContentFingerprint({ ...timed, duration: 'PT60M', updated: 'b' }, false)).toBe(one)
})

/**
 * This must stand above the next table, whose rows call it while the tests are being collected.
 * The earlier use is inside a test, which runs only after the whole module has been evaluated.
 */
const alert = (offset: string, more: JsonObject = {}) => ({ action: 'display', trigger: { offset }, ...more })

describe('reminders', () => {
  // The first two rows start from `reminderFields`, so they also show that a choice survives being
  // stored: 10,080 minutes come back as 168 hours. A summary may have more members than a row
  // names.
  test.each<[string, JsonObject, object]>([
    [
      'at the start',
      { alerts: reminderFields({ mode: 'before', minutes: 0 }).alerts },
      { mode: 'before', minutes: 0, label: 'At the start' },
    ],
    [
      'a week before',
      { alerts: reminderFields({ mode: 'before', minutes: 10_080 }).alerts },
      { label: '168 hours before' },
    ],
    ['an hour before', { alerts: { a: alert('-PT1H') } }, { mode: 'before', minutes: 60, label: '1 hour before' }],
    ['with a sound', { alerts: { a: { trigger: { offset: '-PT10M' } } } }, { mode: 'before', minutes: 10 }],
    [
      'of the calendar',
      { useDefaultAlerts: true, alerts: { a: alert('PT0S'), b: alert('-PT1H') } },
      { mode: 'default', count: 2 },
    ],
    [
      'a day before',
      { alerts: { a: alert('-P1D') } },
      { mode: 'other', label: '1 existing reminder from another calendar client' },
    ],
    ['after the start', { alerts: { a: alert('PT15M') } }, { mode: 'other' }],
    ['by mail', { alerts: { a: alert('-PT15M', { action: 'email' }) } }, { mode: 'other' }],
    [
      'at a fixed time',
      { alerts: { a: { action: 'display', trigger: { when: '2025-01-01T09:00:00Z' } } } },
      { mode: 'other' },
    ],
  ])('%s', (_, item, summary) => {
    expect(reminderSummary(item)).toMatchObject(summary)
  })

  test('are equal regardless of how they are written', () => {
    // The two differ in metadata, in empty members, in PT1H against PT60M, and in whether
    // `relativeTo` is given. None of this changes when the reminder appears.
    const written = { a: { '@type': 'Alert', acknowledged: null, iCalendar: {}, ...alert('-PT1H') } }
    const sent = {
      a: { action: 'display', trigger: { '@type': 'OffsetTrigger', offset: '-PT60M', relativeTo: 'start' } },
    }
    expect(normalizeAlerts(written)).toEqual(normalizeAlerts(sent))
    // Unlike the durations of events above, these stay different. A calendar day can last 23 or 25
    // hours when the clocks change.
    expect(normalizeAlerts({ a: alert('-PT24H') })).not.toEqual(normalizeAlerts({ a: alert('-P1D') }))
    // An empty map, null and a value of the wrong type all become null, so that having no
    // reminders has a single form.
    expect([{}, null, 'x'].map(normalizeAlerts)).toEqual([null, null, null])
  })

  // The minutes begin just past the limit of 7 × 24 × 60 = 10,080. A number in a string is refused
  // as well, and so is a known mode with a member that doesn't belong to it.
  test.each<[JsonObject, string]>([
    [{ mode: 'later' }, 'Choose a reminder setting.'],
    [{ mode: 'none', after: 1 }, 'Choose a reminder setting.'],
    ...[10_081, -1, 2.5, '15', undefined].map((minutes): [JsonObject, string] => [
      { mode: 'before', minutes },
      'Choose a reminder between the event start and seven days before it.',
    ]),
  ])('rejects %j', (choice, message) => {
    expect(() => reminderFields(choice)).toThrow(message)
  })
})
