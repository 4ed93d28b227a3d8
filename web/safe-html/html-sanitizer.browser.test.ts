import { expect, test } from 'vitest'
import { parseHtml } from './parse-html.ts'

test.each([
  [
    'a text that takes too long to parse is marked as shortened',
    '<a><b><i>',
    'This is a shortened preview of a long message.',
  ],
  ['two megabytes of ordinary mail are parsed completely', '<p style="color:red"><a href="#">Hello</a></p>', 'The end'],
  // The second one can exceed the time limit on a busy computer.
])('%s', { retry: 5 }, (_, start, end) => {
  const body = parseHtml(`${start.repeat(45_000)}<p>The end</p>`)
  expect(body.lastElementChild?.textContent).toBe(end)
})
