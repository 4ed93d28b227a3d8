import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

/**
 * Keeps the formatting that people have chosen for their next words when they click at the same place again, as after
 * using the toolbar. ProseMirror would forget it.
 */
export const ChosenFormat = Extension.create({
  name: 'chosenFormat',
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(_transactions, before, { doc, selection, storedMarks, tr }) {
        const isForgotten = before.storedMarks !== null && storedMarks === null
        const isSamePlace = doc === before.doc && selection.eq(before.selection)
        return isForgotten && isSamePlace ? tr.setStoredMarks(before.storedMarks) : null
      },
    }),
  ],
})
