import type { PublicSession } from '../../../../shared/accounts/session.ts'
import type { ShareNotice } from '../../../../shared/accounts/share-notices.ts'
import type { ShareRights } from '../../../../shared/accounts/sharing.ts'
import { ApiError, connectionApi, isSessionExpired, withParameters } from '../../../api/request.ts'

const SHARING_UPDATES_CHANGED = 'tavro-sharing-updates-changed'
const CHECK_INTERVAL_MS = 60_000
const MIN_CHECK_INTERVAL_MS = 5000

type ConnectionIdentity = Pick<PublicSession, 'connectionId' | 'connectionVersion'>

interface Announcement extends ConnectionIdentity {
  accountId: string
  available: boolean
}

/** Informs the watchers of a connection whether a newly loaded list contains updates. */
export function announceSharingUpdates(connection: ConnectionIdentity, accountId: string, available: boolean): void {
  const { connectionId, connectionVersion } = connection
  const detail: Announcement = { connectionId, connectionVersion, accountId, available }
  window.dispatchEvent(new CustomEvent(SHARING_UPDATES_CHANGED, { detail }))
}

interface SharingWatcher {
  /** Whether any account of the connection has sharing updates. */
  onState(hasUpdates: boolean): void
  /** Called when there is a new update, or when the user has lost access to an account. */
  onNewUpdate(): void
  /** Called if the server doesn't provide updates for an account, because it belongs to another user. */
  onUnavailable(accountId: string): void
}

/** Checks a connection for sharing updates while the page is visible. Returns a function that stops it. */
export function watchSharingUpdates(session: PublicSession, watcher: SharingWatcher): () => void {
  const { onState, onNewUpdate, onUnavailable } = watcher
  const { connectionId, connectionVersion } = session
  const { api } = connectionApi(connectionId, connectionVersion)
  const accounts = session.sharingAccounts.map(({ id }) => id)
  const accountsWithUpdates = new Set<string>()
  const newestIds = new Map<string, unknown>()
  /** Accounts for which the server has rejected the request. */
  const unavailable = new Set<string>()
  const controller = new AbortController()
  let request = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastCheck = 0

  const setAvailable = (accountId: string, available: boolean) => {
    if (available) accountsWithUpdates.add(accountId)
    else accountsWithUpdates.delete(accountId)
    onState(accountsWithUpdates.size > 0)
  }
  const cancel = () => {
    request.abort()
    clearTimeout(timer)
  }
  /** Returns false if the remaining accounts don't need to be checked. */
  const checkAccount = async (accountId: string, signal: AbortSignal): Promise<boolean> => {
    try {
      const status = await api(withParameters('share-notification-status', { accountId }), { signal })
      if (signal.aborted) return false
      setAvailable(accountId, status.available)
      if (status.available && newestIds.get(accountId) !== status.newest) onNewUpdate()
      newestIds.set(accountId, status.newest)
    } catch (error) {
      if (signal.aborted) return false
      if (isSessionExpired(error)) {
        accountsWithUpdates.clear()
        onState(false)
        return false
      }
      if (isInaccessible(error)) {
        unavailable.add(accountId)
        onUnavailable(accountId)
        setAvailable(accountId, false)
        // There is no update when an administrator removes the user from a shared mailbox.
        if (newestIds.has(accountId)) onNewUpdate()
      }
    }
    return !signal.aborted
  }
  const checkAll = async () => {
    cancel()
    if (document.hidden) return
    request = new AbortController()
    const { signal } = request
    lastCheck = performance.now()
    for (const accountId of accounts)
      if (!unavailable.has(accountId) && !(await checkAccount(accountId, signal))) return
    if (unavailable.size < accounts.length) timer = setTimeout(checkAll, CHECK_INTERVAL_MS)
  }
  const onAnnouncement = (event: Event) => {
    const { detail } = event as CustomEvent<Announcement>
    const isOwn = detail.connectionId === connectionId && detail.connectionVersion === connectionVersion
    if (!isOwn || !accounts.includes(detail.accountId)) return
    cancel()
    unavailable.delete(detail.accountId)
    setAvailable(detail.accountId, detail.available)
    timer = setTimeout(checkAll, MIN_CHECK_INTERVAL_MS)
  }

  onState(false)
  if (accounts.length > 0) {
    const { signal } = controller
    window.addEventListener(SHARING_UPDATES_CHANGED, onAnnouncement, { signal })
    document.addEventListener('visibilitychange', () => (document.hidden ? cancel() : checkAll()), { signal })
    window.addEventListener('focus', () => performance.now() - lastCheck >= MIN_CHECK_INTERVAL_MS && checkAll(), {
      signal,
    })
    checkAll()
  }
  return () => {
    controller.abort()
    cancel()
    onState(false)
  }
}

/** The server no longer knows the account if another tab was the first to notice that the user has lost access to it. */
function isInaccessible(error: unknown): boolean {
  return error instanceof ApiError && (error.status === 403 || error.code === 'INVALID_SHARE_NOTICE')
}

export function sharingChangeLabel({ oldRights, newRights }: Pick<ShareNotice, 'oldRights' | 'newRights'>): string {
  if (!hasAnyRight(newRights)) return 'Access removed'
  return hasAnyRight(oldRights) ? 'Access changed' : 'Access granted'
}

export function hasAnyRight(rights: ShareRights | null): boolean {
  return Object.values(rights ?? {}).includes(true)
}

const SHARING_RIGHT_LABELS: Record<string, string> = {
  mayReadItems: 'Read items',
  mayAddItems: 'Add items',
  mayRemoveItems: 'Remove items',
  maySetSeen: 'Change read status',
  maySetKeywords: 'Change flags',
  mayCreateChild: 'Create child folders',
  mayRename: 'Rename',
  mayDelete: 'Delete',
  maySubmit: 'Send mail',
  maySetMetadata: 'Change details',
  mayShare: 'Manage sharing',
  mayWriteAll: 'Edit shared details',
  mayUpdatePrivate: 'Edit personal settings',
}

export function sharingRightLabel(right: string): string {
  const defaultLabel = right.replace(/^may/, '').replace(/([a-z])([A-Z])/g, '$1 $2')
  return Object.hasOwn(SHARING_RIGHT_LABELS, right) ? SHARING_RIGHT_LABELS[right]! : defaultLabel
}
