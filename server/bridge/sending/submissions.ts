import { randomUUID } from 'node:crypto'
import { type JsonObject, object, text, whole } from '../../../shared/lib/json.ts'
import { utcTime } from '../../../shared/mail/mail-backup.ts'
import { perSignIn } from '../../jmap/sign-in-memory.ts'
import { invalidProperties, MethodError, SetError } from '../../jmap-host/errors.ts'
import { withoutHeader } from '../../mime/without-header.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import { type Call, goingOn } from '../call.ts'
import { digest } from '../folders/folders.ts'
import { emailId, messageBlobId, type Place, parseEmailId, threadId } from '../ids.ts'
import { placeNow } from '../message-memory.ts'
import { LARGEST_MESSAGE, readBlob } from '../reading/blobs.ts'
import { type LocatedMessage, locate } from '../reading/message-rows.ts'
import { isMailAddress } from '../senders/mail-address.ts'
import { outcomes } from '../set-outcomes.ts'
import { giveBack } from '../writing/email-set.ts'
import { messageIdOf } from '../writing/store-message.ts'
import { afterSend, fileLater } from './file-sent.ts'
import { chosen, IDENTITY } from './identities.ts'
import type { SendOutcome } from './submit.ts'

/** Nobody was given the letter: the line, the sign-in or the server itself failed before. */
export const NOT_REACHED = 'The outgoing mail server could not be used.'
const MOST_SUBMISSIONS = 200
const MOST_RECIPIENTS = 100
const MOST_RESULTS = 1000

/** A letter that was sent. */
interface Submission extends JsonObject {
  id: string
  identityId: string
  emailId: string
  threadId: string
  undoStatus: 'final'
}

/** Oldest first. Providers keep no account of what was sent through them. */
const sentLetters = perSignIn<{ list: Submission[] }, Account>(() => ({ list: [] }))

/**
 * Goes on with the letters that had left when the mailbox was closed, or this server stopped. Until they are filed, they
 * would look like drafts that can be sent.
 */
export function resumeFiling(call: Call): void {
  const { account } = call
  sentLetters(account).list = account.unfiled.list().flatMap(({ emailId, sentAt }) => {
    const place = parseEmailId(emailId)
    return place ? submissionOf(emailId, place, sentAt) : []
  })
  void fileLater(call)
}

function submissionOf(emailId: string, place: Place, sentAt: number): Submission {
  return {
    id: `s${randomUUID().replaceAll('-', '')}`,
    identityId: IDENTITY,
    emailId,
    threadId: threadId(place),
    sendAt: utcTime(sentAt),
    undoStatus: 'final',
  }
}

export async function getSubmissions({ ids, properties }: JsonObject, { account }: Call): Promise<JsonObject> {
  return { state: stateOf(account), ...chosen(sentLetters(account).list, ids, properties) }
}

const CONDITIONS: Record<string, (submission: Submission, wanted: unknown, account: Account) => boolean> = {
  emailIds: ({ emailId }, wanted, account) =>
    listed(wanted).some((id) => id === emailId || isSameMessage(account, id, emailId)),
  identityIds: ({ identityId }, wanted) => listed(wanted).includes(identityId),
  threadIds: ({ threadId }, wanted) => listed(wanted).includes(threadId),
  undoStatus: ({ undoStatus }, wanted) => undoStatus === wanted,
}

export async function querySubmissions(args: JsonObject, { account }: Call): Promise<JsonObject> {
  const filter = args.filter ?? {}
  if (!object(filter) || !Object.keys(filter).every((name) => Object.hasOwn(CONDITIONS, name)))
    throw new MethodError('unsupportedFilter', 'Sent mail is not found like this.')
  const conditions = Object.entries(filter)
  const found = sentLetters(account).list.filter((submission) =>
    conditions.every(([name, wanted]) => CONDITIONS[name]!(submission, wanted, account)),
  )
  const position = whole(args.position) ? args.position : 0
  const limit = whole(args.limit) ? Math.min(args.limit, MOST_RESULTS) : MOST_RESULTS
  return {
    queryState: stateOf(account),
    canCalculateChanges: false,
    position,
    ids: found
      .reverse()
      .slice(position, position + limit)
      .map(({ id }) => id),
    ...(args.calculateTotal === true && { total: found.length }),
  }
}

export async function setSubmissions(args: JsonObject, asked: Call): Promise<JsonObject> {
  // A letter is sent, and kept, also when nobody waits for it any more.
  const call = goingOn(asked)
  const { account } = call
  const sent = sentLetters(account)
  const oldState = stateOf(account)
  const has = (id: string) => sent.list.some((each) => each.id === id)
  const update = Object.keys(object(args.update) ? args.update : {})
  const notUpdated = update.map((id) => [id, { type: has(id) ? 'cannotUnsend' : 'notFound' }])
  const destroy = Array.isArray(args.destroy) ? args.destroy.map(String) : []
  const [destroyed, missing] = [destroy.filter(has), destroy.filter((id) => !has(id))]
  sent.list = sent.list.filter(({ id }) => !destroyed.includes(id))

  const create = object(args.create) ? args.create : {}
  const patches = object(args.onSuccessUpdateEmail) ? args.onSuccessUpdateEmail : {}
  const filing = new Filing(call)
  const created = await outcomes(Object.keys(create), call, async (key) => {
    const { submission, source } = await sendEmail(create[key], call)
    sent.list = [...sent.list, submission].slice(-MOST_SUBMISSIONS)
    const patch = patches[`#${key}`]
    if (object(patch)) await filing.file(submission.emailId, patch, source)
    return { id: submission.id, undoStatus: submission.undoStatus, sendAt: submission.sendAt }
  })
  filing.tell()
  const unsent = [...created.failed.keys()].map((key) => object(create[key]) && create[key].emailId)
  if (!asked.isAwaited())
    await giveBack(
      unsent.filter((id) => text(id)),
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

/** What follows a send. The letter is out: whatever goes wrong here takes nothing of that back. */
class Filing {
  readonly #call: Call
  readonly #updated: Record<string, null> = {}
  readonly #notUpdated: JsonObject = {}

  constructor(call: Call) {
    this.#call = call
  }

  async file(id: string, patch: JsonObject, source: Buffer): Promise<void> {
    const { account } = this.#call
    // Only the id of its present place still leads to it after a restart.
    const draft = { emailId: emailId(placeNow(account, id)!), messageId: messageIdOf(source) ?? null }
    try {
      await afterSend(this.#call, { ...draft, sentAt: account.now(), patch }, source)
      this.#updated[id] = null
    } catch (error) {
      this.#notUpdated[id] = error instanceof SetError ? error.details : { type: 'serverFail' }
    }
  }

  /** Answered as the change of mail that it is (RFC 8621, section 7.5). */
  tell(): void {
    const [updated, notUpdated] = [this.#updated, this.#notUpdated]
    if (Object.keys({ ...updated, ...notUpdated }).length === 0) return
    const newState = this.#call.account.folders.nameState()
    const nothing = { created: {}, destroyed: [], notCreated: {}, notDestroyed: {} }
    this.#call.follow('Email/set', { oldState: null, newState, updated, notUpdated, ...nothing })
  }
}

/** Sends a stored message. All that fails before its text has gone out is a refusal: then it was certainly not sent. */
async function sendEmail(value: unknown, call: Call): Promise<{ submission: Submission; source: Buffer }> {
  const { account } = call
  const given: JsonObject = object(value) ? value : {}
  if (!account.submit || !account.address || given.identityId !== IDENTITY)
    throw new SetError('forbiddenToSend', 'Nothing can be sent from this address.')
  const { from, recipients } = envelopeOf(given.envelope, account.address)
  const { place, source } = await messageToSend(given.emailId, call)
  const letter = { from, recipients, source: withoutHeader(source, 'Bcc') }
  const outcome = await account.submit(letter).catch((error: unknown) => {
    if (error instanceof BridgeError && error.kind === 'unknown') throw error
    throw new SetError('forbiddenToSend', NOT_REACHED)
  })
  if (outcome.outcome === 'rejected') throw refusal(outcome)
  call.changed('elsewhere')
  const submission: Submission = {
    ...submissionOf(String(given.emailId), place, account.now()),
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

function envelopeOf(envelope: unknown, address: string): { from: string; recipients: string[] } {
  const { mailFrom, rcptTo }: JsonObject = object(envelope) ? envelope : {}
  const parties = [mailFrom, ...(Array.isArray(rcptTo) ? rcptTo : [])].map((each) => (object(each) ? each : {}))
  const [from, ...to] = parties.map(({ email }) => email)
  const recipients = new Set(to)
  if (recipients.size === 0) throw new SetError('noRecipients', 'A letter needs somebody to go to.')
  if (recipients.size > MOST_RECIPIENTS || !isMailAddress(from) || ![...recipients].every(isMailAddress))
    throw invalidProperties('These addresses cannot be used.', 'envelope')
  if (parties.some(({ parameters }) => object(parameters) && Object.keys(parameters).length > 0))
    throw invalidProperties('Delivery options are not available for this provider.', 'envelope')
  if (from.toLowerCase() !== address.toLowerCase())
    throw new SetError('forbiddenFrom', 'Nothing can be sent from this address.')
  return { from, recipients: [...recipients] as string[] }
}

async function messageToSend(id: unknown, call: Call): Promise<{ place: LocatedMessage; source: Buffer }> {
  try {
    const place = locate(call, await call.account.folders.recent(), id)
    const source = place && (await readBlob(call, messageBlobId(place), LARGEST_MESSAGE))
    if (source) return { place, source }
  } catch (error) {
    if (error instanceof MethodError) throw new SetError(error.type, error.message)
    if (!(error instanceof BridgeError)) throw error
    throw new SetError('forbiddenToSend', 'The message could not be read.')
  }
  throw invalidProperties('There is no such message.', 'emailId')
}

function refusal(outcome: SendOutcome): SetError {
  const { rejected, reply: smtpReply } = outcome
  const words = 'The provider refused this letter.'
  if (rejected.size === 0) return new SetError('forbiddenToSend', words, { smtpReply })
  const invalidRecipients = [...rejected.keys()]
  const deliveryStatus = Object.fromEntries(invalidRecipients.map((email) => [email, delivery(email, outcome)]))
  return new SetError('invalidRecipients', words, { invalidRecipients, deliveryStatus })
}

function delivery(email: string, { rejected, reply }: SendOutcome): JsonObject {
  const refused = rejected.get(email)
  return {
    smtpReply: refused ?? (reply || '250 2.0.0 OK'),
    delivered: refused === undefined ? 'unknown' : 'no',
    displayed: 'unknown',
  }
}

/** Whether two ids name one message, as they do before and after it has moved. */
function isSameMessage(account: Account, ...ids: unknown[]): boolean {
  const [one, other] = ids.map((id) => {
    const place = placeNow(account, id)
    return place && emailId(place)
  })
  return one !== undefined && one === other
}

function listed(value: unknown): unknown[] {
  return Array.isArray(value) ? value.filter((each) => text(each)) : []
}

function stateOf(account: Account): string {
  return digest(['submission', sentLetters(account).list.map(({ id }) => id)])
}
