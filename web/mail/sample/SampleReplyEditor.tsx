/*
 * Shows a text field for a reply below a sample message. The text lives in the shared sample texts
 * under the id of the message, so the component keeps no copy and typing writes straight through.
 * The buttons for sending and attaching only show a notice, while discarding clears the text,
 * closes the editor and reloads the mail.
 */
import { useLayoutEffect, useRef } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { Icon } from '../../ui/Icon.tsx'
import { updateReply, useSampleTexts } from '../../workspace/sample-texts.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'

/** Writes a reply under a sample message. It is never sent. */
export function SampleReplyEditor({ message }: { message: MailMessage }) {
  const { replies, storageFailed } = useSampleTexts()
  const setOpen = useMail((mail) => mail.setReplyOpen)
  const reload = useMail((mail) => mail.retry)
  const { notify } = useWorkspace().notices
  const element = useRef<HTMLElement>(null)

  // Focusing alone could make the browser jump, so it is told not to scroll, and the whole section
  // is then moved into view by the shortest way. This happens once per mount, not when the message
  // prop changes.
  useLayoutEffect(() => {
    element.current?.querySelector('textarea')?.focus({ preventScroll: true })
    const reducesMotion = matchMedia('(prefers-reduced-motion: reduce)').matches
    element.current?.scrollIntoView({ block: 'nearest', behavior: reducesMotion ? 'instant' : 'smooth' })
  }, [])

  // The text must be cleared before the reload, because the sample source looks at the stored
  // replies when it decides what belongs to Drafts.
  const discardReply = () => {
    updateReply(message.id, '')
    setOpen(false)
    // The message is in the Drafts folder while there is a reply.
    reload()
  }
  return (
    <section ref={element} className="reply-editor">
      <header>
        <Icon name="reply" />
        Reply to {message.from}
      </header>
      <textarea
        aria-label="Reply body"
        placeholder="Write a reply…"
        rows={5}
        value={replies[message.id] ?? ''}
        onChange={(event) => updateReply(message.id, event.target.value)}
      />
      <footer>
        <button
          type="button"
          className="primary"
          onClick={() => notify('Demo only. Your draft is kept; no email was sent.')}
        >
          Send preview
        </button>
        <button
          type="button"
          className="quiet"
          onClick={() => notify('Attachment uploads come with sending integration.')}
        >
          Attach to reply
        </button>
        <button type="button" className="quiet" onClick={discardReply}>
          Discard reply
        </button>
        <span role="status">{storageFailed ? 'Kept in this tab only' : 'Saved on this device'}</span>
      </footer>
    </section>
  )
}
