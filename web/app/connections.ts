import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ApiResponses, ApiRequests } from '../../shared/api.ts'
import { isForSession, connectionHealthKey, type HealthNotice } from '../api/connection-health.ts'
import { connectionKey } from '../api/draft-scope.ts'
import { clearPrefetched } from '../api/prefetch.ts'
import { ApiError, apiGetJson, apiPostJson } from '../api/request.ts'
import { forgetInTabDrafts } from '../compose/in-tab-drafts.ts'
import { readStored, writeStored } from '../lib/browser-storage.ts'
import { retryUntilAborted } from '../lib/clock.ts'
import { finishPendingWork, isMailboxBusy, waitForUnsavedWork } from '../lib/unsaved-work.ts'
import { errorMessage } from '../lib/error-message.ts'
import { urlParameter, removeUrlParameter, isSecurePage } from '../lib/page-url.ts'
import { Store } from '../lib/store.ts'
import { useStore } from '../lib/use-store.ts'
import { forgetQuickReplyDrafts } from '../mail/quick-replies.ts'
import { forgetNavigationMemory, openNavigationMemory } from '../ui/navigation-memory.ts'
import { logOut, readConnections, readSession } from './connection-requests.ts'
import {
  type ConnectionState,
  EMPTY_FORM,
  everySession,
  initialState,
  isExpired,
  leftAll,
  listed,
  noticed,
  opened,
  type PendingNotice,
  type SharedThing,
  type SignInPreset,
  showsAllInboxes,
  signedOut,
  signInToJoin,
} from './connection-state.ts'
import { idleChoiceLabel, idlePhase, readIdleMinutes, readLastActivity, writeIdleMinutes } from './idle-sign-out.ts'
import { loadAllInboxes } from './live-sources.ts'
import {
  dropPendingSignOut,
  isSignInOf,
  keepPendingSignOuts,
  othersThan,
  type PendingSignOut,
  readPendingSignOuts,
} from './pending-sign-outs.ts'
import { saveProviderSettings } from './providers/provider-settings.ts'
import { bridgeFailure, browserSession, type Credentials, postSignIn } from './sign-in-requests.ts'
import {
  isConnectionId,
  readStartupMailbox,
  type StartupMailbox,
  sameMailboxIdentity,
  saveStartupMailbox,
  startupAccountFor,
} from './startup-mailbox.ts'

const LAST_CONNECTION_KEY = 'tavro:active-connection'
const ALL_INBOXES_KEY = 'tavro:all-inboxes'
const REPEAT_SIGN_OUT_MS = 15_000

const SIGNED_OUT = 'Signed out of every mailbox on this device.'
const NOT_SIGNED_OUT = 'Sign-out could not reach the server. Try again.'
const NOT_REMEMBERED =
  'You are signed in, but the server could not save your session. You will have to sign in again after closing the browser, or after 8 hours.'
const OTHER_OPENED =
  'The requested mailbox could not open. Another signed-in mailbox is available. Choose a connection below to retry.'
const NO_ALL_INBOXES = 'All inboxes could not be opened. Reload this page and try again.'
const NOT_OPENED = 'Your mailbox could not open. Check your connection or sign in again.'

/** The mailboxes that this browser is signed in to: the state of the page around the workspace, and what changes it. */
export class Connections extends Store<ConnectionState> {
  #configRequest = new AbortController()
  #repeat: ReturnType<typeof setTimeout> | undefined
  /** Opens the first mailbox, when the server could not be reached for that, or for a sign-out that comes before it. */
  #openLate: (() => Promise<void>) | undefined

  constructor() {
    super(initialState(readStartupMailbox(), readPendingSignOuts(), readStored(ALL_INBOXES_KEY) === 'true'))
  }

  /** Opens the mailbox that the address, the user's choice or the last visit names, and follows how connections fare. */
  override start(): () => void {
    const stop = super.start()
    const signal = this.lifetime
    const notice = (event: Event) => this.#notice((event as CustomEvent<HealthNotice | null>).detail)
    window.addEventListener('tavro-connection-health', notice, { signal })
    window.addEventListener('tavro-session-expired', notice, { signal })
    window.addEventListener('online', () => this.finishSignOuts(), { signal })
    window.addEventListener('online', () => this.state.configFailed && this.loadConfig(), { signal })
    window.addEventListener('focus', this.#join, { signal })
    document.addEventListener('visibilitychange', () => document.hidden || this.#join(), { signal })
    this.#startSession(signal)
    return () => {
      stop()
      clearTimeout(this.#repeat)
      this.cancelBrowserSignIn()
    }
  }

  /** Asks which mail servers one can sign in to. */
  async loadConfig(): Promise<void> {
    this.#configRequest.abort()
    this.#configRequest = new AbortController()
    const { signal } = this.#configRequest
    this.set({ config: null, configFailed: false, signInError: '' })
    try {
      const config = await apiGetJson('config', { signal })
      if (signal.aborted) return
      this.set({ config })
      if (!this.state.pendingSignOuts.length) await this.#openLate?.()
    } catch (error) {
      if (signal.aborted) return
      this.set({ configFailed: true, signInError: errorMessage(error, 'Connection settings are unavailable.') })
    }
  }

  /** Signs in beside the mailboxes that are open already. */
  signIn(credentials: Credentials): Promise<void> {
    return this.#alone('Sign-in failed.', async () => {
      const session = await this.#post('login', credentials).catch((error) => {
        throw credentials.provider?.network === 'loopback' ? bridgeFailure(error) : error
      })
      saveProviderSettings(session.username, session.customProvider)
      this.#signedIn(session)
      // The new mailbox is open; the others can be listed at the next occasion.
      await this.#refreshConnections().catch(() => {})
    })
  }

  /** Leaves for the mail server's own sign-in page, which comes back with the connection in the address. */
  signInWithBrowser(choice: Pick<Credentials, 'serverId' | 'remember'>): Promise<void> {
    return this.#alone('Sign-in failed.', async () => {
      const started = await this.#post('oauth/start', choice)
      if ('external' in started) return this.#finishInBrowser(started.ticket)
      if (!started.url) throw new Error('The server did not provide a sign-in page.')
      location.assign(started.url)
    })
  }

  /** Gives up the sign-in that waits for the system's browser. */
  cancelBrowserSignIn(): void {
    this.state.browserSignIn?.abort()
  }

  /** The desktop application has opened the sign-in page in the system's browser. */
  async #finishInBrowser(ticket: string | undefined): Promise<void> {
    if (!ticket) throw new Error('Browser sign-in could not start.')
    const cancel = new AbortController()
    this.set({ browserSignIn: cancel })
    try {
      this.#signedIn(await browserSession(ticket, cancel.signal))
    } catch (error) {
      apiPostJson('oauth/cancel', { ticket }).catch(() => {})
      throw cancel.signal.aborted ? new Error('Browser sign-in cancelled.') : error
    } finally {
      this.set({ browserSignIn: null })
    }
    await this.#refreshConnections().catch(() => {})
  }

  /** Shows the mailbox of another connection, or asks to sign in to it again. */
  async openConnection(session: PublicSession): Promise<void> {
    if (this.state.busy) return
    if (isExpired(this.state, session)) return this.add('connections', session)
    await this.#alone('This connection could not open.', async () => {
      if (!(await finishPendingWork())) return
      this.#activateSession(await readSession(session.connectionId))
      this.set({ dialogOpen: false, allInboxes: false })
    })
  }

  async chooseAccount(accountId: string): Promise<void> {
    if (!(await finishPendingWork())) return
    this.set({ accountId, allInboxes: false })
    this.#rememberAccount()
  }

  async showAllInboxes(): Promise<void> {
    if (!(await finishPendingWork())) return
    try {
      await loadAllInboxes()
      this.set({ allInboxes: true })
    } catch {
      this.set({ connectionError: NO_ALL_INBOXES, dialogOpen: true })
    }
  }

  /**
   * A notification was clicked. What is being worked on comes first, also while it waits for a new sign-in: the workspace
   * says when it is done.
   */
  openNotice(session: PublicSession, target: PendingNotice['target']): void {
    this.set({ notice: { session, target } })
    const { active, waiting } = this.state
    if (!active && !waiting) this.showMailboxOfNotice()
  }

  /** The same for what somebody has shared: the mail server is asked first which accounts there are by now. */
  async openShared(session: PublicSession, thing: SharedThing): Promise<void> {
    await this.renew(session)
    const key = connectionHealthKey(session)
    const renewed = everySession(this.state).find((one) => connectionHealthKey(one) === key)
    if (!renewed || !sharedAccounts(renewed, thing).some(({ id }) => id === thing.accountId))
      throw new Error('This could not be found. Perhaps it is no longer shared with you.')
    this.openNotice(renewed, thing)
  }

  async showMailboxOfNotice(): Promise<void> {
    const { notice } = this.state
    if (!notice || this.state.busy || !(await finishPendingWork())) return
    const wanted = connectionHealthKey(notice.session)
    const session = everySession(this.state).find((one) => connectionHealthKey(one) === wanted)
    if (!session || isExpired(this.state, session)) return this.noticeOpened()
    this.set({ allInboxes: false, dialogOpen: false })
    const { target } = notice
    // Reminders belong to the whole sign-in.
    this.#activateSession(session, 'kind' in target ? undefined : target.accountId)
  }

  noticeOpened(): void {
    this.set({ notice: null })
  }

  /** Has a connection look again whose accounts are open to it: others may have shared something. */
  async renew(session: PublicSession): Promise<void> {
    try {
      await readSession(session.connectionId)
      // Where several inboxes become one the page begins anew; where one becomes several it goes on.
      await waitForUnsavedWork()
      if (!this.state.starting && !showsAllInboxes(this.state)) this.set({ allInboxes: false })
      await this.#refreshConnections()
    } catch {
      // The next update, and the next visit, ask again.
    }
  }

  /** Asks the server again which connections there are. */
  async refresh(): Promise<void> {
    if (!this.state.active) return
    await this.#refreshConnections().catch(() =>
      this.set({ signInError: 'Saved connections could not refresh. Try again.' }),
    )
  }

  async signOut(): Promise<void> {
    const session = this.state.active
    if (!session) return
    await this.#alone(NOT_SIGNED_OUT, async () => {
      await logOut(session).catch(() => {
        throw new Error(NOT_SIGNED_OUT)
      })
      forgetNavigationMemory(session.serverId, session.username)
      clearPrefetched()
      forgetUnsentText(session)
      const { startupMailbox } = this.state
      if (startupMailbox && sameMailboxIdentity(startupMailbox, session)) this.chooseStartupMailbox(null)
      const left = signedOut(this.state, session)
      this.set({ ...left, dialogOpen: left.sessions.length > 0 || isSecurePage() })
    })
  }

  /** Signs out everybody on this device: because the user said so, or because nobody was there for the chosen time. */
  async signOutAll(manual = false): Promise<void> {
    const sessions = everySession(this.state)
    if (!sessions.length) return
    if (manual && !(await finishPendingWork())) return
    clearPrefetched()
    const minutes = manual ? 0 : readIdleMinutes()
    for (const { serverId, username } of sessions) {
      forgetNavigationMemory(serverId, username)
      // Who only went away finds the text that was not saved yet when signing in again.
      if (manual) forgetUnsentText({ serverId, username })
    }
    this.set({ ...leftAll(this.state), idleNotice: minutes ? idleNotice(minutes) : SIGNED_OUT })
    keepPendingSignOuts(this.state.pendingSignOuts)
    await this.finishSignOuts(sessions)
  }

  /** Repeats the sign-outs that the server has not confirmed. True when none is left. */
  async finishSignOuts(sessions?: PublicSession[]): Promise<boolean> {
    const own = this.state.pendingSignOuts
    const pendingSignOuts = sessions ? own : [...own, ...othersThan(own)]
    if (!pendingSignOuts.length) return true
    clearTimeout(this.#repeat)
    this.set({ connectionError: '', pendingSignOuts })
    const live = sessions ?? (await readConnections().catch(() => null))
    if (live) await Promise.all(pendingSignOuts.map((pending) => this.#finishSignOut(pending, live)))
    const done = this.state.pendingSignOuts.length === 0
    this.set({ connectionError: done ? '' : NOT_SIGNED_OUT })
    if (!done) this.#repeat = setTimeout(() => this.finishSignOuts(), REPEAT_SIGN_OUT_MS)
    else if (live?.some((session) => !pendingSignOuts.some((one) => isSignInOf(one, session)))) await this.#openLate?.()
    return done
  }

  openDialog(): void {
    this.set({ dialogOpen: true })
    this.refresh()
  }

  closeDialog(): void {
    this.set({ dialogOpen: false, adding: null })
  }

  /** Asks for one more mailbox, or for an expired one again. The way back leads to where this was wished. */
  add(from: 'connections' | 'settings', { serverId, username }: SignInPreset = EMPTY_FORM): void {
    this.set({ adding: from, form: { serverId, username }, signInError: '', dialogOpen: true })
  }

  stopAdding(): void {
    this.set({ adding: null, signInError: '', dialogOpen: this.state.adding !== 'settings' })
  }

  clearSignInError(): void {
    if (this.state.signInError) this.set({ signInError: '' })
  }

  chooseStartupMailbox(startupMailbox: StartupMailbox | null): void {
    if (saveStartupMailbox(startupMailbox)) this.set({ startupMailbox, startupError: '' })
    else this.set({ startupError: couldNotSave('startup mailbox') })
  }

  chooseIdleMinutes(minutes: number): void {
    try {
      writeIdleMinutes(minutes)
      this.set({ startupError: '' })
    } catch {
      this.set({ startupError: couldNotSave('sign-out setting') })
    }
  }

  override set(change: Partial<ConnectionState>): void {
    const { allInboxes } = this.state
    if (change.allInboxes !== undefined && change.allInboxes !== allInboxes)
      writeStored(ALL_INBOXES_KEY, String(change.allInboxes))
    super.set(change)
  }

  /** Runs what signs in, out or over, while nothing else of the kind does, and shows why it failed. */
  async #alone(fallback: string, work: () => Promise<void>): Promise<void> {
    if (this.state.busy) return
    this.set({ busy: true, signInError: '' })
    try {
      await work()
    } catch (error) {
      this.set({ signInError: errorMessage(error, fallback) })
    } finally {
      this.set({ busy: false })
    }
  }

  async #startSession(signal: AbortSignal): Promise<void> {
    if (this.state.pendingSignOuts.length) this.set({ idleNotice: SIGNED_OUT })
    const allInboxes = this.state.allInboxes && loadAllInboxes().catch(() => {})
    // Whoever signed out must not see mail again, whatever the server missed.
    if (await this.finishSignOuts()) await this.#openFirst(signal)
    else this.#openLate = () => this.#openFirst(signal)
    await allInboxes
    if (signal.aborted) return
    this.#offerProvider()
    this.set({ starting: false })
  }

  async #openFirst(signal: AbortSignal): Promise<void> {
    this.#openLate = undefined
    const addressed = urlParameter('connectionId')
    const startup = addressed === null ? this.state.startupMailbox : null
    const wanted = addressed ?? startup?.connectionId ?? readStored(LAST_CONNECTION_KEY)
    const asked = addressed !== null || startup !== null
    let shown: PublicSession | null = null
    // Whoever signed in while an answer was awaited stays there.
    const overtaken = () => signal.aborted || this.state.active !== shown
    try {
      const { session, instead } = await firstSession(isConnectionId(wanted) ? wanted : undefined, signal)
      if (overtaken()) return
      this.#activateSession(session, startupAccountFor(startup, session))
      shown = this.state.active
      const passing = addressed !== null && session.notRemembered ? NOT_REMEMBERED : ''
      const connectionError = instead && asked ? OTHER_OPENED : passing
      this.set({ connectionError, dialogOpen: connectionError !== '' })
      if (this.state.allInboxes) return await this.#refreshConnections(signal)
      // One mailbox can be read before it is known which others there are.
      const listOthers = async () => (overtaken() ? undefined : this.#refreshConnections(signal))
      retryUntilAborted(listOthers, signal).catch(() => {})
    } catch (error) {
      if (overtaken()) return
      const connect = urlParameter('connect') === '1'
      const { status, code } = error instanceof ApiError ? error : {}
      const nobody = status === 401 || (code === 'NOT_CONFIGURED' && !connect)
      if (nobody && !asked) return this.set({ dialogOpen: connect })
      if (!nobody && !this.state.active) this.#openLate = () => this.#openFirst(signal)
      const { serverId, username } = startup ?? EMPTY_FORM
      this.set({ connectionError: NOT_OPENED, dialogOpen: true, form: { serverId, username } })
    }
  }

  /** The address can name the provider of the mailbox that the user came to add. */
  #offerProvider(): void {
    const serverId = urlParameter('provider')
    if (!serverId) return
    removeUrlParameter('provider')
    if (this.state.active) this.add('connections', { serverId, username: '' })
    else if (!this.state.form.serverId) this.set({ form: { serverId, username: '' } })
  }

  #activateSession(session: PublicSession, accountId?: string): void {
    this.#openLate = undefined
    const remembered = accountMemory(session).saved?.accountId
    const account = accountId ?? session.accounts.find(({ id }) => id === remembered)?.id
    this.set(opened(this.state, session, account))
    this.#rememberAccount()
    removeUrlParameter('connectionId')
    writeStored(LAST_CONNECTION_KEY, session.connectionId)
    const { startupMailbox } = this.state
    const { connectionId } = session
    // The chosen mailbox was signed in to again, under another connection.
    if (startupMailbox && startupMailbox.connectionId !== connectionId && sameMailboxIdentity(startupMailbox, session))
      this.chooseStartupMailbox({ ...startupMailbox, connectionId })
  }

  #signedIn(session: PublicSession): void {
    this.#activateSession(session)
    const connectionError = session.notRemembered ? NOT_REMEMBERED : ''
    this.set({ connectionError, dialogOpen: connectionError !== '' })
  }

  #rememberAccount(): void {
    const { active, accountId } = this.state
    if (active) accountMemory(active).save({ accountId })
  }

  async #refreshConnections(signal?: AbortSignal): Promise<void> {
    const { active } = this.state
    const items = await readConnections(signal)
    // A list from before a sign-in or a sign-out would undo it here.
    if (!signal?.aborted && this.state.active === active) this.set(listed(this.state, items, isMailboxBusy()))
  }

  #notice(notice: HealthNotice | null): void {
    if (!notice) return
    // Another tab found nobody here and signed out first.
    const idle = idlePhase(Date.now(), readLastActivity(), readIdleMinutes()).name === 'expired'
    if (!notice.status && idle && this.state.sessions.length) return void this.signOutAll()
    const ended = notice.status ? [] : everySession(this.state).filter((session) => isForSession(notice, session))
    for (const { serverId, username } of ended) forgetNavigationMemory(serverId, username)
    const { active } = this.state
    const state = noticed(this.state, notice, isMailboxBusy())
    if (state !== this.state) this.set(state)
    if (active && !state.active) this.#join()
  }

  /** Another tab may have signed in again: this one goes on with that, and with the work that waits here. */
  #join = async (): Promise<void> => {
    const isFree = () => {
      const { active, busy, starting, pendingSignOuts } = this.state
      return !active && !busy && !starting && pendingSignOuts.length === 0
    }
    if (!isFree()) return
    const items = await readConnections().catch(() => [])
    if (!isFree()) return
    const session = signInToJoin(this.state, items)
    if (!session) return
    this.#activateSession(session)
    this.set({ ...listed(this.state, items), dialogOpen: false })
  }

  async #post<Route extends 'login' | 'oauth/start'>(route: Route, choice: ApiRequests[Route]): Promise<ApiResponses[Route]> {
    if (!(await this.finishSignOuts())) throw new Error(NOT_SIGNED_OUT)
    const { active, sessions } = this.state
    const known = [...(active ? [active] : []), ...sessions].find((session) => !isExpired(this.state, session))
    return postSignIn(route, choice, known)
  }

  async #finishSignOut(pending: PendingSignOut, live: PublicSession[]): Promise<void> {
    const session = live.find((one) => isSignInOf(pending, one))
    try {
      if (session) await logOut(session)
    } catch {
      return
    }
    this.set({ pendingSignOuts: this.state.pendingSignOuts.filter((one) => !isSignInOf(pending, one)) })
    dropPendingSignOut(pending)
  }
}

export function useConnections(connections: Connections): ConnectionState {
  return useStore(connections, (state) => state)
}

/** The wanted connection, or when it cannot open another one, so that the user is not left without mail. */
async function firstSession(wanted: string | undefined, signal: AbortSignal) {
  try {
    return { session: await readSession(wanted, signal), instead: false }
  } catch (error) {
    if (!wanted || !(error instanceof ApiError) || ![401, 502, 503, 504].includes(error.status)) throw error
    return { session: await readSession(undefined, signal), instead: true }
  }
}

/** The account that was shown last, when a mailbox has several. */
function accountMemory(session: PublicSession) {
  return openNavigationMemory<{ accountId: string }>(connectionKey(session), 'connection')
}

function idleNotice(minutes: number): string {
  return `You were signed out ${idleChoiceLabel(minutes).toLowerCase()} without activity. Sign in again to continue.`
}

function couldNotSave(what: string): string {
  return `This browser could not save the ${what}. Your previous choice is unchanged.`
}

/** Text that was not sent must not wait for whoever signs in next. */
function forgetUnsentText(mailbox: Pick<PublicSession, 'serverId' | 'username'>): void {
  forgetInTabDrafts(mailbox.serverId, mailbox.username)
  forgetQuickReplyDrafts(connectionKey(mailbox))
}

function sharedAccounts(session: PublicSession, { objectType }: SharedThing): { id: string }[] {
  if (objectType === 'FileNode') return session.fileAccounts
  return objectType === 'Calendar' ? session.calendarAccounts : session.contactAccounts
}
