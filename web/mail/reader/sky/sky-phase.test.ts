/*
 * Pins down the edges of the sky calculations and of the relative times.
 */
import { expect, test } from 'vitest'
import { localDateTimeString, relativeTimeText, skyLight, skyPhase } from './sky-phase.ts'

// One minute before six, the moon is about to set at the right edge (92%). At six, the sun starts
// at the left (8%), though both times count as dawn.
test.each([
  [5 + 59 / 60, 'dawn', { isSun: false, left: 92 }],
  [6, 'dawn', { isSun: true, left: 8, top: 70 }],
  [12, 'day', { isSun: true, left: 50, top: 18 }],
  [18, 'dusk', { isSun: false, left: 8 }],
  [0, 'night', { isSun: false, left: 50, top: 18 }],
])("at %d o'clock, the sky shows %s", (hour, name, { isSun, ...place }) => {
  const light = skyLight(hour)
  expect([skyPhase(hour).name, light.isSun]).toEqual([name, isSun])
  for (const [side, value] of Object.entries(place)) expect(light[side as 'left']).toBeCloseTo(value, 0)
})

// Past times are clamped to zero, and 59.6 minutes are rounded to 60 before hours are split off.
// From 24 hours on, the weekday is named.
test.each([
  [-5, 'in 0 min'],
  [59.6, 'in 1 h'],
  [90, 'in 1 h 30 min'],
  [25 * 60, expect.stringMatching(/^Tuesday at 11:00/)],
])('a time in %d minutes is described as "%s"', (minutes, text) => {
  const now = new Date(2031, 2, 3, 10)
  expect(relativeTimeText(new Date(now.getTime() + minutes * 60_000), now)).toEqual(text)
  expect(localDateTimeString(now)).toBe('2031-03-03T10:00:00')
})
