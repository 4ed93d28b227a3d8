import type { Node as DocumentNode } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'

/**
 * Inserts an empty line below what is about to be inserted at the end of a line, unless there is one. Otherwise, the
 * user would continue in the signature.
 */
export function ensureLineBelow(tr: Transaction, position: number): true {
  const $position = tr.doc.resolve(position)
  const { parent, parentOffset } = $position
  if (!parent.isTextblock || parentOffset < parent.content.size) return true
  const below = tr.doc.resolve($position.after()).nodeAfter
  if (below && !startsWithEmptyLine(below)) tr.insert($position.after(), parent.type.schema.nodes.paragraph!.create())
  return true
}

/** Puts the caret below an image or table that was just inserted. Returns the position there. */
export function continueBelow(tr: Transaction): number {
  let below = 0
  tr.mapping.maps.at(-1)?.forEach((_from, _to, _start, end) => {
    below = end
  })
  // Without a paragraph after it, an image would be selected, and replaced by the next keystroke.
  if (!tr.doc.resolve(below).nodeAfter) tr.insert(below, tr.doc.type.schema.nodes.paragraph!.create())
  tr.setSelection(Selection.near(tr.doc.resolve(below)))
  return below
}

export function isEmptyLine(node: DocumentNode | null): boolean {
  return node?.isTextblock === true && node.childCount === 0
}

/** Whether people can write here without changing a line. A quote that was divided starts with a line break. */
export function startsWithEmptyLine(node: DocumentNode | null): boolean {
  return isEmptyLine(node) || (node?.isTextblock === true && node.firstChild?.type.name === 'hardBreak')
}
