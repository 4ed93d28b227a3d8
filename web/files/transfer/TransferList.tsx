import { memo, type ReactNode } from 'react'
import { useStore } from '../../lib/use-store.ts'
import { IconButton } from '../../ui/IconButton.tsx'
import { fileSizeText } from '../file-texts.ts'
import { isSkipped, type TransferNames, type TransferRow, transferState } from './transfer-row.ts'
import './transfer-list.css'

interface TransferListProps<Row extends TransferRow> {
  rows: Row[]
  names: TransferNames
  busy: boolean
  /** The names are given. */
  fixedNames?: boolean
  onSkip?(row: Row): void
  /** More that can be done with a row. */
  tools?(row: Row): ReactNode
}

/** Files on their way, each with its name, how far it is, and what is wrong with it. */
export function TransferList<Row extends TransferRow>(props: TransferListProps<Row>) {
  const { rows, names, busy, fixedNames = false, onSkip, tools } = props
  return (
    <ol className="transfer-list">
      {rows.map((row, index) => {
        const isSettled = row.status === 'done' || row.status === 'open' || isSkipped(row)
        return (
          <li key={row.id} data-status={isSkipped(row) ? 'skipped' : row.status}>
            <TransferFile row={row} number={index + 1} names={names} busy={busy} fixed={fixedNames || isSettled} />
            {onSkip && !busy && !isSettled && (
              <IconButton name="x" label={`Skip file ${index + 1}`} onClick={() => onSkip(row)} />
            )}
            {tools?.(row)}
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
}

/** Only the file that moves is drawn anew. */
const TransferFile = memo(function TransferFile({ row, number, names, busy, fixed }: TransferFileProps) {
  const { id, size, sent = 0, phase, error, status } = row
  const name = useStore(names, (changed) => changed[id] ?? row.name)
  const moves = busy && status === 'ready' && phase === 'uploading' && !error
  return (
    <div className="transfer-file">
      <input
        type="text"
        aria-label={`Name for file ${number}`}
        maxLength={1024}
        dir="auto"
        disabled={fixed || status === 'blocked' || (busy && phase === 'saving' && !error)}
        value={name}
        onChange={(event) => names.set({ [id]: event.target.value })}
      />
      <small>
        {fileSizeText(size)} · {transferState(row, busy)}
      </small>
      {moves && <progress aria-label={`Upload progress for ${name}`} max={size || 1} value={sent} />}
      {error && (
        <small role="alert" className="error">
          {error}
        </small>
      )}
    </div>
  )
})
