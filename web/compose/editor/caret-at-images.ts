import { Extension } from '@tiptap/core'
import { GapCursor, gapCursor } from '@tiptap/pm/gapcursor'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

/**
 * The caret above an image at the beginning, or between two images. ProseMirror's own isn't editable, so that Safari
 * would lose accents and other composed text there.
 */
export const CaretAtImages = Extension.create({
  name: 'caretAtImages',
  addProseMirrorPlugins: () => [new Plugin({ props: { ...gapCursor().props, decorations: drawCaret } })],
})

function drawCaret({ doc, selection }: EditorState): DecorationSet | null {
  if (!(selection instanceof GapCursor)) return null
  const line = document.createElement('div')
  line.className = 'ProseMirror-gapcursor'
  line.append(document.createElement('br'))
  return DecorationSet.create(doc, [Decoration.widget(selection.head, line, { key: 'caret', raw: true })])
}
