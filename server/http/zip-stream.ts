import { Readable } from 'node:stream'
import { crc32 } from 'node:zlib'

const MOST_32 = 0xffff_ffff
const MOST_16 = 0xffff
/** A stored file with a name in UTF-8, whose checksum follows its bytes. */
const FLAGS = 0x0808
const VERSION = 20
const VERSION_64 = 45
const MADE_ON_UNIX = 0x0300
/** A regular file that only its owner may read and write. */
const FILE_MODE = 0o100600
/** A folder that its owner can open, and nobody else. */
const FOLDER_MODE = 0o040700
/** Programs that know no modes see a folder by this mark. */
const FOLDER_MARK = 0x10

const LOCAL = 30
const LOCAL_64 = 20
const DESCRIPTOR = 16
const DESCRIPTOR_64 = 24
const CENTRAL = 46
/** The time of a file in UTC, which its header tells only as a clock on a wall shows it. */
const TIME = 9
const CENTRAL_64 = 28
const END = 22
const END_64 = 76

export interface ArchiveEntry {
  /** A path with "/" between its parts. That of a folder ends in one, and nobody is asked for its content. */
  name: string
  size: number
  /** When it was changed last; now unless given. */
  modified?: string
}

/** The exact length of the archive that `zipStream` writes. */
export function zipSize(entries: readonly ArchiveEntry[]): number {
  const { offset, central } = entries.reduce(placed, { offset: 0, central: 0 })
  return offset + central + (isLong(entries.length, offset, central) ? END_64 : 0) + END
}

/**
 * Writes files into a ZIP as they come, uncompressed, so that its length is known before their bytes.
 * One that is not as long as was said ends the stream with an error.
 */
export function zipStream(
  entries: readonly ArchiveEntry[],
  content: (index: number) => AsyncIterable<Uint8Array>,
): Readable {
  return Readable.from(archive(entries, content), { objectMode: false, highWaterMark: 65_536 })
}

async function* archive(entries: readonly ArchiveEntry[], content: (index: number) => AsyncIterable<Uint8Array>) {
  const now = new Date()
  const checksums = new Uint32Array(entries.length)
  for (const [index, entry] of entries.entries()) {
    const { name, size } = entry
    yield localHeader(entry, momentOf(entry, now))
    let checksum = 0
    let length = 0
    for await (const chunk of isFolder(name) ? [] : content(index)) {
      checksum = crc32(chunk, checksum)
      length += chunk.length
      if (length > size) break
      yield chunk
    }
    if (length !== size) throw new Error('A file of an archive has not the length that was told.')
    checksums[index] = checksum
    yield descriptor(checksum, size)
  }

  let at = { offset: 0, central: 0 }
  for (const [index, entry] of entries.entries()) {
    yield centralHeader(entry, { offset: at.offset, checksum: checksums[index]!, moment: momentOf(entry, now) })
    at = placed(at, entry)
  }
  yield end(entries.length, at)
}

function isFolder(name: string): boolean {
  return name.endsWith('/')
}

interface Place {
  /** Where the next file begins. */
  offset: number
  /** The length of the directory up to there. */
  central: number
}

function placed({ offset, central }: Place, { name, size }: ArchiveEntry): Place {
  const named = Buffer.byteLength(name)
  const isLarge = size >= MOST_32
  return {
    offset: offset + LOCAL + TIME + named + size + (isLarge ? LOCAL_64 + DESCRIPTOR_64 : DESCRIPTOR),
    central: central + CENTRAL + TIME + named + (isLarge || offset >= MOST_32 ? CENTRAL_64 : 0),
  }
}

function isLong(count: number, offset: number, central: number): boolean {
  return count >= MOST_16 || offset >= MOST_32 || central >= MOST_32
}

function localHeader({ name, size }: ArchiveEntry, moment: Date): Buffer {
  const isLarge = size >= MOST_32
  const named = Buffer.from(name)
  const header = Buffer.alloc(LOCAL)
  header.write('PK\x03\x04', 0, 'latin1')
  header.writeUInt16LE(isLarge ? VERSION_64 : VERSION, 4)
  header.writeUInt16LE(FLAGS, 6)
  header.writeUInt32LE(dosTime(moment), 10)
  if (isLarge) header.fill(0xff, 18, 26)
  header.writeUInt16LE(named.length, 26)
  header.writeUInt16LE((isLarge ? LOCAL_64 : 0) + TIME, 28)
  return Buffer.concat([header, named, ...(isLarge ? [extraField(0, 0)] : []), timeField(moment)])
}

function descriptor(checksum: number, size: number): Buffer {
  const isLarge = size >= MOST_32
  const bytes = Buffer.alloc(isLarge ? DESCRIPTOR_64 : DESCRIPTOR)
  bytes.write('PK\x07\x08', 0, 'latin1')
  bytes.writeUInt32LE(checksum, 4)
  for (const at of isLarge ? [8, 16] : []) bytes.writeBigUInt64LE(BigInt(size), at)
  for (const at of isLarge ? [] : [8, 12]) bytes.writeUInt32LE(size, at)
  return bytes
}

function centralHeader(
  { name, size }: ArchiveEntry,
  { offset, checksum, moment }: { offset: number; checksum: number; moment: Date },
): Buffer {
  const isLarge = size >= MOST_32 || offset >= MOST_32
  const named = Buffer.from(name)
  const header = Buffer.alloc(CENTRAL)
  header.write('PK\x01\x02', 0, 'latin1')
  header.writeUInt16LE(MADE_ON_UNIX | VERSION_64, 4)
  header.writeUInt16LE(isLarge ? VERSION_64 : VERSION, 6)
  header.writeUInt16LE(FLAGS, 8)
  header.writeUInt32LE(dosTime(moment), 12)
  header.writeUInt32LE(checksum, 16)
  header.writeUInt32LE(isLarge ? MOST_32 : size, 20)
  header.writeUInt32LE(isLarge ? MOST_32 : size, 24)
  header.writeUInt16LE(named.length, 28)
  header.writeUInt16LE((isLarge ? CENTRAL_64 : 0) + TIME, 30)
  header.writeUInt32LE(isFolder(name) ? FOLDER_MODE * 0x10000 + FOLDER_MARK : FILE_MODE * 0x10000, 38)
  header.writeUInt32LE(isLarge ? MOST_32 : offset, 42)
  return Buffer.concat([header, named, ...(isLarge ? [extraField(size, size, offset)] : []), timeField(moment)])
}

function timeField(moment: Date): Buffer {
  const field = Buffer.alloc(TIME)
  field.write('UT\x05\x00\x01', 0, 'latin1')
  field.writeInt32LE(Math.floor(moment.getTime() / 1000), 5)
  return field
}

/** Numbers that are too great for their places in a header. */
function extraField(...numbers: number[]): Buffer {
  const field = Buffer.alloc(4 + numbers.length * 8)
  field.writeUInt16LE(1, 0)
  field.writeUInt16LE(numbers.length * 8, 2)
  for (const [index, number] of numbers.entries()) field.writeBigUInt64LE(BigInt(number), 4 + index * 8)
  return field
}

function end(count: number, { offset, central }: Place): Buffer {
  const short = Buffer.alloc(END)
  short.write('PK\x05\x06', 0, 'latin1')
  for (const at of [8, 10]) short.writeUInt16LE(Math.min(count, MOST_16), at)
  short.writeUInt32LE(Math.min(central, MOST_32), 12)
  short.writeUInt32LE(Math.min(offset, MOST_32), 16)
  if (!isLong(count, offset, central)) return short

  const long = Buffer.alloc(END_64)
  long.write('PK\x06\x06', 0, 'latin1')
  long.writeBigUInt64LE(44n, 4)
  long.writeUInt16LE(MADE_ON_UNIX | VERSION_64, 12)
  long.writeUInt16LE(VERSION_64, 14)
  for (const [at, number] of [
    [24, count],
    [32, count],
    [40, central],
    [48, offset],
  ] as const)
    long.writeBigUInt64LE(BigInt(number), at)
  long.write('PK\x06\x07', 56, 'latin1')
  long.writeBigUInt64LE(BigInt(offset + central), 64)
  long.writeUInt32LE(1, 72)
  return Buffer.concat([long, short])
}

/** Archives know no time before 1980, nor after 2037. */
function momentOf({ modified = '' }: ArchiveEntry, now: Date): Date {
  const moment = new Date(modified)
  const year = moment.getFullYear()
  return year >= 1980 && year < 2038 ? moment : now
}

/** Time and date as MS-DOS kept them, in one number. */
function dosTime(date: Date): number {
  const day = ((date.getFullYear() - 1980) << 9) | ((date.getMonth() + 1) << 5) | date.getDate()
  const time = (date.getHours() << 11) | (date.getMinutes() << 5) | (date.getSeconds() >> 1)
  return day * 0x10000 + time
}
