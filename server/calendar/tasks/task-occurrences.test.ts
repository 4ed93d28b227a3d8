/*
 * Tests how a row of the calendar is matched to an occurrence of its task series, and how a
 * recurrence rule is restored from preserved file properties. The first group combines a series
 * with a listed row and checks the resulting times, or that an ambiguous or excluded row gives
 * nothing. The second group checks which properties become recurrence members, which stay
 * preserved, and which make the task unreadable. The dates lie around the clock changes of March
 * 2025, so a fixed UTC offset would give wrong results.
 */
import { describe, expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { restoreTaskSource, taskSourceCalendar } from '../reading/task-source.ts'
import { taskOccurrence, taskOccurrenceDue } from '../recurrence/task-occurrences.ts'

const zone = 'America/New_York'
const series = { '@type': 'Task', id: 's', uid: 'u', timeZone: zone, recurrenceRule: { frequency: 'weekly' } }
/**
 * The task is due 26 hours after its start, on the next day. Later occurrences keep this distance.
 */
const withStart = { ...series, start: '2025-03-03T09:00:00', due: '2025-03-04T11:00:00' }
const listed = (more: JsonObject) => ({ id: 'x', uid: 'u', baseEventId: 's', timeZone: zone, ...more })

describe('an occurrence of a repeating task', () => {
  // In the first case, New York has had summer time since March 9, so 13:00 UTC is 09:00 there.
  // The row repeats the due time of the first occurrence, which must not be used. In the third
  // case, the occurrence of March 17 was moved to the regular time of March 10, so a start alone
  // can't tell the two apart.
  test.each<[string, JsonObject, JsonObject, JsonObject | undefined]>([
    [
      'is found by its UTC time, and is due as long after its start as the first',
      withStart,
      listed({ recurrenceId: '2025-03-10T13:00:00', recurrenceIdTimeZone: 'UTC', due: withStart.due }),
      { recurrenceId: '2025-03-10T09:00:00', start: '2025-03-10T09:00:00', due: '2025-03-11T11:00:00' },
    ],
    [
      'starts when it is due if the series has no start',
      { ...series, due: '2025-03-03T09:00:00' },
      listed({ start: '2025-03-10T09:00:00' }),
      { start: '2025-03-10T09:00:00', due: '2025-03-10T09:00:00' },
    ],
    [
      'is undefined if it may be another one that was moved there',
      { ...withStart, recurrenceOverrides: { '2025-03-17T09:00:00': { start: '2025-03-10T09:00:00' } } },
      listed({ start: '2025-03-10T09:00:00' }),
      undefined,
    ],
    [
      'is undefined if it is excluded',
      { ...withStart, recurrenceOverrides: { '2025-03-10T09:00:00': { excluded: true } } },
      listed({ recurrenceId: '2025-03-10T09:00:00' }),
      undefined,
    ],
  ])('%s', (_, source, row, expected) => {
    const occurrence = taskOccurrence(source, row, zone, false)
    if (expected) expect(occurrence).toMatchObject({ ...expected, taskRecurrenceUnverified: false })
    else expect(occurrence).toBeUndefined()
  })

  test('has the requested time zone, unless it is floating', () => {
    const row = listed({ recurrenceId: '2025-03-10T09:00:00' })
    // Berlin is still on winter time, so it is only five hours ahead of New York: 09:00 becomes
    // 14:00, and 11:00 on the next day becomes 16:00.
    expect(taskOccurrence(withStart, row, 'Europe/Berlin', false)).toMatchObject({
      start: '2025-03-10T14:00:00',
      due: '2025-03-11T16:00:00',
      timeZone: 'Europe/Berlin',
    })
    // A floating task has no zone to convert from, so its local time stays the same in any
    // requested zone.
    const floating = { ...withStart, timeZone: null }
    expect(taskOccurrence(floating, listed({ ...row, timeZone: null }), 'Europe/Berlin', false)).toMatchObject({
      start: '2025-03-10T09:00:00',
      timeZone: null,
    })
  })

  test('has its own due time, if that is known', () => {
    const row = listed({ start: '2025-03-10T09:00:00', due: '2025-03-12T08:00:00' })
    // The row's own due time wins over March 11 at 11:00, which the distance in the series would
    // give.
    expect(taskOccurrenceDue(withStart, row, false)).toBe('2025-03-12T08:00:00')
    expect(taskOccurrenceDue(series, row, false)).toBe('unavailable')
  })
})

describe('a rule that the server only returns in the file form', () => {
  const task = { '@type': 'Task', id: 't', uid: 'u', due: '2025-03-03T10:00:00', timeZone: 'Europe/Berlin' }
  // Each property is a list of name, parameters, type and value. The cases below replace the
  // parameters at index 1 or the value at index 3.
  const kept = (...properties: unknown[]) => ({ name: 'vtodo', properties })
  const weekly = ['rrule', {}, 'unknown', 'FREQ=WEEKLY;UNTIL=20250331T080000Z;BYDAY=MO']

  test('is restored, with the excluded dates', () => {
    const color = ['x-color', {}, 'unknown', 'red']
    // The upper-case name checks that case doesn't matter. 09:00 UTC is 10:00 in Berlin on March
    // 10, but on March 31 summer time applies, so the rule's 08:00 UTC also becomes 10:00.
    const exdate = ['EXDATE', {}, 'unknown', '20250310T090000Z']
    const restored = restoreTaskSource(task, kept(weekly, color, exdate))
    expect(restored).toMatchObject({
      recurrenceRule: { frequency: 'weekly', until: '2025-03-31T10:00:00', byDay: [{ day: 'mo' }] },
      recurrenceOverrides: { '2025-03-10T10:00:00': { excluded: true } },
      [taskSourceCalendar]: kept(color),
    })
    // The remaining properties can be read from the restored task, but must not appear when it is
    // turned into JSON.
    expect(JSON.stringify(restored)).not.toContain('taskSource')
    // An all-day task has dates without a time or zone, and an excluded day becomes midnight of
    // that day.
    const allDay = { ...task, due: '2025-03-03T00:00:00', showWithoutTime: true, timeZone: null }
    const days = restoreTaskSource(
      allDay,
      kept(weekly.with(3, 'FREQ=DAILY'), ['exdate', { VALUE: 'DATE' }, '', '20250310']),
    )
    expect(days).toHaveProperty('recurrenceOverrides', { '2025-03-10T00:00:00': { excluded: true } })
  })

  test.each<[string, JsonObject, unknown]>([
    ['without a rule', task, kept(['x-color', {}, 'unknown', 'red'])],
    ['with a start', { ...task, start: task.due }, kept(weekly)],
    ['that already has a rule', { ...task, recurrenceRule: {} }, kept(weekly)],
  ])('is not restored for a task %s', (_, original, preserved) => {
    // `toBe` demands the same object, not an equal copy.
    expect(restoreTaskSource(original, preserved)).toBe(original)
  })

  test.each<[string, unknown]>([
    ['two rules', kept(weekly, weekly)],
    ['a parameter', kept(weekly.with(1, { x: '1' }))],
    ['a space', kept(weekly.with(3, 'FREQ=WEEKLY; COUNT=3'))],
    ['an unknown part', kept(weekly.with(3, 'FREQ=WEEKLY;BYEASTER=1'))],
    ['too many properties', kept(...Array(1001).fill(weekly))],
    ['additional dates', kept(weekly, ['rdate', {}, '', '20250310T090000Z'])],
    ['a day instead of a time', kept(weekly, ['exdate', {}, '', '20250310'])],
  ])('is rejected with %s', (_, preserved) => {
    // A rule that is understood only in part must throw. Restoring just the known part would show
    // the task on wrong dates.
    expect(() => restoreTaskSource(task, preserved)).toThrow('cannot be read safely')
  })
})
