import { type ReactNode, type Ref, useId } from 'react'
import { IconButton } from './IconButton.tsx'
import { Modal } from './Modal.tsx'
import { useUnsavedWork } from './use-unsaved-work.ts'

interface DialogProps {
  /** The part of the page that it belongs to, above the title. */
  area?: string
  title: ReactNode
  /** Its name for who does not see it, where the title does not say what is open. */
  label?: string
  /** Names the close button: "Close export". */
  closeLabel: string
  /** Asked for by the close button, Escape and a click beside the dialog; never while `busy`. */
  onClose(): void
  busy?: boolean
  /** Something would be lost: the browser asks before the page is left. */
  hasUnsavedWork?: boolean
  /** It was put aside while its work goes on: see `Aside`. */
  isHidden?: boolean
  className?: string
  /** The part that scrolls. */
  bodyRef?: Ref<HTMLDivElement>
  /** Buttons at the end: the main one last. */
  footer?: ReactNode
  children: ReactNode
}

/** A modal dialog with a title, a body that scrolls, and buttons. */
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
          {title}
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
