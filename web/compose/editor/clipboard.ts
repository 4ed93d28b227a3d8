import { type Editor, Extension } from '@tiptap/core'
import type { Slice } from '@tiptap/pm/model'
import { Plugin, Selection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { copiedText } from './copied-text.ts'
import { continueBelow, ensureLineBelow } from './empty-lines.ts'
import { leaveImage } from './image-lines.ts'
import { pastedText } from './pasted-lines.ts'
import { completeCells, pasteCells } from './tables.ts'
import { alignLine, dropBesideLine, pasteBesideLine, withoutNextBlock } from './whole-lines.ts'

/** Copies, pastes and drags text as people expect. The composer handles files, and `MessageEditor` cleans pasted HTML. */
export const Clipboard = Extension.create({
  name: 'clipboard',
  // Before the handlers of Tiptap and its tables.
  priority: 2000,
  addProseMirrorPlugins() {
    return [
      new Plugin({
        props: {
          transformCopied: withoutNextBlock,
          clipboardTextSerializer: ({ content }) => copiedText(content.content),
          clipboardTextParser: pastedText,
          transformPasted: completeCells,
          handlePaste: (_, event, slice) => paste(this.editor, event, slice),
          handleDrop: (view, event, slice, isMoved) =>
            (event.dataTransfer?.files.length ?? 0) > 0 || dropBesideLine(view, event, slice, isMoved),
        },
      }),
    ]
  },
})

function paste(editor: Editor, event: ClipboardEvent, slice: Slice): boolean {
  const { view } = editor
  if (slice.size > 0) leaveImage(view)
  switch (slice.content.lastChild?.type.name) {
    case 'inlineImage':
      return pasteBlock(editor, slice)
    case 'table':
      return editor.isActive('table') ? pasteCells(view, event, slice) : pasteBlock(editor, slice)
    default:
      return view.state.selection instanceof CellSelection
        ? pasteCells(view, event, slice)
        : pasteBesideLine(view, slice)
  }
}

/**
 * Continues below a pasted image or table. Otherwise, the next keystroke would replace the image or change the last
 * cell.
 */
function pasteBlock(editor: Editor, slice: Slice): true {
  const { state, view } = editor
  const transaction = state.tr.setMeta('paste', true).setMeta('uiEvent', 'paste')
  ensureLineBelow(transaction, state.selection.to)
  alignLine(transaction, slice)
  const below = continueBelow(transaction.replaceSelection(slice))
  const caret = transaction.selection.from
  // If the selection in the page didn't change, Chromium would insert the next character above the table.
  view.dispatch(transaction.setSelection(Selection.near(transaction.doc.resolve(below), -1)))
  editor.chain().setTextSelection(caret).scrollIntoView().run()
  return true
}
