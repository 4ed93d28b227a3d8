/*
 * Shows a notice while the composer has a suggested address and isn't locked. Accepting opens a
 * dialog that creates a sender with that address, then switches the draft to it. Both accepting
 * and declining end by clearing `suggestedSender`, which removes the notice.
 */
import { useState } from 'react'
import { isLocked } from './composer.ts'
import { changeSender, senderOf } from './composer-sender.ts'
import { NewSenderDialog } from './sender-settings/NewSenderDialog.tsx'
import { useComposer, useComposerState } from './use-composer.ts'

/** Offers to create a sender for the address that the original message was sent to. */
export function SenderSuggestion() {
  const composer = useComposer()
  const address = useComposerState((state) => state.suggestedSender)
  const locked = useComposerState(isLocked)
  const [adding, setAdding] = useState(false)
  // Locking the composer also hides an open dialog. This must stay below the hooks, because React
  // needs them to run in the same order on every render.
  if (!address || locked) return null

  const dismiss = () => composer.set({ suggestedSender: '' })
  return (
    <div className="composer-notice">
      <p>This message was sent to {address}. If that address is yours, you can reply from it.</p>
      <button type="button" onClick={() => setAdding(true)}>
        Reply from {address}
      </button>
      <button type="button" className="quiet" aria-label="Dismiss address suggestion" onClick={dismiss}>
        Keep current
      </button>
      {adding && (
        <NewSenderDialog
          initialName={senderOf(composer)?.name}
          initialEmail={address}
          onClose={() => setAdding(false)}
          onCreated={({ id }) => {
            // The sender is changed first, because `dismiss` removes the notice together with the
            // dialog that is reporting the new id.
            changeSender(composer, id)
            dismiss()
          }}
        />
      )}
    </div>
  )
}
