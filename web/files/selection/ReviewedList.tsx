import { memo, type ReactNode } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { isSelected, type ReviewedRow } from '../../api/write-sequentially.ts'
import { FileThumbnail } from '../thumbnails/FileThumbnail.tsx'
import './reviewed-list.css'

/** An item in the list. */
interface ReviewedItem extends ReviewedRow {
  id: string
  /** The displayed name. */
  label: string
  node?: FileItem
}

interface ReviewedListProps {
  /** The heading, for example "Move to Boats / 2026". */
  title: string
  items: ReviewedItem[]
  /** The label for completed items. */
  done: string
  children?: ReactNode
}

/** Shows the reviewed items, and later the result for each. */
export function ReviewedList({ title, items, done, children }: ReviewedListProps) {
  const count = (status: ReviewedRow['status']) => items.filter((item) => item.status === status).length
  const remaining = items.filter(isSelected).length
  return (
    <section className="reviewed-files" aria-label="Reviewed items">
      <h3 dir="auto">{title}</h3>
      <p className="note">
        {count('done')} completed · {remaining} remaining · {count('blocked')} unavailable
      </p>
      <ul>
        {items.toSorted(byUrgency).map(({ id, label, node, status, selected, error }) => (
          <Entry
            key={id}
            label={label}
            node={node}
            status={status}
            statusLabel={
              status === 'ready' && selected === false ? 'Included with folder' : { ...STATUS_LABELS, done }[status]
            }
            error={error}
          />
        ))}
      </ul>
      {children}
    </section>
  )
}

/** Items with problems come first. Otherwise they would be hard to find among hundreds of others. */
function byUrgency(one: ReviewedItem, other: ReviewedItem): number {
  const hasNoProblem = ({ status }: ReviewedItem) => Number(status === 'ready' || status === 'done')
  return hasNoProblem(one) - hasNoProblem(other)
}

const STATUS_LABELS = { ready: 'Ready', blocked: 'Skipped', unconfirmed: 'Needs confirmation' }

interface EntryProps extends Pick<ReviewedItem, 'label' | 'node' | 'status' | 'error'> {
  statusLabel: string
}

/** Memoized, since there may be a thousand items and only a few change at a time. */
const Entry = memo(function Entry({ label, node, status, statusLabel, error }: EntryProps) {
  return (
    <li data-status={status}>
      {node && <FileThumbnail item={node} inRow />}
      <span>
        <strong dir="auto">{label}</strong>
        {error && <small>{error}</small>}
      </span>
      <small>{statusLabel}</small>
    </li>
  )
})
