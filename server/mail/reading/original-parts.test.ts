import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { originalParts } from './original-parts.ts'

const structure = { subParts: [{ partId: 'a' }, { partId: 'b' }] }

/** A text, and a file that ends at every second letter. */
const letter = (size: number) =>
  Buffer.concat([
    Buffer.from(
      'Content-Type: multipart/mixed; boundary=x\n\n--x\n\nHello\n--x\nContent-Transfer-Encoding: base64\n\n',
    ),
    Buffer.alloc(size, 'A='),
    Buffer.from('\n--x--'),
  ])

test('others are served while a large message is taken apart', async () => {
  const parts = originalParts(letter(10_000_000), structure, ['a'])
  const first = await Promise.race([parts.then(() => 'the message'), sleep(1, 'others')])
  const text = Buffer.from((await parts).get('a')!.bytes).toString()
  expect([first, text, (await parts).size]).toEqual(['others', 'Hello', 1])
})

test('a message with too many parts has none to give', async () => {
  const source = Buffer.from(`Content-Type: multipart/mixed; boundary=x\n\n${'--x\n\nHello\n'.repeat(2000)}--x--`)
  expect(await originalParts(source, structure, ['a'])).toEqual(new Map())
})
