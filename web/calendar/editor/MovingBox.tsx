import { useId } from 'react'
import { Modal } from '../../ui/Modal.tsx'
import './moving-box.css'

/** Holds the page for the moment in which a dragged event is saved. */
export function MovingBox() {
  const id = useId()
  return (
    <Modal className="moving-box" labelledBy={id} busy>
      <p id={id} role="status">
        Saving the new event time...
      </p>
    </Modal>
  )
}
