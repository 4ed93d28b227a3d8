/*
 * Sends stored messages through the provider of an account and keeps the list of submissions that
 * the get and query methods read. Each new submission passes the checks of sender and envelope,
 * then the message is read and transmitted, and only after that is it listed and filed as the
 * client's patch asks. The list is kept per sign-in, and resumeFiling rebuilds it from the
 * messages that the account still records as unfiled. A failure up to the transmission can be a
 * refusal, whereas a failed filing is reported apart from the send, which stands.
 */
import { randomUUID } from 'node:crypto'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { toUtcTime } from '../../../shared/mail/mail-backup.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { invalidProperties, MethodError, SetError } from '../../jmap-host/errors.ts'
import { withoutHeader } from '../../mime/without-header.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import { type Call, uninterruptible } from '../call.ts'
import { digest } from '../folders/folders.ts'
import { emailId, messageBlobId, type Place, parseEmailId, threadId } from '../ids.ts'
import { currentPlace } from '../message-memory.ts'
import { runEach } from '../provider-errors.ts'
import { MAX_MESSAGE_SIZE, readBlob } from '../reading/blobs.ts'
import { type LocatedMessage, locate } from '../reading/fetch-messages.ts'
import { isMailAddress } from '../senders/mail-address.ts'
import { releaseDrafts } from '../writing/email-set.ts'
import { messageIdOf } from '../writing/store-message.ts'
import { afterSend, fileRemaining } from './file-sent-message.ts'
import { getResponse, IDENTITY_ID } from './identities.ts'
import type { SendOutcome } from './submit.ts'

/** For a message that was certainly not sent, since connecting, signing in or the server itself failed before. */
export const NOT_REACHED = 'The outgoing mail server could not be used.'
/**
 * When the list is full, the oldest submission makes room for the new one.
 */
const MAX_SUBMISSIONS = 200
/**
 * Counted after duplicates are removed.
 */
const MAX_RECIPIENTS = 100
/**
 * Both the upper limit of a query and its default when no limit is given.
 */
const MAX_RESULTS = 1000

/** A message that was sent. */
interface Submission extends JsonObject {
  id: string
  identityId: string
  emailId: string
  threadId: string
  undoStatus: 'final'
}

/** Oldest first. IMAP providers don't keep a list of submissions. */
const submissions = perSignIn<{ list: Submission[] }, Account>(() => ({ list: [] }))

/**
 * Files the messages that were sent before the account was closed or the server stopped. Until then, they look like
 * drafts that can still be sent.
 */
export function resumeFiling(call: Call): void {
  const { account } = call
  // An entry whose id cannot be parsed is left out of the list. The restored submissions have no
  // envelope or delivery status, since only the id and the time are read here.
  submissions(account).list = account.unfiled.list().flatMap(({ emailId, sentAt }) => {
    const place = parseEmailId(emailId)
    return place ? createSubmission(emailId, place, sentAt) : []
  })
  // Filing goes on in the background, while the list is complete as soon as this function returns.
  void fileRemaining(call)
}

/**
 * The id is random, so a submission restored by resumeFiling gets a new one.
 */
function createSubmission(emailId: string, place: Place, sentAt: number): Submission {
  return {
    id: `s${randomUUID().replaceAll('-', '')}`,
    identityId: IDENTITY_ID,
    emailId,
    threadId: threadId(place),
    sendAt: toUtcTime(sentAt),
    undoStatus: 'final',
  }
}

export async function getSubmissions({ ids, properties }: JsonObject, { account }: Call): Promise<JsonObject> {
  return { state: stateOf(account), ...getResponse(submissions(account).list, ids, properties) }
}

const CONDITIONS: Record<string, (submission: Submission, value: unknown, account: Account) => boolean> = {
  // A message gets another id when it is moved. If the ids differ as text, their current places
  // are compared, so a submission is found by the draft's id and by the id in Sent.
  emailIds: ({ emailId }, values, account) =>
    texts(values).some((id) => id === emailId || isSameMessage(account, id, emailId)),
  identityIds: ({ identityId }, values) => texts(values).includes(identityId),
  threadIds: ({ threadId }, values) => texts(values).includes(threadId),
  undoStatus: ({ undoStatus }, value) => undoStatus === value,
}

export async function querySubmissions(args: JsonObject, { account }: Call): Promise<JsonObject> {
  const filter = args.filter ?? {}
  // Checking own properties keeps inherited names such as "toString" from passing as conditions.
  if (!isObject(filter) || !Object.keys(filter).every((name) => Object.hasOwn(CONDITIONS, name)))
    throw new MethodError('unsupportedFilter', 'Sent messages cannot be searched by this filter.')
  const conditions = Object.entries(filter)
  // All conditions must hold, and an empty filter matches everything. The result is a new array,
  // so reversing it below leaves the stored order alone.
  const matches = submissions(account).list.filter((submission) =>
    conditions.every(([name, value]) => CONDITIONS[name]!(submission, value, account)),
  )
  // Positions count from the newest. With a, b and c stored in this order, position 1 and limit 1
  // give b.
  const position = isWholeNumber(args.position) ? args.position : 0
  const limit = isWholeNumber(args.limit) ? Math.min(args.limit, MAX_RESULTS) : MAX_RESULTS
  return {
    queryState: stateOf(account),
    canCalculateChanges: false,
    position,
    ids: matches
      .reverse()
      .slice(position, position + limit)
      .map(({ id }) => id),
    ...(args.calculateTotal === true && { total: matches.length }),
  }
}

export async function setSubmissions(args: JsonObject, originalCall: Call): Promise<JsonObject> {
  // A message is sent and filed even if the client disconnects.
  const call = uninterruptible(originalCall)
  const { account } = call
  const sent = submissions(account)
  const oldState = stateOf(account)
  const has = (id: string) => sent.list.some((each) => each.id === id)
  const update = Object.keys(objectOf(args.update))
  // This is decided before the list shrinks, so an id that is both updated and destroyed is still
  // reported as "cannotUnsend".
  const notUpdated = update.map((id) => [id, { type: has(id) ? 'cannotUnsend' : 'notFound' }])
  const destroy = Array.isArray(args.destroy) ? args.destroy.map(String) : []
  const [destroyed, missing] = [destroy.filter(has), destroy.filter((id) => !has(id))]
  // Destroying removes only the record, not the message that was sent.
  sent.list = sent.list.filter(({ id }) => !destroyed.includes(id))

  const create = objectOf(args.create)
  const patches = objectOf(args.onSuccessUpdateEmail)
  const filing = new SentMessageFiling(call)
  const created = await runEach(Object.keys(create), call, async (key) => {
    const { submission, source } = await sendEmail(create[key], call)
    // The list is read after the message was sent, so submissions added in the meantime are kept.
    // With 200 entries stored, the new one pushes out the first.
    sent.list = [...sent.list, submission].slice(-MAX_SUBMISSIONS)
    // The client refers to a submission by its creation key: the patch for "one" is stored under
    // "#one".
    const patch = patches[`#${key}`]
    if (isObject(patch)) await filing.file(submission.emailId, patch, source)
    return { id: submission.id, undoStatus: submission.undoStatus, sendAt: submission.sendAt }
  })
  // This comes after all submissions, so that one response covers every filing.
  filing.addResponse()
  // These drafts were not sent, and only entries with a usable id can be released.
  const unsent = [...created.failed.keys()].map((key) => isObject(create[key]) && create[key].emailId)
  // A client that is still waiting learns of the failure and can act on it. The original call is
  // asked, because it is the one that a disconnect affects.
  if (!originalCall.isAwaited())
    await releaseDrafts(
      unsent.filter((id) => isNonEmptyString(id)),
      call,
    )
  return {
    oldState,
    newState: stateOf(account),
    created: Object.fromEntries(created.done),
    updated: {},
    destroyed,
    notCreated: Object.fromEntries(created.failed),
    notUpdated: Object.fromEntries(notUpdated),
    notDestroyed: Object.fromEntries(missing.map((id) => [id, { type: 'notFound' }])),
  }
}

/** Files messages after they were sent. Whatever fails here, the message has been sent. */
class SentMessageFiling {
  readonly #call: Call
  readonly #updated: Record<string, null> = {}
  readonly #notUpdated: JsonObject = {}

  constructor(call: Call) {
    this.#call = call
  }

  /**
   * An error from afterSend is recorded and not thrown, since throwing would make the caller
   * report a sent message as not created.
   */
  async file(id: string, patch: JsonObject, source: Buffer): Promise<void> {
    const { account } = this.#call
    // After a restart, only the current id leads to the draft.
    const draft = { emailId: emailId(currentPlace(account, id)!), messageId: messageIdOf(source) ?? null }
    try {
      await afterSend(this.#call, { ...draft, sentAt: account.now(), patch }, source)
      this.#updated[id] = null
    } catch (error) {
      // Only a SetError carries details meant for the client. Anything else becomes a general
      // failure.
      this.#notUpdated[id] = error instanceof SetError ? error.details : { type: 'serverFail' }
    }
  }

  /** The update is reported in an "Email/set" response (RFC 8621, section 7.5). */
  addResponse(): void {
    const [updated, notUpdated] = [this.#updated, this.#notUpdated]
    // Without a filing patch there was no implicit update, so no extra response is added.
    if (Object.keys({ ...updated, ...notUpdated }).length === 0) return
    const newState = this.#call.account.folders.createPendingState()
    const noOthers = { created: {}, destroyed: [], notCreated: {}, notDestroyed: {} }
    this.#call.addResponse('Email/set', { oldState: null, newState, updated, notUpdated, ...noOthers })
  }
}

/**
 * Sends a stored message. Any failure before its content was transmitted is a refusal, since then it was certainly not
 * sent.
 */
async function sendEmail(value: unknown, call: Call): Promise<{ submission: Submission; source: Buffer }> {
  const { account } = call
  const request: JsonObject = objectOf(value)
  if (!account.submit || !account.address || request.identityId !== IDENTITY_ID)
    throw new SetError('forbiddenToSend', 'You cannot send mail from this address.')
  // The envelope is checked first, so a refused address costs no access to the mailbox.
  const { from, recipients } = parseEnvelope(request.envelope, account.address)
  const { place, source } = await messageToSend(request.emailId, call)
  // Only the transmitted copy loses its Bcc header. The source returned below keeps it, for
  // filing.
  const message = { from, recipients, source: withoutHeader(source, 'Bcc') }
  const outcome = await account.submit(message).catch((error: unknown) => {
    const kind = error instanceof BridgeError ? error.kind : undefined
    // The server may have accepted the message, and reporting a refusal would invite the user to
    // send it twice.
    if (kind === 'unknown') throw error
    // IMAP servers keep connections open after the password was changed. Without a new one, the user would never be
    // asked for it.
    if (kind === 'auth') account.mailbox.signInAgain()
    throw new SetError('forbiddenToSend', NOT_REACHED)
  })
  if (outcome.outcome === 'rejected') throw refusal(outcome)
  call.noteChange('elsewhere')
  // The submission keeps the id that the client used, even if the message has moved since.
  // isSameMessage bridges the difference in queries.
  const submission: Submission = {
    ...createSubmission(String(request.emailId), place, account.now()),
    envelope: {
      mailFrom: { email: from, parameters: null },
      rcptTo: recipients.map((email) => ({ email, parameters: null })),
    },
    deliveryStatus: Object.fromEntries(recipients.map((email) => [email, delivery(email, outcome)])),
    dsnBlobIds: [],
    mdnBlobIds: [],
  }
  return { submission, source }
}

function parseEnvelope(envelope: unknown, address: string): { from: string; recipients: string[] } {
  const { mailFrom, rcptTo }: JsonObject = objectOf(envelope)
  // The sender is put in front of the recipients, so that the check of the parameters below covers
  // all of them in one pass.
  const parties = [mailFrom, ...(Array.isArray(rcptTo) ? rcptTo : [])].map((each) => objectOf(each))
  const [from, ...to] = parties.map(({ email }) => email)
  // Duplicates are dropped by exact spelling, so two spellings that differ in case count as two
  // recipients.
  const recipients = new Set(to)
  if (recipients.size === 0) throw new SetError('noRecipients', 'The message has no recipients.')
  if (recipients.size > MAX_RECIPIENTS || !isMailAddress(from) || ![...recipients].every(isMailAddress))
    throw invalidProperties('Some of these addresses are invalid.', 'envelope')
  // Missing, null or empty parameters pass, and any option at all is refused.
  if (parties.some(({ parameters }) => isObject(parameters) && Object.keys(parameters).length > 0))
    throw invalidProperties('Delivery options are not available for this provider.', 'envelope')
  if (from.toLowerCase() !== address.toLowerCase())
    throw new SetError('forbiddenFrom', 'You cannot send mail from this address.')
  return { from, recipients: [...recipients] as string[] }
}

async function messageToSend(id: unknown, call: Call): Promise<{ place: LocatedMessage; source: Buffer }> {
  try {
    // If the message cannot be located or has no content, control falls through to the error at
    // the end.
    const place = locate(call, await call.account.folders.recent(), id)
    const source = place && (await readBlob(call, messageBlobId(place), MAX_MESSAGE_SIZE))
    if (source) return { place, source }
  } catch (error) {
    // As a SetError, this fails only the one submission and not the whole call.
    if (error instanceof MethodError) throw new SetError(error.type, error.message)
    if (!(error instanceof BridgeError)) throw error
    throw new SetError('forbiddenToSend', 'The message could not be read.')
  }
  throw invalidProperties('This message does not exist.', 'emailId')
}

function refusal(outcome: SendOutcome): SetError {
  const { rejected, reply: smtpReply } = outcome
  const description = 'The provider rejected this message.'
  // No rejected recipient means that the message itself was turned down, so the server's reply is
  // the only reason there is.
  if (rejected.size === 0) return new SetError('forbiddenToSend', description, { smtpReply })
  const invalidRecipients = [...rejected.keys()]
  const deliveryStatus = Object.fromEntries(invalidRecipients.map((email) => [email, delivery(email, outcome)]))
  return new SetError('invalidRecipients', description, { invalidRecipients, deliveryStatus })
}

/**
 * A recipient who was not rejected is "unknown", because acceptance by the server does not prove
 * delivery. If only one of two is rejected with "550 Nobody here", that one gets "no" and this
 * reply, and the other gets "unknown" and the general reply.
 */
function delivery(email: string, { rejected, reply }: SendOutcome): JsonObject {
  const reason = rejected.get(email)
  return {
    smtpReply: reason ?? (reply || '250 2.0.0 OK'),
    delivered: reason === undefined ? 'unknown' : 'no',
    displayed: 'unknown',
  }
}

/** Whether several ids belong to the same message, before and after it was moved. */
function isSameMessage(account: Account, ...ids: unknown[]): boolean {
  const [first, second] = ids.map((id) => {
    const place = currentPlace(account, id)
    return place && emailId(place)
  })
  // Two ids that lead nowhere are both undefined and must not count as the same message.
  return first !== undefined && first === second
}

/**
 * Anything but an array yields an empty list, so such a condition matches no submission.
 */
function texts(value: unknown): unknown[] {
  return Array.isArray(value) ? value.filter((each) => isNonEmptyString(each)) : []
}

/**
 * Adding or destroying a submission changes the list of ids and with it the state.
 */
function stateOf(account: Account): string {
  return digest(['submission', submissions(account).list.map(({ id }) => id)])
}
