import { useEffect, useState } from 'react'
import type { ContactSummary } from '../../../shared/contacts.ts'
import { allContacts } from '../../api/contact-pages.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { NamedOptions } from '../../ui/NamedOptions.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'
import { AccountLine } from '../AccountLine.tsx'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import {
  applyBulkChange,
  BULK_LABELS,
  type BulkKind,
  type BulkReview,
  isPending,
  reviewBulkChange,
} from './bulk-change.ts'

interface BulkDialogProps {
  selection: ContactSummary[]
  onClose(): void
}

const STATES = { ready: 'Ready', blocked: 'Excluded', done: 'Confirmed', failed: 'Needs attention' }

/** Changes several contacts at once, after a look at what that means for each. */
export function BulkDialog({ selection, onClose }: BulkDialogProps) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const [kind, setKind] = useState<BulkKind>('add-category')
  const [value, setValue] = useState('')
  const [review, setReview] = useState<BulkReview>()
  const [applied, setApplied] = useState(false)
  const [asking, setAsking] = useState(false)
  const [status, setStatus] = useState('')
  const { busy, pausing, error, run, pause, cancel } = useTask()
  const rows = review?.rows ?? []
  const pending = rows.filter(isPending).length
  const failed = rows.some((row) => row.status === 'failed')

  const look = async () => {
    setStatus('Checking current contacts and permissions...')
    const done = await run(async (stop) => {
      const found = await reviewBulkChange(source, accountId, selection, kind, value, stop)
      if (!stop.aborted) setReview(found)
    }, 'The contacts could not be reviewed.')
    setStatus(done ? 'Review the contacts below before applying.' : 'Review cancelled.')
  }
  const apply = async () => {
    setApplied(true)
    setStatus('Applying reviewed changes...')
    let now = review!
    const show = (next: BulkReview) => {
      now = next
      setReview(next)
    }
    await run((stop) => applyBulkChange(source, accountId, now, stop, show), 'Changes could not be confirmed.')
    const stopped = now.rows.some((row) => row.status === 'ready')
    setStatus(
      stopped
        ? 'Stopped. Confirmed changes are kept; remaining contacts are still here.'
        : 'Batch finished. Confirmed changes will be skipped on retry.',
    )
  }
  const leave = () => {
    if (applied) contacts.bulkChanged()
    onClose()
  }
  const close = () => (failed ? setAsking(true) : leave())
  const count = `${pending} ${pending === 1 ? 'contact' : 'contacts'}`
  const verb = applied ? 'Apply remaining' : kind === 'delete' ? `Delete ${count}` : `Apply to ${count}`

  return (
    <Dialog
      title="Selected contacts"
      closeLabel="Close contact actions"
      busy={busy}
      holdsWork={busy || failed}
      onClose={close}
      footer={
        asking ? (
          <Confirmation
            label="Unconfirmed changes"
            question="Some changes are unconfirmed. Closing loses this retry list. Refresh contacts and check their current state before starting another batch."
          >
            <button type="button" onClick={() => setAsking(false)}>
              Keep review
            </button>
            <button type="button" className="danger" onClick={leave}>
              Close anyway
            </button>
          </Confirmation>
        ) : (
          <>
            {busy ? (
              <button type="button" disabled={pausing} onClick={review ? pause : cancel}>
                Stop
              </button>
            ) : (
              <button type="button" onClick={close}>
                Close
              </button>
            )}
            {review && !applied && (
              <button type="button" disabled={busy} onClick={() => setReview(undefined)}>
                Back
              </button>
            )}
            {review ? (
              <button
                type="button"
                className={kind === 'delete' ? 'danger' : 'primary'}
                aria-busy={busy}
                disabled={busy || pending === 0}
                onClick={apply}
              >
                {verb}
              </button>
            ) : (
              <button
                type="button"
                className="primary"
                aria-busy={busy}
                disabled={busy || (kind !== 'delete' && !value.trim())}
                onClick={look}
              >
                Review changes
              </button>
            )}
          </>
        )
      }
    >
      <AccountLine />
      <p>{selection.length} selected</p>
      {review ? (
        <Reviewed
          title={[BULK_LABELS[kind], review.group?.name ?? value.trim()].filter(Boolean).join(': ')}
          rows={rows}
        />
      ) : (
        <>
          <Field label="Action">
            <select
              aria-label="Contact bulk action"
              value={kind}
              disabled={busy}
              onChange={(event) => {
                setKind(event.target.value as BulkKind)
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
          {kind.endsWith('group') && <GroupChoice value={value} disabled={busy} onChange={setValue} />}
          {kind === 'delete' && (
            <p>Deletes the selected contacts from every address book they belong to. This cannot be undone here.</p>
          )}
          <p className="note">{selection.map(({ name }) => name).join(', ')}</p>
        </>
      )}
      {error && <Alert>{error}</Alert>}
      {!error && (
        <StatusLine busy={busy}>{pausing ? 'Stopping after the current request finishes...' : status}</StatusLine>
      )}
    </Dialog>
  )
}

function Reviewed({ title, rows }: { title: string; rows: BulkReview['rows'] }) {
  const count = (status: keyof typeof STATES) => rows.filter((row) => row.status === status).length
  const excluded = count('blocked') ? ` / ${count('blocked')} excluded` : ''
  return (
    <>
      <h3>{title}</h3>
      <p>
        {count('ready') + count('failed')} remaining / {count('done')} confirmed{excluded}
      </p>
      <ul aria-label="Reviewed contacts">
        {rows.map(({ id, name, status, error }) => (
          <li key={id}>
            <strong>{name}</strong> <small>{[STATES[status], error].filter(Boolean).join(': ')}</small>
          </li>
        ))}
      </ul>
      {count('failed') > 0 && (
        <p className="note">
          Retry checks the same reviewed change. A conflict requires closing this review, refreshing contacts and
          reviewing a new selection. Changes already confirmed are never repeated.
        </p>
      )}
    </>
  )
}

interface GroupChoiceProps {
  value: string
  disabled: boolean
  onChange(id: string): void
}

/** All groups of the account: there are few. */
function GroupChoice({ value, disabled, onChange }: GroupChoiceProps) {
  const { source, accountId } = useContactAccount()
  const { answer: groups, busy, error, run, retry } = useLatestRequest<ContactSummary[]>('Groups could not load.')
  useEffect(() => {
    run((signal) => allContacts(source, accountId, { kind: 'group', sort: 'name' }, signal))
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
          <NamedOptions of={groups ?? []} />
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
