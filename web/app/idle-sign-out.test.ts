/*
 * Checks the idle phases and the labels with fixed times, without timers or stored activity.
 */
import { expect, test } from 'vitest'
import { idleChoiceLabel, idlePhase } from './idle-sign-out.ts'

test.each([
  ['never expires if turned off', 0, 99, { name: 'active' }],
  ['is active before the last minute', 15, 13.9, { name: 'active' }],
  ['warns in the last minute', 15, 14.5, { name: 'warning', remaining: 30_000 }],
  ['expires after the chosen time', 15, 15, { name: 'expired' }],
])('%s', (_, choice, minutesAgo, phase) => {
  // With the last activity at 5 ms, 14.5 minutes gives 900,005 - 870,005 = 30,000 ms remaining.
  expect(idlePhase(minutesAgo * 60_000 + 5, 5, choice)).toEqual(phase)
})

test('labels the choices', () => {
  expect([0, 15, 60, 240].map(idleChoiceLabel)).toEqual(['Never', 'After 15 minutes', 'After 1 hour', 'After 4 hours'])
})
