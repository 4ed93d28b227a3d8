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
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import type { PausedRules } from './paused-rules.ts'
import { isRuleSetItems, sendsFreely } from './rule-sets.ts'

/** The id of an account's only vacation response (RFC 8621, section 8). */
const ONLY = 'singleton'
/** The name of the script that is active while automatic replies are on. */
const REPLIES = 'vacation'
const LONGEST_SUBJECT = 511
const LONGEST_BODY = 2047

const CHANGED = [409, 'AUTOMATIC_REPLY_CHANGED', 'Replies or filtering rules changed. Reload before saving.'] as const
const PERMISSION = [403, 'AUTOMATIC_REPLY_FORBIDDEN', 'This account does not permit this change.'] as const
const FORBIDDEN = ['forbidden', 'accountReadOnly']
const readRules: ReadRules = {
  methods: { 'VacationResponse/get': [VACATION], 'SieveScript/query': [SIEVE], 'SieveScript/get': [SIEVE] },
  readOnly: [405, 'READ_ONLY', 'This operation only reads automatic replies.'],
  errors: { stateMismatch: CHANGED, forbidden: PERMISSION, accountReadOnly: PERMISSION },
  failed: [502, 'AUTOMATIC_REPLY_UNAVAILABLE', 'The server could not confirm automatic reply settings.'],
}

const fields = {
  isEnabled: isBoolean,
  fromDate: nullable(isInstant),
  toDate: nullable(isInstant),
  subject: nullable(textWithin(LONGEST_SUBJECT)),
  textBody: nullable(textWithin(LONGEST_BODY)),
  htmlBody: nullable(textWithin(LONGEST_BODY)),
}
const isStoredReply = record<AutomaticReply>(fields)
const isSubject: Check<string> = (value): value is string => isPlainTextLine(value, LONGEST_SUBJECT)
const isReply = record<AutomaticReply>({ ...fields, subject: nullable(isSubject) })

/** An action whose reply hasn't been validated yet. */
interface ReplyChange {
  revision: string
  bodyMode: 'keep' | 'plain'
  pauseFiltersConfirmed?: unknown
  value: JsonObject & { isEnabled: boolean }
}
const isReplyChange = record<ReplyChange>({
  revision: isRevision,
  bodyMode: oneOf('keep', 'plain'),
  pauseFiltersConfirmed: isAnything,
  value: (value): value is ReplyChange['value'] => isObject(value) && isBoolean(value.isEnabled),
})

/**
 * Manages the automatic replies of an account. The mail server implements them with a script that replaces the active
 * rules. So both are always read together, and must have the same state.
 */
export class AutomaticReplies {
  readonly #mail: ReadOnlyJmap
  readonly #call: ReadCall
  readonly #paused: PausedRules | undefined

  constructor(connection: JmapConnection, accountId: unknown, paused?: PausedRules) {
    this.#paused = paused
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
    const replies = this.#call('VacationResponse/get', { ids: [ONLY] })
    const script = awaitLater(this.#activeScript())
    const answer = await replies
    const { state } = answer
    const found = objectIn(answer, ONLY)
    if (typeof found?.isEnabled !== 'boolean' || typeof state !== 'string')
      throw new Failure(502, 'INVALID_RESPONSE', 'The server returned incomplete automatic reply settings.')
    const value = replyOf(found)
    if (!isStoredReply(value))
      throw new Failure(
        409,
        'AUTOMATIC_REPLY_UNSUPPORTED',
        'These reply settings cannot be edited safely by this client.',
      )
    const { active, state: since } = await script
    if (state !== since) throw changed('Replies or filtering rules changed while loading. Reload settings.')
    const writable = this.#isWritable
    const canEnable = writable && sendsFreely(this.#mail.connection.server)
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
    const before = await this.inspect()
    const wanted = wantedReply(action)
    const { isEnabled } = wanted
    if (isEnabled && !before.canEnable)
      throw new Failure(
        403,
        'AUTOMATIC_REPLY_SENDING_DISABLED',
        'Automatic replies need unrestricted sending enabled for this connection. You can still turn existing replies off.',
      )

    const repliesActive = before.active?.name === REPLIES
    // Checked before comparing revisions, so that a repeated request succeeds.
    if (same(wanted, before.value) && (!isEnabled || repliesActive)) return { ...before, unchanged: true }
    if (before.revision !== action.revision) throw changed('Replies or filtering rules changed. Reload before saving.')
    const keepsBodies = wanted.textBody === before.value.textBody && wanted.htmlBody === before.value.htmlBody
    if (action.bodyMode === 'keep' && !keepsBodies)
      throw invalid('Keep the existing formatted reply or explicitly replace it with plain text.')
    if (isEnabled && before.active && !repliesActive && action.pauseFiltersConfirmed !== true)
      throw new Failure(
        409,
        'FILTER_PAUSE_REQUIRED',
        'Turning on automatic replies will pause the active mail rules. Review that change first.',
      )

    if (isEnabled && before.active && !repliesActive) this.#paused?.note(this.#mail, before.active.id)
    await this.#write(before.state, wanted)
    const after = await this.inspect().catch(() => {
      throw uncertain('Saved reply settings could not be verified. Retry the same change.')
    })
    const paused = repliesActive ? null : before.active
    const filtersAsAsked = isEnabled ? after.active?.name === REPLIES : same(after.active, paused)
    if (!same(after.value, wanted) || !filtersAsAsked)
      throw uncertain(
        'The server did not preserve the requested reply and filtering state. Reload before making another change.',
      )
    return after
  }

  get #isWritable(): boolean {
    const { connection, account } = this.#mail
    return connection.server.mailActions === true && !account.readOnly
  }

  /** Returns the active script and the state at which it was read. */
  async #activeScript(): Promise<{ active: AutomaticReplySettings['active']; state: unknown }> {
    const query = this.#call('SieveScript/query', { filter: { isActive: true }, limit: 2, calculateTotal: true })
    const scripts = this.#call('SieveScript/get', {
      ids: resultReference(query, '/ids'),
      properties: ['id', 'name', 'blobId', 'isActive'],
    })
    const { ids, total } = await query
    if (!Array.isArray(ids) || ids.length > 1 || !isWholeNumber(total, 0, 1))
      throw new Failure(409, 'FILTER_STATE_UNAVAILABLE', 'The active filtering rules could not be identified safely.')
    const { list, state } = await scripts
    const isActive = isRuleSetItems(list) && list.length === ids.length && list.every((script) => script.isActive)
    if (!isActive || list[0]?.id !== ids[0]) throw changed('Filtering rules changed while loading. Reload settings.')
    const [script] = list
    return { active: script ? { id: script.id, name: script.name, blobId: script.blobId } : null, state }
  }

  async #write(state: string, reply: AutomaticReply): Promise<void> {
    const { connection, account } = this.#mail
    const written = { type: 'VacationResponse', using: [VACATION], accountId: account.id, state }
    await updateObject(
      connection,
      written,
      ONLY,
      { ...reply },
      {
        changed: () => new Failure(...CHANGED),
        noResponse: () => uncertain('Saving could not be confirmed. Retry the same change to check its result.'),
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
function wantedReply({ bodyMode, value }: ReplyChange): AutomaticReply {
  const { isEnabled, fromDate, toDate, subject, textBody, htmlBody } = value
  const wanted = { isEnabled, fromDate, toDate, subject, textBody, htmlBody: bodyMode === 'keep' ? htmlBody : null }
  const valid = isReply(wanted) && !(wanted.fromDate && wanted.toDate && wanted.toDate <= wanted.fromDate)
  const saysSomething = valid && (wanted.textBody?.trim() || wanted.htmlBody?.trim())
  if (!valid || (isEnabled && !saysSomething))
    throw invalid('Use a reply message under 2 KB, a subject under 512 bytes, and an end time after the start.')
  return wanted
}

/** Returns the properties always in the same order, since replies are compared as JSON text. Missing ones are null. */
function replyOf(found: JsonObject): Record<keyof AutomaticReply, unknown> {
  const { isEnabled, fromDate = null, toDate = null, subject = null, textBody = null, htmlBody = null } = found
  return { isEnabled, fromDate, toDate, subject, textBody, htmlBody }
}

/** Whether a value is a valid UTC date since 1970 without fractions of a second. Others would be saved differently. */
function isInstant(value: unknown): value is string {
  const time = typeof value === 'string' && /^\d{4}-/.test(value) ? Date.parse(value) : Number.NaN
  return time >= 0 && new Date(time).toISOString().replace('.000Z', 'Z') === value
}

function textWithin(bytes: number): Check<string> {
  return (value): value is string => isPlainText(value, bytes)
}

function same(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other)
}

function invalid(message: string): Failure {
  return new Failure(400, 'INVALID_AUTOMATIC_REPLY', message)
}

function changed(message: string): Failure {
  return new Failure(409, 'AUTOMATIC_REPLY_CHANGED', message)
}

function uncertain(message: string): Failure {
  return new Failure(409, 'AUTOMATIC_REPLY_UNCERTAIN', message)
}
