import type { PublicConfig, PublicSession } from '../../shared/accounts/session.ts'
import {
  type ConnectionHealth,
  isForSession,
  connectionHealthKey,
  type HealthNotice,
  updateHealth,
} from '../api/connection-health.ts'
import type { ClickedNotice } from './notifications/connection-alerts.ts'
import type { PendingSignOut } from './pending-sign-outs.ts'
import { type StartupMailbox, sameMailboxIdentity } from './startup-mailbox.ts'

/** What the page knows of the mailboxes that this browser is signed in to, and of the dialog that manages them. */
export interface ConnectionState {
  starting: boolean
  /** One sign-in, sign-out or switch runs at a time. */
  busy: boolean
  /** Ends the sign-in that waits for the system's browser. */
  browserSignIn: AbortController | null
  /** The connection whose mail is shown. */
  active: PublicSession | null
  /** The chosen account of the active connection. */
  accountId: string
  /** The sign-in ended under unsaved work: that waits, hidden, for the same mailbox to be signed in to again. */
  waiting: { session: PublicSession; accountId: string } | null
  /** The mail of all accounts is wished to be shown as one. */
  allInboxes: boolean
  /** All connections, in display order; expired ones stay until they are signed in again. */
  sessions: PublicSession[]
  health: ReadonlyMap<string, ConnectionHealth>
  pendingSignOuts: PendingSignOut[]
  startupMailbox: StartupMailbox | null

  /** A notification was clicked, and what it is about is not shown yet. */
  notice: PendingNotice | null

  /** The mail servers that one can sign in to, as last heard. */
  config: PublicConfig | null
  configFailed: boolean
  dialogOpen: boolean
  /** The dialog asks for one more mailbox; its back button leads to where that was wished. */
  adding: 'connections' | 'settings' | null
  /** What the sign-in form starts with. A new record starts the form again. */
  form: SignInPreset

  connectionError: string
  signInError: string
  /** Why nobody is signed in any more. */
  idleNotice: string
  startupError: string
}

export interface PendingNotice {
  session: PublicSession
  target: ClickedNotice | SharedThing
}

/** What somebody has shared lies in this account. */
export interface SharedThing {
  kind: 'shared'
  objectType: 'FileNode' | 'AddressBook' | 'Calendar'
  accountId: string
}

export interface SignInPreset {
  serverId: string
  username: string
}

/** The server refuses more of them in one browser. */
export const MOST_CONNECTIONS = 10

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
    waiting: null,
    allInboxes,
    sessions: [],
    health: new Map(),
    pendingSignOuts,
    startupMailbox,
    notice: null,
    config: null,
    configFailed: false,
    dialogOpen: false,
    adding: null,
    form: EMPTY_FORM,
    connectionError: '',
    signInError: '',
    idleNotice: '',
    startupError: '',
  }
}

export function isExpired({ health }: ConnectionState, session: PublicSession): boolean {
  return health.get(connectionHealthKey(session)) === 'expired'
}

/** The active connection last, as the lists of accounts have it. */
export function connectionList({ active, sessions }: ConnectionState): PublicSession[] {
  return active ? [...sessions.filter(({ connectionId }) => connectionId !== active.connectionId), active] : []
}

/** The mailboxes that the page holds something of: also the shown one when the server lists it no longer. */
export function everySession({ active, sessions }: ConnectionState): PublicSession[] {
  return active && !sessions.includes(active) ? [...sessions, active] : sessions
}

/** With only one account there is nothing to show together. */
export function showsAllInboxes(state: ConnectionState): boolean {
  return state.allInboxes && connectionList(state).flatMap(({ accounts }) => accounts).length > 1
}

/** Whether the mailbox that a clicked notification is about is the shown one. */
export function showsMailboxOf(state: ConnectionState, { session, target }: PendingNotice): boolean {
  const { active, accountId } = state
  if (!active || connectionHealthKey(active) !== connectionHealthKey(session) || showsAllInboxes(state)) return false
  return 'kind' in target || accountId === target.accountId
}

/** A connection was signed in or switched to: its mail is shown from now on. */
export function opened(state: ConnectionState, session: PublicSession, accountId?: string): ConnectionState {
  const active = held(state, session)
  const others = state.sessions.filter((one) => !sameConnection(one, session))
  const sessions = state.sessions.includes(active) ? state.sessions : [...others, active]
  const health = new Map(state.health).set(connectionHealthKey(active), 'ready')
  const { waiting, notice } = state
  const isNoticed = notice && sameMailboxIdentity(notice.session, session)
  const waitingAccount = waiting && sameMailboxIdentity(waiting.session, session) ? waiting.accountId : undefined
  return {
    ...withSessions({ ...state, health }, sessions),
    active,
    accountId: accountId ?? waitingAccount ?? active.primaryAccountId,
    waiting: null,
    notice: isNoticed ? { ...notice, session: active } : notice,
    adding: null,
    connectionError: '',
    idleNotice: '',
  }
}

/**
 * The server told which connections there are. Expired ones, which it has forgotten, stay listed to be renewed. An account
 * that is shared no longer is left for the user's own, unless something there would be lost.
 */
export function listed(state: ConnectionState, items: PublicSession[], isWorkHeld = false): ConnectionState {
  const expired = state.sessions.filter(
    (session) => isExpired(state, session) && !items.some((item) => sameConnection(item, session)),
  )
  const sessions = [...items.map((item) => held(state, item)), ...expired]
  const renewed = sessions.find((session) => state.active && sameSignIn(session, state.active))
  const isGone = renewed && !isWorkHeld && !renewed.accounts.some(({ id }) => id === state.accountId)
  return {
    ...withSessions(state, sessions),
    active: renewed ?? state.active,
    accountId: isGone ? renewed.primaryAccountId : state.accountId,
  }
}

/**
 * A request told how its connection fares. When the sign-in behind the shown mail has ended, the user is asked for it;
 * among all inboxes the others go on.
 */
export function noticed(state: ConnectionState, notice: HealthNotice, isWorkHeld = false): ConnectionState {
  const { active } = state
  const health = updateHealth(state.health, state.sessions, notice)
  if (notice.status || !active || !isForSession(notice, active) || showsAllInboxes(state))
    return health === state.health ? state : { ...state, health }
  const { serverId, username } = active
  return {
    ...state,
    health,
    active: null,
    accountId: '',
    waiting: isWorkHeld ? { session: active, accountId: state.accountId } : null,
    adding: null,
    dialogOpen: true,
    form: { serverId, username },
  }
}

/**
 * The one among the sign-ins of this browser that a tab without any goes on with: of the mailbox that it asks for, or the
 * first when it asks for none and leaves the user no choice.
 */
export function signInToJoin(state: ConnectionState, items: PublicSession[]): PublicSession | undefined {
  const live = items.filter((item) => !isExpired(state, item))
  const wanted = state.waiting?.session ?? state.form
  if (wanted.username) return live.find((item) => sameMailboxIdentity(wanted, item))
  return state.sessions.every((session) => isExpired(state, session)) ? live[0] : undefined
}

export function signedOut(state: ConnectionState, session: PublicSession): ConnectionState {
  const sessions = state.sessions.filter(({ connectionId }) => connectionId !== session.connectionId)
  const left = { active: null, accountId: '', waiting: null, allInboxes: false, form: EMPTY_FORM }
  return { ...withSessions(state, sessions), ...left }
}

/** Hides all mail at once; what the server has not confirmed yet stays to be repeated. */
export function leftAll(state: ConnectionState): ConnectionState {
  const leaving = everySession(state).map(({ connectionId, connectionVersion }) => ({
    connectionId,
    connectionVersion,
  }))
  return {
    ...withSessions(state, []),
    active: null,
    accountId: '',
    waiting: null,
    allInboxes: false,
    adding: null,
    form: EMPTY_FORM,
    signInError: '',
    dialogOpen: true,
    pendingSignOuts: [...state.pendingSignOuts, ...leaving],
  }
}

/** Somebody may have signed in to another mailbox under the same connection: that is not followed silently. */
function sameSignIn(one: PublicSession, other: PublicSession): boolean {
  return one.connectionId === other.connectionId && sameMailboxIdentity(one, other)
}

/** The same connection, or another sign-in to the same mailbox, which replaces it. */
function sameConnection(one: PublicSession, other: PublicSession): boolean {
  return one.connectionId === other.connectionId || sameMailboxIdentity(one, other)
}

/** The record that the page has already, when nothing in it changed: another one would load all mail again. */
function held(state: ConnectionState, session: PublicSession): PublicSession {
  const text = JSON.stringify(session)
  return state.sessions.find((one) => JSON.stringify(one) === text) ?? session
}

function withSessions(state: ConnectionState, sessions: PublicSession[]): ConnectionState {
  const keys = new Set(sessions.map(connectionHealthKey))
  return { ...state, sessions, health: new Map([...state.health].filter(([key]) => keys.has(key))) }
}
