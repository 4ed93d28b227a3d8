import type { EditorView } from '@tiptap/pm/view'

/**
 * When a dialog closes, Chromium returns the focus to the text, but leaves the caret where the dialog was. What is typed
 * next would be lost.
 */
export function restoreCaret(view: EditorView): void {
  // A click places the caret only after it has moved the focus.
  setTimeout(() => {
    if (view.hasFocus() && !view.dom.contains(getSelection()!.anchorNode)) view.focus()
  })
}
