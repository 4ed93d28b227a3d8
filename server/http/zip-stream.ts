import { Readable } from 'node:stream'
import { crc32 } from 'node:zlib'

const MAX_UINT32 = 0xffff_ffff
const MAX_UINT16 = 0xffff
/** The name is in UTF-8, and the checksum follows the content. */
const FLAGS = 0x0808
const VERSION = 20
const ZIP64_VERSION = 45
const MADE_ON_UNIX = 0x0300
/** `-rw-------` */
const FILE_MODE = 0o100600
/** `drwx------` */
const FOLDER_MODE = 0o040700
/** For programs that don't read Unix modes. */
const DOS_DIRECTORY = 0x10

const LOCAL_HEADER_SIZE = 30
const ZIP64_LOCAL_EXTRA_SIZE = 20
const DESCRIPTOR_SIZE = 16
const ZIP64_DESCRIPTOR_SIZE = 24
const CENTRAL_HEADER_SIZE = 46
/** For the modification time in UTC. The header only has local time, without a time zone. */
const TIME_EXTRA_SIZE = 9
const ZIP64_CENTRAL_EXTRA_SIZE = 28
const END_SIZE = 22
const ZIP64_END_SIZE = 76

export interface ArchiveEntry {
  /** A path with "/" as separator. The name of a folder ends with "/". */
  name: string
  size: number
  /** The modification time. By default the current time. */
  modified?: string
}

/** Calculates the exact size of the archive that `zipStream` creates. */
export function zipSize(entries: readonly ArchiveEntry[]): number {
  const { offset, central } = entries.reduce(addEntry, { offset: 0, central: 0 })
  return offset + central + (needsZip64(entries.length, offset, central) ? ZIP64_END_SIZE : 0) + END_SIZE
}

/**
 * Streams files as a ZIP archive. They aren't compressed, so that the size of the archive is known in advance. If a
 * file doesn't have the expected size, the stream ends with an error.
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
    yield localHeader(entry, timestampOf(entry, now))
    let checksum = 0
    let length = 0
    for await (const chunk of isFolder(name) ? [] : content(index)) {
      checksum = crc32(chunk, checksum)
      length += chunk.length
      if (length > size) break
      yield chunk
    }
    if (length !== size) throw new Error('A file in the archive has a different size than expected.')
    checksums[index] = checksum
    yield descriptor(checksum, size)
  }

  let at = { offset: 0, central: 0 }
  for (const [index, entry] of entries.entries()) {
    yield centralHeader(entry, { offset: at.offset, checksum: checksums[index]!, timestamp: timestampOf(entry, now) })
    at = addEntry(at, entry)
  }
  yield endRecord(entries.length, at)
}

function isFolder(name: string): boolean {
  return name.endsWith('/')
}

interface Offsets {
  /** Where the next file starts. */
  offset: number
  /** The size of the central directory so far. */
  central: number
}

function addEntry({ offset, central }: Offsets, { name, size }: ArchiveEntry): Offsets {
  const nameLength = Buffer.byteLength(name)
  const isLarge = size >= MAX_UINT32
  return {
    offset:
      offset +
      LOCAL_HEADER_SIZE +
      TIME_EXTRA_SIZE +
      nameLength +
      size +
      (isLarge ? ZIP64_LOCAL_EXTRA_SIZE + ZIP64_DESCRIPTOR_SIZE : DESCRIPTOR_SIZE),
    central:
      central +
      CENTRAL_HEADER_SIZE +
      TIME_EXTRA_SIZE +
      nameLength +
      (isLarge || offset >= MAX_UINT32 ? ZIP64_CENTRAL_EXTRA_SIZE : 0),
  }
}

function needsZip64(count: number, offset: number, central: number): boolean {
  return count >= MAX_UINT16 || offset >= MAX_UINT32 || central >= MAX_UINT32
}

function localHeader({ name, size }: ArchiveEntry, timestamp: Date): Buffer {
  const isLarge = size >= MAX_UINT32
  const encodedName = Buffer.from(name)
  const header = Buffer.alloc(LOCAL_HEADER_SIZE)
  header.write('PK\x03\x04', 0, 'latin1')
  header.writeUInt16LE(isLarge ? ZIP64_VERSION : VERSION, 4)
  header.writeUInt16LE(FLAGS, 6)
  header.writeUInt32LE(dosTime(timestamp), 10)
  if (isLarge) header.fill(0xff, 18, 26)
  header.writeUInt16LE(encodedName.length, 26)
  header.writeUInt16LE((isLarge ? ZIP64_LOCAL_EXTRA_SIZE : 0) + TIME_EXTRA_SIZE, 28)
  return Buffer.concat([header, encodedName, ...(isLarge ? [zip64Extra(0, 0)] : []), timeExtra(timestamp)])
}

function descriptor(checksum: number, size: number): Buffer {
  const isLarge = size >= MAX_UINT32
  const bytes = Buffer.alloc(isLarge ? ZIP64_DESCRIPTOR_SIZE : DESCRIPTOR_SIZE)
  bytes.write('PK\x07\x08', 0, 'latin1')
  bytes.writeUInt32LE(checksum, 4)
  for (const at of isLarge ? [8, 16] : []) bytes.writeBigUInt64LE(BigInt(size), at)
  for (const at of isLarge ? [] : [8, 12]) bytes.writeUInt32LE(size, at)
  return bytes
}

function centralHeader(
  { name, size }: ArchiveEntry,
  { offset, checksum, timestamp }: { offset: number; checksum: number; timestamp: Date },
): Buffer {
  const isLarge = size >= MAX_UINT32 || offset >= MAX_UINT32
  const encodedName = Buffer.from(name)
  const header = Buffer.alloc(CENTRAL_HEADER_SIZE)
  header.write('PK\x01\x02', 0, 'latin1')
  header.writeUInt16LE(MADE_ON_UNIX | ZIP64_VERSION, 4)
  header.writeUInt16LE(isLarge ? ZIP64_VERSION : VERSION, 6)
  header.writeUInt16LE(FLAGS, 8)
  header.writeUInt32LE(dosTime(timestamp), 12)
  header.writeUInt32LE(checksum, 16)
  header.writeUInt32LE(isLarge ? MAX_UINT32 : size, 20)
  header.writeUInt32LE(isLarge ? MAX_UINT32 : size, 24)
  header.writeUInt16LE(encodedName.length, 28)
  header.writeUInt16LE((isLarge ? ZIP64_CENTRAL_EXTRA_SIZE : 0) + TIME_EXTRA_SIZE, 30)
  header.writeUInt32LE(isFolder(name) ? FOLDER_MODE * 0x10000 + DOS_DIRECTORY : FILE_MODE * 0x10000, 38)
  header.writeUInt32LE(isLarge ? MAX_UINT32 : offset, 42)
  return Buffer.concat([
    header,
    encodedName,
    ...(isLarge ? [zip64Extra(size, size, offset)] : []),
    timeExtra(timestamp),
  ])
}

function timeExtra(timestamp: Date): Buffer {
  const field = Buffer.alloc(TIME_EXTRA_SIZE)
  field.write('UT\x05\x00\x01', 0, 'latin1')
  field.writeInt32LE(Math.floor(timestamp.getTime() / 1000), 5)
  return field
}

/** Contains the numbers that are too large for the fields of a header. */
function zip64Extra(...numbers: number[]): Buffer {
  const field = Buffer.alloc(4 + numbers.length * 8)
  field.writeUInt16LE(1, 0)
  field.writeUInt16LE(numbers.length * 8, 2)
  for (const [index, number] of numbers.entries()) field.writeBigUInt64LE(BigInt(number), 4 + index * 8)
  return field
}

function endRecord(count: number, { offset, central }: Offsets): Buffer {
  const short = Buffer.alloc(END_SIZE)
  short.write('PK\x05\x06', 0, 'latin1')
  for (const at of [8, 10]) short.writeUInt16LE(Math.min(count, MAX_UINT16), at)
  short.writeUInt32LE(Math.min(central, MAX_UINT32), 12)
  short.writeUInt32LE(Math.min(offset, MAX_UINT32), 16)
  if (!needsZip64(count, offset, central)) return short

  const long = Buffer.alloc(ZIP64_END_SIZE)
  long.write('PK\x06\x06', 0, 'latin1')
  long.writeBigUInt64LE(44n, 4)
  long.writeUInt16LE(MADE_ON_UNIX | ZIP64_VERSION, 12)
  long.writeUInt16LE(ZIP64_VERSION, 14)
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

/** MS-DOS times start in 1980, and those in UTC end in January 2038. Otherwise the current time is used. */
function timestampOf({ modified = '' }: ArchiveEntry, now: Date): Date {
  const timestamp = new Date(modified)
  const year = timestamp.getFullYear()
  return year >= 1980 && year < 2038 ? timestamp : now
}

/** Local time in the MS-DOS format. */
function dosTime(date: Date): number {
  const day = ((date.getFullYear() - 1980) << 9) | ((date.getMonth() + 1) << 5) | date.getDate()
  const time = (date.getHours() << 11) | (date.getMinutes() << 5) | (date.getSeconds() >> 1)
  return day * 0x10000 + time
}
