import { trueKeys } from '../../../shared/lib/json.ts'
import type { MessageActionOutcome, MessageActionResult } from '../../../shared/mail/organizing.ts'
import type { MailMessage } from '../../api/message.ts'
import { rateLimitEnd } from '../../api/rate-limit.ts'
import { ApiError } from '../../api/request.ts'
import type { MailSource } from '../../api/source.ts'
import { type Clock, pause } from '../../lib/clock.ts'
import { applyChangeResult } from './change-result.ts'
import type { StoreCore } from './core.ts'
import { refreshMailboxes } from './load-mail.ts'
import type { ChangeRequest, UndoChange } from './mail-controller.ts'
import { deselect, select } from './open-message.ts'
import type { PendingChange } from './pending-changes.ts'
import { isExactlyIn, membershipsOf } from './rights.ts'
import { viewKey } from './view.ts'

/** Returns the request that changes a message, depending on its current state. Null if it doesn't have to change. */
export type CreateRequest = (message: MailMessage) => ChangeRequest | null

export interface ChangeOptions {
  /** While the message is in use, it stays in the list even if it no longer belongs there. */
  keepsRow?: true
  /** The change that is being undone. Its row returns to its old position. */
  undone?: UndoChange
  /** The id of the row to open if the open message leaves the list. */
  next?: string
  /** The list in which the change was made, if that was earlier. */
  from?: ListSnapshot
  /** Called when the change is about to be sent. */
  onStart?(): void
}

interface ListSnapshot {
  view: string
  rows: MailMessage[]
}

/**
 * The response of the mail server, and the change that undoes it. Both are undefined if the message didn't have to
 * change.
 */
export interface Outcome {
  message: MailMessage
  error?: unknown
  result?: MessageActionResult
  undo?: UndoChange
}

export interface QueuedChange extends ChangeOptions {
  message: MailMessage
  createRequest: CreateRequest
  /** The row to restore when the change is undone, and its position. */
  place: Omit<UndoChange, 'inverse'>
  pending?: PendingChange
  resolve(outcome: Outcome): void
}

interface SentChange {
  queued: QueuedChange
  message: MailMessage
  request: ChangeRequest
}

const MAX_BATCH_SIZE = 50
const UNAVAILABLE: Record<ChangeRequest['type'], string> = {
  flag: 'Read and star changes are unavailable.',
  tag: 'Tag changes are unavailable for this connection.',
  membership: 'Folder changes are unavailable.',
}

/**
 * Changes messages. They are shown as changed immediately, and restored if the mail server rejects the change. Changes
 * are sent in order, as many in one request as possible.
 */
export async function changeMessages(
  core: StoreCore,
  messages: MailMessage[],
  createRequest: CreateRequest,
  options: ChangeOptions = {},
): Promise<Outcome[]> {
  const from = options.from ?? { view: viewKey(core.state), rows: core.rows }
  const changes = messages.map((message) => {
    const { promise, resolve } = Promise.withResolvers<Outcome>()
    const pending = pendingChange(message, createRequest, options)
    const place = placeOf(from, message)
    return { promise, change: { ...options, message, createRequest, place, pending, resolve } }
  })
  core.changeQueue.push(...changes.map(({ change }) => change))
  const pending = changes.flatMap(({ change }) => change.pending ?? [])
  showPending(core, pending, options.next)
  core.workspace.changes.run('mail', () => sendQueue(core))
  return Promise.all(changes.map(({ promise }) => promise))
}

/** Returns undefined if the change is impossible or unnecessary. The reason is reported when it is about to be sent. */
export function pendingChange(
  message: MailMessage,
  createRequest: CreateRequest,
  { keepsRow, undone }: ChangeOptions = {},
) {
  try {
    const request = undone ? null : createRequest(message)
    return request ? { id: message.id, request, keepsRow: keepsRow === true } : undefined
  } catch {
    return undefined
  }
}

function placeOf({ view, rows }: ListSnapshot, message: MailMessage): QueuedChange['place'] {
  const includesMessage = (row: MailMessage) =>
    row.id === message.id || row.threadMembers?.some(({ id }) => id === message.id)
  const index = rows.findIndex(includesMessage)
  // Restore the row, not the open message with its body.
  const item = rows[index]?.id === message.id ? rows[index] : message
  return { item, view, index: Math.max(0, index) }
}

export function showPending(core: StoreCore, changes: PendingChange[], next: string | undefined): void {
  const { selected } = core.state
  const isListed = () => core.rows.some(({ id }) => id === selected)
  const wasListed = isListed()
  core.set({ pendingChanges: [...core.state.pendingChanges, ...changes] })
  // The open message left the list.
  if (!wasListed || isListed()) return
  if (next !== undefined && core.rows.some(({ id }) => id === next)) select(core, next)
  else deselect(core)
}

async function sendQueue(core: StoreCore): Promise<void> {
  // Changes that are made at the same time are sent together.
  await Promise.resolve()
  if (core.changeQueue.length === 0) return
  let countsChanged = false
  while (core.changeQueue.length > 0) {
    const changes = core.changeQueue.splice(0, nextBatchSize(core.changeQueue))
    const messages = confirmedMessages(core)
    const sent = changes.flatMap((change) => requestFor(core, change, messages.get(change.message.id)))
    for (const batch of Map.groupBy(sent, ({ request }) => request.type).values()) await send(core, batch)
    countsChanged ||= sent.some(({ request }) => affectsCounts(request))
  }
  if (countsChanged) await refreshMailboxes(core)
}

/** Whether a change affects the number of messages or unread messages of a folder. */
function affectsCounts({ type, change }: ChangeRequest): boolean {
  return type === 'membership' || ('keyword' in change && change.keyword === '$seen')
}

/**
 * How many changes from the start of the queue can be sent together. A second change of the same message must wait for
 * the response to the first.
 */
function nextBatchSize(queue: QueuedChange[]): number {
  const ids = new Set<string>()
  const end = queue.findIndex(({ message: { id } }) => ids.size === MAX_BATCH_SIZE || ids.size === ids.add(id).size)
  return end < 0 ? queue.length : end
}

/** The latest confirmed state of all messages, by id. */
function confirmedMessages({ list, state }: StoreCore): Map<string, MailMessage> {
  const messages = list.state.rows.flatMap((row) => [...(row.threadMembers ?? []), row])
  return new Map([...messages, ...(state.opened ? [state.opened] : [])].map((message) => [message.id, message]))
}

function requestFor(core: StoreCore, change: QueuedChange, confirmed?: MailMessage): SentChange[] {
  const message = confirmed ?? { ...change.message, ...core.confirmedChanges.get(change.message.id) }
  change.onStart?.()
  try {
    const request = change.createRequest(message)
    if (request) return [{ queued: change, message, request }]
    finish(core, change, { message })
  } catch (error) {
    finish(core, change, { message, error })
  }
  return []
}

async function send(core: StoreCore, sent: SentChange[]): Promise<void> {
  const requests = sent.map(({ request }) => request)
  const responses = await sendWithRetries(core.source, requests, core.page.clock)
  core.hasOwnChanges = true
  const finishAll = () => {
    for (const { queued, message, request } of sent) {
      const response = responses.get(message.id)
      if (response instanceof Error || !response) finish(core, queued, { message, error: response })
      else finish(core, queued, { message, result: response, undo: undoOf(queued, message, request, response) })
    }
  }
  core.list.batch(() => core.batch(finishAll))
  // The message was changed elsewhere, or the change was made and only the response was lost. The list shows which.
  if ([...responses.values()].some((response) => response instanceof Error)) core.checkMail()
}

/** Sends the requests, and repeats those that the mail server has rejected because of a rate limit. */
async function sendWithRetries(source: MailSource, requests: ChangeRequest[], clock: Clock) {
  const responses = new Map<string, MessageActionResult | Error>()
  let remaining = requests
  for (let wait = 5000; ; wait = Math.min(wait * 2, 30_000)) {
    for (const [id, response] of await sendBatch(source, remaining)) responses.set(id, response)
    remaining = remaining.filter(({ change }) => rateLimitEnd(responses.get(change.id)) !== undefined)
    if (remaining.length === 0) return responses
    await pause(clock, wait, NEVER)
  }
}
const NEVER = new AbortController().signal

/** Sends requests of the same kind, and returns a response or an error for each. */
async function sendBatch(
  source: MailSource,
  requests: ChangeRequest[],
): Promise<[string, MessageActionResult | Error][]> {
  try {
    const outcomes = await callSource(source, requests)
    return outcomes.map((outcome) => [
      outcome.id,
      'status' in outcome ? new ApiError(outcome.status, outcome.code, outcome.message) : outcome,
    ])
  } catch (error) {
    const reason = error instanceof Error ? error : new Error(String(error))
    return requests.map(({ change }) => [change.id, reason])
  }
}

async function callSource(source: MailSource, requests: ChangeRequest[]): Promise<MessageActionOutcome[]> {
  const memberships = requests.flatMap((request) => (request.type === 'membership' ? [request.change] : []))
  const keywords = requests.flatMap((request) => (request.type === 'membership' ? [] : [request.change]))
  const type = requests[0]?.type ?? 'flag'
  const response = type === 'membership' ? source.membership?.(memberships) : source[type]?.(keywords)
  if (!response) throw new Error(UNAVAILABLE[type])
  return response
}

function finish(core: StoreCore, change: QueuedChange, outcome: Outcome): void {
  const { message, pending, undone, keepsRow, resolve } = change
  if (pending) core.set({ pendingChanges: core.state.pendingChanges.filter((other) => other !== pending) })
  if (outcome.result && core.isRunning)
    applyChangeResult(core, undone?.item ?? message, outcome.result, { undone, keepsRow })
  resolve(outcome)
}

/** Returns what restores the message that the user saw, or undefined if it is the same. */
function undoOf(
  { place }: QueuedChange,
  message: MailMessage,
  request: ChangeRequest,
  result: MessageActionResult,
): UndoChange | undefined {
  // When a connection breaks, browsers repeat the request themselves. The server then reports that nothing has changed.
  if (result.unchanged && !isDifferent(message, request, result)) return undefined
  return { ...place, inverse: inverseOf(message, request, result) }
}

function isDifferent(message: MailMessage, { type, change }: ChangeRequest, result: MessageActionResult): boolean {
  if (type === 'membership') return !isExactlyIn(message, trueKeys(result.mailboxIds))
  return change.value !== change.expectedValue
}

function inverseOf(item: MailMessage, request: ChangeRequest, result: MessageActionResult): ChangeRequest {
  if (request.type !== 'membership') {
    const { change } = request
    return { ...request, change: { ...change, value: change.expectedValue, expectedValue: change.value } }
  }
  const expectedMailboxIds = membershipsOf({ ...item, mailboxIds: result.mailboxIds })
  const change = { id: item.id, kind: 'restore' as const, targetIds: membershipsOf(item), expectedMailboxIds }
  return { type: 'membership', change }
}
