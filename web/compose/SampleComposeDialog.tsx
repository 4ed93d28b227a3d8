/*
 * Offers a reduced composer whose recipient, subject and body are read from the sample texts and
 * written back with each keystroke. Closing the dialog keeps them for the next time, while
 * discarding empties them first. The buttons for attaching and sending only show a notice.
 */
import { Dialog } from '../ui/Dialog.tsx'
import { Icon } from '../ui/Icon.tsx'
import { emptySampleCompose, type SampleDraft, useSampleTexts, writeSampleTexts } from '../workspace/sample-texts.ts'
import { useWorkspace } from '../workspace/use-workspace.ts'
import './composer.css'

/** Writes a new message in the sample mailbox, which doesn't send anything. */
export function SampleComposeDialog({ onClose }: { onClose(): void }) {
  const { notify } = useWorkspace().notices
  // The texts come from a shared store and not from local state, so the fields show what was
  // written there before the dialog opened.
  const { compose, storageFailed } = useSampleTexts()

  // Merges one field into the draft, because the write takes the whole of it. Changing the subject
  // carries the recipient and body along.
  const updateCompose = (change: Partial<SampleDraft>) => writeSampleTexts({ compose: { ...compose, ...change } })
  // Closing alone would leave the draft in place, so the texts are replaced with the empty ones
  // before the dialog goes away.
  const discard = () => {
    writeSampleTexts({ compose: emptySampleCompose })
    onClose()
  }
  // The status tells where the draft is kept: if storing it failed, it lasts only as long as this
  // tab.
  const footer = (
    <>
      <p role="status" className="status-line">
        {storageFailed ? 'Kept in this tab only' : 'Draft saved on this device'}
      </p>
      <button type="button" className="quiet" onClick={discard}>
        Discard new message
      </button>
      <button type="button" onClick={() => notify('Attachment uploads come with sending integration.')}>
        Attach a file
      </button>
      <button
        type="button"
        className="primary"
        onClick={() => notify('Demo only. Your draft is kept; no email was sent.')}
      >
        <Icon name="send" />
        Send preview
      </button>
    </>
  )
  return (
    <Dialog className="composer" title="New message" closeLabel="Close composer" onClose={onClose} footer={footer}>
      <div className="composer-fields">
        <label className="composer-field">
          <span>To</span>
          <input
            data-autofocus
            type="text"
            aria-label="Recipient"
            placeholder="Recipient"
            value={compose.to}
            onChange={(event) => updateCompose({ to: event.target.value })}
          />
        </label>
        <label className="composer-field composer-subject">
          <span>Subject</span>
          <input
            type="text"
            value={compose.subject}
            onChange={(event) => updateCompose({ subject: event.target.value })}
          />
        </label>
      </div>
      <div className="composer-body">
        <textarea
          aria-label="Message body"
          placeholder="Write something…"
          value={compose.body}
          onChange={(event) => updateCompose({ body: event.target.value })}
        />
      </div>
    </Dialog>
  )
}
