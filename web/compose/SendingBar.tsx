import { useEffect } from 'react'
import { finishBeforeLeaving } from '../lib/unsaved-work.ts'
import { sendNow, undoSend } from './send-message.ts'
import { useComposer, useComposerState } from './use-composer.ts'
import '../ui/floating-bar.css'

/** Shows that a message is being sent, and lets the user undo it. The page can be used in the meantime. */
export function SendingBar() {
  const composer = useComposer()
  const countdown = useComposerState((state) => state.countdown)
  const status = useComposerState((state) => state.status)
  useEffect(() => finishBeforeLeaving(() => sendNow(composer)), [composer])
  return (
    <section className="floating-bar sending-bar" aria-label="Message being sent">
      <p role="status">
        {countdown === null ? (
          status
        ) : (
          <>
            Sending in <span aria-live="off">{countdown}</span> s. Undo keeps it as a draft.
          </>
        )}
      </p>
      {countdown !== null && (
        // Ignore the second click of a double click on "Send".
        <button type="button" className="danger" onClick={({ detail }) => detail < 2 && undoSend(composer)}>
          Undo send
        </button>
      )}
    </section>
  )
}
