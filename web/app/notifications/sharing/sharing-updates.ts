import type { PublicSession } from '../../../../shared/accounts/session.ts'
import type { ShareNotice } from '../../../../shared/accounts/share-notices.ts'
import type { ShareRights } from '../../../../shared/accounts/sharing.ts'
import { ApiError, connectionApi, isSessionExpired, withParameters } from '../../../api/request.ts'

const CHANGED = 'tavro-sharing-updates-changed'
const CHECK_AGAIN = 60_000
const CHECK_SOON = 5000

type ConnectionIdentity = Pick<PublicSession, 'connectionId' | 'connectionVersion'>

interface Announcement extends ConnectionIdentity {
  accountId: string
  available: boolean
}

/** Tells whoever watches the connection what a list of updates has just learned. */
export function announceSharingUpdates(connection: ConnectionIdentity, accountId: string, available: boolean): void {
  const { connectionId, connectionVersion } = connection
  const detail: Announcement = { connectionId, connectionVersion, accountId, available }
  window.dispatchEvent(new CustomEvent(CHANGED, { detail }))
}

interface SharingWatcher {
  /** Whether any account of the connection has sharing updates. */
  onState(waiting: boolean): void
  /** There is one that has not been seen here before. */
  onNews(): void
  /** An account tells no such updates: it belongs to somebody who has shared something. */
  onRefused(accountId: string): void
}

/** Looks for the sharing updates of a connection while the page can be seen. The result ends it. */
export function watchSharingUpdates(session: PublicSession, watcher: SharingWatcher): () => void {
  const { onState, onNews, onRefused } = watcher
  const { connectionId, connectionVersion } = session
  const { api } = connectionApi(connectionId, connectionVersion)
  const accounts = session.sharingAccounts.map(({ id }) => id)
  const waiting = new Set<string>()
  const newest = new Map<string, unknown>()
  /** They have refused. */
  const blocked = new Set<string>()
  const end = new AbortController()
  let running = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastCheck = 0

  const note = (accountId: string, available: boolean) => {
    if (available) waiting.add(accountId)
    else waiting.delete(accountId)
    onState(waiting.size > 0)
  }
  const cancel = () => {
    running.abort()
    clearTimeout(timer)
  }
  /** False when there is no use in asking any account again. */
  const ask = async (accountId: string, signal: AbortSignal): Promise<boolean> => {
    try {
      const status = await api(withParameters('share-notification-status', { accountId }), { signal })
      if (signal.aborted) return false
      note(accountId, status.available)
      if (status.available && newest.get(accountId) !== status.newest) onNews()
      newest.set(accountId, status.newest)
    } catch (error) {
      if (signal.aborted) return false
      if (isSessionExpired(error)) {
        waiting.clear()
        onState(false)
        return false
      }
      if (error instanceof ApiError && error.status === 403) {
        blocked.add(accountId)
        onRefused(accountId)
        note(accountId, false)
      }
    }
    return !signal.aborted
  }
  const check = async () => {
    cancel()
    if (document.hidden) return
    running = new AbortController()
    const { signal } = running
    lastCheck = performance.now()
    for (const accountId of accounts) if (!blocked.has(accountId) && !(await ask(accountId, signal))) return
    if (blocked.size < accounts.length) timer = setTimeout(check, CHECK_AGAIN)
  }
  const take = (event: Event) => {
    const { detail } = event as CustomEvent<Announcement>
    const isOwn = detail.connectionId === connectionId && detail.connectionVersion === connectionVersion
    if (!isOwn || !accounts.includes(detail.accountId)) return
    cancel()
    blocked.delete(detail.accountId)
    note(detail.accountId, detail.available)
    timer = setTimeout(check, CHECK_SOON)
  }

  onState(false)
  if (accounts.length > 0) {
    const { signal } = end
    window.addEventListener(CHANGED, take, { signal })
    document.addEventListener('visibilitychange', () => (document.hidden ? cancel() : check()), { signal })
    window.addEventListener('focus', () => performance.now() - lastCheck >= CHECK_SOON && check(), { signal })
    check()
  }
  return () => {
    end.abort()
    cancel()
    onState(false)
  }
}

export function sharingChangeLabel({ oldRights, newRights }: Pick<ShareNotice, 'oldRights' | 'newRights'>): string {
  if (!grantsAny(newRights)) return 'Access removed'
  return grantsAny(oldRights) ? 'Access changed' : 'Access granted'
}

export function grantsAny(rights: ShareRights | null): boolean {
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
  const words = right.replace(/^may/, '').replace(/([a-z])([A-Z])/g, '$1 $2')
  return Object.hasOwn(SHARING_RIGHT_LABELS, right) ? SHARING_RIGHT_LABELS[right]! : words
}
