/*
 * Checks that `editable` puts multi-line titles and location names on one line, and that 60,000
 * spaces in a title do not take it a second.
 */
import { expect, test } from 'vitest'
import { editable } from './event-fields.ts'

test('joins the lines of titles and locations, and is fast even with thousands of spaces', () => {
  const blanks = ' '.repeat(60_000)
  const before = performance.now()
  const { title, locations } = editable({
    title: `One \n two${blanks}.`,
    locations: { a: { name: `Hall\r\nStreet 1` } },
  })
  expect([title, locations[0]?.name]).toEqual([`One two${blanks}.`, 'Hall, Street 1'])
  expect(performance.now() - before).toBeLessThan(1000)
})
