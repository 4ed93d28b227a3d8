import { Extension } from '@tiptap/core'
import type { Node as DocumentNode, ResolvedPos } from '@tiptap/pm/model'
import { type EditorState, Plugin, type Transaction } from '@tiptap/pm/state'

/**
 * A line between the items of a list divides it. The numbers continue below that line, and if it is removed, there is
 * one list again. Lists with numbers of their own stay separate.
 */
export const DividedLists = Extension.create({
  name: 'dividedLists',
  addProseMirrorPlugins: () => [new Plugin({ appendTransaction: repairDividedLists })],
})

function repairDividedLists(
  transactions: readonly Transaction[],
  { doc: oldDocument }: EditorState,
  { doc, tr }: EditorState,
): Transaction | null {
  const isEdited = transactions.some(({ docChanged }) => docChanged)
  if (!isEdited || transactions.some((each) => each.getMeta('history$') || each.getMeta('preventUpdate'))) return null
  const inverses = transactions.map(({ mapping }) => mapping.invert()).reverse()
  /** Returns where something was before the change. */
  const before = (position: number) =>
    oldDocument.resolve(inverses.reduce((place, inverse) => inverse.map(place), position))
  const joints: number[] = []
  doc.descendants((list, position) => {
    const isNumbered = list.type.name === 'orderedList'
    if (!isNumbered && list.type.name !== 'bulletList') return !list.isTextblock
    const $before = before(position)
    const $list = tr.doc.resolve(position)
    const above = listAbove($list, list)
    const existed = $before.nodeAfter?.type === list.type
    // A new list continues the one above it if both were the same list.
    const isContinued = existed
      ? isContinuation($before, list)
      : above !== undefined && before(above.position).nodeAfter === before(position + 1).parent
    const start = isContinued && above ? above.nextNumber : list.attrs.start
    if (isNumbered && start !== list.attrs.start) tr.setNodeAttribute(position, 'start', start)
    const wasSeparate = existed && $before.nodeBefore?.type !== list.type
    if (wasSeparate && $list.nodeBefore?.type === list.type && (isContinued || !isNumbered)) joints.push(position)
    return true
  })
  for (const position of joints.reverse()) tr.join(position)
  return tr.docChanged ? tr : null
}

/** Whether a list continued the numbers of the one above it. */
function isContinuation($list: ResolvedPos, { attrs }: DocumentNode): boolean {
  const { nodeAfter } = $list
  return nodeAfter?.attrs.start === attrs.start && listAbove($list, nodeAfter!)?.nextNumber === attrs.start
}

/** The nearest list of the same kind above another one. There can be lines between them. */
function listAbove($list: ResolvedPos, { type, attrs }: DocumentNode) {
  const siblings = $list.parent.children.slice(0, $list.index())
  const index = siblings.findLastIndex((node) => node.type === type && node.attrs.type === attrs.type)
  if (index < 0) return undefined
  const list = siblings[index]!
  return { position: $list.posAtIndex(index), nextNumber: list.attrs.start + list.childCount }
}
