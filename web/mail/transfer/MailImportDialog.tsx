/*
 * Shows the import dialog for one account at a time and leaves the work itself to an ImportStore.
 * The outer component decides which store is in use and starts it. The inner one subscribes to the
 * store and to its task, and derives from both what is locked, what the status line says and
 * whether closing needs a question. User actions go to the store, and its new state renders the
 * dialog again. State of one account must not reach another, so switching accounts replaces the
 * store and remounts the screen.
 */
import { useEffect, useState } from 'react'
import type { ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import type { LiveSource } from '../../api/source.ts'
import { pageClock } from '../../lib/clock.ts'
import { pluralize } from '../../lib/pluralize.ts'
import type { TaskState } from '../../lib/task.ts'
import { useStore } from '../../lib/use-store.ts'
import type { Aside } from '../../ui/AsideBar.tsx'
import { Field } from '../../ui/Field.tsx'
import { RunDialog } from '../../ui/RunDialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { accountSources, preferDefault } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'
import { BackupFolderMapping } from './BackupFolderMapping.tsx'
import { ImportButtons } from './ImportButtons.tsx'
import { FilePicker, ImportChoices, MboxSettings } from './ImportFiles.tsx'
import { ImportHistory } from './ImportHistory.tsx'
import { ImportQueue } from './ImportQueue.tsx'
import { ImportRecoveryDialog } from './ImportRecoveryDialog.tsx'
import { formatImportSize } from './import-row.ts'
import { type ImportSource, type ImportState, ImportStore } from './import-store.ts'
import './transfer.css'

/**
 * Handed to the inner screen unchanged through the spread.
 */
interface MailImportDialogProps {
  aside: Aside
  onClose(): void
}

/** Imports messages from files and backups into an account. */
export function MailImportDialog(props: MailImportDialogProps) {
  const retry = useMail((mail) => mail.retry)
  const workspaceSource = useSource()
  // Only accounts whose source offers mailImport can be chosen. The type guard turns the filtered
  // list into ImportSource[], which the store's constructor needs.
  const sources = accountSources(workspaceSource).filter(
    (source): source is ImportSource => source.mailImport !== undefined,
  )
  // The initializer runs on mount only, so later changes of the workspace don't replace a store
  // that is at work. The assertion requires at least one account that supports importing when the
  // dialog opens.
  const [store, setStore] = useState(() => new ImportStore(preferDefault(sources, workspaceSource)!, retry, pageClock))
  // Looks up the store's account in the latest list, where its source may be a different object by
  // now. Undefined if the account is no longer listed.
  const currentSource = sources.find(({ draftScope }) => draftScope === store.source.draftScope)
  // Before the store starts again, because it then sends a request.
  useEffect(() => {
    // React runs effects in the order of their declaration, so this one has to stay above the
    // effect that calls start. If the account has left the list, the store keeps its previous
    // source.
    if (currentSource) store.source = currentSource
  }, [store, currentSource])
  // The function returned by start serves as the cleanup: React calls it for the old store before
  // it starts a new one, and again when the dialog unmounts.
  useEffect(() => store.start(), [store])
  const selectSource = (scope: string) => {
    const source = sources.find(({ draftScope }) => draftScope === scope)
    // No selection is lost with the old store, because the account list is disabled as soon as
    // there are files or backups.
    if (source) setStore(new ImportStore(source, retry, pageClock))
  }
  // A new key discards the screen's local state, so a recovery dialog opened for one account can't
  // stay open for another.
  return (
    <ImportScreen key={store.source.draftScope} store={store} sources={sources} onSource={selectSource} {...props} />
  )
}

interface ImportScreenProps extends MailImportDialogProps {
  store: ImportStore
  sources: ImportSource[]
  onSource(scope: string): void
}

function ImportScreen({ store, sources, onSource, aside, onClose }: ImportScreenProps) {
  const state = useStore(store, (state) => state)
  // The task is a store of its own, so it needs its own subscription. Without it, progress alone
  // wouldn't update the status line.
  const task = useStore(store.task, (state) => state)
  // The receipt shown in the recovery dialog, set from the queue or the history. Undefined keeps
  // that dialog closed.
  const [recovering, setRecovering] = useState<ImportReceipt>()
  const { options, rows, waiting, filesWithoutFormat, backups, preparing, resumeTime } = state
  const { busy, error } = task
  // Loading the options also makes the task busy, but isn't presented as a run that can be paused.
  // Controls that look at busy directly are still disabled meanwhile.
  const isRunning = busy && task.target !== 'options'
  const isWaiting = resumeTime !== undefined
  // Closing asks for confirmation while messages are waiting for a place in the list or have been
  // reviewed but not imported.
  const isUnfinished = waiting.length > 0 || store.reviewed().length > 0
  // MBOX files without a chosen format have produced no rows yet, but they already lock the
  // account and the import choices.
  const hasFiles = rows.length > 0 || waiting.length > 0 || filesWithoutFormat !== undefined
  // Rows lose their receipt when the server rejects the message, so a list with nothing but
  // rejections offers Close instead of Done.
  const isReviewed = rows.some(({ receipt }) => receipt)

  return (
    <RunDialog
      title="Import mail"
      closeLabel="Close import"
      className="transfer-dialog"
      run={{ ...task, busy: isRunning, hasStarted: true, status: importStatus(state, task), stop: store.task.pause }}
      stopLabel="Pause"
      stoppingStatus={task.target === 'import' ? 'Pausing after the current message finishes.' : 'Pausing...'}
      progressLabel="Mail import"
      closeButton={isReviewed && !isUnfinished ? 'Done' : 'Close'}
      discardPrompt={isUnfinished ? DISCARD_PROMPT : undefined}
      hasUnsavedWork={isWaiting}
      aside={aside}
      isWaiting={isWaiting}
      onClose={onClose}
      actions={!isRunning && <ImportButtons store={store} state={state} />}
    >
      <p>Bring your original messages and attachments into Tavro.</p>
      <Field label="Mailbox">
        <select
          aria-label="Import mailbox"
          value={store.source.draftScope}
          disabled={busy || preparing || hasFiles || backups.length > 0 || sources.length < 2}
          onChange={(event) => onSource(event.target.value)}
        >
          {sources.map((source) => (
            <option key={source.draftScope} value={source.draftScope}>
              {accountLabel(source)}
            </option>
          ))}
        </select>
      </Field>
      {!options && !error && <StatusLine busy>Loading import history...</StatusLine>}
      {options && !options.enabled && (
        <p className="note">Importing is disabled for this connection. You can still check previous import results.</p>
      )}
      {options?.enabled && (
        <ImportChoices store={store} state={state} disabled={busy || preparing || hasFiles || backups.length > 0} />
      )}
      {options?.enabled && !filesWithoutFormat && (
        <FilePicker store={store} state={state} disabled={busy || preparing} />
      )}
      {filesWithoutFormat && (
        <MboxSettings store={store} files={filesWithoutFormat} format={state.format} disabled={busy} />
      )}
      {options?.enabled && (
        <p className="note">
          Review first, then import. Identical emails already in this mailbox are skipped without changing their folders
          or read status.
        </p>
      )}
      {backups.length > 0 && <BackupOrganization store={store} state={state} busy={busy} />}
      <ImportQueue store={store} rows={rows} folders={options?.folders ?? []} busy={busy} onReview={setRecovering} />
      {waiting.length > 0 && !state.isImportingAll && (
        <p className="note">
          {waiting.length.toLocaleString()} more {waiting.length === 1 ? 'message waits' : 'messages wait'}. Review the
          first ones, then import all: each of the others is reviewed just before it comes in.
        </p>
      )}
      {resumeTime !== undefined && (
        <p role="status" className="transfer-wait">
          The mail server is limiting uploads. Tavro will continue automatically at {formatTime(resumeTime)} while this
          window is open.{!state.isImportingAll && ' You can import the reviewed messages in the meantime.'}
        </p>
      )}
      {options && (
        <ImportHistory store={store} items={options.items} rows={rows} busy={busy} onReview={setRecovering} />
      )}
      {recovering && (
        <ImportRecoveryDialog
          api={store.source.mailImport!}
          receipt={recovering}
          onResolved={(receipt) => {
            // Passes the new receipt to the store before the dialog closes. The notice is set
            // last, so that neither of the earlier store calls can overwrite it while it runs.
            store.updateReceipt(receipt)
            setRecovering(undefined)
            store.changed()
            store.set({
              notice:
                receipt.phase === 'present'
                  ? 'The selected message matches the original file. The import is resolved; no email was changed.'
                  : 'Import status was already updated.',
            })
          }}
          onClose={() => setRecovering(undefined)}
        />
      )}
    </RunDialog>
  )
}

interface BackupOrganizationProps {
  store: ImportStore
  state: ImportState
  busy: boolean
}

/**
 * Lets the user choose between restoring the saved folders and importing messages only. The
 * mapping reports its destinations and its own activity to the store, where preparing then
 * disables the other controls. Changing the mode clears the destinations, because they belong to
 * the mapping that was shown before. The mode is fixed once a message from a backup has a receipt.
 */
function BackupOrganization({ store, state, busy }: BackupOrganizationProps) {
  const { rows, backups, restoring, preparing } = state
  return (
    <section className="transfer-part" aria-label="Backup organization">
      <h3>Folder and label information found</h3>
      <Field label="Restore mode">
        <select
          aria-label="Backup restore mode"
          value={restoring ? 'restore' : 'messages'}
          disabled={busy || preparing || rows.some(({ file, receipt }) => file.backup && receipt)}
          onChange={(event) => store.set({ restoring: event.target.value === 'restore', destinations: undefined })}
        >
          <option value="restore">Restore saved organization</option>
          <option value="messages">Import messages only, using the choices above</option>
        </select>
      </Field>
      {restoring ? (
        <BackupFolderMapping
          backups={backups}
          owner={store.source}
          locked={busy || rows.some(({ receipt }) => receipt)}
          onReady={(destinations) => store.set({ destinations })}
          onWorking={(working) => store.set({ preparing: working })}
          onChanged={() => {
            // The reload isn't awaited, so the mapping can go on at once.
            store.changed()
            void store.reload()
          }}
        />
      ) : (
        <p className="note">
          Saved folders, flags and received dates will not be applied. Messages use the destination and choices above.
        </p>
      )}
    </section>
  )
}

/**
 * Read only while rendering, after the whole module has been evaluated, so it can be declared
 * below the component.
 */
const DISCARD_PROMPT = {
  label: 'Unfinished import',
  question: "Some of the selected messages haven't been imported yet. Close anyway?",
  keep: 'Keep import open',
  leave: 'Close import',
}

/**
 * The first matching case wins: a running task hides the resume time, which in turn hides a
 * notice. An empty notice counts as none and falls through to the numbers. With 100 rows and 150
 * waiting messages, the text ends in ", 150 more to follow".
 */
function importStatus({ rows, waiting, filesWithoutFormat, notice, resumeTime }: ImportState, task: TaskState): string {
  if (task.busy) return jobStatus(task)
  if (resumeTime !== undefined) return `Continues at ${formatTime(resumeTime)}.`
  if (notice) return notice
  if (filesWithoutFormat) return `${filesWithoutFormat.length} selected for reading`
  const more = waiting.length > 0 ? `, ${waiting.length.toLocaleString()} more to follow` : ''
  return `${pluralize(rows.length, 'message')} selected${more}`
}

function jobStatus({ target, progress }: TaskState): string {
  // Empty, because the dialog shows its own loading line until the options arrive.
  if (target === 'options') return ''
  if (target === 'import') return 'Importing one message at a time'
  if (target === 'review') return 'Preparing your review'
  // Catches the targets not named above. Below this line, the task is a scan.
  if (target !== 'scan') return 'Updating import history'
  // ZIP archives are read without a progress callback, so a scan of one archive keeps this text.
  if (!progress) return 'Reading archive contents'
  // For example, 512,000 of 3,145,728 bytes gives "Reading 500 KB of 3.0 MB".
  return `Reading ${formatImportSize(progress.done)} of ${formatImportSize(progress.total)}`
}

/**
 * Avoids showing the same text twice when the account is named after its user name. An account
 * "Work" of user "sam" becomes "Work (sam)".
 */
function accountLabel({ accountName, username }: LiveSource): string {
  return accountName === username ? username : `${accountName} (${username})`
}

/**
 * Takes milliseconds since the epoch and uses the locale and time zone of the browser. The date is
 * left out, so a time after midnight looks like one of today.
 */
function formatTime(moment: number): string {
  return new Date(moment).toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })
}
