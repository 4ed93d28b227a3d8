import type { MailMessage } from '../../api/message.ts'
import { retryUntilAborted } from '../../lib/clock.ts'
import { type Circumstances, pendingChange, showPending, type Wish } from './change-queue.ts'
import type { MailState, StoreCore } from './core.ts'
import { corrected, viewKey, watchMessage } from './view.ts'

const UNREADABLE = 'This conversation could not load. Try again.'

/** Puts into a row what its conversation holds. */
type Complete = (row: MailMessage) => MailMessage

/** What is being read for the rows that are shown. */
export interface FillingIn {
  ids: Set<string>
  done: Promise<Complete>
  /** A change waits for it, and does so when the rows are no longer shown. */
  needed: boolean
}

/** Fills in what the conversations hold whose rows came first. */
export function keepConversations(core: StoreCore): void {
  const { list, page } = core
  const awaitedRows = () => list.state.rows.filter(isAwaited)
  core.effect(
    () => [core.source, viewKey(core.state), list.state.rows.some(isAwaited)],
    () => {
      const ended = new AbortController()
      const asked = new AbortController()
      const fillIn = async () => {
        const rows = awaitedRows()
        const filling = { ids: idsOf(rows), done: readRest(core, rows, asked.signal), needed: false }
        core.fillingIn = filling
        await filling.done.finally(() => {
          if (core.fillingIn === filling) core.fillingIn = undefined
        })
      }
      const fillAll = async () => {
        while (awaitedRows().length > 0) await retryUntilAborted(fillIn, ended.signal, page.clock)
      }
      fillAll().catch(() => {})
      return () => {
        ended.abort()
        if (!core.fillingIn?.needed) asked.abort()
        core.fillingIn = undefined
      }
    },
  )
}

/**
 * Does to rows what takes their conversations along. Where it is not known yet what those hold, the work begins when all
 * of it has come: never for a part of it.
 */
export async function withConversations<T>(
  core: StoreCore,
  rows: MailMessage[],
  wish: Wish,
  work: (rows: MailMessage[], asked: Circumstances) => Promise<T>,
  circumstances: Circumstances = {},
): Promise<T> {
  const awaited = rows.filter(isAwaited)
  const from = { view: viewKey(core.state), rows: core.rows }
  let complete: Complete = (row) => row
  const reading = awaited.length > 0 ? restOf(core, awaited) : undefined
  const known = reading?.then((done) => {
    if (awaited.some((row) => !done(row).threadSize)) throw new Error(UNREADABLE)
    complete = done
  })
  const begin = () => work(rows.map(complete), { ...circumstances, from: { ...from, rows: from.rows.map(complete) } })
  return inTurn(core, rows, wish, begin, circumstances, known)
}

/**
 * Begins when what was asked of the rows earlier has begun, which may wait for their conversations, and when what it
 * needs is there. They look changed at once.
 */
export async function inTurn<T>(
  core: StoreCore,
  rows: MailMessage[],
  wish: Wish,
  work: () => Promise<T>,
  circumstances: Circumstances = {},
  needed?: Promise<void>,
): Promise<T> {
  const { beginning, page } = core
  const earlier = rows.flatMap(({ id }) => beginning.get(id) ?? [])
  if (!needed && earlier.length === 0) return work()
  const { promise: turn, resolve: begun } = Promise.withResolvers<void>()
  for (const { id } of rows) beginning.set(id, turn)
  const shown = rows.flatMap((row) => pendingChange(row, wish, circumstances) ?? [])
  const hide = () => core.set({ pending: core.state.pending.filter((change) => !shown.includes(change)) })
  const release = page.holdWork()
  page.keepPlace(() => showPending(core, shown, circumstances.next))
  try {
    await Promise.all([needed, ...earlier])
    let done: Promise<T> | undefined
    // The work goes by how the rows were, and shows them as changed again.
    core.together(() => {
      hide()
      done = work()
    })
    begun()
    return await done!
  } catch (error) {
    hide()
    throw error
  } finally {
    begun()
    release()
    for (const { id } of rows) if (beginning.get(id) === turn) beginning.delete(id)
  }
}

function isAwaited({ threadAwaited }: MailMessage): boolean {
  return threadAwaited === true
}

function idsOf(rows: MailMessage[]): Set<string> {
  return new Set(rows.map(({ id }) => id))
}

/** Nothing is asked for twice: that can take the mail server a while, and others wait for their turn there. */
function restOf(core: StoreCore, rows: MailMessage[]): Promise<Complete> {
  const { fillingIn } = core
  if (!fillingIn || !idsOf(rows).isSubsetOf(fillingIn.ids)) return readRest(core, rows)
  fillingIn.needed = true
  return fillingIn.done
}

/** Shows what else the rows' conversations hold, and gives it for rows that are no longer shown. */
async function readRest(core: StoreCore, rows: MailMessage[], signal?: AbortSignal): Promise<Complete> {
  const { source, state, list } = core
  const correct = watchMessage(core)
  const answer = await source.conversations?.(rows, state.folder, signal)
  if (answer?.length !== rows.length) throw new Error(UNREADABLE)
  const known = new Map(answer.map((conversation) => [conversation.id, conversation]))
  const complete = (row: MailMessage): MailMessage => {
    const conversation = known.get(row.id)
    if (!isAwaited(row) || !conversation) return row
    const { threadAwaited: _, ...rest } = row
    const others = (conversation.threadMembers ?? []).filter((member) => !cameLater(member, row, state))
    const threadMembers = corrected(others, correct, state, source)
    return { ...rest, ...conversation, threadMembers }
  }
  if (viewKey(core.state) !== viewKey(state)) return complete
  list.set({ rows: list.state.rows.map(complete) })
  // It was deleted meanwhile, or became one with another, under whose id all of it is found now.
  if (answer.some(({ threadSize }) => !threadSize)) list.look().catch(() => {})
  return complete
}

/** The newest message stands for its conversation. One that is newer still has not been seen, and gets its own row. */
function cameLater(member: MailMessage, row: MailMessage, { filter, reverse }: MailState): boolean {
  if (reverse || secondOf(member) <= secondOf(row)) return false
  return filter === 'all' || (filter === 'unread' && member.unread)
}

/** Mail servers may sort by no more. */
function secondOf({ receivedAt }: MailMessage): number {
  return Math.floor(Date.parse(receivedAt) / 1000)
}
