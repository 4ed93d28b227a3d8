import { type ReactNode, useRef } from 'react'
import { flushSync } from 'react-dom'
import { Icon, type IconName } from './Icon.tsx'
import { IconButton } from './IconButton.tsx'
import { bindFields, type FieldBinding } from './use-form.ts'
import './editable-rows.css'

interface EditableRowsProps<Row> {
  title: string
  icon: IconName
  rows: Row[]
  /** "Add another email". */
  addLabel: string
  hint?: ReactNode
  /** How many rows there can be. */
  maxRows: number
  createRow(): Row
  /** What one row is: "email", for "Remove email 2". */
  rowName: string
  /** A row that cannot be removed. */
  isFixed?(row: Row): boolean
  disabled?: boolean
  onChange(rows: Row[]): void
  /** The fields of a row; its number counts from 1. */
  children(row: Row, fields: FieldBinding<Row>, number: number): ReactNode
}

/** A list in a form to which rows are added, and from which they are removed. */
export function EditableRows<Row extends { id: string }>(props: EditableRowsProps<Row>) {
  const {
    title,
    icon,
    rows,
    addLabel,
    hint,
    maxRows,
    createRow,
    rowName,
    isFixed,
    disabled = false,
    onChange,
    children,
  } = props
  const element = useRef<HTMLElement>(null)
  const addRow = () => {
    flushSync(() => onChange([...rows, createRow()]))
    const lastRow = [...element.current!.querySelectorAll('.editable-row')].at(-1)
    lastRow?.querySelector<HTMLElement>('input, textarea, select')?.focus()
  }
  return (
    <section ref={element} className="card" aria-label={title}>
      <h3>
        <Icon name={icon} />
        {title}
      </h3>
      {hint && <p className="note">{hint}</p>}
      {rows.map((row, index) => (
        <div key={row.id} className="editable-row">
          <div className="editable-fields">
            {children(
              row,
              bindFields(row, (changes) => onChange(rows.with(index, { ...row, ...changes }))),
              index + 1,
            )}
          </div>
          {!isFixed?.(row) && (
            <IconButton
              name="x"
              label={`Remove ${rowName} ${index + 1}`}
              disabled={disabled}
              onClick={() => onChange(rows.filter((one) => one !== row))}
            />
          )}
        </div>
      ))}
      <button type="button" className="link" disabled={disabled || rows.length >= maxRows} onClick={addRow}>
        {addLabel}
      </button>
    </section>
  )
}

/** The first of several has no number. */
export function numberedLabel(name: string, number: number): string {
  return number === 1 ? name : `${name} ${number}`
}
