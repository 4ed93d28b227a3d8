/*
 * Renders upload rows for several dialogs, with the state owned by the caller. Rows carry status,
 * phase and error, while edited names live in a separate store under the row's id. Each input
 * reads and writes its own entry there, so a name can change without new rows. Callers add their
 * own buttons through callbacks that receive the row.
 */
import { memo, type ReactNode, useEffect, useRef } from 'react'
import { useStore } from '../../lib/use-store.ts'
import { IconButton } from '../../ui/IconButton.tsx'
import { displayName } from '../file-texts.ts'
import { TransferThumbnail } from '../thumbnails/FileThumbnail.tsx'
import { isSkipped, type TransferNames, type TransferRow, transferSize, transferStatus } from './transfer-row.ts'
import '../../ui/progress-line.css'
import './transfer-list.css'

/**
 * The type parameter gives callbacks the caller's own row type, so they can use its extra fields
 * without a cast.
 */
interface TransferListProps<Row extends TransferRow> {
  rows: Row[]
  names: TransferNames
  busy: boolean
  /** Shows the names as text instead of input fields. */
  hasFixedNames?: boolean
  onSkip?(row: Row): void
  /** The label of the skip button. "Skip file 3" by default. */
  skipLabel?(row: Row): string
  /** Additional buttons for a row. */
  tools?(row: Row): ReactNode
}

/** The files of an upload, each with its name, progress and error. */
export function TransferList<Row extends TransferRow>(props: TransferListProps<Row>) {
  const { rows, names, busy, hasFixedNames = false, onSkip, skipLabel, tools } = props
  const list = useRef<HTMLOListElement>(null)
  // Runs on mount and whenever a run starts or ends. An error that appears while the list is idle,
  // such as after choosing a wrong file, doesn't move the view.
  useEffect(() => {
    // The first error may be far below.
    if (!busy) list.current?.querySelector('.error')?.scrollIntoView({ block: 'center' })
  }, [busy])
  return (
    <ol ref={list} className="file-transfers">
      {rows.map((row, index) => {
        // An unconfirmed row counts as finished here, since its save may have gone through. It can
        // be neither renamed nor skipped.
        const isFinished = row.status === 'done' || row.status === 'unconfirmed' || isSkipped(row)
        return (
          <li key={row.id} data-status={isSkipped(row) ? 'skipped' : row.status}>
            <TransferThumbnail file={row.file} isFolder={row.size === null} />
            <TransferFile
              row={row}
              number={index + 1}
              names={names}
              busy={busy}
              isFinished={isFinished}
              hasFixedNames={hasFixedNames}
            />
            {tools?.(row)}
            {onSkip && !busy && !isFinished && (
              <IconButton
                name="x"
                label={skipLabel?.(row) ?? `Skip file ${index + 1}`}
                action="skip"
                onClick={() => onSkip(row)}
              />
            )}
          </li>
        )
      })}
    </ol>
  )
}

/**
 * Memoization compares these props by identity. A changed row must be a new object, and unchanged
 * rows should keep theirs, or every line renders again on each progress report.
 */
interface TransferFileProps {
  row: TransferRow
  number: number
  names: TransferNames
  busy: boolean
  isFinished: boolean
  hasFixedNames: boolean
}

/** Memoized, since only the current file changes. */
const TransferFile = memo(function TransferFile({
  row,
  number,
  names,
  busy,
  isFinished,
  hasFixedNames,
}: TransferFileProps) {
  const { id, size, sent = 0, phase, error, status, fixedName, note } = row
  // A cleared field stays empty, because the original name is used only if no edit is stored.
  const name = useStore(names, (changed) => changed[id] ?? row.name)
  // The bar is limited to the transfer itself and disappears on an error. Its maximum falls back
  // to 1 for an empty file, as a progress element needs a maximum above zero.
  const showsProgress = busy && status === 'ready' && (phase === 'uploading' || phase === 'checking') && !error
  const details = [transferSize(row), transferStatus(row, busy)]
  return (
    <div className="transfer-file">
      {hasFixedNames ? (
        <span dir="auto">{displayName({ name })}</span>
      ) : (
        <input
          type="text"
          aria-label={`Name for file ${number}`}
          maxLength={1024}
          dir="auto"
          disabled={isFinished || fixedName || status === 'blocked' || (busy && phase === 'saving' && !error)}
          value={name}
          onChange={(event) => names.set({ [id]: event.target.value })}
        />
      )}
      <small>{details.filter(Boolean).join(' · ')}</small>
      {note && <small>{note}</small>}
      {showsProgress && (
        <progress className="progress-bar" aria-label={`Upload progress for ${name}`} max={size || 1} value={sent} />
      )}
      {error && (
        <small role="alert" className="error">
          {error}
        </small>
      )}
    </div>
  )
})
