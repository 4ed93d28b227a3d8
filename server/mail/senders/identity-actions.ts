/*
 * Checks requests to add or change a sender and carries them out on the mail server over JMAP.
 * Adding and saving take the same path: the input is validated, the current identities are read
 * together with their state, stored values are compared with the requested ones, and the write
 * then passes on that state. A request whose result already exists is answered as unchanged
 * without a write, so it can be repeated after a lost response. Saving has a second path: if the
 * server rejects a signature, the full one goes to LongSignatures and a shortened form is written
 * instead.
 */
import { isNonEmptyString, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { isPlainText, isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { record } from '../../../shared/lib/record.ts'
import type { IdentityActionResult, IdentityCreateAction, IdentityValues } from '../../../shared/mail/identities.ts'
import type { MailAddress } from '../../../shared/mail/mail.ts'
import { identityAllows, isEmailAddress } from '../../../shared/mail/mail-address.ts'
import { SIGNATURE_HTML_LIMIT } from '../../../shared/mail/signature-images.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isId } from '../../jmap/ids.ts'
import { createObject, updateObject, type WriteFailures, type WriteTarget } from '../../jmap/object-write.ts'
import { runLimitedPerUser } from '../../lib/concurrency.ts'
import { Failure } from '../../lib/failure.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { IDENTITY_PROPERTIES } from '../reading/writing-options.ts'
import type { LongSignatures } from './long-signatures.ts'
import { validateSignatureImages } from './validate-signature-images.ts'

const MAX_NAME_LENGTH = 1000
/**
 * Applies to the plain text signature. The formatted one has its own limit, SIGNATURE_HTML_LIMIT.
 */
const MAX_SIGNATURE_LENGTH = 16_000
const MAX_ADDRESSES = 100
const MAX_IDENTITIES = 100
const ADDRESS_FIELDS = ['replyTo', 'bcc'] as const

/** Adds and changes the senders (JMAP identities) of an account. */
export class IdentityActions {
  readonly #mail: ReadOnlyJmap
  readonly #longSignatures: LongSignatures | undefined

  /** Without `longSignatures`, signatures are rejected if they are too long for the mail server. */
  constructor(connection: JmapConnection, accountId: unknown, longSignatures?: LongSignatures) {
    this.#mail = new ReadOnlyJmap(connection, accountId)
    this.#longSignatures = longSignatures
    if (this.#mail.account.readOnly || connection.server.drafts !== true)
      throw new Failure(403, 'IDENTITIES_DISABLED', 'Sender settings are not enabled for this connection.')
    if (!this.#mail.supports(SUBMISSION))
      throw new Failure(403, 'SUBMISSION_UNAVAILABLE', 'This account does not provide mail submission.')
  }

  async create(input: unknown): Promise<IdentityActionResult> {
    if (!isNewIdentity(input))
      throw invalid('Enter a valid name and a sending address already authorized by your mail server.')
    const { email } = input
    const name = input.name.trim()
    // All senders are needed, not just one, to find duplicates and to count them against the
    // limit.
    const { identities, state } = await this.#identities(null)
    if (!identities || !state)
      throw new Failure(502, 'INVALID_RESPONSE', 'Sender settings could not be checked. Reload and try again.')

    // If the response was lost, the repeated request finds the sender that it has created.
    const [existing, ...duplicates] = identities.filter(
      (identity) => String(identity.email).toLowerCase() === email.toLowerCase() && (identity.name ?? '') === name,
    )
    if (duplicates.length > 0)
      throw changed('Several matching senders already exist. Reload and choose the sender to configure.')
    if (existing) return { id: String(existing.id), unchanged: true }
    // Comes after the search for an existing sender. So repeating the request that added the 100th
    // sender still returns its ID, while a different 101st one is refused.
    if (identities.length >= MAX_IDENTITIES)
      throw new Failure(
        409,
        'IDENTITY_LIMIT',
        'This account already has 100 senders. Manage them on your mail server before adding another.',
      )

    const { id } = await createObject(
      this.#mail.connection,
      this.#writeTarget(state),
      { name, email },
      {
        changed: () => changed('Sender settings changed while adding. Retry to check the current senders.'),
        noResponse: () =>
          uncertain(
            'Adding the sender could not be confirmed. Retry with the same name and address to check before creating another.',
          ),
        unconfirmed: () => uncertain('Adding the sender could not be confirmed. Retry with the same name and address.'),
        rejected: () =>
          rejected('Your mail server did not authorize this sender. Add or authorize the address on the server first.'),
      },
    )
    return { id }
  }

  async save(input: unknown): Promise<IdentityActionResult> {
    const { id, newValues, expected } = parseChange(input)
    const { identities, state } = await this.#identities([id])
    const stored = identities?.find((identity) => identity.id === id)
    if (!stored || !state) throw changed('This sender is no longer available. Refresh sender settings.')

    // The user was shown the full signature, so a shortened one from the server has to be replaced
    // before comparing. Otherwise a later change of a long signature would look like a conflict
    // with another session.
    const fullSignature =
      typeof stored.htmlSignature === 'string' &&
      this.#longSignatures?.findFullSignature(this.#mail, stored.htmlSignature)
    const current = comparableValues(fullSignature ? { ...stored, htmlSignature: fullSignature } : stored, newValues)
    // Checked before comparing with what the user saw, so that a repeated request succeeds.
    if (current === comparableValues(newValues, newValues)) return { id, unchanged: true }
    // Only the fields in the change count here. If another session has changed just the Bcc and
    // this change doesn't contain it, the save goes ahead.
    if (current !== comparableValues(expected, newValues))
      throw changed('Sender settings changed in another session. Refresh before saving.')

    const write = (values: JsonObject) =>
      updateObject(this.#mail.connection, this.#writeTarget(state), id, values, saveFailures)
    const { htmlSignature: signature } = newValues
    const longSignatures = this.#longSignatures
    try {
      // The full signature is tried first, so that it is shortened only for servers that reject
      // it.
      await write(newValues)
    } catch (error) {
      // Shortening helps only with a formatted signature. A rejected plain text signature without
      // one, or a missing store, passes the error on.
      if (!(error instanceof SignatureRejected && signature && longSignatures)) throw error
      // One after the other. Otherwise the next call would delete this signature, since the mail server doesn't have it
      // yet.
      await runLimitedPerUser('long signatures', 1, async () => {
        // Read again inside the limit, because a save that ran before this one may have put a new
        // shortened signature on the server. LongSignatures deletes those that are not in this
        // list.
        const { identities: allIdentities = [] } = await this.#identities(null)
        const storedSignatures = allIdentities.map((identity) => String(identity.htmlSignature))
        // The full signature is stored before its shortened form is written, so the server doesn't
        // get a form that can't be resolved. If the write fails, the stored entry stays until a
        // later save removes it.
        await write({ ...newValues, htmlSignature: longSignatures.save(this.#mail, signature, storedSignatures) })
      })
    }
    return { id }
  }

  /**
   * Reads the given senders, or all for null. A malformed list or state becomes undefined instead
   * of an error, so that each caller can choose its own message.
   */
  async #identities(ids: string[] | null) {
    const { list, state } = await this.#mail.call('Identity/get', { ids, properties: IDENTITY_PROPERTIES })
    return {
      identities: Array.isArray(list) ? (list.filter(isObject) as JsonObject[]) : undefined,
      state: typeof state === 'string' ? state : undefined,
    }
  }

  #writeTarget(state: string): WriteTarget {
    return { type: 'Identity', using: [MAIL, SUBMISSION], accountId: this.#mail.account.id, state }
  }
}

/**
 * Many mail servers only support short signatures, without room for an image. Their error only contains the name of the
 * property.
 */
class SignatureRejected extends Failure {
  /**
   * Has the same status and code as `rejected`, so clients see no difference except the text. The
   * class lets `save` recognize this case and try a shortened signature.
   */
  constructor() {
    super(
      403,
      'IDENTITY_REJECTED',
      'The mail server rejected this signature, probably because it is too long. Shorten it, or remove images and formatting. Your text is kept here.',
    )
  }
}

const saveFailures: WriteFailures = {
  changed: () => changed('Sender settings changed while saving. Refresh and try again.'),
  noResponse: () => uncertain('Saving could not be confirmed. Refresh sender settings before retrying.'),
  unconfirmed: () => uncertain('Saving could not be confirmed. Refresh sender settings.'),
  // One signature property among those rejected is enough, even if others are named too. An error
  // without a property list counts as a general rejection, and then no shortened signature is
  // tried.
  rejected: ({ properties }) =>
    Array.isArray(properties) && properties.some((name) => name === 'textSignature' || name === 'htmlSignature')
      ? new SignatureRejected()
      : rejected('The mail server does not permit this sender change. Your text is kept here.'),
}

const isName = (value: unknown): value is string => isPlainTextLine(value, MAX_NAME_LENGTH)
const isSignature = (value: unknown): value is string => isPlainText(value, MAX_SIGNATURE_LENGTH)

const isNewIdentity = record<IdentityCreateAction>({
  name: isName,
  email: (value): value is string => isNonEmptyString(value) && identityAllows({ email: value }, value),
})

/** The fields that every change contains. The others have error messages of their own. */
type IdentityChange = JsonObject & { id: string; name: string; textSignature: string; expected: JsonObject }

function isIdentityChange(input: unknown): input is IdentityChange {
  return (
    isObject(input) &&
    isId(input.id) &&
    isName(input.name) &&
    isSignature(input.textSignature) &&
    isObject(input.expected) &&
    // A stored name may contain a line break, which the change then removes.
    isPlainText(input.expected.name, MAX_NAME_LENGTH) &&
    isSignature(input.expected.textSignature)
  )
}

/** Parses a change into the new values for the mail server and the values that the user saw. */
function parseChange(input: unknown): { id: string; newValues: JsonObject & IdentityValues; expected: JsonObject } {
  if (!isIdentityChange(input)) throw invalid('Check the sender name and keep the signature under 16 KB.')
  const { id, name, textSignature, htmlSignature, expected } = input
  // Trimmed and with Unix line breaks, whereas `expected` stays as it was sent, because it has to
  // equal what the server has stored.
  const newValues: JsonObject & IdentityValues = { name: name.trim(), textSignature: toUnixLineBreaks(textSignature) }
  // Presence decides, not the value: a field that is absent stays out of the write and keeps its
  // stored value.
  if (Object.hasOwn(input, 'htmlSignature')) {
    if (!isPlainText(htmlSignature, SIGNATURE_HTML_LIMIT) || !isPlainText(expected.htmlSignature, SIGNATURE_HTML_LIMIT))
      throw invalid('Reload the existing formatted signature before editing. Keep it under 512 KiB.')
    validateSignatureImages(htmlSignature)
    newValues.htmlSignature = toUnixLineBreaks(htmlSignature)
  }
  for (const field of ADDRESS_FIELDS) {
    if (!Object.hasOwn(input, field)) continue
    if (!Object.hasOwn(expected, field)) throw invalid('Reload the existing addresses before changing them.')
    // Called for its errors only, so that bad input fails before the mail server is asked.
    // `comparableValues` parses these addresses again.
    parseAddresses(expected[field])
    newValues[field] = parseAddresses(input[field])
  }
  return { id, newValues, expected: { ...expected } }
}

/** Validates an address list. Returns null instead of an empty one, as mail servers do. */
function parseAddresses(value: unknown): MailAddress[] | null {
  const list = value ?? []
  if (!Array.isArray(list) || list.length > MAX_ADDRESSES)
    throw invalid('Use at most 100 valid addresses for Reply-To and Bcc.')
  const addresses = list.map((entry: unknown) => {
    const name = isObject(entry) && (entry.name ?? '')
    if (!isObject(entry) || !isEmailAddress(entry.email) || !isPlainTextLine(name, MAX_NAME_LENGTH))
      throw invalid('Check the Reply-To and Bcc addresses.')
    // An empty, missing or null name becomes null, so these forms are equal when compared.
    return { name: name || null, email: entry.email }
  })
  return addresses.length > 0 ? addresses : null
}

/** Returns the values that a change contains as text, so that they can be compared. */
function comparableValues(identity: JsonObject, changes: IdentityValues): string {
  const { name, textSignature, htmlSignature, replyTo, bcc } = identity
  // An array fixes the order of the values. Fields missing from the change become true on both
  // sides, so they can't differ: a change of name and text alone gives
  // ["Sales","Hi",true,true,true].
  return JSON.stringify([
    name ?? '',
    textSignature ?? '',
    changes.htmlSignature === undefined || (htmlSignature ?? ''),
    changes.replyTo === undefined || parseAddresses(replyTo),
    changes.bcc === undefined || parseAddresses(bcc),
  ])
}

function toUnixLineBreaks(value: string): string {
  return value.replaceAll('\r\n', '\n')
}

function invalid(message: string): Failure {
  return new Failure(400, 'INVALID_IDENTITY', message)
}

function changed(message: string): Failure {
  return new Failure(409, 'IDENTITY_CHANGED', message)
}

/**
 * Shares status 409 with `changed`, but the code differs: here the write may have taken effect.
 */
function uncertain(message: string): Failure {
  return new Failure(409, 'IDENTITY_UNCERTAIN', message)
}

function rejected(message: string): Failure {
  return new Failure(403, 'IDENTITY_REJECTED', message)
}
