import { type KeyboardEvent, type ReactNode, useRef } from 'react'
import { flushSync } from 'react-dom'
import { Icon, type IconName } from './Icon.tsx'
import { IconButton } from './IconButton.tsx'
import { bindFields, type FieldBinding } from './use-form.ts'
import './editable-rows.css'

interface EditableRowsProps<Row> {
  title: string
  icon: IconName
  rows: Row[]
  /** The label of the button that adds a row: "Add another email". */
  addLabel: string
  hint?: ReactNode
  /** The maximum number of rows. */
  maxRows: number
  createRow(): Row
  /** The name of one row: "email" for "Remove email 2". */
  rowName: string
  /** Whether a row can't be removed. */
  isFixed?(row: Row): boolean
  disabled?: boolean
  onChange(rows: Row[]): void
  /** Renders the fields of a row. `number` starts at 1. */
  children(row: Row, fields: FieldBinding<Row>, number: number): ReactNode
}

/** A list in a form in which the user can add and remove rows. */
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
      <button
        type="button"
        className="link"
        disabled={disabled || rows.length >= maxRows}
        // Guests are separated when their field loses the focus. Before the click, that would move this button away.
        onMouseDown={(event) => event.preventDefault()}
        onClick={addRow}
        onKeyDown={(event) => isTyped(event) && addRow()}
      >
        {addLabel}
      </button>
    </section>
  )
}

/** Enter in the field of a guest leads to the button, where fast typists go on with the next guest. */
function isTyped({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey
}

/** Returns "Email" for the first row, and "Email 2" for the second. */
export function numberedLabel(name: string, number: number): string {
  return number === 1 ? name : `${name} ${number}`
}
