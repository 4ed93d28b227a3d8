/*
 * Follows a stored event into the form and back into a save action, with Berlin as the displayed
 * zone. The cases pin down when the times of an event in UTC are converted, and when the stored
 * ones are sent instead.
 */
import { expect, test } from 'vitest'
import type { EventEditorView } from '../../../shared/calendar/calendar.ts'
import { createSaveAction, toForm, toTarget } from './event-form.ts'

const BERLIN = 'Europe/Berlin'

/** A single event in UTC, as services such as Google store it. */
const storedEvent = (start: string, end: string, overrides: Partial<EventEditorView> = {}) => {
  const fields = { title: 'Dentist', start, end, timeZone: 'Etc/UTC', allDay: false, attendees: [], isDraft: false }
  return {
    id: 'e',
    uid: 'u',
    revision: 'r',
    scope: 'series',
    recurring: false,
    fields,
    ...overrides,
  } as EventEditorView
}

test('an event in UTC is edited in the displayed time zone', () => {
  const view = storedEvent('2033-01-10T12:00:00', '2033-01-10T12:30:00')
  const form = toForm(view, BERLIN)
  expect(form).toMatchObject({ start: '2033-01-10T13:00:00', end: '2033-01-10T13:30:00', timeZone: BERLIN })
  // Edited times are sent as the form has them, in Berlin time, and no longer in UTC.
  const moved = { ...form, start: '2033-01-10T15:00:00', end: '2033-01-10T15:30:00' }
  expect(createSaveAction(toTarget(view), moved, form, view.fields)).toMatchObject({
    start: moved.start,
    timeZone: BERLIN,
  })
  // The repetition counts as a time field, so changing it alone also sends the Berlin times and
  // zone.
  const weekly = { ...form, repeat: { mode: 'weekly' as const, interval: 1, count: null } }
  expect(createSaveAction(toTarget(view), weekly, form, view.fields)).toMatchObject({
    start: form.start,
    timeZone: BERLIN,
  })
})

test('changing the title does not move an event whose local time is ambiguous', () => {
  // The clocks in Berlin go back that night, so both 00:15 and 01:15 UTC are shown as 02:15.
  // Converting the form's time back could move the event by an hour, which is why the stored times
  // must be sent.
  const view = storedEvent('2033-10-30T01:15:00', '2033-10-30T01:45:00')
  const form = toForm(view, BERLIN)
  expect(form.start).toBe('2033-10-30T02:15:00')
  const action = createSaveAction(toTarget(view), { ...form, title: 'Night train' }, form, view.fields)
  expect(action).toMatchObject({ title: 'Night train', start: view.fields.start, timeZone: 'Etc/UTC' })
})

test('a series keeps its time zone', () => {
  const view = storedEvent('2033-01-10T12:00:00', '2033-01-10T12:30:00', { recurring: true })
  expect(toForm(view, BERLIN)).toMatchObject({ start: view.fields.start, timeZone: 'Etc/UTC' })
})
