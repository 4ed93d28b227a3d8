/*
 * Reads and changes the vacation response of a JMAP account together with its active Sieve script.
 * `inspect` loads both and derives a revision from them. `save` takes this revision back,
 * validates the new reply, writes it and inspects again to confirm the result. Turning replies on
 * replaces the active script, so `save` first asks for a confirmation and remembers the script. If
 * the outcome of a write isn't known, it is reported as uncertain, and the same change can be
 * repeated.
 */
import { isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { isPlainText, isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { type Check, isAnything, isBoolean, nullable, oneOf, record } from '../../../shared/lib/record.ts'
import type {
  AutomaticReply,
  AutomaticReplyResult,
  AutomaticReplySettings,
} from '../../../shared/mail/automatic-replies.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import { SIEVE, VACATION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { updateObject } from '../../jmap/object-write.ts'
import { type ReadCall, type ReadRules, readCall } from '../../jmap/read-call.ts'
import { objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, revisionOf } from '../../lib/revision.ts'
import { decodeWords } from '../../mime/charset.ts'
import { headerText } from '../../mime/write.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import type { PausedRules } from './paused-rules.ts'
import { canSendToAnyone, isRuleSetItems } from './rule-sets.ts'

/** The id of an account's only vacation response (RFC 8621, section 8). */
const RESPONSE_ID = 'singleton'
/** The name of the script that is active while automatic replies are on. */
const REPLY_SCRIPT = 'vacation'
/**
 * The largest accepted sizes. The message for invalid replies describes them as under 512 bytes
 * and under 2 KB.
 */
const MAX_SUBJECT_BYTES = 511
const MAX_BODY_BYTES = 2047

/**
 * Status, code and message are in the order of the parameters of `Failure`, so that they can be
 * spread into its constructor.
 */
const CHANGED = [409, 'AUTOMATIC_REPLY_CHANGED', 'Replies or filtering rules changed. Reload before saving.'] as const
const PERMISSION = [403, 'AUTOMATIC_REPLY_FORBIDDEN', 'This account does not permit this change.'] as const
/**
 * Method errors that mean a missing permission when writing. For reading, `readRules` maps the
 * same two.
 */
const FORBIDDEN = ['forbidden', 'accountReadOnly']
/**
 * Gives the capability that each read method needs, and the failure for each kind of error.
 * Writing isn't listed, since it goes through `updateObject`.
 */
const readRules: ReadRules = {
  methods: { 'VacationResponse/get': [VACATION], 'SieveScript/query': [SIEVE], 'SieveScript/get': [SIEVE] },
  readOnly: [405, 'READ_ONLY', 'This operation only reads automatic replies.'],
  errors: { stateMismatch: CHANGED, forbidden: PERMISSION, accountReadOnly: PERMISSION },
  failed: [502, 'AUTOMATIC_REPLY_UNAVAILABLE', 'The server could not confirm automatic reply settings.'],
}

/**
 * Applies to replies from the server as well as to new ones. Apart from `isEnabled`, each property
 * may be null, but not undefined.
 */
const fields = {
  isEnabled: isBoolean,
  fromDate: nullable(isUtcDate),
  toDate: nullable(isUtcDate),
  subject: nullable(maxBytes(MAX_SUBJECT_BYTES)),
  textBody: nullable(maxBytes(MAX_BODY_BYTES)),
  htmlBody: nullable(maxBytes(MAX_BODY_BYTES)),
}
const isStoredReply = record<AutomaticReply>(fields)
/**
 * New subjects must be a single line, which is stricter than the check for stored ones.
 */
const isSubject: Check<string> = (value): value is string => isPlainTextLine(value, MAX_SUBJECT_BYTES)
const isReply = record<AutomaticReply>({ ...fields, subject: nullable(isSubject) })

/** An action whose reply hasn't been validated yet. */
interface ReplyChange {
  revision: string
  /**
   * `keep` requires both bodies to stay as they are stored, while `plain` removes the HTML body.
   */
  bodyMode: 'keep' | 'plain'
  pauseFiltersConfirmed?: unknown
  value: JsonObject & { isEnabled: boolean }
}
const isReplyChange = record<ReplyChange>({
  revision: isRevision,
  bodyMode: oneOf('keep', 'plain'),
  pauseFiltersConfirmed: isAnything,
  // Only `isEnabled` is checked at this point. `parseReply` validates the other properties.
  value: (value): value is ReplyChange['value'] => isObject(value) && isBoolean(value.isEnabled),
})

/**
 * Manages the automatic replies of an account. The mail server implements them with a script that replaces the active
 * rules. So both are always read together, and must have the same state.
 */
export class AutomaticReplies {
  readonly #mail: ReadOnlyJmap
  readonly #call: ReadCall
  /**
   * If undefined, replies work the same way, but nothing records which rules they paused.
   */
  readonly #pausedRules: PausedRules | undefined

  constructor(connection: JmapConnection, accountId: unknown, pausedRules?: PausedRules) {
    this.#pausedRules = pausedRules
    this.#mail = new ReadOnlyJmap(connection, accountId)
    if (!this.#mail.supports(VACATION) || !this.#mail.supports(SIEVE))
      throw new Failure(
        403,
        'AUTOMATIC_REPLIES_UNAVAILABLE',
        'This account does not provide automatic replies with filtering-state checks.',
      )
    this.#call = readCall(connection, this.#mail.account.id, readRules)
  }

  async inspect(): Promise<AutomaticReplySettings> {
    const replyRequest = this.#call('VacationResponse/get', { ids: [RESPONSE_ID] })
    // Started before the first `await`, so that reading the script doesn't have to wait for the
    // reply.
    const scriptRequest = awaitLater(this.#activeScript())
    const response = await replyRequest
    const { state } = response
    const storedReply = objectIn(response, RESPONSE_ID)
    if (typeof storedReply?.isEnabled !== 'boolean' || typeof state !== 'string')
      throw new Failure(502, 'INVALID_RESPONSE', 'The server returned incomplete automatic reply settings.')
    const value = toReply(storedReply)
    // Reverses `encodeSubject`. Otherwise the comparison after saving would find encoded words
    // instead of the requested umlauts, and a successful change would be reported as uncertain.
    if (this.#mail.connection.isStalwart && typeof value.subject === 'string')
      value.subject = decodeWords(value.subject)
    // `save` also begins with `inspect`, so a stored reply that doesn't pass can be neither shown
    // nor overwritten here.
    if (!isStoredReply(value))
      throw new Failure(
        409,
        'AUTOMATIC_REPLY_UNSUPPORTED',
        'These reply settings cannot be edited safely by this client.',
      )
    const { active, state: scriptState } = await scriptRequest
    // Different states mean that something changed between the two reads, so this reply and this
    // script may never have existed together.
    if (state !== scriptState) throw changed('Replies or filtering rules changed while loading. Reload settings.')
    const writable = this.#isWritable
    const canEnable = writable && canSendToAnyone(this.#mail.connection.server)
    // Covers the state, the reply and the active script. A change to any of them makes earlier
    // revisions outdated.
    return { state, revision: revisionOf([state, value, active]), value, active, writable, canEnable }
  }

  async save(action: unknown): Promise<AutomaticReplyResult> {
    if (!this.#isWritable)
      throw new Failure(
        403,
        'AUTOMATIC_REPLIES_DISABLED',
        'Automatic reply changes are not enabled for this connection.',
      )
    if (!isReplyChange(action)) throw invalid('Check the automatic reply settings.')
    const previous = await this.inspect()
    const reply = parseReply(action)
    const { isEnabled } = reply
    if (isEnabled && !previous.canEnable)
      throw new Failure(
        403,
        'AUTOMATIC_REPLY_SENDING_DISABLED',
        'Automatic replies need unrestricted sending enabled for this connection. You can still turn existing replies off.',
      )

    // `isEnabled` alone doesn't prove that replies are sent. The active script decides.
    const wasReplying = previous.active?.name === REPLY_SCRIPT
    // Checked before comparing revisions, so that a repeated request succeeds.
    if (isEqual(reply, previous.value) && (!isEnabled || wasReplying)) return { ...previous, unchanged: true }
    if (previous.revision !== action.revision)
      throw changed('Replies or filtering rules changed. Reload before saving.')
    // Changing only the plain text would leave a formatted text that says something else, so
    // `keep` refuses a change to either body.
    const hasSameBodies = reply.textBody === previous.value.textBody && reply.htmlBody === previous.value.htmlBody
    if (action.bodyMode === 'keep' && !hasSameBodies)
      throw invalid('Keep the existing formatted reply or explicitly replace it with plain text.')
    // Asks only if rules would really be replaced, so not if no script is active or the replies
    // are already on.
    if (isEnabled && previous.active && !wasReplying && action.pauseFiltersConfirmed !== true)
      throw new Failure(
        409,
        'FILTER_PAUSE_REQUIRED',
        'Turning on automatic replies will pause the active mail rules. Review that change first.',
      )

    // Has to happen before writing, since the reply script is the active one afterwards. If
    // replies are already on, there are no rules to remember.
    if (isEnabled && previous.active && !wasReplying) this.#pausedRules?.remember(this.#mail, previous.active.id)
    // Passes on the state that was inspected, so that a change made since then leads to a failure
    // instead of being overwritten.
    await this.#write(previous.state, reply)
    // The write has succeeded by now. An ordinary read error would suggest that nothing was saved.
    const updated = await this.inspect().catch(() => {
      throw uncertain('Saved reply settings could not be verified. Retry the same change.')
    })
    // Needed if replies are off after the change. If they were on before, no script may be active
    // now, because paused rules don't return by themselves. If they were off, the same script as
    // before must still be active: with `Mine` active, its id, name and blob have to be unchanged.
    const expectedScript = wasReplying ? null : previous.active
    const hasExpectedScript = isEnabled
      ? updated.active?.name === REPLY_SCRIPT
      : isEqual(updated.active, expectedScript)
    if (!isEqual(updated.value, reply) || !hasExpectedScript)
      throw uncertain(
        'The server did not preserve the requested reply and filtering state. Reload before making another change.',
      )
    return updated
  }

  /**
   * Required for every change, even for turning replies off. `canEnable` additionally needs
   * unrestricted sending.
   */
  get #isWritable(): boolean {
    const { connection, account } = this.#mail
    return connection.server.mailActions === true && !account.readOnly
  }

  /** Returns the active script and the state at which it was read. */
  async #activeScript(): Promise<{ active: AutomaticReplySettings['active']; state: unknown }> {
    // A limit of 2 is enough to notice a second active script. The check below then fails instead
    // of choosing one of them.
    const query = this.#call('SieveScript/query', { filter: { isActive: true }, limit: 2, calculateTotal: true })
    // The server fills in the ids from the query, so this call can be made before the query is
    // answered.
    const scripts = this.#call('SieveScript/get', {
      ids: resultReference(query, '/ids'),
      properties: ['id', 'name', 'blobId', 'isActive'],
    })
    const { ids, total } = await query
    if (!Array.isArray(ids) || ids.length > 1 || !isWholeNumber(total, 0, 1))
      throw new Failure(409, 'FILTER_STATE_UNAVAILABLE', 'The active filtering rules could not be identified safely.')
    const { list, state } = await scripts
    // Without an active script, both lists are empty: `every` is true, both first ids are
    // undefined, and `active` becomes null. A script that was turned off between the two calls
    // fails here.
    const isActive = isRuleSetItems(list) && list.length === ids.length && list.every((script) => script.isActive)
    if (!isActive || list[0]?.id !== ids[0]) throw changed('Filtering rules changed while loading. Reload settings.')
    const [script] = list
    return { active: script ? { id: script.id, name: script.name, blobId: script.blobId } : null, state }
  }

  async #write(state: string, reply: AutomaticReply): Promise<void> {
    const { connection, account } = this.#mail
    const target = { type: 'VacationResponse', using: [VACATION], accountId: account.id, state }
    const subject = connection.isStalwart ? encodeSubject(reply.subject) : reply.subject
    await updateObject(
      connection,
      target,
      RESPONSE_ID,
      { ...reply, subject },
      {
        changed: () => new Failure(...CHANGED),
        // Without a response, the change may or may not have been saved. Repeating it settles
        // this: `save` returns it as unchanged if it is already stored, and otherwise tries again.
        noResponse: () => uncertain('Saving could not be confirmed. Retry the same change to check its result.'),
        // For any other error, undefined leaves the choice of the failure to `updateObject`.
        methodError: (type) => (FORBIDDEN.includes(type) ? new Failure(...PERMISSION) : undefined),
        unconfirmed: () => uncertain('The server could not confirm automatic reply settings.'),
        notListed: () => uncertain('Saving could not be confirmed. Retry the same change.'),
        rejected: () =>
          new Failure(
            400,
            'AUTOMATIC_REPLY_REJECTED',
            'The server rejected these reply settings. Your edits are kept here.',
          ),
      },
    )
  }
}

/** Validates the new reply. */
function parseReply({ bodyMode, value }: ReplyChange): AutomaticReply {
  const { isEnabled, fromDate, toDate, subject, textBody, htmlBody } = value
  // Has the same order of properties as `toReply`, since both are compared as JSON text. Unknown
  // properties of the action are dropped.
  const reply = { isEnabled, fromDate, toDate, subject, textBody, htmlBody: bodyMode === 'keep' ? htmlBody : null }
  // Valid dates all have the same length and form, so comparing them as text also compares their
  // times: `2021-03-01T09:00:00Z` comes before `2021-03-10T08:00:00Z`. An end equal to the start
  // is refused.
  const isValid = isReply(reply) && !(reply.fromDate && reply.toDate && reply.toDate <= reply.fromDate)
  // Only needed for turning replies on. A reply without text can still be saved while it is off.
  const hasText = isValid && (reply.textBody?.trim() || reply.htmlBody?.trim())
  if (!isValid || (isEnabled && !hasText))
    throw invalid('Use a reply message under 2 KB, a subject under 512 bytes, and an end time after the start.')
  return reply
}

/**
 * Stalwart sends the subject as it is stored. Without encoded words, some recipients would see other characters instead
 * of its umlauts.
 */
function encodeSubject(subject: string | null): string | null {
  // Encoding makes a subject longer. If a subject of 300 bytes grows to 600, it is stored as it
  // is, since it would otherwise exceed the limit only because of its encoding. Null and empty
  // subjects are returned unchanged.
  const encoded = subject && headerText(subject)
  return encoded && encoded.length <= MAX_SUBJECT_BYTES ? encoded : subject
}

/** Returns the properties always in the same order, since replies are compared as JSON text. Missing ones are null. */
function toReply(response: JsonObject): Record<keyof AutomaticReply, unknown> {
  const { isEnabled, fromDate = null, toDate = null, subject = null, textBody = null, htmlBody = null } = response
  return { isEnabled, fromDate, toDate, subject, textBody, htmlBody }
}

/** Whether a value is a valid UTC date since 1970 without fractions of a second. Others would be saved differently. */
function isUtcDate(value: unknown): value is string {
  // Four digits at the start exclude years such as `+010000`, which couldn't be compared as text.
  const time = typeof value === 'string' && /^\d{4}-/.test(value) ? Date.parse(value) : Number.NaN
  // `Date.parse` accepts more forms than this one, so the time is formatted again and compared.
  // `2021-03-01T09:00:00+01:00` becomes `2021-03-01T08:00:00Z`, which differs. An invalid date is
  // NaN and fails the first condition, so `toISOString` isn't reached, where it would throw.
  return time >= 0 && new Date(time).toISOString().replace('.000Z', 'Z') === value
}

function maxBytes(bytes: number): Check<string> {
  return (value): value is string => isPlainText(value, bytes)
}

/**
 * The order of properties matters, so both values must be built in the same way: replies by
 * `toReply` or `parseReply`, scripts by `#activeScript`.
 */
function isEqual(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other)
}

function invalid(message: string): Failure {
  return new Failure(400, 'INVALID_AUTOMATIC_REPLY', message)
}

/**
 * Has the same status and code as `CHANGED`, but a message that fits the situation.
 */
function changed(message: string): Failure {
  return new Failure(409, 'AUTOMATIC_REPLY_CHANGED', message)
}

/**
 * For changes that may already have been saved, in contrast to `changed`, which is used before
 * anything is written.
 */
function uncertain(message: string): Failure {
  return new Failure(409, 'AUTOMATIC_REPLY_UNCERTAIN', message)
}
