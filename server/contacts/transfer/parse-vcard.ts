import { hash } from 'node:crypto'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { CONTACTS, MAIL } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isId } from '../../jmap/ids.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { perSignIn, perUser } from '../../jmap/per-sign-in.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { toErrorRecord } from './contact-file.ts'
import { toParsableText, unfold } from './parsable-vcard.ts'
import { withValidNames } from './preserved-properties.ts'

const VCARD = 'text/vcard;charset=utf-8'
const PART_HEADERS = `Content-Type: ${VCARD}\r\nContent-Transfer-Encoding: 8bit`
const MAX_CACHE_BYTES = 16 * 1024 * 1024
const MIN_FILE_LENGTH = 1000
const MEDIA = /^(?:[\w-]+\.)?(?:PHOTO|LOGO|SOUND|KEY)[;:].*(?:\r\n[ \t].*)*/gim

/**
 * Converted vCards of each user, by the hash of their text. Each conversion costs an upload, and mail servers allow
 * only a few per hour, including attachments. So a file that is opened again must not be converted again.
 */
const cardCaches = perUser(
  () => new ExpiringCache<string>({ maxSize: MAX_CACHE_BYTES, sizeOf: ({ length }) => length }),
)

/**
 * The ids of uploaded vCards. If the mail server is too busy to convert them now, they don't have to be uploaded again.
 */
const uploadCaches = perSignIn(() => new ExpiringCache<string>({ lifetimeMs: 30 * 60_000, maxSize: 1000 }))

/** Lets the mail server convert up to ten vCards to JSContact. Returns a card or an error for each. */
export async function parseVcards(
  contacts: ContactsJmap,
  texts: string[],
): Promise<(JsonObject | { error: string })[]> {
  const cardCache = cardCaches(contacts.connection.session)
  const shortTexts = texts.map(withoutMedia)
  const uncached = [...new Set(shortTexts.map(({ short }) => short))].filter(
    (short) => !cardCache.get(hash('sha256', short)),
  )
  const parsedCards = new Map(await parseOnServer(contacts, uncached))
  for (const [short, card] of parsedCards)
    if (!('error' in card)) cardCache.set(hash('sha256', short), JSON.stringify(card))
  return Promise.all(
    shortTexts.map(async ({ short, media }, index) => {
      const card = cardCache.get(hash('sha256', short))
      if (card === undefined) return parsedCards.get(short) ?? UNREADABLE
      if (media.every((bytes, index) => card.includes(placeholder(bytes, index))))
        return JSON.parse(media.reduce((whole, bytes, index) => whole.replace(placeholder(bytes, index), bytes), card))
      const [parsed] = await parseOnServer(contacts, [texts[index]!])
      return parsed && !('error' in parsed[1]) ? parsed[1] : UNREADABLE
    }),
  )
}

/** The uid in a vCard. */
export function findUid(text: string): string | undefined {
  const [, value = ''] = /(?<![^\n])UID(?:;[^:\r\n]*)?:(.*(?:\r\n[ \t].*)*)/i.exec(text) ?? []
  return (
    unfold(value)
      .replace(/\\([,;\\])/g, '$1')
      .trim() || undefined
  )
}

/**
 * Derives a uid from the content of a vCard without one. If the file is imported again, its contacts are not
 * duplicated.
 */
export function deriveUid(text: string): string {
  const { short, media } = withoutMedia(text)
  // Photos are left out, because the page may have compressed them differently.
  const digits = hash(
    'sha256',
    media.reduce((rest, bytes, index) => rest.replace(placeholder(bytes, index), ''), short),
  )
  const groups = [digits.slice(0, 8), digits.slice(8, 12), `8${digits.slice(13, 16)}`, `a${digits.slice(17, 20)}`]
  return `urn:uuid:${groups.join('-')}-${digits.slice(20, 32)}`
}

/** Replaces photos and other files by placeholders, since mail servers limit the size of uploads per hour. */
function withoutMedia(text: string): { short: string; media: string[] } {
  const media: string[] = []
  const short = text.replace(MEDIA, (property) => {
    const line = property.replace(/\r\n[ \t]+/g, '')
    const bytes = line.slice(Math.max(line.lastIndexOf(':'), line.lastIndexOf(',')) + 1)
    if (bytes.length < MIN_FILE_LENGTH || !/^[A-Za-z0-9+/]+={0,2}$/.test(bytes)) return property
    media.push(bytes)
    return line.slice(0, -bytes.length) + placeholder(bytes, media.length - 1)
  })
  return { short, media }
}

/** Starts with the first bytes of the file, from which some programs detect its type. */
function placeholder(bytes: string, index: number): string {
  return bytes.slice(0, 24) + Buffer.from(`Placeholder, file ${String(index).padStart(4, '0')}`).toString('base64')
}

const UNREADABLE = { error: 'This vCard could not be parsed. It has not been imported.' }

async function parseOnServer(
  contacts: ContactsJmap,
  texts: string[],
): Promise<[text: string, card: JsonObject | { error: string }][]> {
  if (texts.length === 0) return []
  const { connection } = contacts
  // In some mail servers, blobs that were uploaded to an account of another user can't be read.
  const accountId = connection.session.primaryContactAccountId ?? contacts.accountId
  await uploadAsMessage(connection, accountId, texts).catch(toErrorRecord)
  const blobIdsOrErrors = await Promise.all(
    texts.map((text) => uploadOnce(connection, accountId, text).catch(toErrorRecord)),
  )
  const storedBlobIds = blobIdsOrErrors.filter((blobId) => typeof blobId === 'string')
  const call = {
    method: 'ContactCard/parse',
    accountId,
    args: { blobIds: storedBlobIds },
    using: [CONTACTS],
    callId: 'transfer',
  }
  const outcome = storedBlobIds.length > 0 ? await callMethod(connection, call) : undefined
  const parsed = outcome?.kind === 'response' ? objectOf(outcome.args.parsed) : {}
  // If one vCard makes the whole call fail, convert them one by one.
  if (outcome && outcome.kind !== 'response' && texts.length > 1)
    return (await Promise.all(texts.map((text) => parseOnServer(contacts, [text])))).flat()
  return texts.map((text, index) => {
    const blobId = blobIdsOrErrors[index]!
    if (typeof blobId !== 'string') return [text, blobId]
    const card = parsed[blobId]
    if (isObject(card)) return [text, withValidNames(card)]
    uploadCaches(connection.session).delete(hash('sha256', text))
    return [text, UNREADABLE]
  })
}

/**
 * Uploads up to ten vCards as the attachments of one message, because mail servers allow only a few uploads per hour.
 * The mail server then splits the message. If that doesn't work, each vCard is uploaded separately.
 */
async function uploadAsMessage(connection: JmapConnection, accountId: string, texts: string[]): Promise<void> {
  const blobIds = uploadCaches(connection.session)
  const newTexts = texts.filter((text) => !blobIds.get(hash('sha256', text)))
  if (newTexts.length < 2 || !connection.session.capabilities.includes(MAIL)) return
  const boundary = crypto.randomUUID()
  const parts = newTexts.map((text) => `--${boundary}\r\n${PART_HEADERS}\r\n\r\n${toParsableText(text)}\r\n`)
  const message = `Content-Type: multipart/mixed; boundary="${boundary}"\r\n\r\n${parts.join('')}--${boundary}--\r\n`
  const blobId = await uploadText(connection, accountId, 'message/rfc822', message)
  const args = { blobIds: [blobId], properties: ['bodyStructure'], bodyProperties: ['blobId', 'subParts'] }
  const call = { method: 'Email/parse', accountId, args, using: [MAIL], callId: 'transfer' }
  const outcome = await callMethod(connection, call)
  const { bodyStructure } = outcome.kind === 'response' ? objectOf(objectOf(outcome.args.parsed)[blobId]) : {}
  const { subParts } = objectOf(bodyStructure)
  if (!Array.isArray(subParts) || subParts.length !== newTexts.length) return
  for (const [index, part] of subParts.entries())
    if (isObject(part) && isId(part.blobId)) blobIds.set(hash('sha256', newTexts[index]!), part.blobId)
}

async function uploadOnce(connection: JmapConnection, accountId: string, text: string): Promise<string> {
  const blobIds = uploadCaches(connection.session)
  const key = hash('sha256', text)
  const blobId = blobIds.get(key) ?? (await uploadText(connection, accountId, VCARD, toParsableText(text)))
  blobIds.set(key, blobId)
  return blobId
}

async function uploadText(connection: JmapConnection, accountId: string, type: string, text: string): Promise<string> {
  if (!connection.session.uploadUrl)
    throw new Failure(403, 'CONTACT_PARSE_UNAVAILABLE', 'This server does not provide contact-file uploads.')
  const stored = await uploadBlob(connection, { accountId, type, bytes: Buffer.from(text) })
  if (!stored) throw new Failure(502, 'CONTACT_PARSE_FAILED', 'The contact upload could not be confirmed.')
  return stored.blobId
}
