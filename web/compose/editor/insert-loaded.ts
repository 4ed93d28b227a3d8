import type { ChainedCommands, Editor } from '@tiptap/core'
import { isTextField } from '../../ui/context-menu.ts'
import { continueBelow, ensureLineBelow } from './empty-lines.ts'
import { caretOf, leaveImage } from './image-lines.ts'

/** Adds something at a position to a chain of commands. */
export type Insertion = (chain: ChainedCommands, position: number) => ChainedCommands

/**
 * Inserts an image or signature that has finished loading, and returns the position below it. What the user is writing
 * by then, here or in another field, must not continue there.
 */
export function insertLoaded(
  editor: Editor,
  position: number,
  insert: Insertion,
): { isInserted: boolean; below: number } {
  if (position === caretOf(editor.state.selection)) leaveImage(editor.view)
  const { selection, storedMarks } = editor.state
  const isAtCaret = position === caretOf(selection)
  const format = storedMarks ?? (isAtCaret ? selection.$from.marks() : null)
  let below = position
  const withLineBelow = editor.chain().command(({ tr }) => ensureLineBelow(tr, position))
  const chain = insert(withLineBelow, position).command(({ tr }) => {
    below = continueBelow(tr)
    if (!isAtCaret) tr.setSelection(selection.map(tr.doc, tr.mapping))
    tr.setStoredMarks(format)
    return true
  })
  const { activeElement } = document
  const isInField = activeElement !== null && isTextField(activeElement)
  const isInserted = isInField ? chain.run() : chain.focus().scrollIntoView().run()
  keepCaretVisible(editor, below)
  return { isInserted, below }
}

/** An image has no height until it has loaded. A photo would then move the caret below it out of view. */
function keepCaretVisible(editor: Editor, below: number): void {
  const { view } = editor
  const $below = view.state.doc.resolve(below)
  // An image that divides a line is above the rest of it.
  const inserted = view.nodeDOM(($below.parent.isTextblock ? $below.before() : below) - 1)
  if (!(inserted instanceof HTMLElement)) return
  const image = inserted.querySelector('img')
  image?.addEventListener('load', () => view.hasFocus() && editor.commands.scrollIntoView(), { once: true })
}
