import type { MailMessage } from '../../api/message.ts'
import { retryUntilAborted } from '../../lib/clock.ts'
import { type Circumstances, pendingChange, showPending, type Wish } from './change-queue.ts'
import type { MailState, StoreCore } from './core.ts'
import { corrected, viewKey, watchMessage } from './view.ts'

/** Puts into a row what its conversation holds. */
type Complete = (row: MailMessage) => MailMessage

/** Fills in what the conversations hold whose rows came first. */
export function keepConversations(core: StoreCore): void {
  const { list, page } = core
  const awaitedRows = () => list.state.rows.filter(isAwaited)
  core.effect(
    () => [core.source, viewKey(core.state), list.state.rows.some(isAwaited)],
    () => {
      const ended = new AbortController()
      const { signal } = ended
      const fillIn = async () => {
        while (awaitedRows().length > 0)
          await retryUntilAborted(() => readRest(core, awaitedRows(), signal), signal, page.clock)
      }
      fillIn().catch(() => {})
      return () => ended.abort()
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
  const reading = awaited.length > 0 ? readRest(core, awaited) : undefined
  const known = reading?.then((done) => {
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

/** Shows what else the rows' conversations hold, and gives it for rows that are no longer shown. */
async function readRest(core: StoreCore, rows: MailMessage[], signal?: AbortSignal): Promise<Complete> {
  const { source, state, list } = core
  const correct = watchMessage(core)
  const answer = await source.conversations?.(rows, state.folder, signal)
  if (answer?.length !== rows.length) throw new Error('This conversation could not load. Try again.')
  const known = new Map(answer.map((conversation) => [conversation.id, conversation]))
  const complete = (row: MailMessage): MailMessage => {
    const conversation = known.get(row.id)
    if (!isAwaited(row) || !conversation) return row
    const { threadAwaited: _, ...rest } = row
    const others = (conversation.threadMembers ?? []).filter((member) => !cameLater(member, row, state))
    const threadMembers = corrected(others, correct, state, source)
    return { ...rest, ...conversation, threadMembers }
  }
  if (viewKey(core.state) === viewKey(state)) list.set({ rows: list.state.rows.map(complete) })
  return complete
}

/** The newest message stands for its conversation. One that is newer still has not been seen, and gets its own row. */
function cameLater(member: MailMessage, row: MailMessage, { filter, reverse }: MailState): boolean {
  if (reverse || member.receivedAt <= row.receivedAt) return false
  return filter === 'all' || (filter === 'unread' && member.unread)
}
