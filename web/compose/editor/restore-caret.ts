import type { EditorView } from '@tiptap/pm/view'

/**
 * Puts the caret back into the focused text. In Chromium, Page Up moves it out if the text begins with a horizontal line.
 * What is typed next, or composed, would be lost.
 */
export function restoreCaret(view: EditorView): void {
  if (view.hasFocus() && !view.dom.contains(getSelection()!.anchorNode)) view.focus()
}
