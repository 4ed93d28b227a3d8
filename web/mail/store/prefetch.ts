import type { MailMessage } from '../../api/message.ts'
import type { MailSource } from '../../api/source.ts'
import type { StoreCore } from './core.ts'
import { trackMessageChanges, withRowState } from './view.ts'

/** Requests of the open message itself go first. */
const PREFETCH_DELAY_MS = 100

/** A message that is loaded before the user selects it. */
export interface Prefetch {
  id: string
  source: MailSource
  response: Promise<MailMessage>
  /** Applies changes since the request. */
  correct(message: MailMessage): MailMessage
  cancel(): void
}

/** Loads the next message in advance while the user goes from one message to the next. */
export function prefetchNext(core: StoreCore): void {
  core.effect(
    () => [nextId(core), core.state.opened?.id === core.state.selected, core.source],
    (next, isLoaded) => {
      if (!next || !isLoaded) return
      return core.page.clock.after(PREFETCH_DELAY_MS, () => {
        cancelPrefetch(core)
        core.prefetched = prefetch(core, next)
      })
    },
  )
  core.effect(
    () => [core.source],
    () => () => cancelPrefetch(core),
  )
}

/** Returns the prefetched message, if it is the one that was selected. */
export function takePrefetched(core: StoreCore, id: string): Prefetch | undefined {
  const { prefetched } = core
  if (prefetched?.id !== id || prefetched.source !== core.source) return cancelPrefetch(core)
  core.prefetched = undefined
  return prefetched
}

function cancelPrefetch(core: StoreCore): undefined {
  core.prefetched?.cancel()
  core.prefetched = undefined
}

function nextId({ direction, neighbors, state }: StoreCore): string | undefined {
  if (!direction || neighbors?.of !== state.selected) return undefined
  return neighbors[direction === 1 ? 'after' : 'before']
}

function prefetch(core: StoreCore, id: string): Prefetch {
  const { source } = core
  const controller = new AbortController()
  const correct = trackMessageChanges(core)
  const currentRow = () => core.list.state.rows.find((row) => row.id === id)
  const oldRow = currentRow()
  const read: Prefetch = {
    id,
    source,
    response: source.message(id, controller.signal),
    correct(message) {
      const row = currentRow()
      return row && row !== oldRow ? withRowState(correct(message), row) : correct(message)
    },
    cancel: () => controller.abort(),
  }
  // If it fails, it is requested again when the message is selected.
  read.response.catch(() => {
    if (core.prefetched === read) core.prefetched = undefined
  })
  return read
}
