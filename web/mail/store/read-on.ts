import type { MailMessage } from '../../api/message.ts'
import type { MailSource } from '../../api/source.ts'
import type { StoreCore } from './core.ts'
import { watchMessage, withStateOf } from './view.ts'

/** What the open message needs itself is asked for first. */
const PAUSE = 100

/** A message that was asked for before anybody came to it. */
export interface EarlyRead {
  id: string
  source: MailSource
  answer: Promise<MailMessage>
  /** Puts in what has changed since. */
  correct(message: MailMessage): MailMessage
  end(): void
}

/** Whoever goes from one message to the next mostly goes on, and finds that one read already. */
export function keepReadingOn(core: StoreCore): void {
  core.effect(
    () => [core.source, core.state.opened?.id === core.state.selected, nextId(core)],
    () => {
      const next = nextId(core)
      if (!next || core.state.opened?.id !== core.state.selected) return undefined
      return core.page.clock.after(PAUSE, () => {
        endEarly(core)
        core.early = readEarly(core, next)
      })
    },
  )
  core.effect(
    () => [core.source],
    () => () => endEarly(core),
  )
}

/** The early read of a message, if there is one. */
export function takeEarly(core: StoreCore, id: string): EarlyRead | undefined {
  const { early } = core
  if (early?.id !== id || early.source !== core.source) return endEarly(core)
  core.early = undefined
  return early
}

function endEarly(core: StoreCore): undefined {
  core.early?.end()
  core.early = undefined
}

function nextId({ direction, neighbours, state }: StoreCore): string | undefined {
  if (!direction || neighbours?.of !== state.selected) return undefined
  return neighbours[direction === 1 ? 'after' : 'before']
}

function readEarly(core: StoreCore, id: string): EarlyRead {
  const { source } = core
  const asked = new AbortController()
  const corrected = watchMessage(core)
  const rowNow = () => core.list.state.rows.find((row) => row.id === id)
  const row = rowNow()
  const read: EarlyRead = {
    id,
    source,
    answer: source.message(id, asked.signal),
    correct(message) {
      const now = rowNow()
      return now && now !== row ? withStateOf(corrected(message), now) : corrected(message)
    },
    end: () => asked.abort(),
  }
  // Whoever comes to it then asks again.
  read.answer.catch(() => {
    if (core.early === read) core.early = undefined
  })
  return read
}
