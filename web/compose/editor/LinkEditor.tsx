/*
 * Asks for the address of a link and applies it to the text, or removes the link. The address
 * stays in local state while it is edited, and reaches the editor only through `applyLink`. The
 * parent is told to close the panel after canceling, removing or a successful change, but not
 * after an address that was refused.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { isComposing } from '../../lib/is-composing.ts'
import type { MessageEditor } from './message-editor.ts'

interface LinkEditorProps {
  editor: MessageEditor
  disabled: boolean
  onClose(): void
}

export function LinkEditor({ editor, disabled, onClose }: LinkEditorProps) {
  // Read only when the panel opens, so later changes in the editor can't overwrite what the user
  // is typing. Outside a link, the field starts empty.
  const [address, setAddress] = useState<string>(() => editor.framework.getAttributes('link').href ?? '')
  const [error, setError] = useState('')
  const input = useRef<HTMLInputElement>(null)

  useLayoutEffect(() => input.current?.focus(), [])

  // `resume` returns to the text, which would otherwise be left without the focus once the field
  // is gone.
  const cancel = () => {
    editor.resume()
    onClose()
  }
  const apply = () => {
    // A refused address changes nothing in the text, and stays in the field to be corrected.
    if (editor.applyLink(address)) onClose()
    else setError('Enter a full https://, http:// or mailto: address.')
  }
  return (
    <div className="rich-text-panel">
      <label className="rich-text-wide">
        <span>Link address</span>
        <input
          ref={input}
          type="text"
          inputMode="url"
          autoComplete="off"
          autoCapitalize="none"
          autoCorrect="off"
          placeholder="https://example.com"
          value={address}
          disabled={disabled}
          aria-invalid={error !== ''}
          onChange={(event) => setAddress(event.target.value)}
          onKeyDown={(event) => {
            // While an input method is composing, Enter accepts its suggestion and Escape
            // dismisses it. Neither may apply the link or close the panel, so this check comes
            // first.
            if (isComposing(event.nativeEvent)) return
            // Otherwise, Enter would save the draft, and Escape would close the composer.
            if (event.key === 'Enter' || event.key === 'Escape') event.preventDefault()
            if (event.key === 'Enter') apply()
            if (event.key === 'Escape') cancel()
          }}
        />
      </label>
      <button type="button" className="quiet" onClick={cancel}>
        Cancel
      </button>
      <button
        type="button"
        disabled={disabled}
        onClick={() => {
          editor.removeLink()
          onClose()
        }}
      >
        Remove link
      </button>
      <button type="button" className="primary" disabled={disabled} onClick={apply}>
        Apply link
      </button>
      {error && (
        <p role="alert" className="status-line error">
          {error}
        </p>
      )}
    </div>
  )
}
