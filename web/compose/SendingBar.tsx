import { useEffect } from 'react'
import { finishBeforeLeaving } from '../lib/unsaved-work.ts'
import { usePreviousFocus } from '../ui/use-previous-focus.ts'
import { sendNow, undoSend } from './send-message.ts'
import { useComposer, useComposerState } from './use-composer.ts'
import '../ui/floating-bar.css'

/** Shows that a message is being sent, and lets the user undo it. The page can be used in the meantime. */
export function SendingBar() {
  const composer = useComposer()
  const countdown = useComposerState((state) => state.countdown)
  const status = useComposerState((state) => state.status)
  const { onFocus, restoreFocus } = usePreviousFocus()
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
        <button
          type="button"
          className="danger"
          onFocus={onFocus}
          onClick={(event) => {
            // The second click of a double click on "Send".
            if (event.detail >= 2) return
            restoreFocus(event)
            undoSend(composer)
          }}
        >
          Undo send
        </button>
      )}
    </section>
  )
}
