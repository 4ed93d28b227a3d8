import type { Command } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'

/** Makes paragraphs of the chosen lines that only a break parts, so that each becomes an item of a list. */
export const partLines: Command = ({ tr, editor }) => {
  if (editor.isActive('listItem')) return true
  const { $from, $to, from, to } = tr.selection
  const breaks: number[] = []
  tr.doc.nodesBetween($from.start(), $to.end(), (node, position, parent) => {
    if (node.type.name === 'hardBreak' && parent?.type.name === 'paragraph') breaks.push(position)
  })
  const before = breaks.findLast((position) => position < from) ?? 0
  const after = breaks.find((position) => position >= to) ?? to
  const chosen = breaks.filter((position) => position >= before && position <= after)
  // In this order the selection stays at its lines.
  for (const position of chosen.reverse()) tr.split(position + 1).delete(position, position + 1)
  return true
}

/** What is put at the end of a line needs one below it to go on in, or that would be the signature. */
export function openLineBelow(tr: Transaction, position: number): true {
  const $position = tr.doc.resolve(position)
  const { parent, parentOffset } = $position
  if (!parent.isTextblock || parentOffset < parent.content.size) return true
  const below = tr.doc.resolve($position.after()).nodeAfter
  const isFree = !below || (below.type.name === 'paragraph' && below.childCount === 0)
  if (!isFree) tr.insert($position.after(), parent.type.schema.nodes.paragraph!.create())
  return true
}
