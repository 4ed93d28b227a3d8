import { isObject } from '../../../shared/lib/json.ts'
import { isPlainText, isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { exactRecord, listOf, nullable } from '../../../shared/lib/record.ts'
import type { MailAddress } from '../../../shared/mail/mail.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { EncryptedRecords } from '../../vault/encrypted-records.ts'
import { isMailAddress } from './mail-address.ts'

/** The settings of a sender that IMAP can't store. */
export interface SenderProfile {
  name: string
  textSignature: string
  htmlSignature: string
  replyTo: MailAddress[]
  bcc: MailAddress[]
}

/** Identifies a mailbox by the id of its server entry and the user name, in any case. */
export type MailboxScope = readonly [serverId: string, username: string]

export interface SenderProfiles {
  /** Returns undefined if there is no profile. An unreadable one causes an error, so that it never looks empty. */
  get: (scope: MailboxScope) => SenderProfile | undefined
  set: (scope: MailboxScope, profile: SenderProfile) => void
}

const MAX_ADDRESSES = 100
/** In bytes. */
const MAX_NAME_BYTES = 1000
const MAX_TEXT_SIGNATURE_BYTES = 16_000
const MAX_HTML_SIGNATURE_BYTES = 524_288
const MAX_PROFILE_BYTES = 786_432
const MAX_IN_MEMORY = 500

const isName = (value: unknown): value is string => isPlainTextLine(value, MAX_NAME_BYTES)
const isAddressList = listOf(exactRecord<MailAddress>({ name: nullable(isName), email: isMailAddress }), MAX_ADDRESSES)
const isProfile = exactRecord<SenderProfile>({
  name: isName,
  textSignature: (value): value is string => isPlainText(value, MAX_TEXT_SIGNATURE_BYTES),
  htmlSignature: (value): value is string => isPlainText(value, MAX_HTML_SIGNATURE_BYTES),
  replyTo: isAddressList,
  bcc: isAddressList,
})

/** Returns a complete profile, with empty values for missing ones. Undefined if the value is invalid. */
export function senderProfile(value: unknown): SenderProfile | undefined {
  if (!isObject(value)) return undefined
  const { name = '', textSignature = '', htmlSignature = '', replyTo, bcc } = value
  const profile = { name, textSignature, htmlSignature, replyTo: addresses(replyTo), bcc: addresses(bcc) }
  return isProfile(profile) ? { ...profile, name: profile.name.trim() } : undefined
}

function addresses(value: unknown): unknown {
  if ((value ?? undefined) === undefined) return []
  if (!Array.isArray(value)) return value
  return value.map((address) => (isObject(address) ? { name: address.name || null, email: address.email } : address))
}

/** Profiles on disk, each in its own file. */
export function storedProfiles(directory: string, key: Buffer): SenderProfiles {
  const records = new EncryptedRecords<SenderProfile>(directory, key, {
    label: 'bridge-profiles-v1',
    maxBytes: MAX_PROFILE_BYTES,
    parse: senderProfile,
    failed: (cause) => new Error('Sender settings could not be read or written', { cause }),
  })
  const recordName = ([serverId, username]: MailboxScope) => ({ owner: [serverId], id: username.toLowerCase() })
  return {
    get: (scope) => records.read(recordName(scope))?.content,
    set: (scope, profile) => void records.write(recordName(scope), profile),
  }
}

/** Profiles in memory, if nothing may be stored on disk. */
export function profilesInMemory(): SenderProfiles {
  const profiles = new ExpiringCache<SenderProfile>({ maxSize: MAX_IN_MEMORY })
  const keyOf = ([serverId, username]: MailboxScope) => JSON.stringify([serverId, username.toLowerCase()])
  return {
    get: (scope) => profiles.get(keyOf(scope)),
    set: (scope, profile) => profiles.set(keyOf(scope), profile),
  }
}
