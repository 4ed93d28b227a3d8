import type { File } from '../../server/mime/write.ts'

const SIGNATURE = 0x223e9f78
const MESSAGE = 1
const ATTACHMENT = 2

/** The winmail.dat in which some programs wrap their attachments (Transport Neutral Encapsulation Format). */
export function encodeTnef(files: File[], modified: Date): Buffer {
  const signature = Buffer.alloc(6)
  signature.writeUInt32LE(SIGNATURE)
  signature.writeUInt16LE(1, 4) // the key: any number but zero
  return Buffer.concat([
    signature,
    attribute(MESSAGE, 0x00089006, words(0x00010000)), // attTnefVersion
    attribute(MESSAGE, 0x00069007, words(1252, 0)), // attOemCodepage
    attribute(MESSAGE, 0x00078008, Buffer.from('IPM.Microsoft Mail.Note\0')), // attMessageClass
    ...files.flatMap((file) => attachment(file, modified)),
  ])
}

function attachment({ name, type, content }: File, modified: Date): Buffer[] {
  const rendering = Buffer.concat([Buffer.from([1, 0]), words(0xffffffff, 0, 0)]) // a file, at no place in the text
  const shortName = name.replace(/[^ -~]/g, '_')
  return [
    attribute(ATTACHMENT, 0x00069002, rendering), // attAttachRenddata
    attribute(ATTACHMENT, 0x00018010, Buffer.from(`${shortName}\0`)), // attAttachTitle
    attribute(ATTACHMENT, 0x00038013, date(modified)), // attAttachModifyDate
    attribute(ATTACHMENT, 0x0006800f, Buffer.from(content)), // attAttachData
    attribute(ATTACHMENT, 0x00069005, properties({ 14087: name, 14094: type })), // attAttachment: long name, type
  ]
}

function attribute(level: number, id: number, data: Buffer): Buffer {
  const checksum = Buffer.alloc(2)
  checksum.writeUInt16LE(data.reduce((sum, byte) => (sum + byte) & 0xffff, 0))
  return Buffer.concat([Buffer.from([level]), words(id, data.length), data, checksum])
}

/** MAPI properties of the type PT_UNICODE. */
function properties(values: Record<number, string>): Buffer {
  const entries = Object.entries(values).map(([id, value]) => {
    const text = Buffer.from(`${value}\0`, 'utf16le')
    const padding = Buffer.alloc(-text.length & 3)
    return Buffer.concat([words((Number(id) << 16) | 0x001f, 1, text.length), text, padding])
  })
  return Buffer.concat([words(entries.length), ...entries])
}

function date(at: Date): Buffer {
  const parts = [at.getUTCFullYear(), at.getUTCMonth() + 1, at.getUTCDate()]
  const clock = [at.getUTCHours(), at.getUTCMinutes(), at.getUTCSeconds(), at.getUTCDay()]
  return Buffer.from(Uint16Array.from([...parts, ...clock]).buffer)
}

function words(...values: number[]): Buffer {
  const buffer = Buffer.alloc(values.length * 4)
  values.forEach((value, index) => {
    buffer.writeUInt32LE(value >>> 0, index * 4)
  })
  return buffer
}
