import { useEffect, useId } from 'react'
import { Modal } from '../../ui/Modal.tsx'
import './move-progress.css'

/** Blocks the page while a moved event is being saved. */
export function MoveProgress() {
  const id = useId()
  useEffect(() => {
    // The user may still hold down the keys that have moved the event. The browser would interpret them as "back".
    const ignore = (key: KeyboardEvent) => key.altKey && key.preventDefault()
    window.addEventListener('keydown', ignore)
    return () => window.removeEventListener('keydown', ignore)
  }, [])
  return (
    <Modal className="move-progress" labelledBy={id} busy>
      <p id={id} role="status">
        Saving the new event time...
      </p>
    </Modal>
  )
}
