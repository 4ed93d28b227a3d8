import { type Command, Extension } from '@tiptap/core'
import { AllSelection, Selection } from '@tiptap/pm/state'

/**
 * Safari ignores these keys if an image is selected or at the edge of the text, and the next words would appear there or
 * replace the whole text.
 */
export const TextEdges = Extension.create({
  name: 'textEdges',
  addKeyboardShortcuts() {
    const toStart = () => this.editor.commands.command(moveToEdge(1))
    const toEnd = () => this.editor.commands.command(moveToEdge(-1))
    const isAllSelected = () => this.editor.state.selection instanceof AllSelection
    return {
      'Ctrl-Home': toStart,
      'Meta-ArrowUp': toStart,
      'Ctrl-End': toEnd,
      'Meta-ArrowDown': toEnd,
      ArrowRight: () => isAllSelected() && toEnd(),
      'Meta-ArrowLeft': () => isAllSelected() && toStart(),
      'Meta-ArrowRight': () => isAllSelected() && toEnd(),
    }
  },
})

/** Puts the caret at the start of the first line, or at the end of the last one if `direction` is -1. */
function moveToEdge(direction: 1 | -1): Command {
  return ({ tr }) => {
    const edge = tr.doc.resolve(direction === 1 ? 0 : tr.doc.content.size)
    tr.setSelection(Selection.findFrom(edge, direction, true)!).scrollIntoView()
    return true
  }
}
