import type { PublicSession } from '../../shared/accounts/session.ts'
import { apiGetJson } from '../api/request.ts'
import { readInTab, writeInTab } from '../lib/browser-storage.ts'
import { errorMessage } from '../lib/error-message.ts'
import { removeUrlParameter } from '../lib/page-url.ts'
import { Store } from '../lib/store.ts'
import {
  canLeaveMailbox,
  finishPendingWork,
  isMailboxBusy,
  waitForUnsavedWork,
  waitToLeaveMailbox,
} from '../lib/unsaved-work.ts'
import { useStore } from '../lib/use-store.ts'
import { forgetPlaceInAllInboxes } from '../ui/navigation-memory.ts'
import { readConnections, readSession } from './connection-requests.ts'
import {
  type ConnectionState,
  EMPTY_FORM,
  initialState,
  isExpired,
  leavesMailbox,
  type SignInPreset,
  showsAllInboxes,
  withListedSessions,
  withOpenedSession,
} from './connection-state.ts'
import { openFirstMailbox } from './first-mailbox.ts'
import { writeIdleMinutes } from './idle-sign-out.ts'
import { type KnownMailbox, readKnownMailboxes, storeKnownMailboxes } from './known-mailboxes.ts'
import { lastAccountOf, saveLastAccount, saveLastConnection } from './last-mailbox.ts'
import { loadAllInboxes } from './live-sources.ts'
import { readPendingSignOuts } from './pending-sign-outs.ts'
import { followSessions } from './session-changes.ts'
import { cancelBrowserSignIn } from './sign-in.ts'
import { hasServer } from './sign-in-servers.ts'
import { finishSignOuts } from './sign-out.ts'
import { readStartupMailbox, type StartupMailbox, sameMailboxIdentity, saveStartupMailbox } from './startup-mailbox.ts'

const ALL_INBOXES_KEY = 'tavro:all-inboxes'
const ALL_INBOXES_FAILED = '“All inboxes” could not be opened. Reload this page and try again.'

/**
 * The mailboxes that this browser is signed in to, which of them is shown, and the connection dialog. The modules beside
 * this one sign in and out.
 */
export class Connections extends Store<ConnectionState> {
  #configRequest = new AbortController()
  /** Whether the configuration was loaded when the page started, and the dialog hasn't been opened since. */
  #hasNewConfig = false
  /** The mailboxes that the user is asked to sign in to again. */
  #missing: KnownMailbox[] = []
  /** Opens the first mailbox. Set while the server can't be reached, or while sign-outs have to be confirmed first. */
  openFirstLater: (() => Promise<void>) | undefined
  /** The timer of the next attempt to confirm sign-outs. */
  signOutRetry: ReturnType<typeof setTimeout> | undefined

  constructor() {
    super(initialState(readStartupMailbox(), readPendingSignOuts(), readInTab(ALL_INBOXES_KEY) === 'true'))
  }

  /** Opens the first mailbox, and keeps the state up to date. */
  override start(): () => void {
    const stop = super.start()
    const signal = this.lifetime
    followSessions(this)
    window.addEventListener('online', () => finishSignOuts(this), { signal })
    window.addEventListener('online', () => this.state.configFailed && this.loadConfig(), { signal })
    openFirstMailbox(this)
    return () => {
      stop()
      clearTimeout(this.signOutRetry)
      cancelBrowserSignIn(this)
    }
  }

  /** Loads the public configuration with the available mail servers. */
  async loadConfig(): Promise<void> {
    this.#configRequest.abort()
    this.#configRequest = new AbortController()
    const { signal } = this.#configRequest
    this.set({ config: null, configFailed: false, signInError: '' })
    try {
      const config = await apiGetJson('config', { signal })
      if (signal.aborted) return
      this.set({ config })
      if (!this.state.pendingSignOuts.length) await this.openFirstLater?.()
    } catch (error) {
      if (signal.aborted) return
      this.set({ configFailed: true, signInError: errorMessage(error, 'Connection settings are unavailable.') })
    }
  }

  /** Loads the configuration before the dialog opens, so that the dialog appears together with the sign-in form. */
  async loadFirstConfig(): Promise<void> {
    await this.loadConfig()
    this.#hasNewConfig = true
  }

  /** Called when the dialog opens. Loads the configuration again, unless the page has just started with it. */
  refreshConfig(): void {
    if (!this.#hasNewConfig) this.loadConfig()
    this.#hasNewConfig = false
  }

  /** Runs a sign-in, sign-out or switch, unless another one is running, and shows its error. */
  async runExclusively(fallback: string, task: () => Promise<void>): Promise<void> {
    if (this.state.busy) return
    this.set({ busy: true, signInError: '' })
    try {
      await task()
    } catch (error) {
      this.set({ signInError: errorMessage(error, fallback) })
    } finally {
      this.set({ busy: false })
    }
  }

  /** Switches to another connection. If it has expired, opens the sign-in form. */
  async openConnection(session: PublicSession): Promise<void> {
    if (this.state.busy) return
    if (isExpired(this.state, session)) return this.add('connections', session)
    await this.runExclusively('This connection could not open.', async () => {
      if (!(await finishPendingWork())) return
      this.activateSession(await readSession(session.connectionId))
      this.set({ dialogOpen: false, allInboxes: false })
    })
  }

  /** Shows the mail of a connection. Without `accountId`, it is the account that was shown last. */
  activateSession(session: PublicSession, accountId?: string): void {
    this.openFirstLater = undefined
    const lastAccountId = lastAccountOf(session)
    const account = accountId ?? session.accounts.find(({ id }) => id === lastAccountId)?.id
    this.set(withOpenedSession(this.state, session, account))
    saveLastAccount(this.state.active!, this.state.accountId)
    removeUrlParameter('connectionId')
    saveLastConnection(session)
    // `keepSettings` may have changed it.
    const startupMailbox = readStartupMailbox()
    this.set({ startupMailbox })
    const { connectionId } = session
    // The startup mailbox now has another connection, because the user signed in to it again.
    if (startupMailbox && startupMailbox.connectionId !== connectionId && sameMailboxIdentity(startupMailbox, session))
      this.chooseStartupMailbox({ ...startupMailbox, connectionId })
  }

  async chooseAccount(accountId: string): Promise<void> {
    if (!(await finishPendingWork())) return
    this.set({ accountId, allInboxes: false })
    if (this.state.active) saveLastAccount(this.state.active, accountId)
  }

  async showAllInboxes(): Promise<void> {
    if (!(await finishPendingWork())) return
    try {
      await loadAllInboxes()
      // The user has chosen it among the folders, so it opens even if they have left another one open there.
      forgetPlaceInAllInboxes()
      this.set({ allInboxes: true })
      this.refreshOtherAccounts()
    } catch {
      this.set({ connectionError: ALL_INBOXES_FAILED, dialogOpen: true })
    }
  }

  /** Reloads the list of connections, and shows if that fails. */
  async refresh(): Promise<void> {
    if (!this.state.active) return
    await this.refreshConnections().catch(() =>
      this.set({ signInError: 'Saved connections could not refresh. Try again.' }),
    )
  }

  /** Reloads the list of connections. */
  async refreshConnections(signal?: AbortSignal): Promise<void> {
    const { active } = this.state
    const items = await readConnections(signal)
    // A list requested before a sign-in or sign-out would undo it.
    if (signal?.aborted || this.state.active !== active) return
    const state = withListedSessions(this.state, items)
    // Something is open there. Even if it is saved, the user may want to finish it, for example from another address.
    if (leavesMailbox(this.state, state) && !canLeaveMailbox()) {
      waitToLeaveMailbox()
        .then(() => this.refreshConnections(signal))
        .catch(() => {})
      return
    }
    this.set(state)
    await this.#reportMissing(items)
  }

  /**
   * Asks the user to sign in again to mailboxes whose sign-in has ended while Tavro was closed. Nobody would notice that
   * their mail is missing.
   */
  async #reportMissing(items: PublicSession[]): Promise<void> {
    const stored = readKnownMailboxes()
    // Someone else may use this browser now.
    const known = stored.some((one) => items.some((item) => sameMailboxIdentity(item, one))) ? stored : []
    const isMissing = (one: KnownMailbox) => !isIn(this.state.sessions, one)
    // Loading it again would reset the sign-in form.
    if (known.some(isMissing) && !this.state.config) await this.loadFirstConfig()
    const { config, adding } = this.state
    const available = known.filter((one) => !isMissing(one) || !config || hasServer(config, one.serverId))
    const missing = available.filter(isMissing)
    // They are reported later.
    if (missing.length && (isMailboxBusy() || adding)) return
    storeKnownMailboxes([...items.filter(({ remember }) => remember), ...available.filter((one) => !isIn(items, one))])
    this.#missing = missing
    if (!missing[0]) return
    this.add('connections', missing[0])
    const names = new Intl.ListFormat('en').format(missing.map(({ username }) => username))
    this.set({ connectionError: `Sign in again to see the mail of ${names}.` })
  }

  /** Called when the user closes the form. They don't want to be asked again. */
  #forgetMissing(): void {
    if (this.#missing.length) storeKnownMailboxes(readKnownMailboxes().filter((one) => !isIn(this.#missing, one)))
    this.#missing = []
  }

  /** Reloads the accounts of a connection, because others may have shared something with the user or stopped that. */
  async refreshAccounts(session: PublicSession): Promise<void> {
    try {
      await readSession(session.connectionId)
      await waitForUnsavedWork()
      // A new account must not switch the user from a single inbox to the combined ones.
      if (!this.state.starting && !showsAllInboxes(this.state)) this.set({ allInboxes: false })
      await this.refreshConnections()
    } catch {
      // Repeated with the next sharing update or visit.
    }
  }

  /** All inboxes also include the groups that the user has joined with another mailbox than the active one. */
  async refreshOtherAccounts(): Promise<void> {
    const { active, sessions } = this.state
    const others = sessions.filter((session) => session !== active && !isExpired(this.state, session))
    await Promise.allSettled(others.map(({ connectionId }) => readSession(connectionId)))
    if (others.length) await this.refreshConnections().catch(() => {})
  }

  openDialog(): void {
    this.set({ dialogOpen: true })
    this.refresh()
  }

  closeDialog(): void {
    this.#forgetMissing()
    this.set({ dialogOpen: false, adding: null })
  }

  /** Opens the sign-in form for another mailbox or for an expired one. `from` is where its back button leads. */
  add(from: 'connections' | 'settings', preset: SignInPreset = EMPTY_FORM): void {
    const { serverId, username, isInterruption } = preset
    this.set({ adding: from, form: { serverId, username, isInterruption }, signInError: '', dialogOpen: true })
  }

  stopAdding(): void {
    this.#forgetMissing()
    this.set({ adding: null, signInError: '', dialogOpen: this.state.adding !== 'settings' })
  }

  clearSignInError(): void {
    if (this.state.signInError) this.set({ signInError: '' })
  }

  chooseStartupMailbox(startupMailbox: StartupMailbox | null): void {
    if (saveStartupMailbox(startupMailbox)) this.set({ startupMailbox, startupError: '' })
    else this.set({ startupError: saveError('startup mailbox') })
  }

  chooseIdleMinutes(minutes: number): void {
    try {
      writeIdleMinutes(minutes)
      this.set({ startupError: '' })
    } catch {
      this.set({ startupError: saveError('sign-out setting') })
    }
  }

  override set(change: Partial<ConnectionState>): void {
    const { allInboxes } = this.state
    if (change.allInboxes !== undefined && change.allInboxes !== allInboxes)
      writeInTab(ALL_INBOXES_KEY, String(change.allInboxes))
    super.set(change)
  }
}

/**
 * Doesn't compare the connections: after all sign-ins have ended, the next one gets that of the first mailbox, whichever
 * it is for.
 */
function isIn(mailboxes: KnownMailbox[], one: KnownMailbox): boolean {
  return mailboxes.some((other) => sameMailboxIdentity(other, one))
}

export function useConnections(connections: Connections): ConnectionState {
  return useStore(connections, (state) => state)
}

function saveError(setting: string): string {
  return `This browser could not save the ${setting}. Your previous choice is unchanged.`
}
