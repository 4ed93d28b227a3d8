import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/** Puts the caret back into the text where browsers lose it. */
export const LostCaret = Extension.create({
  name: 'lostCaret',
  addProseMirrorPlugins() {
    let isChangedInBackground = false
    return [
      new Plugin({
        view: () => ({
          update(view, { doc }) {
            if (!view.hasFocus() && doc !== view.state.doc) isChangedInBackground = true
          },
        }),
        props: {
          handleDOMEvents: {
            // After the text was formatted from the toolbar with the keyboard. Browsers move the caret away when its
            // paragraph is replaced, and ProseMirror only corrects that in a focused text.
            focus(view) {
              if (isChangedInBackground) view.focus()
              isChangedInBackground = false
            },
            keyup: restoreCaret,
          },
        },
      }),
    ]
  },
})

/**
 * Chromium moves the caret out of the focused text if it begins with a horizontal line and people press Page Up. What is
 * typed next, or composed, would be lost.
 */
function restoreCaret(view: EditorView): void {
  if (view.hasFocus() && !view.dom.contains(getSelection()!.anchorNode)) view.focus()
}
