/*
 * Writes a TNEF stream: a signature, attributes that describe the message, then a group of
 * attributes for each file. Every attribute goes through encodeAttribute, which adds its length
 * and checksum, and all 32-bit numbers through encodeWords, in little-endian order.
 */
import type { File } from '../../server/mime/write.ts'

const SIGNATURE = 0x223e9f78
const MESSAGE = 1
const ATTACHMENT = 2

/** Creates the winmail.dat in which some programs wrap their attachments (Transport Neutral Encapsulation Format). */
export function encodeTnef(files: File[], modified: Date): Buffer {
  const signature = Buffer.alloc(6)
  signature.writeUInt32LE(SIGNATURE)
  signature.writeUInt16LE(1, 4) // the key: any number but zero
  return Buffer.concat([
    signature,
    encodeAttribute(MESSAGE, 0x00089006, encodeWords(0x00010000)), // attTnefVersion
    encodeAttribute(MESSAGE, 0x00069007, encodeWords(1252, 0)), // attOemCodepage
    encodeAttribute(MESSAGE, 0x00078008, Buffer.from('IPM.Microsoft Mail.Note\0')), // attMessageClass
    ...files.flatMap((file) => encodeAttachment(file, modified)),
  ])
}

function encodeAttachment({ name, type, content }: File, modified: Date): Buffer[] {
  const rendering = Buffer.concat([Buffer.from([1, 0]), encodeWords(0xffffffff, 0, 0)]) // a file without a position in the text
  // The short title stays in ASCII, so "Ünder.txt" becomes "_nder.txt". The real name follows in
  // the properties, as UTF-16.
  const shortName = name.replace(/[^ -~]/g, '_')
  // The rendering data has to come first, because it marks the start of a new attachment.
  return [
    encodeAttribute(ATTACHMENT, 0x00069002, rendering), // attAttachRenddata
    encodeAttribute(ATTACHMENT, 0x00018010, Buffer.from(`${shortName}\0`)), // attAttachTitle
    encodeAttribute(ATTACHMENT, 0x00038013, encodeDate(modified)), // attAttachModifyDate
    encodeAttribute(ATTACHMENT, 0x0006800f, Buffer.from(content)), // attAttachData
    encodeAttribute(ATTACHMENT, 0x00069005, encodeProperties({ 14087: name, 14094: type })), // attAttachment: long name, type
  ]
}

function encodeAttribute(level: number, id: number, data: Buffer): Buffer {
  const checksum = Buffer.alloc(2)
  // The sum of the data bytes alone, kept within 16 bits, as writeUInt16LE throws on larger
  // numbers.
  checksum.writeUInt16LE(data.reduce((sum, byte) => (sum + byte) & 0xffff, 0))
  return Buffer.concat([Buffer.from([level]), encodeWords(id, data.length), data, checksum])
}

/** MAPI properties of the type PT_UNICODE. */
function encodeProperties(values: Record<number, string>): Buffer {
  const entries = Object.entries(values).map(([id, value]) => {
    const text = Buffer.from(`${value}\0`, 'utf16le')
    // Fills up to a multiple of four: 10 bytes of text get 2 more. The length written before the
    // text does not count them.
    const padding = Buffer.alloc(-text.length & 3)
    return Buffer.concat([encodeWords((Number(id) << 16) | 0x001f, 1, text.length), text, padding])
  })
  return Buffer.concat([encodeWords(entries.length), ...entries])
}

function encodeDate(at: Date): Buffer {
  // Months count from zero in JavaScript but from one here.
  const parts = [at.getUTCFullYear(), at.getUTCMonth() + 1, at.getUTCDate()]
  const clock = [at.getUTCHours(), at.getUTCMinutes(), at.getUTCSeconds(), at.getUTCDay()]
  return Buffer.from(Uint16Array.from([...parts, ...clock]).buffer)
}

function encodeWords(...values: number[]): Buffer {
  const buffer = Buffer.alloc(values.length * 4)
  values.forEach((value, index) => {
    // The shift makes a negative number unsigned, since writeUInt32LE would throw on it. An id
    // from 0x8000 upwards turns negative when moved 16 bits to the left.
    buffer.writeUInt32LE(value >>> 0, index * 4)
  })
  return buffer
}
