import { type ReactNode, type Ref, useId } from 'react'
import { IconButton } from './IconButton.tsx'
import { Modal } from './Modal.tsx'
import { useHeldWork } from './use-held-work.ts'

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
  holdsWork?: boolean
  /** Its work goes on without it: see `AsideBar`. */
  isAside?: boolean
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
    holdsWork = false,
    isAside = false,
    className = '',
    bodyRef,
    footer,
    children,
  } = props
  const titleId = useId()
  useHeldWork(holdsWork && !isAside)

  return (
    <Modal
      className={`dialog ${className}`.trimEnd()}
      labelledBy={titleId}
      busy={busy}
      isAside={isAside}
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
