import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { DraftScope } from '../api/draft-scope.ts'
import { updateTimeZone } from '../api/received-time.ts'
import type { LiveSource, MailSource } from '../api/source.ts'
import { retryUntilAborted } from '../lib/clock.ts'
import type { Environment } from '../lib/environment.ts'
import { pollWhileVisible } from '../lib/poll-while-visible.ts'
import { Store } from '../lib/store.ts'

interface AccountState {
  source: MailSource
  /** Who may write here, and what may be changed; absent until the mail server has told. */
  writingOptions?: WritingOptions
  /** Rises to ask again. */
  reloadCount: number
  /** Since when the mail server does not answer, in milliseconds since the epoch; null while it does. */
  disconnectedSince: number | null
}

const MINUTE = 60_000

/** The chosen account, all inboxes together, or the sample mailbox. */
export class Account extends Store<AccountState> {
  constructor(source: MailSource, environment: Environment) {
    super({ source, reloadCount: 0, disconnectedSince: null })
    this.effect(
      () => [this.state.source, this.state.reloadCount],
      ({ writingOptions: read }) => {
        if (!read) return
        return this.request(
          (signal) => retryUntilAborted(read, signal, environment.clock),
          (writingOptions) => this.set({ writingOptions }),
          () => {},
        )
      },
    )
    // All that is shown tells its times on the clock of where it was read.
    this.effect(
      () => [],
      () => pollWhileVisible(environment, MINUTE, () => updateTimeZone() && this.reload()),
    )
  }

  /** Goes on with another source of the same account, as after signing in again. */
  connect(source: MailSource): void {
    if (source !== this.state.source) this.set({ source, writingOptions: undefined })
  }

  reload(): void {
    this.set({ reloadCount: this.state.reloadCount + 1 })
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
export function currentScope(source: MailSource): DraftScope {
  return source.mode === 'live' ? source.draftScope : ''
}

/** The same, and the accounts of the other sign-ins. */
export function allSources(source: MailSource): LiveSource[] {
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
