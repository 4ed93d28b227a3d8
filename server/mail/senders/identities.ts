/*
 * Reads an account's senders over JMAP, compares them with a requested creation or change, and
 * writes only if the two don't conflict. Input is validated first, so a malformed request fails
 * before a call to the mail server. Both `create` and `save` look for their own earlier result
 * before writing, so that a repeat can answer `unchanged`. If the server refuses a formatted
 * signature, `save` turns to the store for long ones. The failure codes tell a conflict, an
 * unconfirmed write and a refusal apart.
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
import { validateSignatureImages } from './signature-html.ts'

const LONGEST_NAME = 1000
const LONGEST_SIGNATURE = 16_000
const MOST_ADDRESSES = 100
const MOST_IDENTITIES = 100
const ADDRESS_FIELDS = ['replyTo', 'bcc'] as const

/** Adds senders and changes how they present themselves. */
export class IdentityActions {
  readonly #mail: ReadOnlyJmap
  readonly #long: LongSignatures | undefined

  /** Without a store for long signatures, what the mail server has no room for is refused. */
  constructor(connection: JmapConnection, accountId: unknown, long?: LongSignatures) {
    this.#mail = new ReadOnlyJmap(connection, accountId)
    this.#long = long
    // Thrown in the constructor, so that neither `create` nor `save` can run for such an account.
    // A missing `drafts` setting counts as off.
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
    const { identities, state } = await this.#identities(null)
    if (!identities || !state)
      throw new Failure(502, 'INVALID_RESPONSE', 'Sender settings could not be checked. Reload and try again.')

    // A create repeated after a lost answer finds the sender that it made.
    const [twin, ...others] = identities.filter(
      (identity) => identity.email === email && (identity.name ?? '') === name,
    )
    // With two or more matches it is unclear which one an earlier attempt made, so no id is
    // returned.
    if (others.length > 0)
      throw changed('Several matching senders already exist. Reload and choose the sender to configure.')
    if (twin) return { id: String(twin.id), unchanged: true }
    // Comes after the search for a twin, so that repeating a create still returns its sender when
    // that was the hundredth.
    if (identities.length >= MOST_IDENTITIES)
      throw new Failure(
        409,
        'IDENTITY_LIMIT',
        'This account already has 100 senders. Manage them on your mail server before adding another.',
      )

    const { id } = await createObject(
      this.#mail.connection,
      this.#written(state),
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

  /**
   * Weighs three versions of the sender: if the stored one equals the wanted one, nothing is
   * written; if it equals the expected one, the change is written; otherwise it is a conflict.
   * With 'Anna' shown and 'Anna B.' wanted, a stored 'Ann' is a conflict.
   */
  async save(input: unknown): Promise<IdentityActionResult> {
    const { id, wanted, expected } = identityChange(input)
    const { identities, state } = await this.#identities([id])
    const stored = identities?.find((identity) => identity.id === id)
    if (!stored || !state) throw changed('This sender is no longer available. Refresh sender settings.')

    // The server may hold a shortened signature where the user saw the full one. Without putting
    // that back in, a later save with the formatted signature would look like a conflict.
    const whole = typeof stored.htmlSignature === 'string' && this.#long?.wholeOf(this.#mail, stored.htmlSignature)
    const now = comparable(whole ? { ...stored, htmlSignature: whole } : stored, wanted)
    // Before the comparison with what was shown, so that a repeated save finds its own result.
    if (now === comparable(wanted, wanted)) return { id, unchanged: true }
    if (now !== comparable(expected, wanted))
      throw changed('Sender settings changed in another session. Refresh before saving.')

    const write = (values: JsonObject) =>
      updateObject(this.#mail.connection, this.#written(state), id, values, saveFailures)
    const { htmlSignature: signature } = wanted
    const long = this.#long
    try {
      await write(wanted)
    } catch (error) {
      // A second attempt needs a formatted signature and a store. An empty `htmlSignature`, or a
      // change without one, has nothing to shorten.
      if (!(error instanceof SignatureRefused && signature && long)) throw error
      // One after the other: what the mail server does not have yet would be over for the next.
      await runLimitedPerUser('long signatures', 1, async () => {
        // Read again inside the queue, since a save that ran just before may have changed the
        // signatures that the store is told about.
        const { identities: all = [] } = await this.#identities(null)
        const kept = all.map((identity) => String(identity.htmlSignature))
        await write({ ...wanted, htmlSignature: long.keep(this.#mail, signature, kept) })
      })
    }
    return { id }
  }

  /**
   * A malformed list becomes undefined rather than empty, so that `create` can tell a bad response
   * from an account without senders. Null for `ids` asks for all.
   */
  async #identities(ids: string[] | null) {
    const { list, state } = await this.#mail.call('Identity/get', { ids, properties: IDENTITY_PROPERTIES })
    return {
      identities: Array.isArray(list) ? (list.filter(isObject) as JsonObject[]) : undefined,
      state: typeof state === 'string' ? state : undefined,
    }
  }

  #written(state: string): WriteTarget {
    return { type: 'Identity', using: [MAIL, SUBMISSION], accountId: this.#mail.account.id, state }
  }
}

/** Many mail servers keep short signatures only, which leaves no room for an image, and name nothing but the field. */
class SignatureRefused extends Failure {
  /**
   * Has the same status and code as `rejected`; the separate class is what lets `save` recognize a
   * refusal that it can retry.
   */
  constructor() {
    super(
      403,
      'IDENTITY_REJECTED',
      'The mail server does not take this signature, which is probably too long for it. Shorten it, or leave out images and formatting. Your text is kept here.',
    )
  }
}

const saveFailures: WriteFailures = {
  changed: () => changed('Sender settings changed while saving. Refresh and try again.'),
  noResponse: () => uncertain('Saving could not be confirmed. Refresh sender settings before retrying.'),
  unconfirmed: () => uncertain('Saving could not be confirmed. Refresh sender settings.'),
  rejected: ({ properties }) =>
    Array.isArray(properties) && properties.some((name) => name === 'textSignature' || name === 'htmlSignature')
      ? new SignatureRefused()
      : rejected('The mail server does not permit this sender change. Your text is kept here.'),
}

const isName = (value: unknown): value is string => isPlainTextLine(value, LONGEST_NAME)
const isSignature = (value: unknown): value is string => isPlainText(value, LONGEST_SIGNATURE)

const isNewIdentity = record<IdentityCreateAction>({
  name: isName,
  email: (value): value is string => isNonEmptyString(value) && identityAllows({ email: value }, value),
})

/** What every change names; the other fields are checked in words of their own. */
type GivenChange = JsonObject & { id: string; name: string; textSignature: string; expected: JsonObject }

/**
 * Leaves `htmlSignature`, `replyTo` and `bcc` unchecked, since a change may omit them;
 * `identityChange` checks those that are present.
 */
function isIdentityChange(input: unknown): input is GivenChange {
  return (
    isObject(input) &&
    isId(input.id) &&
    isName(input.name) &&
    isSignature(input.textSignature) &&
    isObject(input.expected) &&
    // A stored name may have a line break, which the change then takes out.
    isPlainText(input.expected.name, LONGEST_NAME) &&
    isSignature(input.expected.textSignature)
  )
}

/** The change of a sender in the form that the mail server gets, and what the user was shown. */
function identityChange(input: unknown): { id: string; wanted: JsonObject & IdentityValues; expected: JsonObject } {
  if (!isIdentityChange(input)) throw invalid('Check the sender name and keep the signature under 16 KB.')
  const { id, name, textSignature, htmlSignature, expected } = input
  const wanted: JsonObject & IdentityValues = { name: name.trim(), textSignature: unixLines(textSignature) }
  // Presence decides, not the value: a missing field stays as it is on the server, while an empty
  // string clears the signature. A present field also needs its counterpart in `expected`, or
  // there would be nothing to compare with.
  if (Object.hasOwn(input, 'htmlSignature')) {
    if (!isPlainText(htmlSignature, SIGNATURE_HTML_LIMIT) || !isPlainText(expected.htmlSignature, SIGNATURE_HTML_LIMIT))
      throw invalid('Reload the existing formatted signature before editing. Keep it under 512 KiB.')
    validateSignatureImages(htmlSignature)
    wanted.htmlSignature = unixLines(htmlSignature)
  }
  for (const field of ADDRESS_FIELDS) {
    if (!Object.hasOwn(input, field)) continue
    if (!Object.hasOwn(expected, field)) throw invalid('Reload the existing addresses before changing them.')
    // Called for its checks alone, so that a malformed expected list fails before a request is
    // made.
    addresses(expected[field])
    wanted[field] = addresses(input[field])
  }
  return { id, wanted, expected: { ...expected } }
}

/** An address list as the mail server gets it: null when there is none. */
function addresses(value: unknown): MailAddress[] | null {
  const list = value ?? []
  if (!Array.isArray(list) || list.length > MOST_ADDRESSES)
    throw invalid('Use at most 100 valid addresses for Reply-To and Bcc.')
  const checked = list.map((entry: unknown) => {
    // A missing name becomes '' for the check and null in the result, so an address with an empty
    // name equals one without a name.
    const named = isObject(entry) && (entry.name ?? '')
    if (!isObject(entry) || !isEmailAddress(entry.email) || !isPlainTextLine(named, LONGEST_NAME))
      throw invalid('Check the Reply-To and Bcc addresses.')
    return { name: named || null, email: entry.email }
  })
  // An empty list and null both mean no addresses; one form for both keeps `comparable` from
  // seeing a difference.
  return checked.length > 0 ? checked : null
}

/** Those values of a sender that a change touches, as text that is equal for equal values. */
function comparable(identity: JsonObject, touched: IdentityValues): string {
  const { name, textSignature, htmlSignature, replyTo, bcc } = identity
  // An untouched optional field counts as `true` on both sides, so a change to it in another
  // session causes no conflict. If only the name and text signature are touched, the result is
  // like ["Anna","",true,true,true].
  return JSON.stringify([
    name ?? '',
    textSignature ?? '',
    touched.htmlSignature === undefined || (htmlSignature ?? ''),
    touched.replyTo === undefined || addresses(replyTo),
    touched.bcc === undefined || addresses(bcc),
  ])
}

function unixLines(value: string): string {
  return value.replaceAll('\r\n', '\n')
}

function invalid(message: string): Failure {
  return new Failure(400, 'INVALID_IDENTITY', message)
}

function changed(message: string): Failure {
  return new Failure(409, 'IDENTITY_CHANGED', message)
}

/**
 * The write may have taken effect, so this has a code of its own, although `changed` also uses
 * status 409.
 */
function uncertain(message: string): Failure {
  return new Failure(409, 'IDENTITY_UNCERTAIN', message)
}

function rejected(message: string): Failure {
  return new Failure(403, 'IDENTITY_REJECTED', message)
}
