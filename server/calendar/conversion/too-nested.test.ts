/*
 * Checks the nesting limit from both sides: inputs that must count as too deep, and large but flat
 * files that must pass. Each rejected spelling leaves one component open, so repeating it adds one
 * level per copy.
 */
import { expect, test } from 'vitest'
import { isTooNested } from './too-nested.ts'

const EVENT = ['BEGIN:VEVENT', 'SUMMARY:Plans', 'END:VEVENT']

test.each([
  ['written normally', 'BEGIN:VEVENT\r\n'],
  ['with a wrapped BEGIN', 'BEG\r\n IN:VEVENT\r\n'],
  ['in lower case, with spaces and a parameter', '\r begin ;X=1:VEVENT\n'],
  ['quoted and escaped', '"\\BEGIN":VEVENT\n'],
  ['with an END that belongs to an encoded text', 'BEGIN:VEVENT\nX;ENCODING="Q":a=\nb=\nEND:VEVENT\n'],
  ['with an END after an escaped line break', 'BEGIN:VEVENT\nX:a\\\n \nEND:VEVENT\n'],
  ['with an invalid END', 'BEGIN:VEVENT\n"END:VEVENT\n'],
])('rejects components nested too deeply, %s', (_, part) => {
  // Twenty open components equal the limit and still pass, because only a greater depth counts;
  // the twenty-first tips it over.
  expect(isTooNested(part.repeat(20))).toBe(false)
  expect(isTooNested(part.repeat(21))).toBe(true)
})

test.each([
  ['thousands of events', EVENT],
  ['texts with the word begin', ['BEGIN:VEVENT', 'DESCRIPTION:We begin: now.\n begin: again', 'END:VEVENT']],
  ['files within events', ['BEGIN:VEVENT', 'ATTACH;ENCODING=BASE64;VALUE=BINARY:QQ==', 'END:VEVENT']],
  ['addresses that end in an equals sign', ['BEGIN:VEVENT', 'URL:https://x.test/?q=', 'END:VEVENT']],
])('accepts %s', (_, lines) => {
  expect(isTooNested(`BEGIN:VCALENDAR\r\n${`${lines.join('\r\n')}\r\n`.repeat(5000)}END:VCALENDAR`)).toBe(false)
})

test('rejects a path that leads too deep into an entry', () => {
  const line = (steps: number) => `BEGIN:VEVENT\r\nJSPROP;JSPTR="a${'/a'.repeat(steps)}":{}\r\nEND:VEVENT`
  // 20 steps split into 21 pieces, far below the cap of 1000; 2000 steps reach the cap.
  expect([20, 2000].map((steps) => isTooNested(line(steps)))).toEqual([false, true])
})
