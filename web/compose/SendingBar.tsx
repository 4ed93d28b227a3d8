import { useEffect } from 'react'
import { finishFirst } from '../lib/held-work.ts'
import { sendNow, undoSend } from './sending.ts'
import { useComposer, useComposerState } from './use-composer.ts'
import '../ui/floating-bar.css'

/** A message that is about to leave, and the way to take it back. The page can be used meanwhile. */
export function SendingBar() {
  const composer = useComposer()
  const countdown = useComposerState((state) => state.countdown)
  const status = useComposerState((state) => state.status)
  useEffect(() => finishFirst(() => sendNow(composer)), [composer])
  return (
    <section className="floating-bar sending-bar" aria-label="Message being sent">
      <p role="status">{countdown === null ? status : `Sending in ${countdown} s. Undo keeps it as a draft.`}</p>
      {countdown !== null && (
        // The second half of a double click on "Send" is not meant for this.
        <button type="button" className="danger" onClick={({ detail }) => detail < 2 && undoSend(composer)}>
          Undo send
        </button>
      )}
    </section>
  )
}
