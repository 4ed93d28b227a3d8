import { useEffect, useId } from 'react'
import { Modal } from '../../ui/Modal.tsx'
import './moving-box.css'

/** Holds the page for the moment in which a dragged event is saved. */
export function MovingBox() {
  const id = useId()
  useEffect(() => {
    // The keys that move an event may still be held down. Here the browser would take them for "back".
    const ignore = (key: KeyboardEvent) => key.altKey && key.preventDefault()
    window.addEventListener('keydown', ignore)
    return () => window.removeEventListener('keydown', ignore)
  }, [])
  return (
    <Modal className="moving-box" labelledBy={id} busy>
      <p id={id} role="status">
        Saving the new event time...
      </p>
    </Modal>
  )
}
