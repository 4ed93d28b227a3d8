/*
 * Runs `keepComposedCaret` on plain elements, with a stub that has just what the observer reads of
 * a view: `composing`, `$from` and `domAtPos`.
 */
import type { EditorView } from '@tiptap/pm/view'
import { expect, test } from 'vitest'
import { keepComposedCaret } from './keep-composed-caret.ts'

test('a word below an image is not written into the line that was composed before', async () => {
  const element = document.body.appendChild(document.createElement('div'))
  element.contentEditable = 'true'
  element.innerHTML = '<p>before</p><p><br></p>'
  const [before, line] = Array.from(element.children)
  const $from = { pos: 9, parent: { childCount: 0 } }
  const view = { composing: true, state: { selection: { $from } }, domAtPos: () => ({ node: line }) }
  const observer = keepComposedCaret(element, () => view as unknown as EditorView)
  getSelection()!.collapse(line!, 0)
  // At the start of the next composition, ProseMirror replaces the text of the one before.
  before!.replaceChildren('before')
  // The observer's callback is a microtask queued by the change above, so it has run when this
  // line continues. The added text lies outside `line`, so the caret must stay.
  await Promise.resolve()
  expect(line!.contains(getSelection()!.anchorNode)).toBe(true)
  observer.disconnect()
  element.remove()
})
