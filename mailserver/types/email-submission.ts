/*
 * Submits stored messages for sending and lets clients read, list and cancel the submissions. A
 * new submission is checked against its message and identity, gets an envelope and a send time,
 * and goes to the outbox if at least one recipient wasn't refused. The refusals stay with the
 * submission, and the delivery status is worked out from them on each read. Once all submissions
 * of a call are handled, the requested changes to the sent messages are queued as a separate
 * Email/set call, which needs the ids that were just created.
 */
import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { headerValues } from '../../server/mime/headers.ts'
import { isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { changesMethod } from '../protocol/changes.ts'
import { type Context, type DataType, requireOwnAccount } from '../protocol/context.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { getObjects } from '../protocol/get.ts'
import { queryChangesMethod, queryMethod } from '../protocol/query.ts'
import { setObjects } from '../protocol/set.ts'
import { type Comparison, sortItems } from '../protocol/sort.ts'
import type { Account, Envelope, EnvelopeAddress, Submission } from '../store/account.ts'
import { formatTime } from '../store/clock.ts'
import type { Message } from '../store/messages.ts'
import { asAddresses } from '../store/parsed-message.ts'

const DEFAULT_PROPERTIES = [
  'identityId',
  'emailId',
  'threadId',
  'envelope',
  'sendAt',
  'undoStatus',
  'deliveryStatus',
  'dsnBlobIds',
  'mdnBlobIds',
]
const DAY = 24 * 60 * 60 * 1000
/** The real limit, regardless of the one in the session. */
const MAX_HOLD_MS = 7 * DAY
/** Mistyped top-level domains. The server rejects a message if one of its recipients has one. */
const MISTYPED_DOMAIN = /\.(con|cmo|nte|ogr)$/i

export const emailSubmission: DataType = {
  name: 'EmailSubmission',
  methods: {
    get(args, context) {
      const account = requireOwnAccount(args, context)
      const result = getObjects(args, context, {
        find: (id) => account.submissions.get(id),
        // Without ids, only recent submissions are returned, whereas find has no time limit.
        all: () => getRecent(account, context),
        defaults: DEFAULT_PROPERTIES,
        value: propertyOf,
      })
      return { accountId: account.id, state: account.journal.state('EmailSubmission'), ...result }
    },
    changes: changesMethod('EmailSubmission', requireOwnAccount),
    query: queryMethod('EmailSubmission', query, requireOwnAccount),
    queryChanges: queryChangesMethod('EmailSubmission', query, requireOwnAccount),
    set: setSubmissions,
  },
}

function propertyOf(submission: Submission, property: string): unknown {
  switch (property) {
    case 'id':
    case 'identityId':
    case 'emailId':
    case 'threadId':
    case 'envelope':
    case 'undoStatus':
      return submission[property]
    case 'sendAt':
      return formatTime(submission.sendAt)
    case 'deliveryStatus':
      // The result is keyed by address, so a recipient who is listed twice has one entry.
      return Object.fromEntries(
        submission.envelope.rcptTo.map(({ email }) => [email, deliveryStatus(submission, email)]),
      )
    case 'dsnBlobIds':
    // Submissions hold no report blobs, so both lists are always empty.
    case 'mdnBlobIds':
      return []
    default:
      return undefined
  }
}

function deliveryStatus({ undoStatus, refused }: Submission, email: string): JsonObject {
  // The refusal is looked up first, because a submission can be pending for some recipients while
  // others were refused. For the rest, a pending submission gives "queued", and a final or
  // canceled one gives "unknown".
  const refusal = refused.get(email)
  if (refusal !== undefined) return { smtpReply: refusal, delivered: 'no', displayed: 'unknown' }
  const delivered = undoStatus === 'pending' ? 'queued' : 'unknown'
  return { smtpReply: '250 2.1.5 Queued', delivered, displayed: 'unknown' }
}

/** Lists leave out what was sent more than three days ago. It can still be read by its id. */
function getRecent({ submissions }: Account, { store }: Context): Submission[] {
  // A message on hold has a sendAt in the future, so it is listed too.
  return submissions.all().filter(({ sendAt }) => sendAt > store.clock.now() - 3 * DAY)
}

/**
 * Each entry takes a filter value and returns a test for one submission. "before" is exclusive and
 * "after" inclusive: a submission with a sendAt of exactly 10:00 matches after 10:00, but not
 * before 10:00. Two adjoining ranges therefore never share a submission.
 */
const conditions: Conditions<Submission> = {
  identityIds: (value: string[]) => (item) => value.includes(item.identityId),
  emailIds: (value: string[]) => (item) => value.includes(item.emailId),
  threadIds: (value: string[]) => (item) => value.includes(item.threadId),
  undoStatus: (value: string) => (item) => item.undoStatus === value,
  before: (value: string) => (item) => item.sendAt < Date.parse(value),
  after: (value: string) => (item) => item.sendAt >= Date.parse(value),
}

/**
 * Compares by code units, so the order doesn't depend on a language setting.
 */
const byText = (name: 'emailId' | 'threadId'): Comparison<Submission> => {
  return (a, b) => (a[name] < b[name] ? -1 : a[name] > b[name] ? 1 : 0)
}
const bySendTime: Comparison<Submission> = (a, b) => a.sendAt - b.sendAt
/**
 * sentAt and sendAt are two names for the same order.
 */
const comparisons = { emailId: byText('emailId'), threadId: byText('threadId'), sentAt: bySendTime, sendAt: bySendTime }

/**
 * Both query and queryChanges use this, so they work on the same list. Without a requested sort,
 * the earliest submission comes first.
 */
function query(account: Account, args: JsonObject, context: Context): string[] {
  const isMatch = compileFilter(args.filter as JsonObject | null, conditions)
  const sort = args.sort ?? [{ property: 'sentAt' }]
  return sortItems(getRecent(account, context).filter(isMatch), sort, comparisons).map(({ id }) => id)
}

function setSubmissions(args: JsonObject, context: Context): JsonObject {
  const account = requireOwnAccount(args, context)
  const { submissions } = account
  const find = (id: string) => {
    const submission = submissions.get(id)
    if (!submission) throw new SetError('notFound', 'No such submission.')
    return submission
  }
  const response = setObjects(args, context, account, {
    type: 'EmailSubmission',
    ignoresState: true,
    create: (properties) => {
      const { id, sendAt, undoStatus } = submit(properties, account, context)
      return { id, sendAt: formatTime(sendAt), undoStatus }
    },
    update: (id, { undoStatus, ...others }) => {
      const submission = find(id)
      const [other] = Object.keys(others)
      // The error names the first extra property, or undoStatus if that has another value than
      // "canceled".
      if (other !== undefined || undoStatus !== 'canceled') {
        throw invalidProperties('A submission can only be canceled.', other ?? 'undoStatus')
      }
      // The outbox must confirm the cancellation before the status changes. Otherwise a message
      // that has already left could be shown as canceled.
      if (!context.store.outbox.cancel(submission)) throw new SetError('cannotUnsend', 'The message was already sent.')
      submission.undoStatus = 'canceled'
      submissions.recordUpdate(id)
      return undefined
    },
    destroy: (id) => submissions.remove(find(id).id),
  })
  // Must run after setObjects, because "#key" is looked up in the created submissions of the
  // response.
  updateSentEmails(args, response, account, context)
  return response
}

/**
 * Makes its checks first and adds the submission only afterwards, so a refused one leaves nothing
 * in the account or the outbox.
 */
function submit(properties: JsonObject, account: Account, { store }: Context): Submission {
  const { emailId, identityId, envelope, ...others } = properties
  const [other] = Object.keys(others)
  if (other !== undefined) throw invalidProperties('The server sets this property.', other)
  const message = account.messages.get(String(emailId))
  const identity = account.identities.get(String(identityId))
  if (!message) throw invalidProperties('No such message.', 'emailId')
  if (!identity) throw invalidProperties('No such identity.', 'identityId')
  const checkedEnvelope = createEnvelope(envelope, message, identity.email)
  if (checkedEnvelope.mailFrom.email.toLowerCase() !== identity.email.toLowerCase()) {
    throw new SetError('forbiddenFrom', 'The identity has another address.')
  }
  if (addressesIn(message, 'From').length === 0) throw new SetError('invalidEmail', 'The message has no sender.')
  if (checkedEnvelope.rcptTo.length === 0) throw new SetError('noRecipients', 'The message has no recipients.')
  const invalidRecipient = checkedEnvelope.rcptTo.find(({ email }) => MISTYPED_DOMAIN.test(email))
  if (invalidRecipient) throw invalidProperties(`Invalid recipient address: ${invalidRecipient.email}`, 'envelope')
  const now = store.clock.now()
  const sendAt = sendTime(checkedEnvelope.mailFrom.parameters, now)
  // Rejected recipients don't cause an error. They are only visible in the `deliveryStatus`.
  const refused = store.outbox.findRefusals(checkedEnvelope)
  // With three different recipients of whom one is refused, 1 < 3 makes the submission pending,
  // and it goes to the outbox. If all three are refused, it is final at once and never gets there.
  const submission = account.submissions.add({
    id: account.submissions.newId(),
    identityId: identity.id,
    emailId: message.id,
    threadId: message.threadId,
    envelope: checkedEnvelope,
    sendAt,
    undoStatus: refused.size < checkedEnvelope.rcptTo.length ? 'pending' : 'final',
    refused,
  })
  if (submission.undoStatus === 'pending') store.outbox.add(account, submission, message.source)
  return submission
}

function addressesIn({ parsed }: Message, ...names: string[]): string[] {
  const fields = names.flatMap((name) => headerValues(parsed.root.headers, name))
  // A message can repeat a header field, and one field can hold several addresses, so both levels
  // are flattened into one list.
  return fields.flatMap((raw) => asAddresses(raw).map(({ email }) => email))
}

function createEnvelope(envelope: unknown, message: Message, sender: string): Envelope {
  // The Set drops an address that appears in both To and Cc. It compares exactly, so spellings
  // that differ in case both stay.
  const recipients = [...new Set(addressesIn(message, 'To', 'Cc', 'Bcc'))].map((email) => ({ email, parameters: null }))
  if (envelope === undefined || envelope === null)
    return { mailFrom: { email: sender, parameters: null }, rcptTo: recipients }
  const { mailFrom, rcptTo } = objectOf(envelope)
  // An empty rcptTo passes this test, because "every" is true for an empty list. It is then
  // replaced by the recipients from the headers.
  if (!isAddress(mailFrom) || !Array.isArray(rcptTo) || !rcptTo.every(isAddress)) {
    throw invalidProperties('An envelope needs a sender and recipients.', 'envelope')
  }
  return { mailFrom: withParameters(mailFrom), rcptTo: rcptTo.length > 0 ? rcptTo.map(withParameters) : recipients }
}

const isAddress = (value: unknown): value is EnvelopeAddress => isObject(value) && typeof value.email === 'string'
/**
 * Drops other properties and turns missing parameters into null, so an envelope from a client has
 * the same shape as a generated one.
 */
const withParameters = ({ email, parameters }: EnvelopeAddress) => ({ email, parameters: parameters ?? null })

/** Returns when the message is to be sent (RFC 4865). */
function sendTime(parameters: EnvelopeAddress['parameters'], now: number): number {
  // SMTP parameter names don't depend on case, so "holdfor" has to be found as HOLDFOR.
  const upperCased = Object.entries(parameters ?? {}).map(([name, value]) => [name.toUpperCase(), value] as const)
  const { HOLDUNTIL, HOLDFOR } = Object.fromEntries(upperCased)
  // HOLDUNTIL is a point in time and wins over HOLDFOR, which is a number of seconds. HOLDFOR 3600
  // gives now + 3,600,000 ms. With neither, the time is now.
  const time = HOLDUNTIL ? Date.parse(HOLDUNTIL) : HOLDFOR ? now + Number(HOLDFOR) * 1000 : now
  // The range is negated as a whole so that NaN from an unreadable value is refused as well: each
  // comparison with NaN is false. Both ends are allowed, so HOLDFOR 604800, exactly seven days,
  // passes and 604801 doesn't.
  if (!(time >= now && time <= now + MAX_HOLD_MS)) throw new SetError('forbiddenMailFrom', 'Invalid time.')
  return time
}

/** Changes the messages that were sent. "#key" refers to a new submission, any other key is the id of a message. */
function updateSentEmails(args: JsonObject, response: JsonObject, account: Account, context: Context): void {
  const created = (response.created ?? {}) as Record<string, { id: string }>
  const findEmailIds = (key: string) => {
    if (!key.startsWith('#')) return [key]
    const submission = account.submissions.get(created[key.slice(1)]?.id ?? '')
    // If no submission is found for the key, it yields no message id, and its patch is dropped.
    return submission ? [submission.emailId] : []
  }
  const patches = isObject(args.onSuccessUpdateEmail) ? Object.entries(args.onSuccessUpdateEmail) : []
  const update = patches.flatMap(([key, patch]) => findEmailIds(key).map((id) => [id, patch]))
  const destroy = Array.isArray(args.onSuccessDestroyEmail) ? args.onSuccessDestroyEmail.flatMap(findEmailIds) : []
  // Without this check, a call that changes no messages would still queue an empty Email/set.
  if (update.length + destroy.length === 0) return
  // If two patches lead to the same message, the later one wins, because fromEntries keeps the
  // last value for a key.
  context.addCall('Email/set', { accountId: account.id, update: Object.fromEntries(update), destroy })
}
