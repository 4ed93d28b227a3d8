/*
 * Pins where `isTooNested` draws its line, with files built by repetition. The first table holds
 * parts that stay open, the second holds files that close what they open.
 */
import { expect, test } from 'vitest'
import { isTooNested } from './nested-parts.ts'

const EVENT = ['BEGIN:VEVENT', 'SUMMARY:Plans', 'END:VEVENT']

test.each([
  ['as they are', 'BEGIN:VEVENT\r\n'],
  ['with a fold in their beginning', 'BEG\r\n IN:VEVENT\r\n'],
  ['in small letters, with spaces and a parameter', '\r begin ;X=1:VEVENT\n'],
  ['quoted and escaped', '"\\BEGIN":VEVENT\n'],
  ['with an end that belongs to an encoded text', 'BEGIN:VEVENT\nX;ENCODING="Q":a=\nb=\nEND:VEVENT\n'],
  ['with an end behind an escaped line end', 'BEGIN:VEVENT\nX:a\\\n \nEND:VEVENT\n'],
  ['with an end that is none', 'BEGIN:VEVENT\n"END:VEVENT\n'],
])('parts in each other are too many %s', (_, part) => {
  // Each copy leaves one level open: 20 copies reach depth 20, which still passes, and the 21st
  // goes beyond it.
  expect(isTooNested(part.repeat(20))).toBe(false)
  expect(isTooNested(part.repeat(21))).toBe(true)
})

test.each([
  ['thousands of events', EVENT],
  ['words that begin', ['BEGIN:VEVENT', 'DESCRIPTION:We begin: now.\n begin: again', 'END:VEVENT']],
  ['files within events', ['BEGIN:VEVENT', 'ATTACH;ENCODING=BASE64;VALUE=BINARY:QQ==', 'END:VEVENT']],
  ['addresses that end in a sign', ['BEGIN:VEVENT', 'URL:https://x.test/?q=', 'END:VEVENT']],
])('%s are no parts in each other', (_, lines) => {
  // Depth never exceeds 2 here, the calendar and one event, however often the lines repeat.
  expect(isTooNested(`BEGIN:VCALENDAR\r\n${`${lines.join('\r\n')}\r\n`.repeat(5000)}END:VCALENDAR`)).toBe(false)
})

test('nor may a line lead endlessly deep into an entry', () => {
  const line = (steps: number) => `BEGIN:VEVENT\r\nJSPROP;JSPTR="a${'/a'.repeat(steps)}":{}\r\nEND:VEVENT`
  // The 20 steps split into 21 pieces, while 2000 reach the limit of 1000.
  expect([20, 2000].map((steps) => isTooNested(line(steps)))).toEqual([false, true])
})
