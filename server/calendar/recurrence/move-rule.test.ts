/*
 * Checks moveRule with one table, whose rows all start from the same Tuesday at 10:00. Each row
 * gives a rule, the new start and only the properties that should change. The test body merges
 * these over the rule, so an empty object means that it comes back as it was.
 */
import { expect, test } from 'vitest'
import { moveRule } from './move-rule.ts'

/**
 * The 7th is the first Tuesday of its month, but the 8th is already the second Wednesday, so
 * `nthOfPeriod` goes from 1 to 2.
 */
const tuesday = '2024-05-07T10:00:00'
const wednesday = '2024-05-08T10:00:00'
const day = (name: string, nthOfPeriod?: number) => ({ day: name, ...(nthOfPeriod && { nthOfPeriod }) })

// With hours 10 and 22, a move from 10:00 to 11:30 gives 11 and 23 at minute 30. The end follows
// the last time of the day, from 22:00 to 23:30.
test.each([
  ['its weekday', { frequency: 'weekly', byDay: [day('tu')] }, wednesday, { byDay: [day('we')] }],
  [
    'several weekdays',
    { frequency: 'weekly', byDay: [day('tu'), day('su')] },
    wednesday,
    { byDay: [day('we'), day('mo')] },
  ],
  ['workdays', { frequency: 'weekly', byDay: [day('tu'), day('we')] }, wednesday, {}],
  ['another weekday', { frequency: 'weekly', byDay: [day('fr')] }, wednesday, {}],
  ['its day of the month', { frequency: 'monthly', byMonthDay: [7] }, wednesday, { byMonthDay: [8] }],
  ['the first Tuesday', { frequency: 'monthly', byDay: [day('tu', 1)] }, wednesday, { byDay: [day('we', 2)] }],
  [
    'the first Tuesday, for a fifth Wednesday',
    { frequency: 'monthly', byDay: [day('tu', 1)] },
    '2024-05-29T10:00:00',
    { byDay: [day('we', -1)] },
  ],
  [
    'a day of the year',
    { frequency: 'yearly', byMonth: ['5'], byMonthDay: [7] },
    '2024-06-02T10:00:00',
    { byMonth: ['6'], byMonthDay: [2] },
  ],
  [
    'an end to the minute',
    { frequency: 'daily', until: '2024-05-09T10:00:00' },
    '2024-05-07T11:30:00',
    { until: '2024-05-09T11:30:00' },
  ],
  [
    'its last date',
    { frequency: 'weekly', byDay: [day('tu')], until: '2024-05-28T00:00:00' },
    wednesday,
    { byDay: [day('we')], until: '2024-05-29T00:00:00' },
  ],
  [
    'several times and an end to the minute',
    { frequency: 'daily', byHour: [10, 22], byMinute: [0], until: '2024-05-09T22:00:00' },
    '2024-05-07T11:30:00',
    { byHour: [11, 23], byMinute: [30], until: '2024-05-09T23:30:00' },
  ],
  ['a time that is also the new one', { frequency: 'daily', byHour: [10, 22] }, '2024-05-07T22:00:00', {}],
  ['an end of the day', { frequency: 'daily', until: '2024-05-09T23:59:59' }, '2024-05-07T11:30:00', {}],
])('moves a rule with %s', (_, rule, start, changes) => {
  expect(moveRule(rule, tuesday, start)).toEqual({ ...rule, ...changes })
})
