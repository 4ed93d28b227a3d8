import { memo, type ReactNode } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { isSelected, type ReviewedRow } from '../../api/write-sequentially.ts'
import { FilePicture } from '../pictures/FilePicture.tsx'
import './reviewed-list.css'

/** A row of a review, as it is shown. */
interface ReviewedItem extends ReviewedRow {
  id: string
  /** As it is read. */
  label: string
  node?: FileItem
}

interface ReviewedListProps {
  /** What is done with the items: "Move to Boats / 2026". */
  title: string
  items: ReviewedItem[]
  /** What "done" is called here. */
  done: string
  children?: ReactNode
}

/** What a review has found, and then what became of each item. */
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
        {items.toSorted(byNeed).map(({ id, label, node, status, selected, error }) => (
          <Entry
            key={id}
            label={label}
            node={node}
            status={status}
            state={status === 'ready' && selected === false ? 'Included with folder' : { ...STATES, done }[status]}
            error={error}
          />
        ))}
      </ul>
      {children}
    </section>
  )
}

/** Among hundreds that went well, nobody would find the one that did not. */
function byNeed(one: ReviewedItem, other: ReviewedItem): number {
  const isFine = ({ status }: ReviewedItem) => Number(status === 'ready' || status === 'done')
  return isFine(one) - isFine(other)
}

const STATES = { ready: 'Ready', blocked: 'Skipped', unconfirmed: 'Needs confirmation' }

interface EntryProps extends Pick<ReviewedItem, 'label' | 'node' | 'status' | 'error'> {
  state: string
}

/** Of a thousand only those are drawn anew of which something has become. */
const Entry = memo(function Entry({ label, node, status, state, error }: EntryProps) {
  return (
    <li data-status={status}>
      {node && <FilePicture item={node} inRow />}
      <span>
        <strong dir="auto">{label}</strong>
        {error && <small>{error}</small>}
      </span>
      <small>{state}</small>
    </li>
  )
})
