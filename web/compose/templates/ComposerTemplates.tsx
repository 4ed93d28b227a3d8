import { useEffect, useState } from 'react'
import { Icon } from '../../ui/Icon.tsx'
import { lazyPart } from '../../ui/LazyPart.tsx'
import { isLocked } from '../composer.ts'
import { useComposer, useComposerState, useWriting } from '../use-composer.ts'
import { composerFields, insertTemplate } from './insert-template.ts'

const TemplatesDialog = lazyPart(
  () => import('./TemplatesDialog.tsx').then((part) => part.TemplatesDialog),
  'Opening templates...',
)

/** Puts reusable messages into the one that is being written. */
export function ComposerTemplates() {
  const composer = useComposer()
  const templates = useWriting(({ source }) => source?.templates)
  const scope = useWriting(({ source }) => source?.draftScope)
  const locked = useComposerState(isLocked)
  const [open, setOpen] = useState(false)
  const usable = templates !== undefined && !locked

  useEffect(() => {
    if (!usable) return
    const press = (event: KeyboardEvent) => {
      const { key, target, ctrlKey, metaKey, altKey } = event
      if (key.toLowerCase() !== 't' || ctrlKey || metaKey || altKey || !(target instanceof HTMLElement)) return
      // Dialogs lie above each other, and only the composer's own means this key.
      if (!target.closest('.dialog')?.matches('.composer') || isTyping(target)) return
      event.preventDefault()
      setOpen(true)
    }
    addEventListener('keydown', press)
    return () => removeEventListener('keydown', press)
  }, [usable])

  if (!templates) return null
  const { subject = '', body = '', html } = composer.state.record?.draft ?? {}
  return (
    <>
      <button
        type="button"
        className="quiet"
        disabled={locked}
        title="Templates (T)"
        aria-keyshortcuts="T"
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
            message: { subject, body, html },
            insert: (filled, useSubject) => insertTemplate(composer, filled, useSubject),
          }}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}

function isTyping(element: HTMLElement): boolean {
  return element.isContentEditable || element.matches('input:not([type="checkbox"]), textarea, select')
}
