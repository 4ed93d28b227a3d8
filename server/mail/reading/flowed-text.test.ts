/*
 * Checks how `joinFlowedLines` treats wrapped paragraphs, with the content type taken from the
 * message or from its part, and how long it takes.
 */
import { expect, test } from 'vitest'
import { joinFlowedLines } from './flowed-text.ts'
import type { StoredMessage } from './message-record.ts'

/**
 * Combines wrapped lines with those that must stay apart: blank and quoted lines and the signature
 * mark. The last two lines begin with an extra space, which is removed.
 */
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
  expect(await join(wrapped, type)).toBe(expected)
  // For a multipart message, the type comes from the part headers instead.
  expect(await join(wrapped, 'multipart/mixed', type)).toBe(expected)
})

test('joins a paragraph with very many lines without delaying other requests', async () => {
  const start = performance.now()
  // Each line loses its space and adds one `a`. The empty last line isn't joined, so its line
  // break is the extra character.
  expect(await join('a \n'.repeat(200_000), 'text/plain; format=flowed; delsp=yes')).toHaveLength(200_001)
  expect(performance.now() - start).toBeLessThan(2000)
})

async function join(text: string, type: string, partType?: string): Promise<string> {
  // Serves as text and HTML body alike, since only parts that `htmlBody` also lists are joined.
  const parts = [{ partId: '1' }]
  const message = {
    'header:Content-Type': ` ${type}`,
    textBody: parts,
    htmlBody: parts,
    bodyValues: { 1: { value: text } },
  } as unknown as StoredMessage
  const headers = { textBody: [{ partId: '1', 'header:Content-Type': partType }] }
  const { bodyValues } = await joinFlowedLines(message, async () => headers)
  return bodyValues![1]!.value
}
