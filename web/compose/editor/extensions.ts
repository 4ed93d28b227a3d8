import { Extension, type Extensions } from '@tiptap/core'
import { TableKit } from '@tiptap/extension-table'
import { TextAlign } from '@tiptap/extension-text-align'
import { TextStyleKit } from '@tiptap/extension-text-style'
import { StarterKit } from '@tiptap/starter-kit'
import { isAllowedComposerLink } from '../composer-html.ts'
import type { ImagePreviewRegistry } from './image-previews.ts'
import { InlineImage } from './inline-image.ts'
import { ReadableTextStyle } from './text-style.ts'

// Mail programs bring no style sheet for tables, so each cell says how it looks.
const CELL = { HTMLAttributes: { style: 'border: 1px solid #78909c; padding: 8px; vertical-align: top' } }

/** With nothing left to redo the framework would take the same keys for undo. */
const Redo = Extension.create({
  name: 'redoKeys',
  addKeyboardShortcuts: () => ({ 'Shift-Mod-z': ({ editor }) => editor.commands.redo() || true }),
})

/** What can be written, within what a message may hold. */
export function editorExtensions(previews: ImagePreviewRegistry): Extensions {
  return [
    StarterKit.configure({
      heading: { levels: [2, 3] },
      dropcursor: { color: 'var(--accent)', width: 2 },
      link: {
        openOnClick: false,
        autolink: false,
        linkOnPaste: false,
        isAllowedUri: isAllowedComposerLink,
        HTMLAttributes: { target: null, rel: null, class: null },
      },
    }),
    TextStyleKit.configure({ textStyle: false, lineHeight: false }),
    ReadableTextStyle,
    TextAlign.configure({ types: ['heading', 'paragraph'] }),
    TableKit.configure({
      table: { resizable: true, cellMinWidth: 40, HTMLAttributes: { style: 'border-collapse: collapse' } },
      tableCell: CELL,
      tableHeader: CELL,
    }),
    InlineImage.configure({ previews }),
    Redo,
  ]
}
