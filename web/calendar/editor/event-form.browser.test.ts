import { expect, test } from 'vitest'
import type { EventEditorView } from '../../../shared/calendar/calendar.ts'
import { formOf, saveAction, targetOf } from './event-form.ts'

const BERLIN = 'Europe/Berlin'

/** An event as a service such as Google writes it. */
const opened = (start: string, end: string, more: Partial<EventEditorView> = {}) => {
  const fields = { title: 'Dentist', start, end, timeZone: 'Etc/UTC', allDay: false, attendees: [], isDraft: false }
  return { id: 'e', uid: 'u', revision: 'r', scope: 'series', recurring: false, fields, ...more } as EventEditorView
}

test('an event in UTC is edited on the clock that it is shown on', () => {
  const view = opened('2033-01-10T12:00:00', '2033-01-10T12:30:00')
  const form = formOf(view, BERLIN)
  expect(form).toMatchObject({ start: '2033-01-10T13:00:00', end: '2033-01-10T13:30:00', timeZone: BERLIN })
  const moved = { ...form, start: '2033-01-10T15:00:00', end: '2033-01-10T15:30:00' }
  expect(saveAction(targetOf(view), moved, form, view.fields)).toMatchObject({ start: moved.start, timeZone: BERLIN })
  const weekly = { ...form, repeat: { mode: 'weekly' as const, interval: 1, count: null } }
  expect(saveAction(targetOf(view), weekly, form, view.fields)).toMatchObject({ start: form.start, timeZone: BERLIN })
})

test('a new title leaves an event in the hour that comes twice where it is', () => {
  const view = opened('2033-10-30T01:15:00', '2033-10-30T01:45:00')
  const form = formOf(view, BERLIN)
  expect(form.start).toBe('2033-10-30T02:15:00')
  const action = saveAction(targetOf(view), { ...form, title: 'Night train' }, form, view.fields)
  expect(action).toMatchObject({ title: 'Night train', start: view.fields.start, timeZone: 'Etc/UTC' })
})

test('a series keeps the clock that it follows', () => {
  const view = opened('2033-01-10T12:00:00', '2033-01-10T12:30:00', { recurring: true })
  expect(formOf(view, BERLIN)).toMatchObject({ start: view.fields.start, timeZone: 'Etc/UTC' })
})
