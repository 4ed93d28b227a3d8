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
  /** The sender options and permissions of the account. Undefined until they have been loaded. */
  writingOptions?: WritingOptions
  /** Incremented to load the writing options again. */
  reloadCount: number
  /** When the mail server stopped responding, in milliseconds since the epoch. Null while it responds. */
  disconnectedSince: number | null
}

const TIME_ZONE_CHECK_INTERVAL_MS = 60_000
const WRITING_OPTIONS_INTERVAL_MS = 300_000
/** The page also gets the focus back whenever the user has clicked into a message. */
const MIN_UPDATE_INTERVAL_MS = 10_000

/** The selected account, the combined inbox, or the sample mailbox. */
export class Account extends Store<AccountState> {
  #updatedAt = 0

  constructor(source: MailSource, environment: Environment) {
    super({ source, reloadCount: 0, disconnectedSince: null })
    this.effect(
      () => [this.state.source, this.state.reloadCount],
      ({ writingOptions: readWritingOptions }) => {
        if (!readWritingOptions) return
        return this.request(
          (signal) => retryUntilAborted(readWritingOptions, signal, environment.clock),
          (writingOptions) => this.set({ writingOptions }),
          () => {},
        )
      },
    )
    // Senders and signatures may be changed on another computer.
    this.effect(
      () => [],
      () => pollWhileVisible(environment, WRITING_OPTIONS_INTERVAL_MS, this.#updateWritingOptions),
    )
    // Times are formatted when data is loaded. When the device has moved to another time zone, everything is loaded
    // again.
    this.effect(
      () => [],
      () => pollWhileVisible(environment, TIME_ZONE_CHECK_INTERVAL_MS, () => updateTimeZone() && this.reload()),
    )
  }

  /** Replaces the source by another one for the same account, such as after signing in again. */
  connect(source: MailSource): void {
    if (source !== this.state.source) this.set({ source, writingOptions: undefined })
  }

  reload(): void {
    this.set({ reloadCount: this.state.reloadCount + 1 })
  }

  #updateWritingOptions = async (): Promise<void> => {
    const { source, writingOptions: previous } = this.state
    if (!previous || Date.now() - this.#updatedAt < MIN_UPDATE_INTERVAL_MS) return
    this.#updatedAt = Date.now()
    const writingOptions = await source.writingOptions?.().catch(() => undefined)
    // Options that were loaded in the meantime are newer.
    if (writingOptions && this.isRunning && previous === this.state.writingOptions) this.set({ writingOptions })
  }

  async refreshWritingOptions(): Promise<WritingOptions> {
    const { source } = this.state
    if (source.mode !== 'live' || !source.writingOptions) throw new Error('Sender settings are unavailable.')
    const writingOptions = await source.writingOptions()
    if (this.isRunning && source === this.state.source) this.set({ writingOptions })
    return writingOptions
  }
}

/** Returns the sources of the selected account, or of all accounts in the combined inbox. */
export function accountSources(source: MailSource): LiveSource[] {
  if (source.mode !== 'live') return []
  return source.unified?.sources ?? [source]
}

export function accountSource(source: MailSource, scope: DraftScope): LiveSource | undefined {
  return accountSources(source).find(({ draftScope }) => draftScope === scope)
}

/** Returns the scope for everything that the page remembers about the current view. Empty in the sample mailbox. */
export function currentScope(source: MailSource): DraftScope {
  return source.mode === 'live' ? source.draftScope : ''
}

/** Returns these sources and those of all other sign-ins. */
export function allSources(source: MailSource): LiveSource[] {
  if (source.mode !== 'live') return []
  return [...new Set([...accountSources(source), ...(source.peers ?? []).map((peer) => peer.source)])]
}

/** Returns the scope of the default account, which new items are created in. Empty in the sample mailbox. */
export function workspaceScope(source: MailSource): DraftScope {
  return source.mode === 'live' ? (source.unified?.defaultSource ?? source).draftScope : ''
}

/** Returns the default account if it is one of these, and otherwise the first of them. */
export function preferDefault<Source extends LiveSource>(sources: Source[], source: MailSource): Source | undefined {
  return sources.find(({ draftScope }) => draftScope === workspaceScope(source)) ?? sources[0]
}

/** Returns the key for preferences of the default account. Also works in the sample mailbox. */
export function preferenceScope(source: MailSource): string {
  return workspaceScope(source) || `${source.username}:${source.accountName}`
}
