/*
 * Shows the question that the composer state holds as its prompt, either about the subject or
 * about an attachment, and nothing otherwise. Each answer either clears the prompt and returns the
 * focus to the field concerned, or sends the message without the missing part.
 */
import type { ReactNode } from 'react'
import { FileButton } from '../ui/FileButton.tsx'
import { addFiles, canAttachFiles } from './composer-files.ts'
import { sendWithout } from './send-message.ts'
import { useComposer, useComposerState } from './use-composer.ts'

/** Asks before a message is sent without a subject or an attachment. */
export function ComposerPrompt() {
  const composer = useComposer()
  const prompt = useComposerState((state) => state.prompt)
  const later = useComposerState((state) => state.sendLater)
  // Disables only the answers that send or add files. Going back to the text stays possible
  // meanwhile.
  const busy = useComposerState((state) => state.sending || state.files.work !== null)
  const verb = later ? 'Schedule' : 'Send'
  const back = (field: 'subject' | 'body') => {
    composer.set({ prompt: null })
    composer.focus(field)
  }

  if (prompt === 'subject') {
    return (
      <Question key="subject" name="Missing subject" text="This message has no subject.">
        <button type="button" onClick={() => back('subject')}>
          Add a subject
        </button>
        <button type="button" disabled={busy} onClick={() => sendWithout(composer, 'subject')}>
          {verb} without subject
        </button>
      </Question>
    )
  }
  if (prompt !== 'attachment') return null
  return (
    <Question key="attachment" name="Missing attachment" text="You mentioned an attachment, but none is attached.">
      {canAttachFiles(composer) && (
        <FileButton
          label="Choose missing attachments"
          multiple
          disabled={busy}
          onFiles={(files) => {
            // Otherwise, the focus would be at the sender when the question disappears.
            back('body')
            addFiles(composer, files)
          }}
        >
          Add attachment
        </FileButton>
      )}
      <button type="button" disabled={busy} onClick={() => sendWithout(composer, 'attachment')}>
        {verb} without attachment
      </button>
      <button type="button" className="quiet" onClick={() => back('body')}>
        Keep editing
      </button>
    </Question>
  )
}

/**
 * The callers pass different keys, so when one question follows the other, React mounts a new
 * fieldset and the focus moves to it. The negative tabIndex lets scripts focus it without adding a
 * stop for the Tab key.
 */
function Question({ name, text, children }: { name: string; text: string; children: ReactNode }) {
  return (
    <fieldset ref={takeFocus} tabIndex={-1} className="composer-prompt" aria-label={name}>
      <p>{text}</p>
      {children}
    </fieldset>
  )
}

/**
 * Defined outside the component so that the ref stays the same function. A new one on each render
 * would be called again and take the focus from the buttons.
 */
function takeFocus(element: HTMLElement | null): void {
  element?.focus()
}
