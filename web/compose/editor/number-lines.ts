/*
 * Derives decorations from the current document, so `dir` is set only in the view and never
 * becomes part of the content.
 */
import { Extension } from '@tiptap/core'
import type { Node as DocumentNode } from '@tiptap/pm/model'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { RIGHT_TO_LEFT } from '../../safe-html/text-direction.ts'

/** Isolates lines without letters. Below a Hebrew line, Chromium would show "052 123 4567" as "4567 123 052". */
export const NumberLines = Extension.create({
  name: 'numberLines',
  addProseMirrorPlugins: () => [new Plugin({ props: { decorations: isolateNumbers } })],
})

function isolateNumbers({ doc }: EditorState): DecorationSet {
  const numbers: Decoration[] = []
  doc.descendants((node, position) => {
    if (node.isTextblock && RIGHT_TO_LEFT.test(node.textContent)) numbers.push(...numbersIn(node, position + 1))
  })
  return DecorationSet.create(doc, numbers)
}

function numbersIn(block: DocumentNode, start: number): Decoration[] {
  // A line break counts as one character here, as in the document, so indexes match positions. In
  // a block at 10 with four letters, a break and "052 123 4567", the number has index 5 and is
  // decorated from 16 to 28.
  const text = block.textBetween(0, block.content.size, null, '\n')
  const lines = text.matchAll(/^[^\p{L}\n]+$/gmu)
  return Array.from(lines, ({ 0: line, index }) =>
    Decoration.inline(start + index, start + index + line.length, { dir: 'ltr' }),
  )
}
