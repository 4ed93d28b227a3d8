/*
 * Shows one account's scheduled messages, by status, in a dialog that can cancel a delivery and
 * reopen the resulting draft. The chosen account, status and refresh count together name a paged
 * list, whose rows are drawn by a row component that holds no state of its own. A successful
 * cancellation changes the row in place instead of dropping it, and records whether the message
 * became a draft, which turns the row's button from canceling to editing. Cancel and edit share
 * one task, so its busy flag locks the controls while either runs.
 */
import { useId, useState } from 'react'
import type { ScheduledItem, ScheduledPage } from '../../../shared/mail/drafts.ts'
import type { ScheduledQuery } from '../../api/source.ts'
import { formatDateTime, localTimeZone, timeZoneName } from '../../lib/local-date-time.ts'
import { useStore } from '../../lib/use-store.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { EmptyState } from '../../ui/EmptyState.tsx'
import { Field } from '../../ui/Field.tsx'
import { LoadMore } from '../../ui/LoadMore.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import { usePagedList } from '../../workspace/use-paged-list.ts'
import { useSource, useWorkspace, useWritingOptions } from '../../workspace/use-workspace.ts'
import { scheduledSources } from './scheduled-sources.ts'
import '../../ui/settings-row.css'
import './scheduled.css'

/**
 * Shown after a cancellation whose result carries no warning of its own.
 */
const CANCELED = 'Delivery canceled. The message is back in Drafts. Edit it to send now or choose a new time.'
/**
 * Stands in when there is no source or it returns no page. The null next position keeps the "Load
 * more" button away.
 */
const NO_PAGE: ScheduledPage = { items: [], queryState: '', nextPosition: null }

/** Lists the scheduled messages of one account at a time. */
export function ScheduledDialog({ onClose }: { onClose(): void }) {
  const { account: currentAccount, commands, navigation } = useWorkspace()
  const { lastScheduledAccount } = navigation.state
  // Options that are absent count as permission to send. Sending is off only if the setting is
  // exactly false, and then the sources are taken from the own accounts behind the visible ones.
  const canSend = useWritingOptions()?.sendingEnabled !== false
  const sources = scheduledSources(useSource(), canSend, lastScheduledAccount)
  // Holds an index into the sources, which is also the option value in the account field. The
  // starting account is looked up on the first render only. If it isn't found, findIndex gives -1,
  // and Math.max turns that into 0, the first account.
  const [account, setAccount] = useState(() =>
    Math.max(
      0,
      sources.findIndex(({ draftScope }) => draftScope === lastScheduledAccount),
    ),
  )
  const [status, setStatus] = useState<ScheduledQuery['status']>('pending')
  // Part of the list's name. Raising it makes a new name, although the account and status stay the
  // same.
  const [refreshes, setRefreshes] = useState(0)
  // Undefined if no account supports scheduling, which is why later uses of it are optional.
  const source = sources[account]
  const list = usePagedList<ScheduledItem, ScheduledPage>(
    {
      name: JSON.stringify([source?.draftScope, status, refreshes]),
      // The paging position is spread after the status, so a request carries both the filter and
      // the place to continue from.
      page: async (from, signal) => (await source?.scheduled?.({ status, ...from }, signal)) ?? NO_PAGE,
    },
    { first: 'Scheduled mail could not load.', more: 'The next page could not load.' },
  )
  const { rows, position, loading, loadingMore, error } = useStore(list, (state) => state)
  // The target is compared with the row ids, so one row shows "Checking..." while the buttons of
  // the others are just disabled.
  const { busy, target, run, ...task } = useTask()
  const [notice, setNotice] = useState('')
  /** The canceled messages by id, and whether each has become a draft again. */
  const [restored, setRestored] = useState(new Map<string, boolean>())

  // Used whenever the account, the status or the refresh count changes. Errors, notices and
  // restored drafts belong to the rows shown before, so they are cleared along with the change.
  const reset = (change: () => void) => {
    change()
    task.setError('')
    setNotice('')
    setRestored(new Map())
  }
  // Also runs for a row that is already canceled but has no draft yet, where the button reads
  // "Restore draft". The call is the same, and its result decides again whether the row can be
  // edited.
  const cancel = ({ id, emailId, draftId, sendAt }: ScheduledItem) =>
    run(
      async () => {
        // Without a draft id, nothing is sent to the server and the row stays as it is.
        const result = draftId && (await source?.cancelScheduled?.({ id, emailId, draftId, sendAt }))
        if (!result) return
        // The row stays visible even in the pending list, so that the user can go on to edit the
        // message from it. A refresh or another filter ends this.
        list.set({ rows: list.state.rows.map((item) => (item.id === id ? canceled(item) : item)) })
        // The map is copied because React compares state by identity and would not redraw after a
        // change to the same map.
        setRestored((current) => new Map(current).set(id, result.restoredDraft))
        setNotice(result.warning ?? CANCELED)
        currentAccount.reload()
      },
      'Cancellation is unconfirmed. Retry before sending a replacement.',
      id,
    )
  // Closes the dialog only after the draft has opened. If opening fails, the closing step is not
  // reached and the row can be tried again. The source is passed along because the listed account
  // may not be the current one.
  const edit = ({ id, emailId }: ScheduledItem) =>
    run(
      async () => {
        await commands.state.editDraft?.(emailId, { source })
        onClose()
      },
      'The draft could not open.',
      id,
    )

  return (
    <Dialog
      title="Scheduled mail"
      closeLabel="Close scheduled mail"
      className="scheduled"
      busy={busy}
      hasUnsavedWork={busy}
      onClose={onClose}
      footer={
        <>
          <small>Times shown in {timeZoneName(localTimeZone())}.</small>
          <button type="button" disabled={loading || busy} onClick={() => reset(() => setRefreshes(refreshes + 1))}>
            Refresh
          </button>
        </>
      }
    >
      <p>Delivery is managed by your mail server.</p>
      <div className="scheduled-choices">
        <Field label="Account">
          <select
            aria-label="Scheduled account"
            value={account}
            disabled={busy}
            onChange={(event) => reset(() => setAccount(Number(event.target.value)))}
          >
            {sources.map(({ draftScope, accountName, username }, index) => (
              <option key={draftScope} value={index}>
                {accountName} ({username})
              </option>
            ))}
          </select>
        </Field>
        <Field label="Show">
          <select
            aria-label="Scheduled status"
            value={status}
            disabled={busy}
            onChange={(event) => reset(() => setStatus(event.target.value === 'canceled' ? 'canceled' : 'pending'))}
          >
            <option value="pending">Pending delivery</option>
            <option value="canceled">Canceled</option>
          </select>
        </Field>
      </div>
      <StatusLine error={task.error || error} />
      <StatusLine busy={loading}>{loading ? 'Loading scheduled mail...' : notice}</StatusLine>
      {position && rows.length === 0 && (
        <EmptyState
          icon="clock-3"
          title={
            status === 'pending'
              ? 'No pending deliveries for this account.'
              : 'No canceled submissions for this account.'
          }
        />
      )}
      {rows.length > 0 && (
        <ul>
          {rows.map((item) => (
            <ScheduledRow
              key={item.id}
              item={item}
              restored={restored.get(item.id) === true}
              working={busy && target === item.id}
              disabled={busy}
              onCancel={() => cancel(item)}
              onEdit={() => edit(item)}
            />
          ))}
        </ul>
      )}
      {position && position.nextPosition !== null && (
        <LoadMore busy={loadingMore} disabled={busy} count={rows.length} onLoad={list.loadMore}>
          Load more
        </LoadMore>
      )}
    </Dialog>
  )
}

interface ScheduledRowProps {
  item: ScheduledItem
  /** The message was canceled here, and is a draft again. */
  restored: boolean
  /**
   * True for the row whose own task is running.
   */
  working: boolean
  /**
   * True for the whole list while a task runs, so a second cancellation can't start before the
   * first ends.
   */
  disabled: boolean
  onCancel(): void
  onEdit(): void
}

/**
 * Draws one message and picks what its single button does. The button calls the edit handler if
 * the message was restored here, and otherwise the cancel handler.
 */
function ScheduledRow({ item, restored, working, disabled, onCancel, onEdit }: ScheduledRowProps) {
  const { subject, to, status, draftId, editable } = item
  const titleId = useId()
  // A recipient without a name is shown by address. An empty list gives an empty string, which the
  // markup replaces with a text.
  const recipients = to.map(({ name, email }) => name || email).join(', ')
  // Changing a message takes an editable item, a known draft and a status that isn't final. If one
  // is missing, a note replaces the button.
  const canChange = editable && draftId !== undefined && status !== 'final'
  // The order matters, because a message restored here has the status "canceled" too. If the
  // result said restoredDraft is true, the label is "Edit / reschedule". If it said false, the
  // label is "Restore draft".
  const label = restored ? 'Edit / reschedule' : status === 'canceled' ? 'Restore draft' : 'Cancel delivery'
  return (
    <li aria-labelledby={titleId}>
      <div>
        <h3 id={titleId} dir="auto">
          {subject}
        </h3>
        <p>{recipients || 'No recipients available'}</p>
        <p>
          {timeOf(item)} <span className="settings-tag">{stateOf(item)}</span>
        </p>
        {!canChange && (
          <p className="note">
            {status === 'final'
              ? 'This message can no longer be canceled.'
              : 'This message cannot be edited here. Use the client that scheduled it.'}
          </p>
        )}
      </div>
      {canChange && (
        <button
          type="button"
          aria-description={subject}
          disabled={disabled}
          aria-busy={working}
          onClick={restored ? onEdit : onCancel}
        >
          {working ? 'Checking...' : label}
        </button>
      )}
    </li>
  )
}

/**
 * Returns a copy, so the item held by the list is not changed.
 */
function canceled(item: ScheduledItem): ScheduledItem {
  return { ...item, status: 'canceled' }
}

/**
 * An unreadable date would otherwise reach the formatter, so it is replaced with a text.
 */
function timeOf({ sendAt }: ScheduledItem): string {
  const time = new Date(sendAt)
  return Number.isNaN(time.getTime()) ? 'Delivery time unavailable' : formatDateTime(time)
}

/**
 * The status takes precedence over the time. For a pending message due at 09:00, the result is
 * "Scheduled" at 08:59 and "Awaiting server delivery" from 09:00 on. It is worked out when the row
 * is drawn, so it doesn't change by itself. An unreadable date compares as false and gives
 * "Scheduled".
 */
function stateOf({ status, sendAt }: ScheduledItem): string {
  if (status === 'canceled') return 'Canceled'
  if (status === 'final') return 'Released by server'
  return Date.parse(sendAt) <= Date.now() ? 'Awaiting server delivery' : 'Scheduled'
}
