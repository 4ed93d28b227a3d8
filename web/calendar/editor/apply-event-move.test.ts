/*
 * Checks how a drag on a New York grid changes the stored times of an event that may live in
 * another time zone. Each case gives the stored times, the new times on the grid and either the
 * expected stored times or the expected error. The helper builds the view and the dragged event
 * from these, so that the two agree unless a case sets them apart.
 */
import { expect, test } from 'vitest'
import type { EventEditorView, EventSummary } from '../../../shared/calendar/calendar.ts'
import { applyEventMove } from './apply-event-move.ts'

const zone = 'America/New_York'

interface Case {
  /** The event, or the first occurrence of its series, in its own time zone. */
  stored: [start: string, end: string]
  /**
   * Berlin if left out. Null is kept, and stands for an event with the same local time everywhere.
   */
  timeZone?: string | null
  /** The start of the dragged occurrence, if it isn't the first. */
  displayed?: string
  kind?: 'move' | 'resize'
  /** The new times in New York. */
  to: [start: string, end: string]
  scope?: 'series' | 'occurrence'
  recurring?: boolean
}

/**
 * The casts let the view and the dragged event carry only the properties given here. Code under
 * test that reads another one would find undefined.
 */
function apply({
  stored,
  timeZone = 'Europe/Berlin',
  displayed,
  kind = 'move',
  to,
  scope = 'series',
  recurring,
}: Case) {
  const [start, end] = stored
  const duration = Temporal.PlainDateTime.from(start).until(end).toString()
  // Without a displayed start, the dragged event begins when the stored one does, so it counts as
  // unchanged.
  const original = { start: displayed ?? start, duration, timeZone, showWithoutTime: false } as EventSummary
  const fields = { start, end, timeZone, allDay: false }
  const view = { fields, recurring: recurring ?? false, scope } as EventEditorView
  const moved = applyEventMove(view, { kind, original, start: to[0], end: to[1], zone })
  return [moved.start, moved.end]
}

// In the first case, 16:00 in Berlin is 10:00 in New York on March 12. A day later New York is
// only five hours behind, so 10:00 there becomes 15:00 in Berlin.
test.each<[string, Case, [start: string, end: string]]>([
  [
    'an event in Berlin moves by a day, even if daylight saving has begun only in New York',
    { stored: ['2033-03-12T16:00:00', '2033-03-12T17:00:00'], to: ['2033-03-13T10:00:00', '2033-03-13T11:00:00'] },
    ['2033-03-13T15:00:00', '2033-03-13T16:00:00'],
  ],
  [
    'an event without a time zone keeps its local time',
    {
      stored: ['2033-03-12T10:00:00', '2033-03-12T11:00:00'],
      timeZone: null,
      to: ['2033-03-13T02:30:00', '2033-03-13T03:30:00'],
    },
    ['2033-03-13T02:30:00', '2033-03-13T03:30:00'],
  ],
  [
    'a series moves by as much as the dragged occurrence',
    {
      stored: ['2024-05-07T10:00:00', '2024-05-07T11:30:00'],
      displayed: '2024-06-04T10:00:00',
      to: ['2024-06-05T05:00:00', '2024-06-05T06:30:00'],
      recurring: true,
    },
    ['2024-05-08T11:00:00', '2024-05-08T12:30:00'],
  ],
  [
    'a series is extended by as much as the dragged occurrence',
    {
      stored: ['2024-05-07T10:00:00', '2024-05-07T11:00:00'],
      displayed: '2024-06-04T10:00:00',
      kind: 'resize',
      to: ['2024-06-04T04:00:00', '2024-06-04T05:45:00'],
      recurring: true,
    },
    ['2024-05-07T10:00:00', '2024-05-07T11:45:00'],
  ],
])('%s', (_, input, expected) => {
  expect(apply(input)).toEqual(expected)
})

// The first case fails because the stored start is an hour later than the displayed one, and a
// single occurrence must match. In the second, 01:30 occurs twice in New York on November 6, when
// the clocks are set back.
test.each<[string, Case, RegExp]>([
  [
    'an event that was moved in the meantime',
    {
      stored: ['2033-03-12T17:00:00', '2033-03-12T18:00:00'],
      displayed: '2033-03-12T16:00:00',
      to: ['2033-03-13T10:00:00', '2033-03-13T11:00:00'],
      scope: 'occurrence',
      recurring: true,
    },
    /^The event time changed/,
  ],
  [
    'a time that exists twice',
    { stored: ['2033-11-05T16:00:00', '2033-11-05T17:00:00'], to: ['2033-11-06T01:30:00', '2033-11-06T02:30:00'] },
    /^That time crosses/,
  ],
])('rejects %s', (_, input, message) => {
  expect(() => apply(input)).toThrow(message)
})
