/*
 * Prepares a ZIP export of an account or one folder, then lets the user download it. The chosen
 * account determines the source, which loads the folder list and later prepares the export. A
 * change of account, scope or folder first resets the task and any prepared export, so the review
 * section always belongs to the current choice. Downloading is a separate step that can be
 * repeated with the same prepared export.
 */
import { useEffect, useState } from 'react'
import type { LiveSource, MailFolder, PreparedExport } from '../../api/source.ts'
import { downloadLocation, startDownload } from '../../lib/start-download.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'
import { accountSources, preferDefault } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { folderOptions } from '../folder-options.tsx'
import { isReadable } from './saved-folders.ts'
import './transfer.css'

/** Exports an account or one of its folders as a ZIP file that can be imported again. */
export function MailBackupDialog({ onClose }: { onClose(): void }) {
  const workspaceSource = useSource()
  // Accounts whose source has no `exportScope` can't be exported and are not offered.
  const sources = accountSources(workspaceSource).filter(({ exportScope }) => exportScope)
  const [scope, setScope] = useState(preferDefault(sources, workspaceSource)?.draftScope)
  // Looked up again on each render. If the chosen account disappears, this becomes undefined and
  // the prepare button is disabled.
  const source = sources.find(({ draftScope }) => draftScope === scope)
  const [kind, setKind] = useState<'account' | 'folder'>('account')
  const [mailboxId, setMailboxId] = useState('')
  const [prepared, setPrepared] = useState<PreparedExport>()
  const [started, setStarted] = useState(false)
  const { busy, error, run, cancel, setError } = useTask()
  // Loads in account mode as well, so the list may already be there when the user switches to a
  // single folder.
  const folders = useReadableFolders(source)
  // The chosen folder counts only while it is in the loaded list; otherwise the first folder is
  // used. With folders `a` and `b`, an empty choice selects `a`. After choosing `b`, switching to
  // an account without `b` selects that account's first folder. An empty list gives undefined.
  const selectedId = folders.data?.some(({ id }) => id === mailboxId) ? mailboxId : folders.data?.[0]?.id

  // Returns to the state before preparation. It cancels the running task as well as clearing its
  // results, because a late answer could otherwise bring back an export for the old choice. It
  // also serves as the action of "Cancel preparation".
  const reset = () => {
    cancel()
    setError('')
    setPrepared(undefined)
    setStarted(false)
  }
  // Drops the previous export before starting, so a failed attempt leaves no older download on
  // offer.
  const prepare = () => {
    setPrepared(undefined)
    setStarted(false)
    return run(async (signal) => {
      // The assertion holds because the prepare button is disabled in folder mode while
      // `selectedId` is missing.
      const exportScope = kind === 'account' ? { kind } : { kind, mailboxId: selectedId! }
      const preparedExport = await source?.exportScope?.(exportScope, signal)
      // A source may finish despite the abort. Throwing here keeps its result from being stored
      // after a reset.
      signal.throwIfAborted()
      setPrepared(preparedExport)
    }, 'The export could not be prepared.')
  }

  // Account mode ignores the folder list, so a failed folder request doesn't block a full export.
  // In folder mode, loading blocks too, because the list on hand may still belong to the previous
  // account.
  const isFolderMissing = kind === 'folder' && (folders.busy || !selectedId || folders.error !== '')
  return (
    <Dialog
      title="Export mail"
      closeLabel="Close export"
      className="transfer-dialog"
      onClose={onClose}
      footer={
        <>
          <button type="button" onClick={onClose}>
            Done
          </button>
          <button
            type="button"
            className={prepared ? undefined : 'primary'}
            disabled={busy || !source || isFolderMissing}
            onClick={() => void prepare()}
          >
            {prepared ? 'Prepare fresh export' : 'Prepare export'}
          </button>
        </>
      }
    >
      <p>Save emails and attachments as .eml files in a ZIP. Includes messages beyond the loaded page.</p>
      <Field label="Account">
        <select
          value={scope}
          disabled={busy}
          onChange={({ target: { value } }) => {
            // Clears the old export before the new account takes effect.
            reset()
            // Taking the scope from the matching source, not from the raw string, keeps the state
            // to a known account or undefined.
            setScope(sources.find(({ draftScope }) => draftScope === value)?.draftScope)
          }}
        >
          {sources.map(({ draftScope, accountName, username }) => (
            <option key={draftScope} value={draftScope}>
              {!username || username === accountName ? accountName : `${accountName} (${username})`}
            </option>
          ))}
        </select>
      </Field>
      <Field label="Export scope">
        <select
          value={kind}
          disabled={busy}
          onChange={(event) => {
            reset()
            // Narrows the select's string to the two allowed kinds without a cast; anything but
            // "folder" means the whole account.
            setKind(event.target.value === 'folder' ? 'folder' : 'account')
          }}
        >
          <option value="account">Entire account</option>
          <option value="folder">One folder</option>
        </select>
      </Field>
      {kind === 'account' ? (
        <p className="note">Includes Drafts, Sent, Junk and Trash. Each readable message is saved once.</p>
      ) : (
        <FolderSelect
          folders={folders}
          selectedId={selectedId}
          busy={busy}
          onSelect={(id) => {
            // A prepared export covers the previous folder, so it must go before the choice
            // changes.
            reset()
            setMailboxId(id)
          }}
        />
      )}
      <p className="note">
        Includes a folder and label index, message flags, received dates and checksums. Account settings and sharing
        permissions are not included.
      </p>
      {busy && (
        <p role="status">
          Checking all messages…{' '}
          <button type="button" onClick={reset}>
            Cancel preparation
          </button>
        </p>
      )}
      {error && <Alert>{error}</Alert>}
      {prepared && (
        <section className="transfer-part" aria-label="Export review">
          <p>
            <strong>
              {prepared.count.toLocaleString()} {prepared.count === 1 ? 'message' : 'messages'} ready
            </strong>
            <br />
            {prepared.size.toLocaleString()} bytes of original email
          </p>
          <p className="note">Ready for 10 minutes. Prepare a fresh export to include newer mail.</p>
          <button
            type="button"
            className="primary"
            onClick={() => {
              startDownload(prepared)
              // Affects just the button label and the status text. The export stays in place, so
              // the download can be started again.
              setStarted(true)
            }}
          >
            {started ? 'Download ZIP again' : 'Download ZIP'}
          </button>
          <StatusLine>
            {started &&
              `Download started. Check progress or cancel ${downloadLocation()}. If it fails, prepare a fresh export.`}
          </StatusLine>
        </section>
      )}
    </Dialog>
  )
}

type Folders = ReturnType<typeof useReadableFolders>

/**
 * Provides the folders of a source that pass `isReadable`, with the request's busy, error and
 * retry members. Without a source no request is made.
 */
function useReadableFolders(source: LiveSource | undefined) {
  const folders = useLatestRequest<MailFolder[]>('Folders could not load.')
  // Taken out on its own so that the effect depends on `run` and not on the whole request object.
  const { run } = folders
  // Runs again when `source` or `run` changes identity. Both must therefore stay the same between
  // renders, or the folders would load over and over.
  useEffect(() => {
    if (source) void run(async (signal) => (await source.mailboxes(signal)).filter(isReadable))
  }, [source, run])
  return folders
}

interface FolderSelectProps {
  folders: Folders
  selectedId?: string
  busy: boolean
  onSelect(id: string): void
}

/**
 * Shows the folder choice along with its loading, empty and failed states. The "no folders" note
 * waits until loading has ended without an error, so it can't be mistaken for either. The select
 * is locked during an export and while folders load.
 */
function FolderSelect({ folders, selectedId, busy, onSelect }: FolderSelectProps) {
  const { data = [], error } = folders
  return (
    <>
      <Field label="Folder">
        <select value={selectedId} disabled={busy || folders.busy} onChange={(event) => onSelect(event.target.value)}>
          {folderOptions(data)}
        </select>
      </Field>
      <p className="note">Includes this folder only. Subfolders can be exported separately.</p>
      {folders.busy && <StatusLine busy>Loading folders…</StatusLine>}
      {!folders.busy && !error && data.length === 0 && <p className="note">No readable folders are available.</p>}
      {error && (
        <Alert retryLabel="Retry folders" onRetry={() => void folders.retry()}>
          {error}
        </Alert>
      )}
    </>
  )
}
