import { memo, type ReactNode, useEffect, useRef } from 'react'
import { useStore } from '../../lib/use-store.ts'
import { IconButton } from '../../ui/IconButton.tsx'
import { shownName } from '../file-texts.ts'
import { TransferPicture } from '../pictures/FilePicture.tsx'
import { isSkipped, type TransferNames, type TransferRow, transferSize, transferState } from './transfer-row.ts'
import '../../ui/progress-line.css'
import './transfer-list.css'

interface TransferListProps<Row extends TransferRow> {
  rows: Row[]
  names: TransferNames
  busy: boolean
  /** The names stand as text: they are changed elsewhere, or not at all. */
  plain?: boolean
  onSkip?(row: Row): void
  /** Names the button: "Skip file 3" unless given. */
  skipLabel?(row: Row): string
  /** More that can be done with a row. */
  tools?(row: Row): ReactNode
}

/** Files on their way, each with its name, how far it is, and what is wrong with it. */
export function TransferList<Row extends TransferRow>(props: TransferListProps<Row>) {
  const { rows, names, busy, plain = false, onSkip, skipLabel, tools } = props
  const list = useRef<HTMLOListElement>(null)
  useEffect(() => {
    // What went wrong can stand far below.
    if (!busy) list.current?.querySelector('.error')?.scrollIntoView({ block: 'center' })
  }, [busy])
  return (
    <ol ref={list} className="file-transfers">
      {rows.map((row, index) => {
        const isSettled = row.status === 'done' || row.status === 'unconfirmed' || isSkipped(row)
        return (
          <li key={row.id} data-status={isSkipped(row) ? 'skipped' : row.status}>
            <TransferPicture file={row.file} isFolder={row.size === null} />
            <TransferFile row={row} number={index + 1} names={names} busy={busy} fixed={isSettled} plain={plain} />
            {tools?.(row)}
            {onSkip && !busy && !isSettled && (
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

interface TransferFileProps {
  row: TransferRow
  number: number
  names: TransferNames
  busy: boolean
  fixed: boolean
  plain: boolean
}

/** Only the file that moves is drawn anew. */
const TransferFile = memo(function TransferFile({ row, number, names, busy, fixed, plain }: TransferFileProps) {
  const { id, size, sent = 0, phase, error, status, fixedName, note } = row
  const name = useStore(names, (changed) => changed[id] ?? row.name)
  const moves = busy && status === 'ready' && (phase === 'uploading' || phase === 'checking') && !error
  const facts = [transferSize(row), transferState(row, busy)]
  return (
    <div className="transfer-file">
      {plain ? (
        <span dir="auto">{shownName({ name })}</span>
      ) : (
        <input
          type="text"
          aria-label={`Name for file ${number}`}
          maxLength={1024}
          dir="auto"
          disabled={fixed || fixedName || status === 'blocked' || (busy && phase === 'saving' && !error)}
          value={name}
          onChange={(event) => names.set({ [id]: event.target.value })}
        />
      )}
      <small>{facts.filter(Boolean).join(' · ')}</small>
      {note && <small>{note}</small>}
      {moves && (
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
