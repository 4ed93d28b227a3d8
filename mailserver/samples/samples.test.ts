/*
 * Checks the finished sources of all sample accounts against the rules of the mail format, and the
 * winmail.dat encoder byte by byte. The accounts are built once for a fixed time, and the message
 * tests share the result. A message held by several accounts is checked once per copy, since the
 * copies differ in their headers.
 */
import PostalMime from 'postal-mime'
import { describe, expect, test } from 'vitest'
import { sampleAccounts } from './sample-accounts.ts'
import { encodeTnef } from './tnef.ts'

const now = new Date('2026-03-04T09:30:00Z')
const messages = sampleAccounts(now).flatMap((account) => [...(account.messages ?? [])])
const sources = messages.map(({ source }) => source.toString('latin1'))

describe('every sample message', () => {
  test('has short lines that end in CR LF, in seven bits', () => {
    for (const source of sources) {
      // Finds a LF without CR, a CR without LF, a character beyond seven bits, or 999 characters
      // without a LF, the CR included.
      expect(source).not.toMatch(/[^\r]\n|\r[^\n]|[^\0-\x7f]|[^\n]{999}/)
      expect(source.endsWith('\r\n')).toBe(true)
    }
  })

  test('has each header of a message once', () => {
    for (const source of sources) {
      const head = source.slice(0, source.indexOf('\r\n\r\n'))
      // Splits only where no space or tab follows, so folded lines stay with their header. A line
      // that is no header yields undefined, which is refused below.
      const names = head.split(/\r\n(?![ \t])/).map((line) => /^([!-9;-~]+): ?/.exec(line)?.[1]?.toLowerCase())
      for (const name of ['date', 'from', 'subject', 'message-id', 'mime-version', 'content-type']) {
        expect(names.filter((other) => other === name)).toEqual([name])
      }
      expect(names).not.toContain(undefined)
    }
  })

  test('closes the multiparts that it opens', () => {
    for (const source of sources) {
      for (const [, boundary] of source.matchAll(/boundary="([^"]+)"/g)) {
        const lines = source.split('\r\n').filter((line) => line.startsWith(`--${boundary}`))
        // At least two parts and the closing line.
        expect(lines.length).toBeGreaterThan(2)
        expect(lines.indexOf(`--${boundary}--`)).toBe(lines.length - 1)
      }
    }
  })

  test('arrived in the past, and after the message that it replies to', () => {
    // Copies of a message share their id and arrival time, so it does not matter which one the map
    // keeps.
    const arrivals = new Map(messages.map(({ source, receivedAt }) => [header(source, 'Message-ID'), receivedAt]))
    for (const { source, receivedAt } of messages) {
      expect(receivedAt.getTime()).toBeLessThan(now.getTime())
      const originalArrival = arrivals.get(header(source, 'In-Reply-To'))
      if (originalArrival) expect(receivedAt.getTime()).toBeGreaterThan(originalArrival.getTime())
    }
  })

  test('can be decoded without errors', async () => {
    for (const source of sources) {
      const { subject, text, html, from } = await PostalMime.parse(source)
      // Looks for replacement characters, a sign of a wrong charset, and for encoded words left
      // undecoded.
      expect(`${subject} ${from?.name} ${text} ${html}`).not.toMatch(/\ufffd|=\?/)
      expect(text || html).toBeTruthy()
    }
  })
})

test('every sample address book contains a card only once', () => {
  for (const { cards } of sampleAccounts(now).flatMap((account) => account.addressBooks ?? [])) {
    const uids = [...cards].map((card) => card.uid)
    expect(new Set(uids).size).toBe(uids.length)
  }
})

test('a winmail.dat contains its files in attributes with correct checksums', () => {
  const file = { name: 'Ünder.txt', type: 'text/plain', content: 'Hello' }
  const stream = encodeTnef([file, { ...file, name: 'two.txt' }], now)
  expect(stream.readUInt32LE(0)).toBe(0x223e9f78)
  const contents: string[] = []
  // Starts after the signature and the key. An attribute has 11 bytes besides its data: level, id,
  // length and checksum. "Hello" thus takes 16 bytes, with the checksum 500.
  for (let at = 6; at < stream.length; ) {
    const data = stream.subarray(at + 9, at + 9 + stream.readUInt32LE(at + 5))
    const sum = data.reduce((total, byte) => total + byte, 0) % 65_536
    expect(stream.readUInt16LE(at + 9 + data.length)).toBe(sum)
    if (stream.readUInt32LE(at + 1) === 0x0006800f) contents.push(data.toString())
    at += 11 + data.length
  }
  expect(contents).toEqual(['Hello', 'Hello'])
})

function header(source: Buffer, name: string): string | undefined {
  // Reads only the first line of a header, which suffices for the two ids, as they are written
  // unfolded.
  return new RegExp(`^${name}: (.*)\\r$`, 'm').exec(source.toString('latin1'))?.[1]
}
