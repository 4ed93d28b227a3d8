import type { PublicConfig, PublicSession } from '../../shared/accounts/session.ts'
import {
  type ConnectionHealth,
  connectionHealthKey,
  type HealthNotice,
  isForSession,
  updateHealth,
} from '../api/connection-health.ts'
import type { KnownMailbox } from './known-mailboxes.ts'
import type { ClickedNotice } from './notifications/connection-notifier.ts'
import type { PendingSignOut } from './pending-sign-outs.ts'
import { type StartupMailbox, sameMailboxIdentity } from './startup-mailbox.ts'

/** The state of the signed-in mailboxes and of the dialog that manages them. */
export interface ConnectionState {
  starting: boolean
  /** Whether a sign-in, sign-out or switch is running. There is only one at a time. */
  busy: boolean
  /** Cancels the sign-in that was started in the system's browser. */
  browserSignIn: AbortController | null
  /** The connection whose mail is shown. */
  active: PublicSession | null
  /** The selected account of the active connection. */
  accountId: string
  /**
   * A mailbox whose session expired while it had unsaved work. Its workspace stays hidden until the user signs in to
   * the same mailbox again.
   */
  suspended: { session: PublicSession; accountId: string } | null
  /** Whether the user wants to see the mail of all accounts together. */
  allInboxes: boolean
  /** All connections, in display order. Expired ones stay in the list until the user signs in again. */
  sessions: PublicSession[]
  /** How many of them had expired when they were last loaded. */
  expiredCount: number
  health: ReadonlyMap<string, ConnectionHealth>
  pendingSignOuts: PendingSignOut[]
  startupMailbox: StartupMailbox | null

  /** The clicked notification whose item hasn't been opened yet. */
  notice: PendingNotice | null

  /** The public configuration with the available mail servers, if it has been loaded. */
  config: PublicConfig | null
  configFailed: boolean
  dialogOpen: boolean
  /** Set while the dialog adds a mailbox: where its back button leads. */
  adding: 'connections' | 'settings' | null
  /** The initial values of the sign-in form. A new object resets the form. */
  form: SignInPreset
  /**
   * Whether the user wants to stay signed in on this device. On a shared computer, they shouldn't have to turn that off
   * again each time their sign-in has ended.
   */
  isRemembered: boolean

  connectionError: string
  signInError: string
  /** Why the user was signed out. */
  idleNotice: string
  startupError: string
}

export interface PendingNotice {
  session: PublicSession
  target: ClickedNotice | SharedItem
}

/** An item that was shared with the user, and the account that it is in. */
export interface SharedItem {
  kind: 'shared'
  objectType: 'FileNode' | 'AddressBook' | 'Calendar'
  accountId: string
}

export interface SignInPreset {
  serverId: string
  username: string
  /**
   * Whether the form opens while the user is writing elsewhere. It doesn't take the focus then, because their next words
   * would end up in the password.
   */
  isInterruption?: boolean
}

/** The server's limit per browser. */
export const MAX_CONNECTIONS = 10

export const EMPTY_FORM: SignInPreset = { serverId: '', username: '' }

export function initialState(
  startupMailbox: StartupMailbox | null,
  pendingSignOuts: PendingSignOut[],
  allInboxes = false,
): ConnectionState {
  return {
    starting: true,
    busy: false,
    browserSignIn: null,
    active: null,
    accountId: '',
    suspended: null,
    allInboxes,
    sessions: [],
    expiredCount: 0,
    health: new Map(),
    pendingSignOuts,
    startupMailbox,
    notice: null,
    config: null,
    configFailed: false,
    dialogOpen: false,
    adding: null,
    form: EMPTY_FORM,
    isRemembered: true,
    connectionError: '',
    signInError: '',
    idleNotice: '',
    startupError: '',
  }
}

export function isExpired({ health }: ConnectionState, session: PublicSession): boolean {
  return health.get(connectionHealthKey(session)) === 'expired'
}

/** All connections, with the active one last as in the lists of accounts. */
export function connectionList({ active, sessions }: ConnectionState): PublicSession[] {
  return active ? [...sessions.filter(({ connectionId }) => connectionId !== active.connectionId), active] : []
}

/** All sessions, including the active one if the server no longer lists it. */
export function allSessions({ active, sessions }: ConnectionState): PublicSession[] {
  return active && !sessions.includes(active) ? [...sessions, active] : sessions
}

/** Whether mail of all accounts is shown together, which requires more than one. */
export function showsAllInboxes(state: ConnectionState): boolean {
  return state.allInboxes && connectionList(state).flatMap(({ accounts }) => accounts).length > 1
}

/** The state with the suspended mailbox as the active one, if there is one. */
export function withSuspended(state: ConnectionState): ConnectionState {
  const { active, suspended } = state
  return active || !suspended ? state : { ...state, active: suspended.session, accountId: suspended.accountId }
}

/** Whether a new state shows other mail, which closes everything that is open in the mailbox. */
export function leavesMailbox(state: ConnectionState, newState: ConnectionState): boolean {
  return newState.accountId !== state.accountId || showsAllInboxes(newState) !== showsAllInboxes(state)
}

/** Whether the mailbox of a clicked notification is currently shown. */
export function isNoticeMailboxOpen(state: ConnectionState, { session, target }: PendingNotice): boolean {
  const { active, accountId } = state
  if (!active || connectionHealthKey(active) !== connectionHealthKey(session) || showsAllInboxes(state)) return false
  return 'kind' in target || accountId === target.accountId
}

/** Returns the state after signing in or switching to a connection, which becomes the active one. */
export function withOpenedSession(state: ConnectionState, session: PublicSession, accountId?: string): ConnectionState {
  const active = findExisting(state, session)
  const others = state.sessions.filter((one) => !replacesSession(one, session))
  const sessions = state.sessions.includes(active) ? state.sessions : [...others, active]
  const health = new Map(state.health).set(connectionHealthKey(active), 'ready')
  const { suspended, notice } = state
  const isNoticeForSession = notice && sameMailboxIdentity(notice.session, session)
  const suspendedAccountId =
    suspended && sameMailboxIdentity(suspended.session, session) ? suspended.accountId : undefined
  return {
    ...withSessions({ ...state, health }, sessions),
    active,
    accountId: accountId ?? suspendedAccountId ?? active.primaryAccountId,
    suspended: null,
    notice: isNoticeForSession ? { ...notice, session: active } : notice,
    adding: null,
    isRemembered: session.remember || session.notRemembered === true,
    connectionError: '',
    idleNotice: '',
  }
}

/**
 * Returns the state with the connections listed by the server. Expired ones, which it no longer lists, are kept. If the
 * current account is no longer shared with the user, their primary account is shown instead.
 */
export function withListedSessions(state: ConnectionState, items: PublicSession[]): ConnectionState {
  const expired = state.sessions.filter(
    (session) => isExpired(state, session) && !items.some((item) => replacesSession(item, session)),
  )
  const sessions = items.map((item) => findExisting(state, item))
  // They keep their places: another order would recreate the workspace, even while the user is writing.
  for (const session of expired) sessions.splice(state.sessions.indexOf(session), 0, session)
  // After a new sign-in from another tab, the same mailbox has another connection. Another user's mailbox must not
  // replace this one, even if it has the same connection.
  const updated = sessions.find((session) => state.active && sameMailboxIdentity(session, state.active))
  const isAccountGone = updated && !updated.accounts.some(({ id }) => id === state.accountId)
  return {
    ...withSessions(state, sessions),
    expiredCount: expired.length,
    active: updated ?? state.active,
    accountId: isAccountGone ? updated.primaryAccountId : state.accountId,
  }
}

/**
 * Returns the state after a change of a connection's health. If the active session has expired, the user is asked to
 * sign in again. While all inboxes are shown together, the other mailboxes stay available, so all must have expired,
 * unless there is unsaved work that can't be saved without this one. The user is then asked for the mailbox with an open
 * message, because only its sign-in brings the message back.
 */
export function withHealthNotice(
  state: ConnectionState,
  notice: HealthNotice,
  isMailboxBusy = false,
  hasOpenMessage: (session: PublicSession) => boolean = () => false,
): ConnectionState {
  const { active } = state
  const health = updateHealth(state.health, state.sessions, notice)
  const newState = health === state.health ? state : { ...state, health }
  if (notice.status || !active) return newState
  const isNeeded = isMailboxBusy && notice.isWrite && isForSession(notice, active)
  const shown = showsAllInboxes(state) && !isNeeded ? connectionList(state) : [active]
  if (!shown.every((session) => isForSession(notice, session) || isExpired(newState, session))) return newState
  // Unsaved work is kept only for the active mailbox.
  const { serverId, username } = (!isMailboxBusy && shown.find(hasOpenMessage)) || active
  return {
    ...newState,
    active: null,
    accountId: '',
    suspended: isMailboxBusy ? { session: active, accountId: state.accountId } : null,
    adding: null,
    dialogOpen: true,
    form: { serverId, username, isInterruption: isMailboxBusy },
  }
}

/**
 * Returns the session that a signed-out tab should join after a sign-in in another tab: the one for the mailbox that
 * this tab is asking for. If it isn't asking for a specific mailbox, the first one, unless the user has other mailboxes
 * to choose from.
 */
export function findSessionToJoin(state: ConnectionState, items: PublicSession[]): PublicSession | undefined {
  const validSessions = items.filter((item) => !isExpired(state, item))
  const mailbox = state.suspended?.session ?? state.form
  if (mailbox.username) return validSessions.find((item) => sameMailboxIdentity(mailbox, item))
  return state.sessions.every((session) => isExpired(state, session)) ? validSessions[0] : undefined
}

export function withoutSession(state: ConnectionState, session: PublicSession): ConnectionState {
  const sessions = state.sessions.filter(({ connectionId }) => connectionId !== session.connectionId)
  const cleared = { active: null, accountId: '', suspended: null, allInboxes: false, form: EMPTY_FORM }
  return { ...withSessions(state, sessions), ...cleared }
}

/** Returns the state after signing out of all mailboxes. The sign-outs stay pending until the server confirms them. */
export function withoutAllSessions(state: ConnectionState): ConnectionState {
  const newSignOuts = allSessions(state).map(({ connectionId, connectionVersion }) => ({
    connectionId,
    connectionVersion,
  }))
  return {
    ...withSessions(state, []),
    active: null,
    accountId: '',
    suspended: null,
    allInboxes: false,
    adding: null,
    form: EMPTY_FORM,
    signInError: '',
    dialogOpen: true,
    pendingSignOuts: [...state.pendingSignOuts, ...newSignOuts],
  }
}

/** Whether one session replaces the other: same connection, or another sign-in to the same mailbox. */
export function replacesSession(one: KnownMailbox, other: KnownMailbox): boolean {
  return one.connectionId === other.connectionId || sameMailboxIdentity(one, other)
}

/** Returns the existing object if nothing has changed, because a new one would reload all mail. */
function findExisting(state: ConnectionState, session: PublicSession): PublicSession {
  const text = JSON.stringify(session)
  return state.sessions.find((one) => JSON.stringify(one) === text) ?? session
}

function withSessions(state: ConnectionState, sessions: PublicSession[]): ConnectionState {
  const keys = new Set(sessions.map(connectionHealthKey))
  return { ...state, sessions, health: new Map([...state.health].filter(([key]) => keys.has(key))) }
}
