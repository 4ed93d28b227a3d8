import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

/**
 * Puts the caret back when the text gets the focus again after it was formatted from the toolbar with the keyboard.
 * Browsers move the caret away when its paragraph is replaced, and ProseMirror only corrects that in a focused text.
 */
export const CaretAfterChanges = Extension.create({
  name: 'caretAfterChanges',
  addProseMirrorPlugins() {
    let isCaretLost = false
    return [
      new Plugin({
        view: () => ({
          update(view, { doc }) {
            if (!view.hasFocus() && doc !== view.state.doc) isCaretLost = true
          },
        }),
        props: {
          handleDOMEvents: {
            focus(view) {
              if (isCaretLost) view.focus()
              isCaretLost = false
            },
          },
        },
      }),
    ]
  },
})
