import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ApiRequests, ApiResponses } from '../../shared/api.ts'
import { connectionHealthKey, type HealthNotice, isForSession } from '../api/connection-health.ts'
import { connectionKey } from '../api/draft-scope.ts'
import { clearPrefetched } from '../api/prefetch.ts'
import { ApiError, apiGetJson, apiPostJson } from '../api/request.ts'
import { forgetInTabDrafts } from '../compose/in-tab-drafts.ts'
import { readInTab, writeInTab } from '../lib/browser-storage.ts'
import { retryUntilAborted } from '../lib/clock.ts'
import { errorMessage } from '../lib/error-message.ts'
import { isSecurePage, removeUrlParameter, urlParameter } from '../lib/page-url.ts'
import { Store } from '../lib/store.ts'
import {
  canLeaveMailbox,
  finishPendingWork,
  isMailboxBusy,
  waitForUnsavedWork,
  waitToLeaveMailbox,
} from '../lib/unsaved-work.ts'
import { useStore } from '../lib/use-store.ts'
import { forgetQuickReplyDrafts } from '../mail/quick-replies.ts'
import { forgetNavigationMemory, openNavigationMemory } from '../ui/navigation-memory.ts'
import { logOut, readConnections, readSession } from './connection-requests.ts'
import {
  allSessions,
  type ConnectionState,
  EMPTY_FORM,
  findSessionToJoin,
  initialState,
  isExpired,
  leavesMailbox,
  type PendingNotice,
  replacesSession,
  type SharedItem,
  type SignInPreset,
  showsAllInboxes,
  withHealthNotice,
  withListedSessions,
  withOpenedSession,
  withoutAllSessions,
  withoutSession,
} from './connection-state.ts'
import { idleChoiceLabel, idlePhase, readIdleMinutes, readLastActivity, writeIdleMinutes } from './idle-sign-out.ts'
import { type KnownMailbox, readKnownMailboxes, storeKnownMailboxes } from './known-mailboxes.ts'
import { loadAllInboxes } from './live-sources.ts'
import {
  isSameConnection,
  otherPendingSignOuts,
  type PendingSignOut,
  readPendingSignOuts,
  removePendingSignOut,
  storePendingSignOuts,
} from './pending-sign-outs.ts'
import { saveProviderSettings } from './providers/provider-settings.ts'
import { type Credentials, postSignIn, toBridgeError, waitForBrowserSignIn } from './sign-in-requests.ts'
import {
  isConnectionId,
  readStartupMailbox,
  type StartupMailbox,
  sameMailboxIdentity,
  saveStartupMailbox,
  startupAccountFor,
} from './startup-mailbox.ts'

const LAST_CONNECTION_KEY = 'tavro:active-connection'
const LAST_ACCOUNT_KEY = 'tavro:active-account'
const ALL_INBOXES_KEY = 'tavro:all-inboxes'
const SIGN_OUT_RETRY_MS = 15_000

const SIGNED_OUT = 'Signed out of every mailbox on this device.'
const SIGN_OUT_FAILED = 'Sign-out could not reach the server. Try again.'
const SESSION_NOT_SAVED =
  'You are signed in, but the server could not save your session. You will have to sign in again after closing the browser, or after 8 hours.'
const FALLBACK_OPENED =
  'The requested mailbox could not open. Another signed-in mailbox is available. Choose a connection below to retry.'
const ALL_INBOXES_FAILED = '“All inboxes” could not be opened. Reload this page and try again.'
const OPEN_FAILED = 'Your mailbox could not open. Check your connection or sign in again.'

/**
 * Manages the mailboxes that this browser is signed in to: signing in and out, switching, and the connection dialog.
 */
export class Connections extends Store<ConnectionState> {
  #configRequest = new AbortController()
  /** Whether the configuration was loaded when the page started, and the dialog hasn't been opened since. */
  #hasNewConfig = false
  #retryTimer: ReturnType<typeof setTimeout> | undefined
  /**
   * Opens the first mailbox later. Set if the server couldn't be reached, or if sign-outs have to be confirmed first.
   */
  #openFirstLater: (() => Promise<void>) | undefined

  constructor() {
    super(initialState(readStartupMailbox(), readPendingSignOuts(), readInTab(ALL_INBOXES_KEY) === 'true'))
  }

  /**
   * Opens the mailbox given by the URL, the startup setting or the last visit, and listens for changes of the
   * connections' health.
   */
  override start(): () => void {
    const stop = super.start()
    const signal = this.lifetime
    const onHealthNotice = (event: Event) =>
      this.#handleHealthNotice((event as CustomEvent<HealthNotice | null>).detail)
    window.addEventListener('tavro-connection-health', onHealthNotice, { signal })
    window.addEventListener('tavro-session-expired', onHealthNotice, { signal })
    window.addEventListener('online', () => this.finishSignOuts(), { signal })
    window.addEventListener('online', () => this.state.configFailed && this.loadConfig(), { signal })
    window.addEventListener('focus', this.#joinSession, { signal })
    document.addEventListener('visibilitychange', () => document.hidden || this.#joinSession(), { signal })
    this.#startSession(signal)
    return () => {
      stop()
      clearTimeout(this.#retryTimer)
      this.cancelBrowserSignIn()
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
      if (!this.state.pendingSignOuts.length) await this.#openFirstLater?.()
    } catch (error) {
      if (signal.aborted) return
      this.set({ configFailed: true, signInError: errorMessage(error, 'Connection settings are unavailable.') })
    }
  }

  /** Called when the dialog opens. Loads the configuration again, unless the page has just started with it. */
  refreshConfig(): void {
    if (!this.#hasNewConfig) this.loadConfig()
    this.#hasNewConfig = false
  }

  /** Signs in to another mailbox. The other ones stay signed in. */
  signIn(credentials: Credentials): Promise<void> {
    return this.#runExclusively('Sign-in failed.', async () => {
      const session = await this.#post('login', credentials).catch((error) => {
        throw credentials.provider?.network === 'loopback' ? toBridgeError(error) : error
      })
      saveProviderSettings(session.username, session.customProvider)
      this.#handleSignedIn(session)
      // The new mailbox is already open. If this fails, the list of the others is updated later.
      await this.#refreshConnections().catch(() => {})
    })
  }

  /** Opens the mail server's sign-in page, which redirects back with the connection in the URL. */
  signInWithBrowser(request: Pick<Credentials, 'serverId' | 'remember'>): Promise<void> {
    return this.#runExclusively('Sign-in failed.', async () => {
      const response = await this.#post('oauth/start', request)
      if ('external' in response) return this.#completeBrowserSignIn(response.ticket)
      if (!response.url) throw new Error('The server did not provide a sign-in page.')
      location.assign(response.url)
    })
  }

  /** Cancels the sign-in that was started in the system's browser. */
  cancelBrowserSignIn(): void {
    this.state.browserSignIn?.abort()
  }

  /** Waits for the sign-in in the system's browser, which the desktop app has opened. */
  async #completeBrowserSignIn(ticket: string | undefined): Promise<void> {
    if (!ticket) throw new Error('Browser sign-in could not start.')
    const controller = new AbortController()
    this.set({ browserSignIn: controller })
    try {
      this.#handleSignedIn(await waitForBrowserSignIn(ticket, controller.signal))
    } catch (error) {
      apiPostJson('oauth/cancel', { ticket }).catch(() => {})
      throw controller.signal.aborted ? new Error('Browser sign-in cancelled.') : error
    } finally {
      this.set({ browserSignIn: null })
    }
    await this.#refreshConnections().catch(() => {})
  }

  /** Switches to another connection. If it has expired, opens the sign-in form. */
  async openConnection(session: PublicSession): Promise<void> {
    if (this.state.busy) return
    if (isExpired(this.state, session)) return this.add('connections', session)
    await this.#runExclusively('This connection could not open.', async () => {
      if (!(await finishPendingWork())) return
      this.#activateSession(await readSession(session.connectionId))
      this.set({ dialogOpen: false, allInboxes: false })
    })
  }

  async chooseAccount(accountId: string): Promise<void> {
    if (!(await finishPendingWork())) return
    this.set({ accountId, allInboxes: false })
    this.#saveAccount()
  }

  async showAllInboxes(): Promise<void> {
    if (!(await finishPendingWork())) return
    try {
      await loadAllInboxes()
      this.set({ allInboxes: true })
      this.#refreshOtherAccounts()
    } catch {
      this.set({ connectionError: ALL_INBOXES_FAILED, dialogOpen: true })
    }
  }

  /**
   * Handles a clicked notification. If a workspace is open or suspended, that workspace opens the item once there is no
   * unsaved work.
   */
  openNotice(session: PublicSession, target: PendingNotice['target']): void {
    this.set({ notice: { session, target } })
    const { active, suspended } = this.state
    if (!active && !suspended) this.openNoticeMailbox()
  }

  /** Opens a shared item. The accounts are reloaded first, because the item may be in a new one. */
  async openShared(session: PublicSession, item: SharedItem): Promise<void> {
    await this.refreshAccounts(session)
    const key = connectionHealthKey(session)
    const updated = allSessions(this.state).find((one) => connectionHealthKey(one) === key)
    if (!updated || !sharedAccounts(updated, item).some(({ id }) => id === item.accountId))
      throw new Error('This item was not found. It may no longer be shared with you.')
    this.openNotice(updated, item)
  }

  async openNoticeMailbox(): Promise<void> {
    const { notice } = this.state
    if (!notice || this.state.busy || !(await finishPendingWork())) return
    const key = connectionHealthKey(notice.session)
    const session = allSessions(this.state).find((one) => connectionHealthKey(one) === key)
    if (!session || isExpired(this.state, session)) return this.clearNotice()
    this.set({ allInboxes: false, dialogOpen: false })
    const { target } = notice
    // Calendar reminders aren't tied to the selected mail account.
    this.#activateSession(session, 'kind' in target ? undefined : target.accountId)
  }

  clearNotice(): void {
    this.set({ notice: null })
  }

  /** Reloads the accounts of a connection, because others may have shared something with the user or stopped that. */
  async refreshAccounts(session: PublicSession): Promise<void> {
    try {
      await readSession(session.connectionId)
      await waitForUnsavedWork()
      // A new account must not switch the user from a single inbox to the combined ones.
      if (!this.state.starting && !showsAllInboxes(this.state)) this.set({ allInboxes: false })
      await this.#refreshConnections()
    } catch {
      // Repeated with the next sharing update or visit.
    }
  }

  /** All inboxes also include the groups that the user has joined with another mailbox than the active one. */
  async #refreshOtherAccounts(): Promise<void> {
    const { active, sessions } = this.state
    const others = sessions.filter((session) => session !== active && !isExpired(this.state, session))
    await Promise.allSettled(others.map(({ connectionId }) => readSession(connectionId)))
    if (others.length) await this.#refreshConnections().catch(() => {})
  }

  /** Reloads the list of connections. */
  async refresh(): Promise<void> {
    if (!this.state.active) return
    await this.#refreshConnections().catch(() =>
      this.set({ signInError: 'Saved connections could not refresh. Try again.' }),
    )
  }

  async signOut(): Promise<void> {
    const session = this.state.active
    if (!session) return
    await this.#runExclusively(SIGN_OUT_FAILED, async () => {
      await logOut(session).catch(() => {
        throw new Error(SIGN_OUT_FAILED)
      })
      forgetNavigationMemory(session.serverId, session.username)
      storeKnownMailboxes(readKnownMailboxes().filter((known) => !replacesSession(known, session)))
      clearPrefetched()
      discardUnsentText(session)
      const { startupMailbox } = this.state
      if (startupMailbox && sameMailboxIdentity(startupMailbox, session)) this.chooseStartupMailbox(null)
      const newState = withoutSession(this.state, session)
      this.set({ ...newState, dialogOpen: newState.sessions.length > 0 || isSecurePage() })
    })
  }

  /** Signs out of all mailboxes on this device, either manually or after the configured time without activity. */
  async signOutAll(isManual = false): Promise<void> {
    const sessions = allSessions(this.state)
    if (!sessions.length) return
    if (isManual && !(await finishPendingWork())) return
    clearPrefetched()
    storeKnownMailboxes([])
    const minutes = isManual ? 0 : readIdleMinutes()
    for (const { serverId, username } of sessions) {
      forgetNavigationMemory(serverId, username)
      // After an automatic sign-out, unsaved text is kept for the next sign-in.
      if (isManual) discardUnsentText({ serverId, username })
    }
    this.set({ ...withoutAllSessions(this.state), idleNotice: minutes ? idleNoticeText(minutes) : SIGNED_OUT })
    storePendingSignOuts(this.state.pendingSignOuts)
    await this.finishSignOuts(sessions)
  }

  /** Retries the sign-outs that the server hasn't confirmed. Returns true if none is left. */
  async finishSignOuts(sessions?: PublicSession[]): Promise<boolean> {
    const ownSignOuts = this.state.pendingSignOuts
    const pendingSignOuts = sessions ? ownSignOuts : [...ownSignOuts, ...otherPendingSignOuts(ownSignOuts)]
    if (!pendingSignOuts.length) return true
    clearTimeout(this.#retryTimer)
    this.set({ connectionError: '', pendingSignOuts })
    const currentSessions = sessions ?? (await readConnections().catch(() => null))
    if (currentSessions)
      await Promise.all(pendingSignOuts.map((pending) => this.#finishSignOut(pending, currentSessions)))
    const isDone = this.state.pendingSignOuts.length === 0
    this.set({ connectionError: isDone ? '' : SIGN_OUT_FAILED })
    if (!isDone) this.#retryTimer = setTimeout(() => this.finishSignOuts(), SIGN_OUT_RETRY_MS)
    else if (currentSessions?.some((session) => !pendingSignOuts.some((one) => isSameConnection(one, session))))
      await this.#openFirstLater?.()
    return isDone
  }

  openDialog(): void {
    this.set({ dialogOpen: true })
    this.refresh()
  }

  closeDialog(): void {
    this.set({ dialogOpen: false, adding: null })
  }

  /** Opens the sign-in form for another mailbox or for an expired one. `from` is where its back button leads. */
  add(from: 'connections' | 'settings', preset: SignInPreset = EMPTY_FORM): void {
    const { serverId, username, isInterruption } = preset
    this.set({ adding: from, form: { serverId, username, isInterruption }, signInError: '', dialogOpen: true })
  }

  stopAdding(): void {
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

  /** Runs a sign-in, sign-out or switch, unless another one is running, and shows its error. */
  async #runExclusively(fallback: string, task: () => Promise<void>): Promise<void> {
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

  async #startSession(signal: AbortSignal): Promise<void> {
    if (this.state.pendingSignOuts.length) {
      this.set({ idleNotice: SIGNED_OUT })
      // The page may have requested the session before it is signed out.
      clearPrefetched()
    }
    const allInboxes = this.state.allInboxes && loadAllInboxes().catch(() => {})
    // After signing out, no mail may appear again, even if the server missed the sign-out.
    if (await this.finishSignOuts()) await this.#openFirst(signal)
    else this.#openFirstLater = () => this.#openFirst(signal)
    await allInboxes
    if (signal.aborted) return
    this.#applyProviderParameter()
    this.set({ starting: false })
  }

  async #openFirst(signal: AbortSignal): Promise<void> {
    this.#openFirstLater = undefined
    const urlConnectionId = urlParameter('connectionId')
    const startup = urlConnectionId === null ? this.state.startupMailbox : null
    const preferredId = urlConnectionId ?? startup?.connectionId ?? readInTab(LAST_CONNECTION_KEY)
    const isRequested = urlConnectionId !== null || startup !== null
    let openedSession: PublicSession | null = null
    // If the user signs in to another mailbox in the meantime, that one stays open.
    const isSuperseded = () => signal.aborted || this.state.active !== openedSession
    try {
      const { session, isFallback } = await readPreferredSession(
        isConnectionId(preferredId) ? preferredId : undefined,
        signal,
      )
      if (isSuperseded()) return
      // Somebody else's account, if the user was viewing one that is shared with them.
      const lastAccount = session.accounts.find(({ id }) => id === readInTab(LAST_ACCOUNT_KEY))
      const isLast = !isRequested && session.connectionId === preferredId
      this.#activateSession(session, isLast ? lastAccount?.id : startupAccountFor(startup, session))
      openedSession = this.state.active
      const warning = urlConnectionId !== null && session.notRemembered ? SESSION_NOT_SAVED : ''
      const connectionError = isFallback && isRequested ? FALLBACK_OPENED : warning
      this.set({ connectionError, dialogOpen: connectionError !== '' })
      if (this.state.allInboxes) {
        await this.#refreshConnections(signal)
        this.#refreshOtherAccounts()
        return
      }
      // The first mailbox is usable while the list of the others is still loading.
      const listOthers = async () => (isSuperseded() ? undefined : this.#refreshConnections(signal))
      retryUntilAborted(listOthers, signal).catch(() => {})
    } catch (error) {
      if (isSuperseded()) return
      const isConnecting = urlParameter('connect') === '1'
      const { status, code } = error instanceof ApiError ? error : {}
      const isSignedOut = status === 401 || (code === 'NOT_CONFIGURED' && !isConnecting)
      if (isSignedOut && !isRequested) {
        if (this.state.starting && isSecurePage()) await this.#loadFirstConfig()
        return this.set({ dialogOpen: isConnecting })
      }
      if (!isSignedOut && !this.state.active) this.#openFirstLater = () => this.#openFirst(signal)
      const { serverId, username } = startup ?? EMPTY_FORM
      this.set({ connectionError: OPEN_FAILED, dialogOpen: true, form: { serverId, username } })
    }
  }

  /** Loads the configuration before the dialog opens, so that the dialog appears together with the sign-in form. */
  async #loadFirstConfig(): Promise<void> {
    await this.loadConfig()
    this.#hasNewConfig = true
  }

  /** Opens the sign-in form for the provider given in the URL, if any. */
  #applyProviderParameter(): void {
    const serverId = urlParameter('provider')
    if (!serverId) return
    removeUrlParameter('provider')
    if (this.state.active) this.add('connections', { serverId, username: '' })
    else if (!this.state.form.serverId) this.set({ form: { serverId, username: '' } })
  }

  #activateSession(session: PublicSession, accountId?: string): void {
    this.#openFirstLater = undefined
    const savedAccountId = accountMemory(session).saved?.accountId
    const account = accountId ?? session.accounts.find(({ id }) => id === savedAccountId)?.id
    this.set(withOpenedSession(this.state, session, account))
    this.#saveAccount()
    removeUrlParameter('connectionId')
    writeInTab(LAST_CONNECTION_KEY, session.connectionId)
    // `keepSettings` may have changed it.
    const startupMailbox = readStartupMailbox()
    this.set({ startupMailbox })
    const { connectionId } = session
    // The startup mailbox now has another connection, because the user signed in to it again.
    if (startupMailbox && startupMailbox.connectionId !== connectionId && sameMailboxIdentity(startupMailbox, session))
      this.chooseStartupMailbox({ ...startupMailbox, connectionId })
  }

  #handleSignedIn(session: PublicSession): void {
    const { active, accountId, sessions } = this.state
    const isRenewed = sessions.some((one) => isExpired(this.state, one) && sameMailboxIdentity(one, session))
    // Another active mailbox would close what the user is writing.
    if (active && isRenewed && isMailboxBusy())
      this.set({ ...withOpenedSession(this.state, session), active, accountId })
    else this.#activateSession(session)
    const connectionError = session.notRemembered ? SESSION_NOT_SAVED : ''
    this.set({ connectionError, dialogOpen: connectionError !== '' })
  }

  #saveAccount(): void {
    const { active, accountId } = this.state
    if (!active) return
    accountMemory(active).save({ accountId })
    writeInTab(LAST_ACCOUNT_KEY, accountId)
  }

  async #refreshConnections(signal?: AbortSignal): Promise<void> {
    const { active } = this.state
    const items = await readConnections(signal)
    // A list requested before a sign-in or sign-out would undo it.
    if (signal?.aborted || this.state.active !== active) return
    const state = withListedSessions(this.state, items)
    // Something is open there. Even if it is saved, the user may want to finish it, for example from another address.
    if (leavesMailbox(this.state, state) && !canLeaveMailbox()) {
      waitToLeaveMailbox()
        .then(() => this.#refreshConnections(signal))
        .catch(() => {})
      return
    }
    this.set(state)
    this.#reportMissing(items)
  }

  /**
   * Asks the user to sign in again to mailboxes whose sign-in has ended while Tavro was closed. Nobody would notice that
   * their mail is missing.
   */
  #reportMissing(items: PublicSession[]): void {
    const stored = readKnownMailboxes()
    // Someone else may use this browser now.
    const known = stored.some((one) => items.some((item) => sameMailboxIdentity(item, one))) ? stored : []
    // After all sign-ins have ended, the next one gets the connection of the first mailbox, whichever it is for.
    const isIn = (mailboxes: KnownMailbox[], one: KnownMailbox) =>
      mailboxes.some((other) => sameMailboxIdentity(other, one))
    const missing = known.filter((one) => !isIn(this.state.sessions, one))
    // They are reported after the next start.
    if (missing.length && isMailboxBusy()) return
    storeKnownMailboxes([
      ...items.filter(({ remember }) => remember),
      ...known.filter((one) => !isIn([...items, ...missing], one)),
    ])
    if (!missing[0]) return
    this.add('connections', missing[0])
    const names = new Intl.ListFormat('en').format(missing.map(({ username }) => username))
    this.set({ connectionError: `Sign in again to see the mail of ${names}.` })
  }

  #handleHealthNotice(notice: HealthNotice | null): void {
    if (!notice) return
    // Another tab has already signed out because of inactivity.
    const isIdle = idlePhase(Date.now(), readLastActivity(), readIdleMinutes()).name === 'expired'
    if (!notice.status && isIdle && this.state.sessions.length) return void this.signOutAll()
    const expiredSessions = notice.status
      ? []
      : allSessions(this.state).filter((session) => isForSession(notice, session))
    for (const { serverId, username } of expiredSessions) forgetNavigationMemory(serverId, username)
    const state = withHealthNotice(this.state, notice, isMailboxBusy())
    const hasChanged = state !== this.state
    this.set(state)
    if (notice.isWrite && isMailboxBusy()) this.#askToSignInAgain(notice)
    if (hasChanged && !notice.status) this.#joinSession()
  }

  /** The user may be writing in another mailbox than the active one, which stays open meanwhile. */
  #askToSignInAgain(notice: HealthNotice): void {
    const session = this.state.active && allSessions(this.state).find((one) => isForSession(notice, one))
    if (!session) return
    this.add('connections', { ...session, isInterruption: true })
    this.set({ connectionError: `Sign in again to save your changes in ${session.username}.` })
  }

  /** Joins a session that was signed in from another tab. Suspended work continues with it. */
  #joinSession = async (): Promise<void> => {
    if (this.state.active) return this.#joinRenewedSessions()
    const canJoin = () => {
      const { active, busy, starting, pendingSignOuts } = this.state
      return !active && !busy && !starting && pendingSignOuts.length === 0
    }
    if (!canJoin()) return
    const items = await readConnections().catch(() => [])
    if (!canJoin()) return
    const session = findSessionToJoin(this.state, items)
    if (!session) return
    this.#activateSession(session)
    this.set({ ...withListedSessions(this.state, items), dialogOpen: false })
  }

  /** Replaces expired sessions by those that were signed in from another tab, while all inboxes are shown. */
  async #joinRenewedSessions(): Promise<void> {
    const { busy, starting } = this.state
    const hasExpired = allSessions(this.state).some((one) => isExpired(this.state, one))
    if (busy || starting || !showsAllInboxes(this.state) || !hasExpired) return
    await this.#refreshConnections().catch(() => {})
  }

  async #post<Route extends 'login' | 'oauth/start'>(
    route: Route,
    request: ApiRequests[Route],
  ): Promise<ApiResponses[Route]> {
    if (!(await this.finishSignOuts())) throw new Error(SIGN_OUT_FAILED)
    const { active, sessions } = this.state
    const existing = [...(active ? [active] : []), ...sessions].find((session) => !isExpired(this.state, session))
    return postSignIn(route, request, existing)
  }

  async #finishSignOut(pending: PendingSignOut, currentSessions: PublicSession[]): Promise<void> {
    const session = currentSessions.find((one) => isSameConnection(pending, one))
    try {
      if (session) await logOut(session)
    } catch {
      return
    }
    this.set({ pendingSignOuts: this.state.pendingSignOuts.filter((one) => !isSameConnection(pending, one)) })
    removePendingSignOut(pending)
  }
}

export function useConnections(connections: Connections): ConnectionState {
  return useStore(connections, (state) => state)
}

/**
 * Loads the session of the given connection. If that isn't available, loads another one, so that the user isn't left
 * without mail.
 */
async function readPreferredSession(connectionId: string | undefined, signal: AbortSignal) {
  try {
    return { session: await readSession(connectionId, signal), isFallback: false }
  } catch (error) {
    if (!connectionId || !(error instanceof ApiError) || ![401, 502, 503, 504].includes(error.status)) throw error
    return { session: await readSession(undefined, signal), isFallback: true }
  }
}

/** Remembers which account of a mailbox was viewed last. */
function accountMemory(session: PublicSession) {
  return openNavigationMemory<{ accountId: string }>(connectionKey(session), 'connection')
}

function idleNoticeText(minutes: number): string {
  return `You were signed out ${idleChoiceLabel(minutes).toLowerCase()} without activity. Sign in again to continue.`
}

function saveError(setting: string): string {
  return `This browser could not save the ${setting}. Your previous choice is unchanged.`
}

/** Discards unsent text, so that the next user of this browser can't see it. */
function discardUnsentText(mailbox: Pick<PublicSession, 'serverId' | 'username'>): void {
  forgetInTabDrafts(mailbox.serverId, mailbox.username)
  forgetQuickReplyDrafts(connectionKey(mailbox))
}

function sharedAccounts(session: PublicSession, { objectType }: SharedItem): { id: string }[] {
  if (objectType === 'FileNode') return session.fileAccounts
  return objectType === 'Calendar' ? session.calendarAccounts : session.contactAccounts
}
