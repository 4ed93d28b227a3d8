import { expect, test } from 'vitest'
import { joinFlowedLines } from './flowed-text.ts'
import type { StoredMessage } from './message-record.ts'

const wrapped = 'Dear Ann, \n\nthe plan \nis \n> quoted \n> text\nready. \n-- \nBen\n\n  * one\n From here'

test.each([
  [
    'text/plain; format=flowed',
    'Dear Ann, \n\nthe plan is \n> quoted \n> text\nready. \n-- \nBen\n\n * one\nFrom here',
  ],
  [
    'text/plain; format=Flowed; delsp=yes',
    'Dear Ann,\n\nthe planis\n> quoted \n> text\nready.\n-- \nBen\n\n * one\nFrom here',
  ],
  ['text/plain', wrapped],
])('joins the lines of a paragraph in %s', async (type, expected) => {
  const parts = [{ partId: '1' }]
  const message = {
    textBody: parts,
    htmlBody: parts,
    bodyValues: { 1: { value: wrapped } },
  } as unknown as StoredMessage
  const headers = { textBody: [{ partId: '1', 'header:Content-Type': ` ${type}` }] }
  const { bodyValues } = await joinFlowedLines(message, async () => headers)
  expect(bodyValues[1]!.value).toBe(expected)
})
