import type { MailMessage } from '../../api/message.ts'
import { retryUntilAborted } from '../../lib/clock.ts'
import { type ChangeOptions, type CreateRequest, pendingChange, showPending } from './change-queue.ts'
import type { MailState, StoreCore } from './core.ts'
import { correctMessages, trackMessageChanges, viewKey } from './view.ts'

const NOT_LOADED = 'This conversation could not load. Try again.'

/** Adds the other messages of its conversation to a row. */
type CompleteRow = (row: MailMessage) => MailMessage

/** A running request for the conversations of the visible rows. */
export interface ConversationLoad {
  ids: Set<string>
  done: Promise<CompleteRow>
  /** A change needs the result, even if the rows are no longer visible. */
  needed: boolean
}

/** Loads the conversations of rows that were loaded without them, so that the list appears sooner. */
export function loadConversations(core: StoreCore): void {
  const { list, page } = core
  const incompleteRows = () => list.state.rows.filter(isIncomplete)
  core.effect(
    () => [core.source, viewKey(core.state), list.state.rows.some(isIncomplete)],
    () => {
      const retries = new AbortController()
      const request = new AbortController()
      const loadOnce = async () => {
        const rows = incompleteRows()
        const load = { ids: idsOf(rows), done: loadRest(core, rows, request.signal), needed: false }
        core.conversationLoad = load
        await load.done.finally(() => {
          if (core.conversationLoad === load) core.conversationLoad = undefined
        })
      }
      const loadAll = async () => {
        while (incompleteRows().length > 0) await retryUntilAborted(loadOnce, retries.signal, page.clock)
      }
      loadAll().catch(() => {})
      return () => {
        retries.abort()
        if (!core.conversationLoad?.needed) request.abort()
        core.conversationLoad = undefined
      }
    },
  )
}

/** Adds the other messages of their conversations to rows that were loaded without them. */
export async function completeConversations(core: StoreCore, rows: MailMessage[]): Promise<MailMessage[]> {
  const incomplete = rows.filter(isIncomplete)
  return incomplete.length > 0 ? rows.map(await restOf(core, incomplete)) : rows
}

/**
 * Changes whole conversations. If some of them are not loaded completely yet, the work starts when all are: never for
 * only a part of a conversation.
 */
export async function withConversations<T>(
  core: StoreCore,
  rows: MailMessage[],
  createRequest: CreateRequest,
  work: (rows: MailMessage[], options: ChangeOptions) => Promise<T>,
  options: ChangeOptions = {},
): Promise<T> {
  const incomplete = rows.filter(isIncomplete)
  const from = { view: viewKey(core.state), rows: core.rows }
  let complete: CompleteRow = (row) => row
  const loading = incomplete.length > 0 ? restOf(core, incomplete) : undefined
  const loaded = loading?.then((completeRow) => {
    if (incomplete.some((row) => !completeRow(row).threadSize)) throw new Error(NOT_LOADED)
    complete = completeRow
  })
  const start = () => work(rows.map(complete), { ...options, from: { ...from, rows: from.rows.map(complete) } })
  return runInOrder(core, rows, createRequest, start, options, loaded)
}

/**
 * Starts work when `needed` has resolved and all earlier changes of the same rows have started. Those may still be
 * waiting for their conversations. The rows are shown as changed immediately.
 */
export async function runInOrder<T>(
  core: StoreCore,
  rows: MailMessage[],
  createRequest: CreateRequest,
  work: () => Promise<T>,
  options: ChangeOptions = {},
  needed?: Promise<void>,
): Promise<T> {
  const { startingChanges, page } = core
  const earlier = rows.flatMap(({ id }) => startingChanges.get(id) ?? [])
  if (!needed && earlier.length === 0) return work()
  const { promise: started, resolve: markStarted } = Promise.withResolvers<void>()
  for (const { id } of rows) startingChanges.set(id, started)
  const pending = rows.flatMap((row) => pendingChange(row, createRequest, options) ?? [])
  const hide = () =>
    core.set({ pendingChanges: core.state.pendingChanges.filter((change) => !pending.includes(change)) })
  const release = page.addUnsavedWork()
  showPending(core, pending, options.next)
  try {
    await Promise.all([needed, ...earlier])
    let result: Promise<T> | undefined
    // The work needs the original rows, and shows them as changed itself.
    core.batch(() => {
      hide()
      result = work()
    })
    markStarted()
    return await result!
  } catch (error) {
    hide()
    throw error
  } finally {
    markStarted()
    release()
    for (const { id } of rows) if (startingChanges.get(id) === started) startingChanges.delete(id)
  }
}

function isIncomplete({ threadPending }: MailMessage): boolean {
  return threadPending === true
}

function idsOf(rows: MailMessage[]): Set<string> {
  return new Set(rows.map(({ id }) => id))
}

/**
 * Returns the running request for the rows, if there is one: the mail server may need a while, and other requests wait
 * behind it.
 */
function restOf(core: StoreCore, rows: MailMessage[]): Promise<CompleteRow> {
  const { conversationLoad } = core
  if (!conversationLoad || !idsOf(rows).isSubsetOf(conversationLoad.ids)) return loadRest(core, rows)
  conversationLoad.needed = true
  return conversationLoad.done
}

/**
 * Loads the conversations of the rows and shows them. Returns a function that completes rows that are no longer
 * visible.
 */
async function loadRest(core: StoreCore, rows: MailMessage[], signal?: AbortSignal): Promise<CompleteRow> {
  const { source, state, list } = core
  const correct = trackMessageChanges(core)
  const conversations = await source.conversations?.(rows, state.folder, signal)
  if (conversations?.length !== rows.length) throw new Error(NOT_LOADED)
  const byId = new Map(conversations.map((conversation) => [conversation.id, conversation]))
  const complete = (row: MailMessage): MailMessage => {
    const conversation = byId.get(row.id)
    if (!isIncomplete(row) || !conversation) return row
    const { threadPending: _, ...rest } = row
    const others = (conversation.threadMembers ?? []).filter((member) => !cameLater(member, row, state))
    const threadMembers = correctMessages(others, correct, state, source)
    return { ...rest, ...conversation, threadMembers }
  }
  if (viewKey(core.state) !== viewKey(state)) return complete
  list.set({ rows: list.state.rows.map(complete) })
  // A conversation was deleted, or the server has merged it into another one with a different id.
  if (conversations.some(({ threadSize }) => !threadSize)) list.refresh().catch(() => {})
  return complete
}

/**
 * The newest message represents its conversation. One that arrived after the list was loaded gets its own row, because
 * the user hasn't seen it.
 */
function cameLater(member: MailMessage, row: MailMessage, { filter, reverse }: MailState): boolean {
  if (reverse || seconds(member) <= seconds(row)) return false
  return filter === 'all' || (filter === 'unread' && member.unread)
}

/** Mail servers may ignore fractions of a second when sorting. */
function seconds({ receivedAt }: MailMessage): number {
  return Math.floor(Date.parse(receivedAt) / 1000)
}
