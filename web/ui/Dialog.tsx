import { type ReactNode, type Ref, useId } from 'react'
import { IconButton } from './IconButton.tsx'
import { Modal } from './Modal.tsx'
import { useUnsavedWork } from './use-unsaved-work.ts'

interface DialogProps {
  /** The section that the dialog belongs to, shown above the title. */
  area?: string
  title: ReactNode
  /** The accessible name, if the title alone isn't clear enough. */
  label?: string
  /** The accessible name of the close button: "Close export". */
  closeLabel: string
  /** Called by the close button, by Escape and by a click on the backdrop, but never while `busy`. */
  onClose(): void
  busy?: boolean
  /** Whether closing the page would lose something. The browser then asks for confirmation. */
  hasUnsavedWork?: boolean
  /** Whether the dialog is hidden while its work continues: see `Aside`. */
  isHidden?: boolean
  className?: string
  /** The scrolling element. */
  bodyRef?: Ref<HTMLDivElement>
  /** The buttons at the bottom, the main one last. */
  footer?: ReactNode
  children: ReactNode
}

/** A modal dialog with a title, a scrolling body and buttons. */
export function Dialog(props: DialogProps) {
  const {
    area,
    title,
    label,
    closeLabel,
    onClose,
    busy = false,
    hasUnsavedWork = false,
    isHidden = false,
    className = '',
    bodyRef,
    footer,
    children,
  } = props
  const titleId = useId()
  useUnsavedWork(hasUnsavedWork && !isHidden)

  return (
    <Modal
      className={`dialog ${className}`.trimEnd()}
      labelledBy={titleId}
      busy={busy}
      isHidden={isHidden}
      onClose={onClose}
    >
      <div className="dialog-head">
        <h2 id={titleId} aria-label={label}>
          {area && <small className="dialog-area">{area}</small>}
          <span dir="auto">{title}</span>
        </h2>
        <IconButton name="x" label={closeLabel} className="dialog-close" disabled={busy} onClick={onClose} />
      </div>
      <div ref={bodyRef} className="dialog-body scroller">
        {children}
      </div>
      {footer && <div className="dialog-foot">{footer}</div>}
    </Modal>
  )
}
