import { hash } from 'node:crypto'
import { type JsonObject, object } from '../../../shared/json.ts'
import { CONTACTS } from '../../jmap/capabilities.ts'
import { Failure } from '../../jmap/failure.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { perSignIn, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { fillTemplate } from '../../jmap/url-template.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { invalidFile, prepareContactFile } from './contact-file.ts'

const MOST_KEPT_BYTES = 16 * 1024 * 1024
const MEDIA = /^(?:[\w-]+\.)?(?:PHOTO|LOGO|SOUND|KEY)[;:].*(?:\r\n[ \t].*)*/gim

/**
 * What the mail server made of the vCards of a sign-in, by the hash of their text. Each costs an upload, of which
 * people have few in an hour, their mail's attachments included: a second look at a file must not ask again.
 */
const kept = perSignIn(() => new ShortMemory<string>({ most: MOST_KEPT_BYTES, weigh: ({ length }) => length }))

/** The mail server reads vCards; this gives the JSContact card that it makes of one. */
export async function parseVcard(contacts: ContactsJmap, text: string): Promise<JsonObject> {
  const { records } = prepareContactFile('vcard', text)
  const [record] = records
  if (record && 'error' in record) throw invalidFile(record.error)
  if (records.length !== 1) throw invalidFile('Preview one card per record.')
  const { short, media } = withoutMedia(text)
  const known = kept(contacts.connection.session)
  const key = hash('sha256', short)
  const card = known.get(key) ?? JSON.stringify(withoutOrigin(await parsedByServer(contacts, short)))
  known.set(key, card)
  const isWhole = media.every((_, index) => card.includes(placeOf(index)))
  if (!isWhole) return withoutOrigin(await parsedByServer(contacts, text))
  return JSON.parse(media.reduce((whole, bytes, index) => whole.replace(placeOf(index), bytes), card))
}

/** The uid that a vCard names. */
export function uidInText(text: string): string | undefined {
  const [, value = ''] = /^UID(?:;[^:\r\n]*)?:(.*(?:\r\n[ \t].*)*)/im.exec(text) ?? []
  return (
    value
      .replace(/\r\n[ \t]/g, '')
      .replace(/\\([,;\\])/g, '$1')
      .trim() || undefined
  )
}

/** A uid that follows from the text of a vCard: whoever imports it again after a break makes no second contact. */
export function uidOfText(text: string): string {
  const digits = hash('sha256', withoutMedia(text).short)
  const groups = [digits.slice(0, 8), digits.slice(8, 12), `8${digits.slice(13, 16)}`, `a${digits.slice(17, 20)}`]
  return `urn:uuid:${groups.join('-')}-${digits.slice(20, 32)}`
}

/** A vCard whose photos stay here: of the bytes that people may upload in an hour they would take nearly all. */
function withoutMedia(text: string): { short: string; media: string[] } {
  const media: string[] = []
  const short = text.replace(MEDIA, (property) => {
    const line = property.replace(/\r\n[ \t]+/g, '')
    const [bytes] = /[A-Za-z0-9+/]{1000,}={0,2}$/.exec(line) ?? []
    if (!bytes) return property
    media.push(bytes)
    return line.slice(0, -bytes.length) + placeOf(media.length - 1)
  })
  return { short, media }
}

function placeOf(index: number): string {
  return Buffer.from(`Here stands file ${String(index).padStart(4, '0')}.`).toString('base64')
}

async function parsedByServer({ connection, accountId }: ContactsJmap, text: string): Promise<JsonObject> {
  const { uploadUrl } = connection.session
  if (!uploadUrl)
    throw new Failure(403, 'CONTACT_PARSE_UNAVAILABLE', 'This server does not provide contact-file uploads.')
  const url = fillTemplate(uploadUrl, { accountId }, 'The upload endpoint is not supported.')
  const upload = { accountId, type: 'text/vcard;charset=utf-8', bytes: Buffer.from(text) }
  const stored = await uploadBlob(connection, url, upload)
  if (!stored) throw new Failure(502, 'CONTACT_PARSE_FAILED', 'The contact upload could not be confirmed.')
  const args = { blobIds: [stored.blobId] }
  const call = { method: 'ContactCard/parse', accountId, args, using: [CONTACTS], callId: 'transfer' }
  const outcome = await callMethod(connection, call)
  if (outcome.kind !== 'answer')
    throw new Failure(
      502,
      'TRANSFER_FAILED',
      'This server could not parse the vCard. Check the file and server support.',
    )
  const { parsed } = outcome.args
  const card = object(parsed) ? parsed[stored.blobId] : undefined
  if (!object(card))
    throw new Failure(400, 'CONTACT_PARSE_FAILED', 'This vCard could not be parsed. It has not been imported.')
  return card
}

/**
 * The card without how its vCard was written. Stored along, that would be put on the new card's entries: addresses come
 * apart, and an old version changes the rest. Only a birthday without a year needs it, or phones show the year 1604.
 */
function withoutOrigin({ vCard, ...card }: JsonObject): JsonObject {
  const { properties, convertedProperties } = object(vCard) ? vCard : {}
  const rows = (Array.isArray(properties) ? properties : []).filter(
    (row) => Array.isArray(row) && String(row[0]).toLowerCase() !== 'version',
  )
  const dates = Object.entries(object(convertedProperties) ? convertedProperties : {}).filter(([path]) =>
    path.startsWith('anniversaries/'),
  )
  const extras = {
    ...(dates.length > 0 ? { convertedProperties: Object.fromEntries(dates) } : {}),
    ...(rows.length > 0 ? { properties: rows } : {}),
  }
  return Object.keys(extras).length > 0 ? { ...card, vCard: extras } : card
}
