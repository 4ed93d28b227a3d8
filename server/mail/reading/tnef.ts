/*
 * Reads a TNEF stream from start to end and returns the files in it. `readTnef` collects
 * attributes in one attachment until the next one begins, then `extractFile` chooses its data,
 * name and media type. Text stays undecoded, together with the code page in force when it was
 * read, until a name or type is needed. All reading goes through `Reader`, whose position only
 * moves forward, so values that are ignored must still be consumed to reach the next ones.
 * Malformed data ends in a `Failure` with status 422.
 */
import { attachmentName } from '../../jmap/attachment-name.ts'
import { Failure } from '../../lib/failure.ts'

export interface TnefFile {
  name: string
  mediaType: string
  /** A view of the stream, not a copy. */
  data: Buffer
}

const SIGNATURE = 0x223e9f78
const MAX_FILES = 100
/** The limit for the properties in a block, and for the values of a property. */
const MAX_PROPS = 4096
/** The limit for all reads of a stream. A hundred files need about ten thousand. */
const MAX_READS = 1_000_000

const MESSAGE = 1
const ATTACHMENT = 2
const ATT = { codepage: 0x9007, renddata: 0x9002, title: 0x8010, data: 0x800f, attachment: 0x9005 }
const PROP = {
  attachData: 0x3701,
  filename: 0x3704,
  method: 0x3705,
  longFilename: 0x3707,
  mimeTag: 0x370e,
  displayName: 0x3001,
}
/**
 * Values of the `method` property for attachments that aren't files: a message, or an object of the program that wrote
 * the mail.
 */
const EMBEDDED_MESSAGE = 5
const OLE_OBJECT = 6

/**
 * A flag in the type of a property, which then holds a list of values.
 */
const MULTIPLE_VALUES = 0x1000
const OBJECT = 0x000d
const NUMBER = 0x0003
const TEXT = 0x001e
const WIDE_TEXT = 0x001f
const BINARY = 0x0102
const VARIABLE_SIZE = [OBJECT, TEXT, WIDE_TEXT, BINARY]
/**
 * Bytes per value. The stream doesn't state this length, so after a type that is missing here, the
 * next property couldn't be found.
 */
const FIXED_SIZES = new Map([
  [0x0001, 4],
  [0x0002, 4],
  [NUMBER, 4],
  [0x0004, 4],
  [0x0005, 8],
  [0x0006, 8],
  [0x0007, 8],
  [0x000a, 4],
  [0x000b, 4],
  [0x0014, 8],
  [0x0040, 8],
  [0x0048, 16],
])

interface Value {
  type: number
  bytes: Buffer
  codePage: number
}

interface Attachment {
  title?: Value
  data?: Buffer
  properties: Map<number, Value>
}

/** Extracts the files from a "winmail.dat" attachment (MS-OXTNEF). Ignores everything else in it. */
export function readTnef(bytes: Buffer): TnefFile[] {
  const stream = new Reader(bytes)
  if (stream.number32() !== SIGNATURE) throw invalid()
  stream.number16() // The key, which isn't needed.

  const files: TnefFile[] = []
  let codePage = 0
  let attachment: Attachment | undefined
  // Runs when the next attachment begins and at the end of the stream. Skipped attachments don't
  // raise the number used for missing names.
  const finish = () => {
    const file = attachment && extractFile(attachment, files.length + 1)
    if (file) files.push(file)
  }

  while (stream.left > 0) {
    // An attribute starts with nine bytes: one for the level, four for the id and four for the
    // length. Fewer can only be padding, which must be zero.
    if (stream.left < 9) {
      if (stream.take(stream.left).some((byte) => byte !== 0)) throw invalid()
      break
    }
    const { level, id, data } = readAttribute(stream)
    if (level === MESSAGE) {
      // Applies to the titles and properties that follow, as each value keeps the code page known
      // when it is read.
      if (id === ATT.codepage && data.length >= 4) codePage = data.readUInt32LE()
      continue
    }
    if (id === ATT.renddata) {
      finish()
      // Lets `??=` below begin a new attachment, and keeps the last `finish` from adding the
      // hundredth file twice after the break.
      attachment = undefined
      if (files.length === MAX_FILES) break
    }
    attachment ??= { properties: new Map() }
    if (id === ATT.title) attachment.title = { type: TEXT, bytes: data, codePage }
    if (id === ATT.data) attachment.data = data
    if (id === ATT.attachment) attachment.properties = readProperties(stream.readerFor(data), codePage)
  }
  finish()
  return files
}

function readAttribute(stream: Reader) {
  const level = stream.number8()
  if (level !== MESSAGE && level !== ATTACHMENT) throw invalid()
  // Drops the upper half, as the ids in `ATT` have only 16 bits.
  const id = stream.number32() & 0xffff
  const data = stream.take(stream.number32())
  stream.number16() // The checksum, which some programs calculate wrongly.
  return { level, id, data }
}

/** Returns the first value of each property, if it has a type that files use. */
function readProperties(block: Reader, codePage: number): Map<number, Value> {
  const properties = new Map<number, Value>()
  for (let left = block.count(); left > 0; left--) {
    const fullType = block.number16()
    const type = fullType & 0xfff
    const id = block.number16()
    // Ids from 0x8000 up are followed by a name, which must be skipped to reach the value.
    if (id >= 0x8000) skipPropertyName(block)
    // Must run for irrelevant and repeated properties too, as it moves the reader to the next one.
    const bytes = firstValue(block, type, (fullType & MULTIPLE_VALUES) !== 0)
    const isRelevant = [TEXT, WIDE_TEXT, BINARY, NUMBER].includes(type)
    if (bytes && isRelevant && !properties.has(id)) properties.set(id, { type, bytes, codePage })
  }
  return properties
}

function skipPropertyName(block: Reader): void {
  // After 16 bytes comes a kind: 0 is followed by a number of four bytes, any other by a padded
  // text with its length.
  block.take(16)
  if (block.number32() === 0) block.number32()
  else block.takePadded(block.number32())
}

function firstValue(block: Reader, type: number, hasMultipleValues: boolean): Buffer | undefined {
  if (VARIABLE_SIZE.includes(type)) {
    let first: Buffer | undefined
    // These types have a count even for a single value. All values are read, so that the next
    // property starts at the right place.
    for (let left = block.count(); left > 0; left--) {
      const value = block.takePadded(block.number32())
      first ??= value
    }
    return first
  }
  const size = FIXED_SIZES.get(type)
  if (!size) throw invalid()
  const count = hasMultipleValues ? block.count() : 1
  const values = block.take(count * size)
  return count > 0 ? values.subarray(0, size) : undefined
}

function extractFile({ title, data, properties }: Attachment, number: number): TnefFile | undefined {
  const method = properties.get(PROP.method)
  if (method?.type === NUMBER && [EMBEDDED_MESSAGE, OLE_OBJECT].includes(method.bytes.readUInt32LE())) return undefined
  const dataProperty = properties.get(PROP.attachData)
  // The data attribute takes precedence over the property. Empty data still makes a file, as an
  // empty buffer is truthy.
  const bytes = data ?? (dataProperty?.type === BINARY ? dataProperty.bytes : undefined)
  if (!bytes) return undefined

  const names = [PROP.longFilename, PROP.displayName, PROP.filename].map((id) => properties.get(id))
  // The title comes last, so it is only used if no property has a name that isn't blank.
  const fileName = firstText([...names, title])
  const name = attachmentName(fileName ?? `Attachment ${number}`)
  return { name, mediaType: mediaType(firstText([properties.get(PROP.mimeTag)]), name), data: bytes }
}

function firstText(values: (Value | undefined)[]): string | undefined {
  for (const value of values) {
    const text = value && decode(value)
    if (text?.trim()) return text
  }
  return undefined
}

const ENCODINGS = new Map([
  [874, 'windows-874'],
  [932, 'shift_jis'],
  [936, 'gbk'],
  [949, 'euc-kr'],
  [950, 'big5'],
  [65001, 'utf-8'],
])

function encodingOf(codePage: number): string {
  if (codePage >= 1250 && codePage <= 1258) return `windows-${codePage}`
  // Also covers code page 0, which applies until the stream names one.
  return ENCODINGS.get(codePage) ?? 'windows-1252'
}

function decode({ type, bytes, codePage }: Value): string {
  if (type !== TEXT && type !== WIDE_TEXT) return ''
  // Bytes that don't fit the encoding become U+FFFD instead of causing an error.
  const text = new TextDecoder(type === TEXT ? encodingOf(codePage) : 'utf-16le').decode(bytes)
  let end = text.length
  while (text[end - 1] === '\0') end--
  return text.slice(0, end)
}

const MEDIA_TYPE = /^[a-z0-9][a-z0-9!#$&^_.+-]{0,63}\/[a-z0-9][a-z0-9!#$&^_.+-]{0,63}$/
const UNKNOWN_TYPE = 'application/octet-stream'
const TYPE_OF_EXTENSION = new Map([
  ['pdf', 'application/pdf'],
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['bmp', 'image/bmp'],
  ['txt', 'text/plain'],
  ['csv', 'text/csv'],
  ['ics', 'text/calendar'],
  ['eml', 'message/rfc822'],
])

function mediaType(declared: string | undefined, name: string): string {
  const type = declared?.trim().toLowerCase() ?? ''
  // A declared application/octet-stream counts as unknown, so "notes.txt" still becomes
  // text/plain.
  if (MEDIA_TYPE.test(type) && type !== UNKNOWN_TYPE) return type
  const [, extension = ''] = /\.([a-z0-9]{1,8})$/i.exec(name) ?? []
  return TYPE_OF_EXTENSION.get(extension.toLowerCase()) ?? UNKNOWN_TYPE
}

/** Reads untrusted binary data from start to end. Throws if a value would reach beyond the end. */
class Reader {
  readonly #bytes: Buffer
  /**
   * An object rather than a number, so that the readers of blocks count down the same limit.
   */
  readonly #remainingReads: { left: number }
  #position = 0

  constructor(bytes: Buffer, remaining = { left: MAX_READS }) {
    this.#bytes = bytes
    this.#remainingReads = remaining
  }

  /** Returns a reader for a part of the data, which counts toward the same limit of reads. */
  readerFor(bytes: Buffer): Reader {
    return new Reader(bytes, this.#remainingReads)
  }

  get left(): number {
    return this.#bytes.length - this.#position
  }

  take(length: number): Buffer {
    const start = this.#advance(length)
    return this.#bytes.subarray(start, start + length)
  }

  number8(): number {
    return this.#bytes.readUInt8(this.#advance(1))
  }

  number16(): number {
    return this.#bytes.readUInt16LE(this.#advance(2))
  }

  number32(): number {
    return this.#bytes.readUInt32LE(this.#advance(4))
  }

  count(): number {
    const count = this.number32()
    if (count > MAX_PROPS) throw invalid()
    return count
  }

  /** Values are padded to a multiple of four bytes. Some programs omit the last padding. */
  takePadded(length: number): Buffer {
    const value = this.take(length)
    // A length of 5 needs 3 more bytes, as -5 & 3 is 3. `left` caps this where the last padding is
    // absent.
    this.#advance(Math.min(-length & 3, this.left))
    return value
  }

  #advance(length: number): number {
    // The length is checked before moving, as `subarray` would silently return fewer bytes at the
    // end.
    if (length > this.left || this.#remainingReads.left-- === 0) throw invalid()
    const start = this.#position
    this.#position += length
    return start
  }
}

function invalid(): Failure {
  return new Failure(422, 'TNEF_INVALID', 'The files inside this Outlook attachment could not be read.')
}
