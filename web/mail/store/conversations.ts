import type { MailMessage } from '../../api/message.ts'
import { retryUntilAborted } from '../../lib/clock.ts'
import { pendingChange, showPending, type Wish } from './change-queue.ts'
import type { StoreCore } from './core.ts'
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
 * Does to rows what takes their conversations along. Where it is not known yet what those hold, the rows look changed
 * at once, and the work begins when all of it has come: never for a part of it.
 */
export async function withConversations<T>(
  core: StoreCore,
  rows: MailMessage[],
  wish: Wish,
  work: (rows: MailMessage[]) => Promise<T>,
  next?: string,
): Promise<T> {
  const awaited = rows.filter(isAwaited)
  if (awaited.length === 0) return work(rows)
  const shown = awaited.flatMap((row) => pendingChange(row, wish) ?? [])
  const hide = () => core.set({ pending: core.state.pending.filter((change) => !shown.includes(change)) })
  const release = core.page.holdWork()
  core.page.keepPlace(() => showPending(core, shown, next))
  try {
    const complete = await readRest(core, awaited)
    const done = work(rows.map(complete))
    hide()
    return await done
  } catch (error) {
    hide()
    throw error
  } finally {
    release()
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
    const threadMembers = corrected(conversation.threadMembers ?? [], correct, state, source)
    return { ...rest, ...conversation, threadMembers }
  }
  if (viewKey(core.state) === viewKey(state)) list.set({ rows: list.state.rows.map(complete) })
  return complete
}
