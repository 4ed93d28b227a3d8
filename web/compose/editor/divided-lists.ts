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
    const existed = $before.nodeAfter?.type === list.type
    const continuedList = existed ? continuedListAbove($before, list) : undefined
    const lists = listsAbove($list, list)
    // A new list continues the one above it if both were the same list. Between them can be the list of a former item.
    const above = existed
      ? lists[0]
      : lists.find((each) => before(each.position).nodeAfter === before(position + 1).parent)
    const isContinued = existed ? continuedList !== undefined : above !== undefined
    const isFirst = continuedList !== undefined && !above && !contains(doc, continuedList)
    const start = isFirst ? 1 : isContinued && above ? above.nextNumber : list.attrs.start
    if (isNumbered && start !== list.attrs.start) tr.setNodeAttribute(position, 'start', start)
    const wasSeparate = existed && $before.nodeBefore?.type !== list.type
    if (wasSeparate && $list.nodeBefore?.type === list.type && (isContinued || !isNumbered)) joints.push(position)
    return true
  })
  for (const position of joints.reverse()) tr.join(position)
  return tr.docChanged ? tr : null
}

/** Returns the list above another one if that continues its numbers. */
function continuedListAbove($list: ResolvedPos, { attrs }: DocumentNode): DocumentNode | undefined {
  const { nodeAfter } = $list
  const above = nodeAfter?.attrs.start === attrs.start ? listsAbove($list, nodeAfter!)[0] : undefined
  return above?.nextNumber === attrs.start ? above?.list : undefined
}

function contains(document: DocumentNode, node: DocumentNode): boolean {
  return document.children.some((child) => child === node || contains(child, node))
}

/** The lists of the same kind above another one, from the nearest on. There can be lines between them. */
function listsAbove($list: ResolvedPos, { type, attrs }: DocumentNode) {
  const siblings = $list.parent.children.slice(0, $list.index())
  const lists = siblings.flatMap((list, index) => {
    if (list.type !== type || list.attrs.type !== attrs.type) return []
    return { list, position: $list.posAtIndex(index), nextNumber: list.attrs.start + list.childCount }
  })
  return lists.reverse()
}
