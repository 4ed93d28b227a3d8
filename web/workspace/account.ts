import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { DraftScope } from '../api/draft-scope.ts'
import { hasTravelled } from '../api/received-time.ts'
import type { LiveSource, MailSource } from '../api/source.ts'
import { retryUntilAborted } from '../lib/clock.ts'
import { nowAndThen } from '../lib/now-and-then.ts'
import { Store } from '../lib/store.ts'
import type { Surroundings } from '../lib/surroundings.ts'

interface AccountState {
  source: MailSource
  /** Who may write here, and what may be changed; absent until the mail server has told. */
  writingOptions?: WritingOptions
  /** Rises to ask again. */
  reloads: number
  /** Since when the mail server does not answer, in milliseconds since the epoch; null while it does. */
  lostSince: number | null
}

const MINUTE = 60_000

/** The chosen account, all inboxes together, or the sample mailbox. */
export class Account extends Store<AccountState> {
  constructor(source: MailSource, surroundings: Surroundings) {
    super({ source, reloads: 0, lostSince: null })
    this.effect(
      () => [this.state.source, this.state.reloads],
      () => {
        const read = this.state.source.writingOptions
        if (!read) return undefined
        return this.ask(
          (signal) => retryUntilAborted(read, signal, surroundings.clock),
          (writingOptions) => this.set({ writingOptions }),
          () => {},
        )
      },
    )
    // All that is shown tells its times on the clock of where it was read.
    this.effect(
      () => [],
      () => nowAndThen(surroundings, MINUTE, () => hasTravelled() && this.reload()),
    )
  }

  /** Goes on with another source of the same account, as after signing in again. */
  connect(source: MailSource): void {
    if (source !== this.state.source) this.set({ source, writingOptions: undefined })
  }

  reload(): void {
    this.set({ reloads: this.state.reloads + 1 })
  }

  async refreshWritingOptions(): Promise<WritingOptions> {
    const { source } = this.state
    if (source.mode !== 'live' || !source.writingOptions) throw new Error('Sender settings are unavailable.')
    const writingOptions = await source.writingOptions()
    if (this.running && source === this.state.source) this.set({ writingOptions })
    return writingOptions
  }
}

/** The accounts behind what is shown: one, or all of the combined inbox. */
export function accountSources(source: MailSource): LiveSource[] {
  if (source.mode !== 'live') return []
  return source.unified?.sources ?? [source]
}

export function accountSource(source: MailSource, scope: DraftScope): LiveSource | undefined {
  return accountSources(source).find(({ draftScope }) => draftScope === scope)
}

/** Names what is shown, for what the page remembers of it. Empty in the sample mailbox. */
export function shownScope(source: MailSource): DraftScope {
  return source.mode === 'live' ? source.draftScope : ''
}

/** The same, and the accounts of the other sign-ins. */
export function reachableSources(source: MailSource): LiveSource[] {
  if (source.mode !== 'live') return []
  return [...new Set([...accountSources(source), ...(source.peers ?? []).map((peer) => peer.source)])]
}

/** Names the account that new things are made in, for what belongs to it. Empty in the sample mailbox. */
export function workspaceScope(source: MailSource): DraftScope {
  return source.mode === 'live' ? (source.unified?.defaultSource ?? source).draftScope : ''
}

/** Names that account among the choices that are kept for each, also in the sample mailbox. */
export function preferenceScope(source: MailSource): string {
  return workspaceScope(source) || `${source.username}:${source.accountName}`
}
