import { useLayoutEffect, useRef } from 'react'
import { isLocked } from './composer.ts'
import { useComposer, useComposerState } from './useComposer.ts'

/** What the message says. */
export function ComposerBody() {
  const composer = useComposer()
  const body = useComposerState((state) => state.record!.draft.body)
  const locked = useComposerState(isLocked)
  const element = useRef<HTMLTextAreaElement>(null)

  useLayoutEffect(() => {
    const field = element.current!
    composer.fields.body = field
    const { caret } = composer
    if (caret !== null) {
      composer.caret = null
      field.focus({ preventScroll: true })
      field.setSelectionRange(caret, caret)
    }
    return () => {
      composer.fields.body = null
    }
  }, [composer])

  return (
    <textarea
      ref={element}
      className="composer-body"
      aria-label="Message body"
      placeholder="Write something..."
      value={body}
      readOnly={locked}
      onChange={(event) => composer.edit({ body: event.target.value })}
    />
  )
}
