import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isComposing } from '../../lib/is-composing.ts'

/** ProseMirror's types leave this out. */
type ViewWithInput = EditorView & { input: { compositionEndedAt: number } }

/**
 * In Safari, ProseMirror ignores the Enter key for 200 ms after a composition, so that accepting a Japanese word doesn't
 * start a new line. But an accent that is typed with a dead key is a composition, too. After "café", Enter would continue
 * the same item of a list.
 */
export const EnterAfterAccent = Extension.create({
  name: 'enterAfterAccent',
  addProseMirrorPlugins: () => [
    new Plugin({
      view(view) {
        const acceptEnter = (event: KeyboardEvent) => {
          if (!isComposing(event)) (view as ViewWithInput).input.compositionEndedAt = 0
        }
        view.dom.addEventListener('keydown', acceptEnter, true)
        return { destroy: () => view.dom.removeEventListener('keydown', acceptEnter, true) }
      },
    }),
  ],
})
