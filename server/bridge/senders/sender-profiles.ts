import { object } from '../../../shared/lib/json.ts'
import { plainLine, plainText } from '../../../shared/lib/plain-text.ts'
import { exactRecord, listOf, nullable } from '../../../shared/lib/record.ts'
import type { MailAddress } from '../../../shared/mail/mail.ts'
import { ShortMemory } from '../../jmap/sign-in-memory.ts'
import { SealedRecords } from '../../vault/sealed-records.ts'
import { isMailAddress } from './mail-address.ts'

/** What IMAP has no place for: how a mailbox presents itself to those it writes to. */
export interface SenderProfile {
  name: string
  textSignature: string
  htmlSignature: string
  replyTo: MailAddress[]
  bcc: MailAddress[]
}

/** A mailbox: the id of its server entry and the name that it is signed in with, in whatever case. */
export type MailboxScope = readonly [serverId: string, username: string]

export interface SenderProfiles {
  /** Nothing when none is stored. One that cannot be read is an error, so that it never looks empty. */
  get: (scope: MailboxScope) => SenderProfile | undefined
  set: (scope: MailboxScope, profile: SenderProfile) => void
}

const MOST_ADDRESSES = 100
/** In bytes. */
const LONGEST_NAME = 1000
const LONGEST_TEXT_SIGNATURE = 16_000
const LONGEST_HTML_SIGNATURE = 524_288
const LARGEST_PROFILE = 786_432
const MOST_IN_MEMORY = 500

const isName = (value: unknown): value is string => plainLine(value, LONGEST_NAME)
const isAddressList = listOf(exactRecord<MailAddress>({ name: nullable(isName), email: isMailAddress }), MOST_ADDRESSES)
const isProfile = exactRecord<SenderProfile>({
  name: isName,
  textSignature: (value): value is string => plainText(value, LONGEST_TEXT_SIGNATURE),
  htmlSignature: (value): value is string => plainText(value, LONGEST_HTML_SIGNATURE),
  replyTo: isAddressList,
  bcc: isAddressList,
})

/** The profile in its exact form, with what is missing left empty; nothing for what is none. */
export function senderProfile(value: unknown): SenderProfile | undefined {
  if (!object(value)) return undefined
  const { name = '', textSignature = '', htmlSignature = '', replyTo, bcc } = value
  const profile = { name, textSignature, htmlSignature, replyTo: addresses(replyTo), bcc: addresses(bcc) }
  return isProfile(profile) ? { ...profile, name: profile.name.trim() } : undefined
}

function addresses(value: unknown): unknown {
  if ((value ?? undefined) === undefined) return []
  if (!Array.isArray(value)) return value
  return value.map((address) => (object(address) ? { name: address.name || null, email: address.email } : address))
}

/** The profiles that outlive the server, each in a file of its own. */
export function storedProfiles(directory: string, key: Buffer): SenderProfiles {
  const records = new SealedRecords<SenderProfile>(directory, key, {
    label: 'bridge-profiles-v1',
    largest: LARGEST_PROFILE,
    accept: senderProfile,
    failed: (cause) => new Error('Sender settings could not be read or written', { cause }),
  })
  const named = ([serverId, username]: MailboxScope) => ({ owner: [serverId], id: username.toLowerCase() })
  return {
    get: (scope) => records.read(named(scope))?.content,
    set: (scope, profile) => void records.write(named(scope), profile),
  }
}

/** Where nothing is kept on disk. */
export function profilesInMemory(): SenderProfiles {
  const profiles = new ShortMemory<SenderProfile>({ most: MOST_IN_MEMORY })
  const keyOf = ([serverId, username]: MailboxScope) => JSON.stringify([serverId, username.toLowerCase()])
  return {
    get: (scope) => profiles.get(keyOf(scope)),
    set: (scope, profile) => profiles.set(keyOf(scope), profile),
  }
}
