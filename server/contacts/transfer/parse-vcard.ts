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

/**
 * What the mail server made of the vCards of a sign-in, by the hash of their text. Each costs an upload, of which
 * people have few in an hour, their mail's attachments included: a second look at a file must not ask again.
 */
const kept = perSignIn(() => new ShortMemory<string>({ most: MOST_KEPT_BYTES, weigh: ({ length }) => length }))

/** The mail server reads vCards; this gives the JSContact card that it makes of one. */
export async function parseVcard(contacts: ContactsJmap, text: string): Promise<JsonObject> {
  const { records } = prepareContactFile('vcard', text)
  if (records.length !== 1) throw invalidFile('Preview one card per record.')
  const known = kept(contacts.connection.session)
  const key = hash('sha256', text)
  const card = known.get(key) ?? JSON.stringify(withoutOrigin(await parsedByServer(contacts, text)))
  known.set(key, card)
  return JSON.parse(card)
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
