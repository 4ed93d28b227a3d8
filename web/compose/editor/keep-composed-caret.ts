import type { EditorView } from '@tiptap/pm/view'

/**
 * Puts the caret behind the first letter of a line that is composed, as on phones. Near images, Chromium leaves it
 * elsewhere or nowhere, and ProseMirror would then interrupt the composition, so that the letter is repeated. Call this
 * before the editor is created, because observers are notified in the order in which they were created.
 */
export function keepComposedCaret(element: HTMLElement, getView: () => EditorView): MutationObserver {
  const observer = new MutationObserver((records) => {
    const view = getView()
    const { $from } = view.state.selection
    if (!view.composing || $from.parent.childCount > 0) return
    const line = view.domAtPos($from.pos).node
    const added = records.flatMap(({ addedNodes }) => [...addedNodes])
    // ProseMirror may have just replaced the text of the line that was composed before.
    const letter = added.findLast((node) => node instanceof Text && line.contains(node)) as Text | undefined
    const selection = getSelection()!
    if (letter && !line.contains(selection.focusNode)) selection.collapse(letter, letter.length)
  })
  observer.observe(element, { subtree: true, childList: true })
  return observer
}
