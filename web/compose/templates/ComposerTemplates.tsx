/*
 * Offers the templates dialog in the composer, by button or by the T key. The dialog gets the
 * templates of the current source, and the subject and text of the message without its signature.
 * What the user picks goes through insertTemplate, which also receives the function that closes
 * the dialog.
 */
import { useEffect, useState } from 'react'
import { shortcutKey } from '../../lib/shortcut-key.ts'
import { Icon } from '../../ui/Icon.tsx'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { isLocked } from '../composer.ts'
import { textWithoutSignature } from '../composer-signature.ts'
import { keepWriting } from '../keep-writing.ts'
import { useComposer, useComposerState, useWriting } from '../use-composer.ts'
import { composerFields, insertTemplate } from './insert-template.ts'

const TemplatesDialog = lazyComponent(
  () => import('./TemplatesDialog.tsx').then((module) => module.TemplatesDialog),
  'Opening templates...',
)

/** Inserts templates into the message. */
export function ComposerTemplates() {
  const composer = useComposer()
  const templates = useWriting(({ source }) => source?.templates)
  const scope = useWriting(({ source }) => source?.draftScope)
  const locked = useComposerState(isLocked)
  const [open, setOpen] = useState(false)
  // If a message couldn't be sent after the countdown, the user may be typing something else.
  const hasError = useComposerState(({ error }) => error !== '')
  const hasShortcut = templates !== undefined && !locked && !hasError

  // The listener is on the window, so it exists only while the shortcut may work and is removed as
  // soon as the message is locked or has an error.
  useEffect(() => {
    if (!hasShortcut) return
    const handleKey = (event: KeyboardEvent) => {
      const { target, ctrlKey, metaKey, altKey } = event
      if (shortcutKey(event).toLowerCase() !== 't' || ctrlKey || metaKey || altKey || !(target instanceof HTMLElement))
        return
      // The shortcut works only in the composer itself, not in a dialog above it.
      if (!target.closest('.dialog')?.matches('.composer') || isTyping(target)) return
      // Otherwise the letter could be typed into a field that the dialog focuses.
      event.preventDefault()
      setOpen(true)
    }
    addEventListener('keydown', handleKey)
    return () => removeEventListener('keydown', handleKey)
  }, [hasShortcut])

  // This return has to follow all hooks, whose order must not change between renders.
  if (!templates) return null
  const close = () => setOpen(false)
  return (
    <>
      <button
        type="button"
        className="quiet"
        disabled={locked}
        title="Templates (T)"
        aria-keyshortcuts="T"
        onMouseDown={keepWriting}
        onClick={() => setOpen(true)}
      >
        <Icon name="file-text" />
        Templates
      </button>
      {open && (
        <TemplatesDialog
          key={scope}
          source={templates}
          writing={{
            builtIn: composerFields(composer),
            message: { subject: composer.state.record!.draft.subject, ...textWithoutSignature(composer) },
            insert: (filled, useSubject) => insertTemplate(composer, filled, useSubject, close),
          }}
          onClose={close}
        />
      )}
    </>
  )
}

/**
 * A focused checkbox takes no text, so the shortcut still works there.
 */
function isTyping(element: HTMLElement): boolean {
  return element.isContentEditable || element.matches('input:not([type="checkbox"]), textarea, select')
}
