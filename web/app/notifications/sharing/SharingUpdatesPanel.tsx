import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { PublicSession } from '../../../../shared/accounts/session.ts'
import {
  type NamedShareNotice,
  SHARED_OBJECT_LABELS,
  type ShareNoticePage,
} from '../../../../shared/accounts/share-notices.ts'
import { connectionApi, withParameters } from '../../../api/request.ts'
import { pluralize } from '../../../lib/pluralize.ts'
import { formatDateTime } from '../../../lib/local-date-time.ts'
import { pageEnvironment } from '../../../lib/environment.ts'
import { useStore } from '../../../lib/use-store.ts'
import { Alert } from '../../../ui/Alert.tsx'
import { LoadMore } from '../../../ui/LoadMore.tsx'
import { StatusLine } from '../../../ui/StatusLine.tsx'
import { useRestoreFocus } from '../../../ui/use-restore-focus.ts'
import { useTask } from '../../../ui/use-task.ts'
import { PagedList } from '../../../workspace/paged-list.ts'
import type { SharedThing } from '../../connection-state.ts'
import { useAlertsOfPage } from '../alerts-context.ts'
import { announceSharingUpdates, grantsAny, sharingChangeLabel, sharingRightLabel } from './sharing-updates.ts'
import './sharing-updates.css'

interface SharingUpdatesPanelProps {
  session: PublicSession
  accountId: string
  /** The sign-in has ended: what is shown stays, and nothing can be done. */
  expired: boolean
}

const FAILURES = { first: 'Sharing updates could not load.', more: 'Sharing updates could not load.' }

/** The sharing updates of one account, the newest first. */
export function SharingUpdatesPanel({ session, accountId, expired }: SharingUpdatesPanelProps) {
  const { list, open, api } = useNotices(session, accountId)
  const { rows, position, loading, loadingMore, error, lastPage } = useStore(list, (state) => state)
  const { busy, run, ...task } = useTask()
  const { onShared } = useAlertsOfPage()
  const [status, setStatus] = useState('')
  const [pending, setPending] = useState<NamedShareNotice>()
  const isLoading = !expired && (loading || loadingMore || busy)
  const failure = task.error || error

  const panel = useRef<HTMLDivElement>(null)
  useRestoreFocus(panel, isLoading, () => () => null)

  const start = useEffectEvent(open)
  const drop = useEffectEvent(task.cancel)
  useEffect(() => {
    if (expired) return drop()
    start()
    return () => list.close()
  }, [list, expired])

  const refresh = () => {
    setStatus('')
    setPending(undefined)
    task.setError('')
    open()
  }
  const dismiss = async (notice: NamedShareNotice) => {
    setStatus('')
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
    list.set({ rows: list.state.rows.filter((row) => row.id !== id) })
    open()
  }

  const show = (thing: SharedThing) => {
    setStatus('')
    setPending(undefined)
    run(() => onShared(session, thing), 'The shared item could not be opened.')
  }

  return (
    <div ref={panel} className="sharing-updates">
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
            onShow={show}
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

function useNotices(session: PublicSession, accountId: string) {
  const api = connectionApi(session.connectionId, session.connectionVersion)
  const [list] = useState(
    () => new PagedList<NamedShareNotice, ShareNoticePage>(pageEnvironment, { errorMessages: FAILURES }),
  )
  useEffect(() => list.start(), [list])
  const { renew } = useAlertsOfPage()
  const renewal = useRef<Promise<void>>(undefined)
  const open = () =>
    list.open({
      name: accountId,
      async page(from, signal) {
        const read = () => api.api(withParameters('share-notifications', { accountId, ...from }), { signal })
        const isFirst = renewal.current === undefined
        renewal.current ??= renew(session)
        let page = await read()
        // Who never shared anything before has an account that this sign-in did not know yet.
        if (isFirst && page.items.some(({ nameSource }) => nameSource === 'unavailable')) {
          await renewal.current
          page = await read()
        }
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
  onShow(thing: SharedThing): void
  onDismiss(): void
}

const WAYS: Record<SharedThing['objectType'], string> = {
  FileNode: 'Open files',
  AddressBook: 'Open contacts',
  Calendar: 'Open calendar',
}

function isShown(objectType: string): objectType is SharedThing['objectType'] {
  return Object.hasOwn(WAYS, objectType)
}

const NAME_NOTES: Partial<Record<NamedShareNotice['nameSource'], string>> = {
  current: 'Current item name',
  previous: 'Last available item name',
  unavailable: 'Item name unavailable. Reference shown for identification.',
}

function Notice({ notice, disabled, dismissible, onShow, onDismiss }: NoticeProps) {
  const { objectType, objectAccountId: accountId, newRights, created, changedBy, nameSource, others } = notice
  const name = notice.displayName || notice.name || 'Unnamed shared item'
  const change = sharingChangeLabel(notice)
  const nameNote = NAME_NOTES[nameSource]
  const changer = changedBy.name || changedBy.email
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
        {change} {changer ? `by ${changer}` : owner}
      </p>
      <details>
        <summary>Review permissions</summary>
        {changedBy.email && <p>Changed by {changedBy.email}</p>}
        <p className="note">Permissions at the time of this update. Later changes may have replaced them.</p>
        <Permissions notice={notice} />
      </details>
      <div className="button-row">
        {isShown(objectType) && grantsAny(newRights) && (
          <button type="button" disabled={disabled} onClick={() => onShow({ kind: 'shared', objectType, accountId })}>
            {WAYS[objectType]}
          </button>
        )}
        <button type="button" disabled={disabled || !dismissible} onClick={onDismiss}>
          Dismiss update
        </button>
      </div>
    </li>
  )
}

function Permissions({ notice: { oldRights, newRights } }: { notice: NamedShareNotice }) {
  const rights = Object.keys({ ...oldRights, ...newRights }).sort()
  const granted = (given: boolean | undefined) => (given ? 'Allowed' : 'No')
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
            <td>{granted(oldRights?.[right])}</td>
            <td>{granted(newRights?.[right])}</td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}
