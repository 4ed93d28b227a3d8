import { expect, test } from 'vitest'
import type { EventEditorView, EventSummary } from '../../../shared/calendar/calendar.ts'
import { applyEventMove } from './apply-event-move.ts'

const zone = 'America/New_York'

interface Case {
  /** The event, or the first date of its series, on its own clock. */
  stored: [start: string, end: string]
  timeZone?: string | null
  /** Of the dragged date, when it is another. */
  drawn?: string
  kind?: 'move' | 'resize'
  /** In New York. */
  to: [start: string, end: string]
  scope?: 'series' | 'occurrence'
  recurring?: boolean
}

function apply({ stored, timeZone = 'Europe/Berlin', drawn, kind = 'move', to, scope = 'series', recurring }: Case) {
  const [start, end] = stored
  const duration = Temporal.PlainDateTime.from(start).until(end).toString()
  const original = { start: drawn ?? start, duration, timeZone, showWithoutTime: false } as EventSummary
  const fields = { start, end, timeZone, allDay: false }
  const view = { fields, recurring: recurring ?? false, scope } as EventEditorView
  const moved = applyEventMove(view, { kind, original, start: to[0], end: to[1], zone })
  return [moved.start, moved.end]
}

test.each<[string, Case, [start: string, end: string]]>([
  [
    'an event of Berlin goes a day on, also where only one of the clocks has changed',
    { stored: ['2033-03-12T16:00:00', '2033-03-12T17:00:00'], to: ['2033-03-13T10:00:00', '2033-03-13T11:00:00'] },
    ['2033-03-13T15:00:00', '2033-03-13T16:00:00'],
  ],
  [
    'an event without a zone keeps to every clock',
    {
      stored: ['2033-03-12T10:00:00', '2033-03-12T11:00:00'],
      timeZone: null,
      to: ['2033-03-13T02:30:00', '2033-03-13T03:30:00'],
    },
    ['2033-03-13T02:30:00', '2033-03-13T03:30:00'],
  ],
  [
    'a series goes as far as its dragged date',
    {
      stored: ['2024-05-07T10:00:00', '2024-05-07T11:30:00'],
      drawn: '2024-06-04T10:00:00',
      to: ['2024-06-05T05:00:00', '2024-06-05T06:30:00'],
      recurring: true,
    },
    ['2024-05-08T11:00:00', '2024-05-08T12:30:00'],
  ],
  [
    'a series ends as much later as its dragged date',
    {
      stored: ['2024-05-07T10:00:00', '2024-05-07T11:00:00'],
      drawn: '2024-06-04T10:00:00',
      kind: 'resize',
      to: ['2024-06-04T04:00:00', '2024-06-04T05:45:00'],
      recurring: true,
    },
    ['2024-05-07T10:00:00', '2024-05-07T11:45:00'],
  ],
])('%s', (_, given, expected) => {
  expect(apply(given)).toEqual(expected)
})

test.each<[string, Case, RegExp]>([
  [
    'an event that has moved meanwhile',
    {
      stored: ['2033-03-12T17:00:00', '2033-03-12T18:00:00'],
      drawn: '2033-03-12T16:00:00',
      to: ['2033-03-13T10:00:00', '2033-03-13T11:00:00'],
      scope: 'occurrence',
      recurring: true,
    },
    /^The event time changed/,
  ],
  [
    'an hour that comes twice',
    { stored: ['2033-11-05T16:00:00', '2033-11-05T17:00:00'], to: ['2033-11-06T01:30:00', '2033-11-06T02:30:00'] },
    /^That time crosses/,
  ],
])('%s is left alone', (_, given, message) => {
  expect(() => apply(given)).toThrow(message)
})
