/*
 * Shows the sharing updates of one account page by page, and lets the user reload them, dismiss
 * them or open the shared item. `useShareNotices` provides the list and the function that loads
 * it, and the panel opens the list when it appears and closes it when it goes away or the session
 * expires. Loading a first page also tells the watchers in `sharing-updates.ts` whether the
 * account has updates. Dismissing and opening share one task, so they also share its busy state
 * and its error.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { PublicSession } from '../../../../shared/accounts/session.ts'
import {
  type NamedShareNotice,
  SHARED_OBJECT_LABELS,
  type ShareNoticePage,
} from '../../../../shared/accounts/share-notices.ts'
import { connectionApi, withParameters } from '../../../api/request.ts'
import { pageEnvironment } from '../../../lib/environment.ts'
import { formatDateTime } from '../../../lib/local-date-time.ts'
import { pluralize } from '../../../lib/pluralize.ts'
import { useStore } from '../../../lib/use-store.ts'
import { Alert } from '../../../ui/Alert.tsx'
import { LoadMore } from '../../../ui/LoadMore.tsx'
import { StatusLine } from '../../../ui/StatusLine.tsx'
import { useTask } from '../../../ui/use-task.ts'
import { PagedList } from '../../../workspace/paged-list.ts'
import type { SharedItem } from '../../connection-state.ts'
import { useNotifiers } from '../notifiers-context.ts'
import { announceSharingUpdates, hasAnyRight, sharingChangeLabel, sharingRightLabel } from './sharing-updates.ts'
import './sharing-updates.css'

interface SharingUpdatesPanelProps {
  session: PublicSession
  accountId: string
  /** Whether the session has expired. The updates stay visible, but all actions are disabled. */
  expired: boolean
}

const ERROR_MESSAGES = { first: 'Sharing updates could not load.', more: 'Sharing updates could not load.' }

/** The sharing updates of one account, newest first. */
export function SharingUpdatesPanel({ session, accountId, expired }: SharingUpdatesPanelProps) {
  const { list, open, api } = useShareNotices(session, accountId)
  const { rows, position, loading, loadingMore, error, lastPage } = useStore(list, (state) => state)
  const { busy, run, ...task } = useTask()
  const { openShared } = useNotifiers()
  const [status, setStatus] = useState('')
  const [pending, setPending] = useState<NamedShareNotice>()
  // An expired session never counts as loading. The buttons are disabled then anyway, and the
  // status line shouldn't stay busy.
  const isLoading = !expired && (loading || loadingMore || busy)
  // An error of the user's own action takes precedence over one from loading the list.
  const failure = task.error || error

  // `open` is a new function on each render. As an effect event, it can be called with its latest
  // values without being a dependency, which would reload the list after each render.
  const start = useEffectEvent(open)
  const cancelTask = useEffectEvent(task.cancel)
  // When the session expires, the cleanup of the previous run closes the list, and then the
  // running task is cancelled. If the session becomes valid again, the list is opened anew.
  useEffect(() => {
    if (expired) return cancelTask()
    start()
    return () => list.close()
  }, [list, expired])

  const refresh = () => {
    setStatus('')
    // Without a pending notice, there is no dismissal left to retry.
    setPending(undefined)
    task.setError('')
    open()
  }
  const dismiss = async (notice: NamedShareNotice) => {
    setStatus('')
    // Stays set if the request fails, so that the alert can offer to retry this very notice.
    setPending(notice)
    const { id, revision, others } = notice
    const dismissed = await run(
      (signal) =>
        api.post('share-notification-dismiss', { accountId, action: { id, revision, others } }, session.csrf, signal),
      'Dismissal could not be confirmed. Retry to check its result.',
    )
    if (!dismissed) return
    setPending(undefined)
    setStatus('Sharing update dismissed.')
    // Removes the row at once instead of waiting for the reload, which then brings the list and
    // the watchers up to date.
    list.set({ rows: list.state.rows.filter((row) => row.id !== id) })
    open()
  }

  const showItem = (item: SharedItem) => {
    setStatus('')
    // Otherwise, if the item can't be opened, the alert would offer to retry an earlier dismissal.
    setPending(undefined)
    run(() => openShared(session, item), 'The shared item could not be opened.')
  }

  return (
    <div className="sharing-updates">
      <div className="button-row">
        <button type="button" disabled={expired || isLoading} onClick={refresh}>
          Refresh sharing updates
        </button>
      </div>
      {failure && (
        <Alert
          retryLabel="Retry dismissal"
          disabled={expired || isLoading}
          onRetry={task.error && pending ? () => dismiss(pending) : undefined}
        >
          {failure}
        </Alert>
      )}
      <StatusLine busy={isLoading}>{isLoading ? 'Updating sharing notices...' : status}</StatusLine>
      {position && rows.length === 0 && !isLoading && !failure && <p>No sharing updates to review.</p>}
      <ul>
        {rows.map((notice) => (
          <Notice
            key={notice.id}
            notice={notice}
            disabled={expired || isLoading}
            dismissible={lastPage?.canDismiss === true}
            onShow={showItem}
            onDismiss={() => dismiss(notice)}
          />
        ))}
      </ul>
      {position && position.nextPosition !== null && (
        <LoadMore
          busy={loadingMore}
          disabled={expired || isLoading || failure !== ''}
          count={rows.length}
          onLoad={list.loadMore}
        >
          Load older sharing updates
        </LoadMore>
      )}
      {lastPage?.canDismiss === false && (
        <p className="note">This sharing account is read-only. Updates can be reviewed here but cannot be dismissed.</p>
      )}
    </div>
  )
}

/**
 * Creates the list of an account and a function that loads it from the start. The list is kept for
 * the lifetime of the component, so a different account needs a new component, which
 * `SharingUpdatesSection` ensures with a `key`.
 */
function useShareNotices(session: PublicSession, accountId: string) {
  const api = connectionApi(session.connectionId, session.connectionVersion)
  const [list] = useState(
    () => new PagedList<NamedShareNotice, ShareNoticePage>(pageEnvironment, { errorMessages: ERROR_MESSAGES }),
  )
  useEffect(() => list.start(), [list])
  const { refreshAccounts } = useNotifiers()
  // The accounts are refreshed once per panel. Later pages and reloads find the promise already
  // set.
  const accountsRefresh = useRef<Promise<void>>(undefined)
  const open = () =>
    list.open({
      name: accountId,
      // `from` is passed on as request parameters. It has no position for the first page.
      async page(from, signal) {
        const loadPage = () => api.api(withParameters('share-notifications', { accountId, ...from }), { signal })
        // Must be read before the next line sets the promise, or the page would never be requested
        // again.
        const isFirst = accountsRefresh.current === undefined
        // Not awaited here, so the page loads at the same time and appears without delay if all
        // names are known.
        accountsRefresh.current ??= refreshAccounts(session)
        let page = await loadPage()
        // The item may be in an account that was unknown when the page was requested. Once the accounts are reloaded,
        // its name is available.
        if (isFirst && page.items.some(({ nameSource }) => nameSource === 'unavailable')) {
          await accountsRefresh.current
          page = await loadPage()
        }
        // Only the first page shows whether there are any updates. An empty later page would
        // wrongly report that there are none.
        if (!from.position) announceSharingUpdates(session, accountId, page.items.length > 0)
        return page
      },
    })
  return { list, open, api }
}

interface NoticeProps {
  notice: NamedShareNotice
  disabled: boolean
  dismissible: boolean
  onShow(item: SharedItem): void
  onDismiss(): void
}

/**
 * Also defines which types of objects can be opened, because `canOpen` looks them up here.
 */
const OPEN_LABELS: Record<SharedItem['objectType'], string> = {
  FileNode: 'Open files',
  AddressBook: 'Open contacts',
  Calendar: 'Open calendar',
}

function canOpen(objectType: string): objectType is SharedItem['objectType'] {
  // Checks own properties only, so a type named like an inherited property, such as `constructor`,
  // isn't accepted.
  return Object.hasOwn(OPEN_LABELS, objectType)
}

/**
 * A name source that isn't listed here gets no note.
 */
const NAME_NOTES: Partial<Record<NamedShareNotice['nameSource'], string>> = {
  current: 'Current item name',
  previous: 'Last available item name',
  unavailable: 'Item name unavailable. Reference shown for identification.',
}

function Notice({ notice, disabled, dismissible, onShow, onDismiss }: NoticeProps) {
  // `accountId` is the account that contains the item, which may differ from the account whose
  // updates are listed.
  const { objectType, objectAccountId: accountId, newRights, created, changedBy, nameSource, others } = notice
  const name = notice.displayName || notice.name || 'Unnamed shared item'
  const change = sharingChangeLabel(notice)
  const nameNote = NAME_NOTES[nameSource]
  const changedByName = changedBy.name || changedBy.email
  // Used if neither the name nor the address of the person is known, as in "Access removed in the
  // account of Team".
  const owner = notice.accountName ? `in the account of ${notice.accountName}` : 'by an account administrator'
  return (
    <li aria-label={`${change}: ${name}`}>
      <small>
        {SHARED_OBJECT_LABELS[objectType] ?? objectType} · {formatDateTime(created)}
      </small>
      <strong>{name}</strong>
      {others.length > 0 && <small>and {pluralize(others.length, 'more item')}</small>}
      {nameNote && <small>{nameNote}</small>}
      <p>
        {change} {changedByName ? `by ${changedByName}` : owner}
      </p>
      <details>
        <summary>Review permissions</summary>
        {changedBy.email && <p>Changed by {changedBy.email}</p>}
        <p className="note">Permissions at the time of this update. Later changes may have replaced them.</p>
        <Permissions notice={notice} />
      </details>
      <div className="button-row">
        {canOpen(objectType) && hasAnyRight(newRights) && (
          <button
            type="button"
            aria-description={name}
            disabled={disabled}
            onClick={() => onShow({ kind: 'shared', objectType, accountId })}
          >
            {OPEN_LABELS[objectType]}
          </button>
        )}
        <button type="button" aria-description={name} disabled={disabled || !dismissible} onClick={onDismiss}>
          Dismiss update
        </button>
      </div>
    </li>
  )
}

/**
 * Compares the rights before and after the change. Either side can be null, for example when
 * access was granted for the first time.
 */
function Permissions({ notice: { oldRights, newRights } }: { notice: NamedShareNotice }) {
  // Includes the rights of both sides, sorted by key. With `mayRename` only before and `mayDelete`
  // only after, there are two rows, and the missing side of each shows "No".
  const rights = Object.keys({ ...oldRights, ...newRights }).sort()
  const permissionLabel = (isAllowed: boolean | undefined) => (isAllowed ? 'Allowed' : 'No')
  return (
    <table>
      <thead>
        <tr>
          <th scope="col">Permission</th>
          <th scope="col">Before</th>
          <th scope="col">After</th>
        </tr>
      </thead>
      <tbody>
        {rights.map((right) => (
          <tr key={right}>
            <th scope="row">{sharingRightLabel(right)}</th>
            <td>{permissionLabel(oldRights?.[right])}</td>
            <td>{permissionLabel(newRights?.[right])}</td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}
