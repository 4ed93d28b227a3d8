/*
 * Checks both ways through `originalParts`: a large source goes to a thread, a short one is parsed
 * directly. Ids are matched to parts by position, so `a` is the text.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { originalParts } from './original-parts.ts'

const structure = { subParts: [{ partId: 'a' }, { partId: 'b' }] }

/** A message with a text, and a file whose base64 data contains padding everywhere. */
const message = (size: number) =>
  Buffer.concat([
    Buffer.from(
      'Content-Type: multipart/mixed; boundary=x\n\n--x\n\nHello\n--x\nContent-Transfer-Encoding: base64\n\n',
    ),
    Buffer.alloc(size, 'A='),
    Buffer.from('\n--x--'),
  ])

test('parses a large message without blocking others', async () => {
  const parts = originalParts(message(10_000_000), structure, ['a'])
  // The source is far above the 100,000 bytes that are parsed without a thread. If it blocked this
  // thread, the timer couldn't win.
  const first = await Promise.race([parts.then(() => 'the message'), sleep(1, 'others')])
  const text = Buffer.from((await parts).get('a')!.bytes).toString()
  expect([first, text, (await parts).size]).toEqual(['others', 'Hello', 1])
})

test('returns nothing if there are too many parts', async () => {
  // The structure has two leaves, so 2000 parts can't be matched with its ids. A failed parse
  // gives the same empty map.
  const source = Buffer.from(`Content-Type: multipart/mixed; boundary=x\n\n${'--x\n\nHello\n'.repeat(2000)}--x--`)
  expect(await originalParts(source, structure, ['a'])).toEqual(new Map())
})
