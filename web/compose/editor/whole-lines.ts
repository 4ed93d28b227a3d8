import { type Node as DocumentNode, type Fragment, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { splitSelectedLines } from './split-lines.ts'

type Edge = 'start' | 'end'

/**
 * With Shift and Arrow Down, people select a line up to the start of the next one. If that is a heading, or in a list or
 * quote, the text below the pasted line would become that, too.
 */
export function withoutNextBlock(slice: Slice): Slice {
  const { content, openStart, openEnd } = slice
  const { childCount, lastChild: next } = content
  if (childCount < 2 || next?.nodeSize !== 2 * openEnd) return slice
  const emptyLine = next.type.schema.nodes.paragraph!.create()
  return new Slice(content.replaceChild(childCount - 1, emptyLine), openStart, 1)
}

/**
 * Pastes text at the start or end of a line. ProseMirror would exchange their formats: a word from a heading would make
 * the line a heading, and the line would be joined with the first or last item of a list.
 */
export function pasteBesideLine(view: EditorView, slice: Slice, tr = view.state.tr.deleteSelection()): boolean {
  const { firstChild, lastChild } = slice.content
  const isDivided = !textInLine(slice) && (isFormatted(firstChild) || isFormatted(lastChild)) && divideLines(tr)
  const { parent, parentOffset } = tr.selection.$from
  if (!parent.isTextblock) return false
  const isAtEnd = parentOffset === parent.content.size
  const isEmpty = parent.childCount === 0
  const isBeside = !isEmpty && (parentOffset === 0 ? pasteBefore(tr, slice) : isAtEnd && pasteAfter(tr, slice))
  const isAligned = !isBeside && alignLine(tr, slice)
  if (!isBeside && !isDivided && !isAligned) return false
  if (!isBeside) tr.replaceSelection(slice)
  view.dispatch(tr.setMeta('paste', true).setMeta('uiEvent', 'paste').scrollIntoView())
  return true
}

/** Makes a paragraph of the line with the caret if it is one of several, as in pasted plain text. */
function divideLines(tr: Transaction): boolean {
  const { $from } = tr.selection
  if ($from.parent.type.name !== 'paragraph' || $from.node(-1).type.name === 'listItem') return false
  const stepCount = tr.steps.length
  splitSelectedLines(tr)
  return tr.steps.length > stepCount
}

/** Aligns an empty line like the first of several pasted lines, such as the date of a letter. */
export function alignLine(tr: Transaction, { content }: Slice): boolean {
  const { $from } = tr.selection
  const alignment = content.childCount > 1 && content.firstChild!.attrs.textAlign
  if (!alignment || $from.parent.type !== content.firstChild!.type || $from.parent.childCount > 0) return false
  tr.setNodeAttribute($from.before(), 'textAlign', alignment)
  return true
}

function pasteBefore(tr: Transaction, slice: Slice): boolean {
  const { $from } = tr.selection
  const text = textInLine(slice)
  if (text && $from.parent.canReplace(0, 0, text)) {
    tr.insert($from.pos, text)
    return true
  }
  const lines = wholeLines(slice)
  if (lines) return isComplete(lines) && insertLines(tr, lines, 'start')
  const { content } = slice
  return isFormatted(content.lastChild) && isComplete(content) && insertLines(tr, content, 'start') && continueAfter(tr)
}

function pasteAfter(tr: Transaction, slice: Slice): boolean {
  const lines = wholeLines(slice) ?? slice.content
  if (textInLine(slice) || !isFormatted(lines.firstChild) || !isComplete(lines)) return false
  return insertLines(tr, lines, 'end') && continueAfter(tr)
}

/** Puts the caret at the end of what was inserted. */
function continueAfter(tr: Transaction): true {
  let end = 0
  tr.mapping.maps.at(-1)!.forEach((_from, _to, _newFrom, newTo) => {
    end = newTo
  })
  tr.setSelection(Selection.near(tr.doc.resolve(end), -1))
  return true
}

/** Whether it is a list, a quote or the like, which can't be joined with a paragraph. */
function isFormatted(block: DocumentNode | null): boolean {
  return block !== null && block.type.name !== 'paragraph' && !block.isLeaf
}

/** Drops text that is dragged to the start or end of a line as if it were pasted there. */
export function dropBesideLine(view: EditorView, event: DragEvent, slice: Slice, isMoved: boolean): boolean {
  const target = view.posAtCoords({ left: event.clientX, top: event.clientY })
  if (!target || slice.openStart === 0) return false
  const { selection, tr } = view.state
  // A shaking hand drops selected text where it is.
  if (isMoved && target.pos >= selection.from && target.pos <= selection.to) return false
  if (isMoved) tr.deleteSelection()
  tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map(target.pos))))
  view.focus()
  return pasteBesideLine(view, slice, tr)
}

/** Returns text that was copied from within a line. */
function textInLine({ content, openStart, openEnd }: Slice): Fragment | undefined {
  let node = content.firstChild
  for (let depth = Math.min(openStart, openEnd); node && depth > 0 && content.childCount === 1; depth--) {
    if (node.isTextblock) return node.content
    content = node.content
    node = content.firstChild
  }
  return undefined
}

/** Inserts lines above or below the one with the caret. Items are added to a list, and quoted lines to a quote. */
function insertLines(tr: Transaction, lines: Fragment, edge: Edge): boolean {
  const { $from } = tr.selection
  const depths = edgeDepths($from, edge)
  const { firstChild: list, childCount } = lines
  const listDepth = childCount === 1 ? depths.find((depth) => isSameKind($from.node(depth - 1), list!)) : undefined
  const [depth, inserted] = listDepth ? [listDepth, list!.content] : [depths.at(-1)!, lines]
  const index = edge === 'start' ? $from.index(depth - 1) : $from.indexAfter(depth - 1)
  if (!$from.node(depth - 1).canReplace(index, index, inserted)) return false
  tr.insert(edge === 'start' ? $from.before(depth) : $from.after(depth), inserted)
  return true
}

/** Returns the lines if the slice ends at the start of the next one. */
function wholeLines({ content, openEnd }: Slice): Fragment | undefined {
  let [next, open, end] = [content.lastChild, openEnd, content.size]
  for (; next && next.nodeSize > 2 * open; end--) [next, open] = [next.lastChild, open - 1]
  if (!next || open === 0 || end === next.nodeSize) return
  return content.cut(0, end - next.nodeSize)
}

/** Whether it doesn't begin with an item that lacks its own text, as after a nested item was copied. */
function isComplete(lines: Fragment): boolean {
  for (let node = lines.firstChild; node; node = node.firstChild)
    if (!node.type.validContent(node.content)) return false
  return true
}

/**
 * The depths of the line and of the lists and quotes that begin or end with it. A line that was cut above them returns
 * there.
 */
function edgeDepths($position: ResolvedPos, edge: Edge): number[] {
  const depths = [$position.depth]
  for (let depth = $position.depth - 1; depth > 0; depth--) {
    const { type, childCount } = $position.node(depth)
    const isAtEdge = $position.index(depth) === (edge === 'start' ? 0 : childCount - 1)
    if (!isAtEdge || type.spec.isolating) break
    depths.push(depth)
  }
  return depths
}

function isSameKind(one: DocumentNode, other: DocumentNode): boolean {
  const isList = ({ firstChild }: DocumentNode) => firstChild?.type.name === 'listItem'
  return one.type === other.type || (isList(one) && isList(other))
}
