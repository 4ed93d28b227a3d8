/*
 * Lets the user choose one change for the selected contacts, review its effect on each and then
 * apply it. The rows of the reviewed run decide what is shown: without rows the form, with rows
 * the review. `reviewBulkChange` creates these rows, and `applyBulkChange` later gets the same
 * rows back with their current status, so applying again continues with what is not confirmed. The
 * group list is loaded only for the two group actions.
 */
import { useEffect, useState } from 'react'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { loadAllContacts } from '../../api/contact-pages.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Field } from '../../ui/Field.tsx'
import { NamedOptions } from '../../ui/NamedOptions.tsx'
import { RunDialog } from '../../ui/RunDialog.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useReviewedRun } from '../../ui/use-reviewed-run.ts'
import { AccountLine } from '../AccountLine.tsx'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { applyBulkChange, BULK_LABELS, type BulkKind, type BulkRow, reviewBulkChange } from './bulk-change.ts'

interface BulkDialogProps {
  /**
   * The review rejects the selection unless it has 1 to 200 contacts with distinct ids.
   */
  selection: ContactSummary[]
  onClose(): void
}

/**
 * The keys are also the statuses that `ReviewedContacts` can count. A blocked row is called
 * excluded because it has no action that could be sent.
 */
const STATUS_LABELS = { ready: 'Ready', blocked: 'Excluded', done: 'Confirmed', unconfirmed: 'Needs attention' }

/** Changes several contacts at once, after a review of the effect on each. */
export function BulkDialog({ selection, onClose }: BulkDialogProps) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const [kind, setKind] = useState<BulkKind>('add-category')
  // Holds the text of a category or the id of a group, depending on `kind`. Deleting ignores it.
  const [value, setValue] = useState('')
  const [title, setTitle] = useState('')
  const run = useReviewedRun<BulkRow>(contacts.workspace.environment.clock, 'Review cancelled.')
  const { rows, busy, hasStarted, selectedCount } = run
  // A successful review has one row for each selected contact, even if all of them are blocked,
  // and an empty selection is rejected. No rows therefore means that nothing has been reviewed.
  const isReviewed = rows.length > 0

  const review = () =>
    run.review(async ({ stop, setStatus, setRows }) => {
      setStatus('Checking current contacts and permissions...')
      const review = await reviewBulkChange(source, accountId, selection, kind, value, stop)
      // The last request can still succeed after the user has stopped the review. Without this
      // check, the cancelled review would fill in the rows and show the apply button.
      stop.throwIfAborted()
      setTitle(review.title)
      setRows(review.rows)
      setStatus('Review the contacts below before applying.')
    }, 'The contacts could not be reviewed.')
  // Passes the rows as they are now, not as they were first reviewed, so that a retry knows which
  // changes are already confirmed.
  const apply = () =>
    run.write((context) => applyBulkChange(source, accountId, rows, context), 'Changes could not be confirmed.')
  // Once writing has started, contacts may have changed even if no response confirmed it. The
  // store then hides the checkboxes and loads everything again. After a mere review the selection
  // is left as it was.
  const close = () => {
    if (hasStarted) contacts.handleBulkChange()
    onClose()
  }
  // The count becomes part of the button text: 1 gives "Delete 1 contact" and 3 gives "Delete 3
  // contacts". After the first run the button says "Apply remaining" for every kind of change.
  const countText = `${selectedCount} ${selectedCount === 1 ? 'contact' : 'contacts'}`
  const applyLabel = hasStarted
    ? 'Apply remaining'
    : kind === 'delete'
      ? `Delete ${countText}`
      : `Apply to ${countText}`

  return (
    <RunDialog
      title="Selected contacts"
      closeLabel="Close contact actions"
      run={run}
      stopLabel="Stop"
      stoppingStatus="Stopping after the current request finishes..."
      closeButton="Close"
      discardPrompt={run.hasUnconfirmed ? DISCARD_PROMPT : undefined}
      hasUnsavedWork={busy}
      onClose={close}
      actions={
        isReviewed ? (
          <>
            {!hasStarted && (
              <button type="button" disabled={busy} onClick={run.clear}>
                Back
              </button>
            )}
            <button
              type="button"
              className={kind === 'delete' ? 'danger' : 'primary'}
              aria-busy={busy}
              disabled={busy || selectedCount === 0}
              onClick={apply}
            >
              {applyLabel}
            </button>
          </>
        ) : (
          <button
            type="button"
            className="primary"
            aria-busy={busy}
            disabled={busy || (kind !== 'delete' && !value.trim())}
            onClick={review}
          >
            Review changes
          </button>
        )
      }
    >
      <AccountLine />
      <p>{selection.length} selected</p>
      {isReviewed ? (
        <ReviewedContacts title={title} rows={rows} />
      ) : (
        <>
          <Field label="Action">
            <select
              aria-label="Contact bulk action"
              value={kind}
              disabled={busy}
              onChange={(event) => {
                setKind(event.target.value as BulkKind)
                // The old value has another meaning for the new action. A category such as "Crew"
                // would otherwise enable the review button for a group action and be sent as the
                // id of a group.
                setValue('')
              }}
            >
              {Object.entries(BULK_LABELS).map(([id, label]) => (
                <option key={id} value={id}>
                  {label}
                </option>
              ))}
            </select>
          </Field>
          {kind.endsWith('category') && (
            <Field label="Category">
              <input
                type="text"
                aria-label="Bulk category"
                maxLength={200}
                disabled={busy}
                value={value}
                onChange={(event) => setValue(event.target.value)}
              />
            </Field>
          )}
          {kind.endsWith('group') && <GroupSelect value={value} disabled={busy} onChange={setValue} />}
          {kind === 'delete' && (
            <p>Deletes the selected contacts from every address book they belong to. This cannot be undone here.</p>
          )}
          <p className="note">{selection.map(({ name }) => name).join(', ')}</p>
        </>
      )}
    </RunDialog>
  )
}

/**
 * Can stand below the component because it is read only during rendering, when the whole module
 * has been evaluated. It is passed on only while there are unconfirmed changes, since closing
 * loses the rows needed to retry them.
 */
const DISCARD_PROMPT = {
  label: 'Unconfirmed changes',
  question:
    'Some changes are unconfirmed. Closing loses this retry list. Refresh contacts and check their current state before starting another batch.',
  keep: 'Keep review',
  leave: 'Close anyway',
}

function ReviewedContacts({ title, rows }: { title: string; rows: BulkRow[] }) {
  // Counts from the rows on every render, so the numbers follow each status update of a run. One
  // ready, one unconfirmed, one done and one blocked row give "2 remaining / 1 confirmed / 1
  // excluded".
  const count = (status: keyof typeof STATUS_LABELS) => rows.filter((row) => row.status === status).length
  const excludedText = count('blocked') ? ` / ${count('blocked')} excluded` : ''
  return (
    <>
      <h3>{title}</h3>
      <p>
        {count('ready') + count('unconfirmed')} remaining / {count('done')} confirmed{excludedText}
      </p>
      <ul aria-label="Reviewed contacts">
        {rows.map(({ id, name, status, error }) => (
          <li key={id}>
            <strong>{name}</strong> <small>{[STATUS_LABELS[status], error].filter(Boolean).join(': ')}</small>
          </li>
        ))}
      </ul>
      {count('unconfirmed') > 0 && (
        <p className="note">
          Retry checks the same reviewed change. A conflict requires closing this review, refreshing contacts and
          reviewing a new selection. Changes already confirmed are never repeated.
        </p>
      )}
    </>
  )
}

interface GroupSelectProps {
  value: string
  disabled: boolean
  /**
   * Gets an empty string if the user goes back to "Choose a group", which disables the review
   * button again.
   */
  onChange(id: string): void
}

/**
 * Stays mounted when the user switches between adding to and removing from a group, so the groups
 * are not loaded again. Other actions unmount it.
 */
function GroupSelect({ value, disabled, onChange }: GroupSelectProps) {
  const { source, accountId } = useContactAccount()
  const { data: groups, busy, error, run, retry } = useLatestRequest<ContactSummary[]>('Groups could not load.')
  // Loads the groups on mounting and whenever the account or source changes. `run` has to be the
  // same function between renders, or each render would start another request.
  useEffect(() => {
    run((signal) => loadAllContacts(source, accountId, { kind: 'group', sort: 'name' }, signal))
  }, [source, accountId, run])
  return (
    <>
      <Field label="Group">
        <select
          aria-label="Target group"
          value={value}
          disabled={disabled || busy}
          onChange={(event) => onChange(event.target.value)}
        >
          <option value="">{busy ? 'Loading groups...' : 'Choose a group'}</option>
          <NamedOptions items={groups ?? []} />
        </select>
      </Field>
      {error && (
        <Alert retryLabel="Refresh groups" onRetry={retry}>
          {error}
        </Alert>
      )}
    </>
  )
}
