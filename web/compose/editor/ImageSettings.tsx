/*
 * Edits the description and width of the selected image. There is no local copy: the values are
 * read from the editor's state, and each change is written back with `setImageAttribute`, which
 * updates the fields again. Removing is left to the parent, which receives the image's `cid`.
 */
import { useEditorState } from '@tiptap/react'
import type { MessageEditor } from './message-editor.ts'

interface ImageSettingsProps {
  editor: MessageEditor
  disabled: boolean
  onRemove(cid: string): void
}

/**
 * The width of the image itself is added to these if it differs. A width of 300 gives a sixth
 * choice at the end, while 480 is already there and the `Set` drops the duplicate.
 */
const WIDTHS = [120, 240, 480, 720, 1200]

/** The settings of the selected image. */
export function ImageSettings({ editor, disabled, onRemove }: ImageSettingsProps) {
  // Without a selected image, tiptap returns an empty object and all three are undefined. The
  // fields then show an empty string, which keeps them controlled. In the other direction,
  // "Original" has an empty value, which `Number` turns into 0 and `||` into null.
  const { cid, alt, width } = useEditorState({
    editor: editor.framework,
    selector: (state) => state.editor.getAttributes('inlineImage'),
  })
  return (
    <div className="rich-text-panel" role="group" aria-label="Image settings">
      <label className="rich-text-wide">
        <span>Image description</span>
        <input
          maxLength={500}
          value={alt ?? ''}
          disabled={disabled}
          onChange={(event) => editor.setImageAttribute('alt', event.target.value)}
          onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}
        />
      </label>
      <label>
        <span>Display width</span>
        <select
          aria-label="Image display width"
          value={width ?? ''}
          disabled={disabled}
          onChange={(event) => editor.setImageAttribute('width', Number(event.target.value) || null)}
        >
          <option value="">Original</option>
          {/* An image from another program can have any width. */}
          {[...new Set([...WIDTHS, ...(width ? [width] : [])])].map((pixels) => (
            <option key={pixels} value={pixels}>
              {pixels} px
            </option>
          ))}
        </select>
      </label>
      <button type="button" className="danger" disabled={disabled} onClick={() => onRemove(cid)}>
        Remove image
      </button>
      <small>Images fit the available width. Removing an image keeps its file attached.</small>
    </div>
  )
}
