import type { MessageActionOutcome, MessageActionResult } from '../../../shared/mail/organising.ts'
import { endOfLimit } from '../../api/after-limit.ts'
import type { MailMessage } from '../../api/message.ts'
import { ApiError } from '../../api/request.ts'
import type { MailSource } from '../../api/source.ts'
import { type Clock, pause } from '../../lib/clock.ts'
import { applyChangeResult } from './change-result.ts'
import type { StoreCore } from './core.ts'
import { refreshMailboxes } from './loading.ts'
import { deselect, select } from './reading.ts'
import type { ChangeRequest, UndoChange } from './record.ts'
import { membershipsOf } from './rights.ts'
import type { PendingChange } from './shown-mail.ts'
import { viewKey } from './view.ts'

/** What shall become of a message, by how it stands then; nothing when it is so already. */
export type Wish = (message: MailMessage) => ChangeRequest | null

export interface Circumstances {
  /** Nobody asked for it: the open message stays in the list even when it no longer belongs there. */
  automatic?: true
  /** The change that this one takes back: its row returns to its place. */
  undone?: UndoChange
  /** The row to open when the open message leaves the list. */
  next?: string
  /** The list in which it was asked for, when that was earlier. */
  from?: ShownList
  /** Its turn has come. */
  begin?(): void
}

interface ShownList {
  view: string
  rows: MailMessage[]
}

/** What the mail server said, and how that is taken back. Without either, the message was as it should be. */
export interface Outcome {
  message: MailMessage
  error?: unknown
  result?: MessageActionResult
  undo?: UndoChange
}

export interface WaitingChange extends Circumstances {
  message: MailMessage
  wish: Wish
  /** The row that comes back when the change is undone, and where it stood. */
  place: Omit<UndoChange, 'inverse'>
  shown?: PendingChange
  done(outcome: Outcome): void
}

interface SentChange {
  change: WaitingChange
  message: MailMessage
  request: ChangeRequest
}

const MOST_AT_ONCE = 50
const UNAVAILABLE: Record<ChangeRequest['member'], string> = {
  flag: 'Read and star changes are unavailable.',
  tag: 'Tag changes are unavailable for this connection.',
  membership: 'Folder changes are unavailable.',
}

/**
 * Changes messages. They are shown as changed at once, and put back when the mail server refuses. All changes are sent
 * in the order in which they were asked for, as many together as can be.
 */
export async function changeMessages(
  core: StoreCore,
  messages: MailMessage[],
  wish: Wish,
  circumstances: Circumstances = {},
): Promise<Outcome[]> {
  const from = circumstances.from ?? { view: viewKey(core.state), rows: core.rows }
  const changes = messages.map((message) => {
    const { promise, resolve: done } = Promise.withResolvers<Outcome>()
    const shown = pendingChange(message, wish, circumstances)
    return { promise, change: { ...circumstances, message, wish, place: placeOf(from, message), shown, done } }
  })
  core.waiting.push(...changes.map(({ change }) => change))
  const shown = changes.flatMap(({ change }) => change.shown ?? [])
  core.page.keepPlace(() => showPending(core, shown, circumstances.next))
  core.workspace.changes.run('mail', () => sendWaiting(core))
  return Promise.all(changes.map(({ promise }) => promise))
}

/** Nothing where the change cannot be made, or need not be: what to say of that is known when its turn comes. */
export function pendingChange(message: MailMessage, wish: Wish, { automatic, undone }: Circumstances = {}) {
  try {
    const request = undone ? null : wish(message)
    return request ? { id: message.id, request, automatic: automatic === true } : undefined
  } catch {
    return undefined
  }
}

function placeOf({ view, rows }: ShownList, message: MailMessage): WaitingChange['place'] {
  const isOf = (row: MailMessage) => row.id === message.id || row.threadMembers?.some(({ id }) => id === message.id)
  const index = rows.findIndex(isOf)
  // The row is what comes back, not the message with its body.
  const item = rows[index]?.id === message.id ? rows[index] : message
  return { item, view, index: Math.max(0, index) }
}

export function showPending(core: StoreCore, changes: PendingChange[], next: string | undefined): void {
  const { selected } = core.state
  const isListed = () => core.rows.some(({ id }) => id === selected)
  const wasListed = isListed()
  core.set({ pending: [...core.state.pending, ...changes] })
  // The open message left the list.
  if (!wasListed || isListed()) return
  if (next !== undefined && core.rows.some(({ id }) => id === next)) select(core, next)
  else deselect(core)
}

async function sendWaiting(core: StoreCore): Promise<void> {
  // What is asked for in the same moment goes together.
  await Promise.resolve()
  if (core.waiting.length === 0) return
  let counted = false
  while (core.waiting.length > 0) {
    const changes = core.waiting.splice(0, countTogether(core.waiting))
    const known = knownMessages(core)
    const sent = changes.flatMap((change) => requestFor(core, change, known.get(change.message.id)))
    for (const together of Map.groupBy(sent, ({ request }) => request.member).values()) await send(core, together)
    counted ||= sent.some(({ request }) => isCounted(request))
  }
  if (counted) await refreshMailboxes(core)
}

/** Folders tell how many messages they hold, and how many unread. */
function isCounted({ member, action }: ChangeRequest): boolean {
  return member === 'membership' || ('keyword' in action && action.keyword === '$seen')
}

/** How many of the first can be sent together: a second change of the same message waits for the first one's answer. */
function countTogether(waiting: WaitingChange[]): number {
  const ids = new Set<string>()
  const end = waiting.findIndex(({ message: { id } }) => ids.size === MOST_AT_ONCE || ids.size === ids.add(id).size)
  return end < 0 ? waiting.length : end
}

/** The messages as the mail server has confirmed them last. */
function knownMessages({ list, state }: StoreCore): Map<string, MailMessage> {
  const messages = list.state.rows.flatMap((row) => [...(row.threadMembers ?? []), row])
  return new Map([...messages, ...(state.opened ? [state.opened] : [])].map((message) => [message.id, message]))
}

function requestFor(core: StoreCore, change: WaitingChange, known?: MailMessage): SentChange[] {
  const message = known ?? { ...change.message, ...core.confirmed.get(change.message.id) }
  change.begin?.()
  try {
    const request = change.wish(message)
    if (request) return [{ change, message, request }]
    finish(core, change, { message })
  } catch (error) {
    finish(core, change, { message, error })
  }
  return []
}

async function send(core: StoreCore, sent: SentChange[]): Promise<void> {
  const requests = sent.map(({ request }) => request)
  const answers = await answersTo(core.source, requests, core.page.clock)
  core.changedHere = true
  const finishAll = () => {
    for (const { change, message, request } of sent) {
      const answer = answers.get(message.id)
      if (answer instanceof Error || !answer) finish(core, change, { message, error: answer })
      else finish(core, change, { message, result: answer, undo: undoOf(change, message, request, answer) })
    }
  }
  core.list.together(() => core.together(finishAll))
  // Somebody else was there first, or it was done and only the answer was lost: the list tells which.
  if ([...answers.values()].some((answer) => answer instanceof Error)) core.checkMail()
}

/** A mail server that takes no more requests for now has changed nothing, and is asked again later. */
async function answersTo(source: MailSource, requests: ChangeRequest[], clock: Clock) {
  const answers = new Map<string, MessageActionResult | Error>()
  let left = requests
  for (let wait = 5000; ; wait = Math.min(wait * 2, 30_000)) {
    for (const [id, answer] of await askFor(source, left)) answers.set(id, answer)
    left = left.filter(({ action }) => endOfLimit(answers.get(action.id)) !== undefined)
    if (left.length === 0) return answers
    await pause(clock, wait, NEVER)
  }
}
const NEVER = new AbortController().signal

/** All of them are changes of one kind. */
async function askFor(source: MailSource, requests: ChangeRequest[]): Promise<[string, MessageActionResult | Error][]> {
  try {
    const outcomes = await sendTogether(source, requests)
    return outcomes.map((outcome) => [
      outcome.id,
      'status' in outcome ? new ApiError(outcome.status, outcome.code, outcome.message) : outcome,
    ])
  } catch (error) {
    const reason = error instanceof Error ? error : new Error(String(error))
    return requests.map(({ action }) => [action.id, reason])
  }
}

async function sendTogether(source: MailSource, requests: ChangeRequest[]): Promise<MessageActionOutcome[]> {
  const memberships = requests.flatMap((request) => (request.member === 'membership' ? [request.action] : []))
  const keywords = requests.flatMap((request) => (request.member === 'membership' ? [] : [request.action]))
  const member = requests[0]?.member ?? 'flag'
  const answer = member === 'membership' ? source.membership?.(memberships) : source[member]?.(keywords)
  if (!answer) throw new Error(UNAVAILABLE[member])
  return answer
}

function finish(core: StoreCore, change: WaitingChange, outcome: Outcome): void {
  const { message, shown, undone, automatic, done } = change
  if (shown) core.set({ pending: core.state.pending.filter((other) => other !== shown) })
  if (outcome.result && core.running)
    applyChangeResult(core, undone?.item ?? message, outcome.result, { undone, automatic })
  done(outcome)
}

/** What takes a confirmed change back. */
function undoOf(
  { place }: WaitingChange,
  message: MailMessage,
  request: ChangeRequest,
  result: MessageActionResult,
): UndoChange | undefined {
  return result.unchanged ? undefined : { ...place, inverse: inverseOf(message, request, result) }
}

function inverseOf(item: MailMessage, request: ChangeRequest, result: MessageActionResult): ChangeRequest {
  if (request.member !== 'membership') {
    const { action } = request
    return { ...request, action: { ...action, value: action.expectedValue, expectedValue: action.value } }
  }
  const expectedMailboxIds = membershipsOf({ ...item, mailboxIds: result.mailboxIds })
  const action = { id: item.id, kind: 'restore' as const, targetIds: membershipsOf(item), expectedMailboxIds }
  return { member: 'membership', action }
}
