import { describe, expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { editableTask, taskCanonical, taskFields } from './task-fields.ts'

const zone = 'Europe/Berlin'
const sent = (more: JsonObject = {}): JsonObject => ({
  ...{ title: ' Pay ', calendarIds: ['c'], allDay: false, done: false, priority: 0 },
  ...{ due: '2031-03-10T10:00:00', timeZone: zone },
  ...more,
})
const daily = { mode: 'daily', interval: 1, count: null }
const starting = { id: 't', start: '2031-03-10T09:00:00', due: '2031-03-10T10:00:00', timeZone: zone }
const series = { ...starting, recurrenceRule: { frequency: 'daily' } }
const changed = { ...series, recurrenceOverrides: { '2031-03-11T09:00:00': { title: 'Other' } } }
const reminded = { id: 't', due: '2031-03-10T10:00:00', timeZone: zone, alerts: { 1: {} } }

describe('what the editor sends', () => {
  test.each<[string, JsonObject, JsonObject, JsonObject]>([
    ['a new task', sent(), {}, { title: 'Pay', calendarIds: { c: true }, progress: 'needs-action' }],
    ['a title of two lines as it is shown', sent({ title: 'Pay now' }), { title: 'Pay\nnow' }, { title: 'Pay\nnow' }],
    ['no date, so no zone', sent({ due: null }), {}, { timeZone: null, showWithoutTime: false }],
    ['a whole day', sent({ allDay: true, due: '2031-03-10T00:00:00' }), {}, { timeZone: null, showWithoutTime: true }],
    ['labels', sent({ labels: ['a', ' a ', 'b'] }), {}, { keywords: { a: true, b: true } }],
    ['no label', sent({ labels: [] }), {}, { keywords: null }],
    [
      'a repeat',
      sent({ repeat: { ...daily, count: 3 } }),
      starting,
      { recurrenceRule: { frequency: 'daily', count: 3 } },
    ],
    [
      'a repeat for a list of rules',
      sent({ repeat: daily }),
      { ...starting, recurrenceRules: [] },
      { recurrenceRules: null },
    ],
    [
      'another time, dropping exceptions',
      sent({ start: null, clearOverrides: true }),
      changed,
      { recurrenceOverrides: null },
    ],
    [
      'a stored time that the clock skips',
      sent({ due: '2031-03-30T02:30:00' }),
      { id: 't', due: '2031-03-30T02:30:00', timeZone: zone },
      { due: '2031-03-30T02:30:00' },
    ],
    ['no due time and no reminders', sent({ due: null, reminder: { mode: 'none' } }), reminded, { alerts: null }],
  ])('%s', (_, action, stored, expected) => {
    expect(taskFields(action, stored)).toMatchObject(expected)
  })

  test('reminders count from the end, or from the start where a server knows no other', () => {
    const action = sent({ reminder: { mode: 'custom', minutes: [15, 0, -30] } })
    const triggers = (options: { countFromStart?: boolean }) =>
      Object.values(taskFields(action, {}, options).alerts as Record<string, { trigger: JsonObject }>).map(
        ({ trigger }) => `${trigger.relativeTo} ${trigger.offset}`,
      )
    expect(triggers({})).toEqual(['end PT30M', 'end PT0S', 'end -PT15M'])
    expect(triggers({ countFromStart: true })).toEqual(['start PT30M', 'start PT0S', 'start -PT15M'])
    const alerts = { 1: { trigger: { '@type': 'OffsetTrigger', relativeTo: 'start', offset: 'PT0S' } } }
    const started = taskFields(
      sent({ start: '2031-03-10T09:00:00' }),
      { ...reminded, alerts },
      { countFromStart: true },
    )
    expect(started.alerts).toMatchObject({ 1: { trigger: { relativeTo: 'end' } } })
  })

  test.each<[string, JsonObject, JsonObject, string]>([
    ['a blank title', sent({ title: ' ' }), {}, 'INVALID_TASK'],
    ['a time within a whole day', sent({ allDay: true }), {}, 'INVALID_TASK_TIME'],
    ['a time that the clock skips', sent({ due: '2031-03-30T02:30:00' }), {}, 'INVALID_TASK_TIME'],
    ['a start after the due time', sent({ start: '2031-03-10T10:00:01' }), {}, 'INVALID_TASK_TIME'],
    ['the year 9999', sent({ due: '9999-01-01T00:00:00' }), {}, 'INVALID_TASK_TIME'],
    ['another zone under a start', sent({ timeZone: 'UTC' }), starting, 'TASK_START_ZONE'],
    ['a repeat without a start', sent({ repeat: daily }), {}, 'TASK_REPEAT_START'],
    ['a series without a date', sent({ start: null, due: null }), series, 'TASK_REPEAT_START'],
    ['an interval of 1,000', sent({ repeat: { ...daily, interval: 1000 } }), starting, 'INVALID_TASK_REPEAT'],
    ['an unknown part of a repeat', sent({ repeat: { ...daily, until: '' } }), starting, 'INVALID_TASK_REPEAT'],
    ['another rule for exceptions', sent({ repeat: { ...daily, interval: 2 } }), changed, 'TASK_EXCEPTIONS'],
    ['a series as done', sent({ done: true }), series, 'TASK_SERIES_STATUS'],
    ['a description of 50,001 bytes', sent({ description: 'x'.repeat(50_001) }), {}, 'INVALID_TASK'],
    ['a label of 256 bytes', sent({ labels: ['x'.repeat(256)] }), {}, 'INVALID_TASK'],
    ['a reminder twice', sent({ reminder: { mode: 'custom', minutes: [5, 5] } }), {}, 'INVALID_TASK_REMINDER'],
    ['reminders without a due time', sent({ due: null }), reminded, 'TASK_REMINDER_WITHOUT_DUE'],
  ])('%s is refused', (_, action, stored, code) => {
    expect(() => taskFields(action, stored)).toThrow(expect.objectContaining({ code }))
  })
})

test('the editor shows what a task lacks as its usual value, and cuts what is too long', () => {
  const fields = editableTask({ description: 'x'.repeat(60_000), keywords: { b: true, a: false } })
  expect(fields).toMatchObject({ progress: 'needs-action', done: false, labels: ['b'], descriptionTruncated: true })
  expect(fields.description).toHaveLength(50_000)
})

test('what the server adds makes no other task', () => {
  const added = { priority: 0, updated: '2031-01-01T00:00:00Z', progressUpdated: 'x', keywords: {}, alerts: null }
  expect(taskCanonical({ title: 'a', ...added })).toEqual(taskCanonical({ title: 'a' }))
})
