/*
 * Builds small TNEF streams and checks the files, names and errors that `readTnef` makes of them.
 * The first test uses the encoder of the samples. The others put streams together from `part`,
 * `property`, `sized` and `u32`, which write numbers in little-endian order as the reader expects.
 */
import { expect, test } from 'vitest'
import { encodeTnef } from '../../../mailserver/samples/tnef.ts'
import { readTnef } from './tnef.ts'

const CODE_PAGE = 0x9007
const FILE = 0x9002 // The first attribute of each attachment.
const TITLE = 0x8010
const DATA = 0x800f
const PROPERTIES = 0x9005

test('extracts the files', () => {
  const files = [
    { name: 'Grüße – plan.pdf', type: 'application/pdf', content: Buffer.from('%PDF') },
    { name: 'C:\\Temp\\notes.txt', type: 'application/octet-stream', content: Buffer.from('Hello') },
  ]
  // The folder is cut from the second name, and its type comes from ".txt", as
  // application/octet-stream counts as unknown.
  expect(readTnef(encodeTnef(files, new Date()))).toEqual([
    { name: 'Grüße – plan.pdf', mediaType: 'application/pdf', data: Buffer.from('%PDF') },
    { name: 'notes.txt', mediaType: 'text/plain', data: Buffer.from('Hello') },
  ])
})

test('skips embedded messages and objects, and numbers files without a name', () => {
  const method = (number: number) => property(0x0003, 0x3705, u32(number))
  const data = (text: string) => property(0x0102, 0x3701, u32(1), sized(text))
  const namedProperty = property(0x001e, 0x8001, Buffer.alloc(16), u32(1), sized('kind\0\0'), u32(1), sized('value'))
  // The first attachment is an embedded message and the second has no data. Neither counts, so the
  // third becomes "Attachment 1". Its second data value is ignored.
  const stream = tnef(
    ...[part(FILE), part(PROPERTIES, u32(2), method(5), data('mail'))],
    part(FILE),
    part(TITLE, 'no data'),
    part(FILE),
    part(PROPERTIES, u32(4), namedProperty, method(1), data('first'), data('later')),
  )
  const files = readTnef(stream)
  expect(files).toEqual([{ name: 'Attachment 1', mediaType: 'application/octet-stream', data: Buffer.from('first') }])
})

test.each([
  [1251, '\xcf\xeb\xe0\xed\0', 'План'],
  [65001, 'Pl\xc3\xa4ne', 'Pläne'],
  [0, 'Pl\xe4ne \x80', 'Pläne €'],
  [1252, '...', 'Attachment'],
])('decodes a title in code page %i', (codePage, bytes, name) => {
  const title = part(TITLE, Buffer.from(bytes, 'latin1'))
  // Eight zero bytes are too few for another attribute and are accepted as padding.
  const stream = tnef(part(CODE_PAGE, u32(codePage)), part(FILE), title, part(DATA, 'x'), Buffer.alloc(8))
  expect(readTnef(stream).map((file) => file.name)).toEqual([name])
})

const file = [part(FILE), part(DATA, 'x')]
// Cutting three bytes leaves nine of the last attribute, enough for its start but not for its
// content. Each title costs five reads, so 500,000 of them exceed the limit of a million.
test.each([
  ['another signature', Buffer.from('PK\x03\x04 and more')],
  ['too few bytes', Buffer.from('x')],
  ['a record longer than the rest', tnef(...file).subarray(0, -3)],
  ['an unknown level', tnef(...file, Buffer.alloc(9, 3))],
  ['bytes after the end', tnef(...file, Buffer.from([0, 0, 1]))],
  ['a value longer than its block', tnef(part(PROPERTIES, u32(1), property(0x001e, 1, u32(1), u32(9), u32(0))))],
  ['a count above the limit', tnef(part(PROPERTIES, u32(4097)))],
  ['an unknown type', tnef(part(PROPERTIES, u32(1), property(0x0099, 1, u32(1))))],
  ['too many titles', tnef(...file, Buffer.concat(Array(500_000).fill(part(TITLE, 'x'))))],
])('rejects %s', (_, stream) => {
  expect(() => readTnef(stream)).toThrow(expect.objectContaining({ status: 422, code: 'TNEF_INVALID' }))
})

test('returns at most 100 files, and parses a hostile name quickly', () => {
  const many = Array.from({ length: 101 }, () => file).flat()
  // Reading stops where file 101 starts, so the invalid bytes at the end aren't reached.
  expect(readTnef(tnef(...many, Buffer.from('broken')))).toHaveLength(100)

  const started = performance.now()
  readTnef(tnef(part(FILE), part(TITLE, `a${'. '.repeat(2_000_000)}b`), part(DATA, 'x')))
  expect(performance.now() - started).toBeLessThan(5000)
})

function tnef(...parts: Buffer[]): Buffer {
  return Buffer.concat([u32(0x223e9f78), Buffer.alloc(2), ...parts])
}

/**
 * Only the code page belongs to level 1, the message. The two zero bytes at the end take the place
 * of the checksum, which the reader ignores.
 */
function part(id: number, ...data: (Buffer | string)[]): Buffer {
  const bytes = Buffer.concat(data.map((piece) => Buffer.from(piece)))
  return Buffer.concat([Buffer.from([id === CODE_PAGE ? 1 : 2]), u32(id), u32(bytes.length), bytes, Buffer.alloc(2)])
}

function property(type: number, id: number, ...values: Buffer[]): Buffer {
  // Multiplying keeps the number positive: 0x8001 << 16 would be negative, which `writeUInt32LE`
  // rejects.
  return Buffer.concat([u32(type + id * 0x10000), ...values])
}

function sized(text: string): Buffer {
  // The length leaves out the padding: "value" has 5 bytes and gets 3 zeros. The text must be
  // ASCII, as characters are counted here, not bytes.
  return Buffer.concat([u32(text.length), Buffer.from(text), Buffer.alloc(-text.length & 3)])
}

function u32(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32LE(value)
  return bytes
}
