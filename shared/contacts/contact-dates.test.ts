/*
 * Runs stored dates through `anniversaryInput` and checks both the error and the displayed text of
 * the resulting row. Rows with an error still have a text, since a contact can contain dates that
 * the editor would not accept.
 */
import { expect, test } from 'vitest'
import { anniversaryError, anniversaryInput, anniversaryText } from './contact-dates.ts'

/**
 * Expected both for a day that the month lacks in that year and for a day without a month.
 */
const UNREAL = 'Choose a valid month and day. February 29 is allowed when the year is unknown.'

// Each row has the stored date, the error and the text. Invalid partial dates appear as their
// parts joined by hyphens, and timestamps appear unchanged.
test.each([
  [{ month: 2, day: 29 }, '', 'February 29'],
  [{ year: 2023, month: 2, day: 29 }, UNREAL, '2023-2-29'],
  [{ day: 3 }, UNREAL, '3'],
  [{ month: 3 }, 'Add a day or a year for this month.', '3'],
  [{ year: 1970 }, '', '1970'],
  [{ year: 1970, month: 5 }, '', 'May 1970'],
  [{ year: 0, month: 1, day: 2 }, '', 'January 2, 0'],
  [{ year: 1990, month: 12, day: 31 }, '', 'December 31, 1990'],
  [{}, 'Enter a year or a month and day, or remove this date.', 'Date unavailable'],
  [{ '@type': 'Timestamp', utc: '2020-06-15T14:30:00.123456789Z' }, '', '2020-06-15T14:30:00.123456789Z'],
  [
    { '@type': 'Timestamp', utc: '2020-06-15T14:30:00+02:00' },
    'Enter a complete UTC timestamp, such as 2020-06-15T14:30:00Z.',
    '2020-06-15T14:30:00+02:00',
  ],
  [{ '@type': 'Timestamp', utc: '2021-02-29T00:00:00Z' }, 'Enter a valid UTC date and time.', '2021-02-29T00:00:00Z'],
  [{ '@type': 'Lunar' }, 'This date format can be kept unchanged or removed.', 'Date stored in an unrecognized format'],
])('%j has the error "%s" and is displayed as "%s"', (date, error, displayed) => {
  const row = anniversaryInput('b', { kind: 'birth', date })
  expect([anniversaryError(row), anniversaryText(row)]).toEqual([error, displayed])
})
