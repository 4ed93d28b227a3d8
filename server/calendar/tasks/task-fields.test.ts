/*
 * Tests how a request of the editor and a stored task become the members to write, and how stored
 * tasks are turned back into editor fields and a comparable form. Most cases are table rows with a
 * request, a stored task and the expected result, built from a few shared samples. The samples are
 * in March 2031 in Berlin, so that some cases cross the clock change on 30 March.
 */
import { describe, expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { editableTask, taskCanonical, taskFields } from './task-fields.ts'

/**
 * Berlin is one hour ahead of UTC until 30 March 2031 and two hours afterwards. On that day the
 * clock jumps from 02:00 to 03:00, so 02:30 does not exist.
 */
const zone = 'Europe/Berlin'
/**
 * Members in more replace the defaults. The spaces around the title are there to show that it gets
 * trimmed.
 */
const request = (more: JsonObject = {}): JsonObject => ({
  ...{ title: ' Pay ', calendarIds: ['c'], allDay: false, done: false, priority: 0 },
  ...{ due: '2031-03-10T10:00:00', timeZone: zone },
  ...more,
})
const daily = { mode: 'daily', interval: 1, count: null }
const withStart = { id: 't', start: '2031-03-10T09:00:00', due: '2031-03-10T10:00:00', timeZone: zone }
const series = { ...withStart, recurrenceRule: { frequency: 'daily' } }
/**
 * The key is the original start of the second day, 11 March at 09:00, so this series has one real
 * exception.
 */
const changed = { ...series, recurrenceOverrides: { '2031-03-11T09:00:00': { title: 'Other' } } }
const withReminder = { id: 't', due: '2031-03-10T10:00:00', timeZone: zone, alerts: { 1: {} } }

describe('the fields of the editor', () => {
  // The rows give a name, the request, the stored task and the expected members. Times that were
  // stored before are accepted unchanged, even a skipped 02:30 or a start after the due time. In a
  // new task the same times are rejected further below.
  test.each<[string, JsonObject, JsonObject, JsonObject]>([
    ['a new task', request(), {}, { title: 'Pay', calendarIds: { c: true }, progress: 'needs-action' }],
    ['an unchanged title of two lines', request({ title: 'Pay now' }), { title: 'Pay\nnow' }, { title: 'Pay\nnow' }],
    ['no date, and so no time zone', request({ due: null }), {}, { timeZone: null, showWithoutTime: false }],
    [
      'an all-day task',
      request({ allDay: true, due: '2031-03-10T00:00:00' }),
      {},
      { timeZone: null, showWithoutTime: true },
    ],
    ['labels', request({ labels: ['a', ' a ', 'b'] }), {}, { keywords: { a: true, b: true } }],
    ['no label', request({ labels: [] }), {}, { keywords: null }],
    [
      'a repeat',
      request({ repeat: { ...daily, count: 3 } }),
      withStart,
      { recurrenceRule: { frequency: 'daily', count: 3 } },
    ],
    [
      'a repeat instead of a list of rules',
      request({ repeat: daily }),
      { ...withStart, recurrenceRules: [] },
      { recurrenceRules: null },
    ],
    [
      'another time, removing exceptions',
      request({ start: null, clearOverrides: true }),
      changed,
      { recurrenceOverrides: null },
    ],
    [
      'a stored time that a clock change skips',
      request({ due: '2031-03-30T02:30:00' }),
      { id: 't', due: '2031-03-30T02:30:00', timeZone: zone },
      { due: '2031-03-30T02:30:00' },
    ],
    [
      'unchanged times of another program',
      request({ title: 'Pay', start: '2031-03-10T11:00:00' }),
      { ...withStart, start: '2031-03-10T11:00:00' },
      { title: 'Pay' },
    ],
    [
      'no due time and no reminders',
      request({ due: null, reminder: { mode: 'none' } }),
      withReminder,
      { alerts: null },
    ],
  ])('%s', (_, action, stored, expected) => {
    // Compares only the members listed in the row, so a row does not show what else the function
    // returns.
    expect(taskFields(action, stored)).toMatchObject(expected)
  })

  // Shortens triggers to text that is easy to compare: a fixed time as it is, a relative one as
  // its anchor and offset, such as end -PT15M.
  const triggersOf = ({ alerts }: JsonObject) =>
    Object.values(alerts as Record<string, { trigger: JsonObject }>).map(({ trigger }) =>
      trigger.when ? trigger.when : `${trigger.relativeTo} ${trigger.offset}`,
    )
  const allDay = { allDay: true, due: '2031-03-10T00:00:00', timeZone: null }
  // Has a rule but no start. The request supplies no repeat, so the series is recognized from the
  // stored task.
  const repeated = { due: withReminder.due, timeZone: zone, recurrenceRule: { frequency: 'daily' } }

  // Minutes count backwards from the anchor, so 15 becomes -PT15M and -30 becomes PT30M, after it.
  // A due time of 10:00 in Berlin is 09:00 UTC, which gives 09:30, 09:00 and 08:45. Midnight on
  // the device is 23:00 UTC of the day before, and 15 minutes earlier is 22:45.
  test.each<[string, JsonObject, JsonObject, boolean, string[]]>([
    ['to the end', {}, {}, false, ['end PT30M', 'end PT0S', 'end -PT15M']],
    [
      'to no start if there is none',
      {},
      {},
      true,
      ['2031-03-10T09:30:00Z', '2031-03-10T09:00:00Z', '2031-03-10T08:45:00Z'],
    ],
    ['to the start of a day', allDay, {}, true, ['start PT30M', 'start PT0S', 'start -PT15M']],
    [
      'to midnight on the device',
      { ...allDay, reminder: { mode: 'custom', minutes: [15], timeZone: 'Europe/Berlin' } },
      {},
      true,
      ['2031-03-09T22:45:00Z'],
    ],
    ['to the start of a series', {}, repeated, true, ['start PT30M', 'start PT0S', 'start -PT15M']],
  ])('relate reminders %s', (_, more, stored, needsStart, expected) => {
    const action = request({ reminder: { mode: 'custom', minutes: [15, 0, -30] }, ...more })
    // The order counts as well. The reminders are requested as 15, 0 and -30 but expected from the
    // latest to the earliest.
    expect(triggersOf(taskFields(action, stored, { needsStart }))).toEqual(expected)
  })

  // This is 09:30 in Berlin, half an hour before the due time of 10:00. The cases below expect
  // that local distance to be kept.
  const fixed = { '@type': 'AbsoluteTrigger', when: '2031-03-10T08:30:00Z' }
  const ofIphone = { ...withReminder, start: withReminder.due, alerts: { 1: { trigger: fixed } } }
  // After the clock change, 10:00 on 2 April is 08:00 UTC, so the reminder moves to 07:30 and not
  // 08:30. A whole day keeps the local time of 09:30. In a series a fixed time would fit one date
  // only, so it becomes an offset of 30 minutes. A snoozed reminder, which refers to another one,
  // stays where it is.
  test.each<[string, JsonObject, JsonObject, string[]]>([
    ['to the next day', { due: '2031-03-11T10:00:00' }, {}, ['2031-03-11T08:30:00Z']],
    ['past a clock change', { due: '2031-04-02T10:00:00' }, {}, ['2031-04-02T07:30:00Z']],
    ['to a whole day', { allDay: true, start: null, due: '2031-03-12T00:00:00' }, {}, ['2031-03-12T08:30:00Z']],
    ['to each date of a series', { repeat: daily }, {}, ['end -PT30M']],
    [
      'unless they are snoozed',
      { due: '2031-03-11T10:00:00' },
      { alerts: { 2: { trigger: fixed, relatedTo: { 1: {} } } } },
      [fixed.when],
    ],
  ])('move reminders with a fixed time %s', (_, more, stored, expected) => {
    // The start follows the due time unless a row sets its own, because the stored task has both
    // at the same time.
    const action = request({ start: more.due ?? ofIphone.start, ...more })
    expect(triggersOf(taskFields(action, { ...ofIphone, ...stored }, { needsStart: true }))).toEqual(expected)
  })

  test('relate reminders to the end when a task gets a start', () => {
    // The stored task has no start, so this reminder went off at the due time of 10:00. If it
    // stayed relative to the start, the new start would move it to 09:00.
    const alerts = { 1: { trigger: { '@type': 'OffsetTrigger', relativeTo: 'start', offset: 'PT0S' } } }
    const action = request({ start: '2031-03-10T09:00:00' })
    expect(triggersOf(taskFields(action, { ...withReminder, alerts }, { needsStart: true }))).toEqual(['end PT0S'])
  })

  // Several rows lie just past a limit: one second after the due time, 50,001 bytes of
  // description, an interval of 1,000. Others depend on the stored task, such as a rule that can't
  // change while there are exceptions.
  test.each<[string, JsonObject, JsonObject, string]>([
    ['a blank title', request({ title: ' ' }), {}, 'INVALID_TASK'],
    ['a time for an all-day task', request({ allDay: true }), {}, 'INVALID_TASK_TIME'],
    ['a time that a clock change skips', request({ due: '2031-03-30T02:30:00' }), {}, 'INVALID_TASK_TIME'],
    ['a start after the due time', request({ start: '2031-03-10T10:00:01' }), {}, 'INVALID_TASK_TIME'],
    ['the year 9999', request({ due: '9999-01-01T00:00:00' }), {}, 'INVALID_TASK_TIME'],
    ['another time zone without the start', request({ timeZone: 'UTC' }), withStart, 'TASK_START_ZONE'],
    ['a repeat without a start', request({ repeat: daily }), {}, 'TASK_REPEAT_START'],
    ['a series without a date', request({ start: null, due: null }), series, 'TASK_REPEAT_START'],
    ['an interval of 1,000', request({ repeat: { ...daily, interval: 1000 } }), withStart, 'INVALID_TASK_REPEAT'],
    ['an unknown part of a repeat', request({ repeat: { ...daily, until: '' } }), withStart, 'INVALID_TASK_REPEAT'],
    ['another rule for exceptions', request({ repeat: { ...daily, interval: 2 } }), changed, 'TASK_EXCEPTIONS'],
    ['a series as done', request({ done: true }), series, 'TASK_SERIES_STATUS'],
    ['a description of 50,001 bytes', request({ description: 'x'.repeat(50_001) }), {}, 'INVALID_TASK'],
    ['a label of 256 bytes', request({ labels: ['x'.repeat(256)] }), {}, 'INVALID_TASK'],
    ['a duplicate reminder', request({ reminder: { mode: 'custom', minutes: [5, 5] } }), {}, 'INVALID_TASK_REMINDER'],
    ['reminders without a due time', request({ due: null }), withReminder, 'TASK_REMINDER_WITHOUT_DUE'],
  ])('reject %s', (_, action, stored, code) => {
    // The call is wrapped in a function so that expect can catch the error. Only the code is
    // compared, so messages can be reworded freely.
    expect(() => taskFields(action, stored)).toThrow(expect.objectContaining({ code }))
  })
})

test('the editor gets default values for missing members, and a truncated description', () => {
  // A keyword set to false is not a label, so only b is expected.
  const fields = editableTask({ description: 'x'.repeat(60_000), keywords: { b: true, a: false } })
  expect(fields).toMatchObject({ progress: 'needs-action', done: false, labels: ['b'], descriptionTruncated: true })
  expect(fields.description).toHaveLength(50_000)
})

test('members that the server adds do not change a task', () => {
  // Defaults and empty values such as priority 0, no keywords and null alerts have to count as
  // missing, and the two update members are ignored. Otherwise the check after saving would fail
  // on tasks that were stored correctly.
  const added = { priority: 0, updated: '2031-01-01T00:00:00Z', progressUpdated: 'x', keywords: {}, alerts: null }
  expect(taskCanonical({ title: 'a', ...added })).toEqual(taskCanonical({ title: 'a' }))
})
