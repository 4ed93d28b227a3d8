import { type Node as DocumentNode, type Fragment, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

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
 * Pastes text in front of a line. ProseMirror would exchange their formats: a word from a heading would make the line a
 * heading, and the last item of a list would continue with the text of the line.
 */
export function pasteBeforeLine(view: EditorView, slice: Slice, tr = view.state.tr.deleteSelection()): boolean {
  const { $from } = tr.selection
  const isAtStart = $from.parent.isTextblock && $from.parentOffset === 0 && $from.parent.childCount > 0
  if (!isAtStart) return false
  const text = textInLine(slice)
  const lines = wholeLines(slice) ?? formattedLines(slice)
  if (text && $from.parent.canReplace(0, 0, text)) tr.insert($from.pos, text)
  else if (!lines || !isComplete(lines) || !insertLinesAbove(tr, lines)) return false
  // Continue at the end of what was pasted.
  if (lines === slice.content) tr.setSelection(Selection.near(tr.doc.resolve(tr.selection.$from.before()), -1))
  view.dispatch(tr.setMeta('paste', true).setMeta('uiEvent', 'paste').scrollIntoView())
  return true
}

/** Drops text that is dragged to the start of a line as if it were pasted there. */
export function dropBeforeLine(view: EditorView, event: DragEvent, slice: Slice, isMoved: boolean): boolean {
  const target = view.posAtCoords({ left: event.clientX, top: event.clientY })
  if (!target || slice.openStart === 0) return false
  const { tr } = view.state
  if (isMoved) tr.deleteSelection()
  tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map(target.pos))))
  view.focus()
  return pasteBeforeLine(view, slice, tr)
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

/** Inserts whole lines above the one with the caret. Items are added to a list, and quoted lines to a quote. */
function insertLinesAbove(tr: Transaction, lines: Fragment): boolean {
  const { $from } = tr.selection
  const depths = startDepths($from)
  const { firstChild: list, childCount } = lines
  const listDepth = childCount === 1 ? depths.find((depth) => isSameKind($from.node(depth - 1), list!)) : undefined
  const [depth, inserted] = listDepth ? [listDepth, list!.content] : [depths.at(-1)!, lines]
  const index = $from.index(depth - 1)
  if (!$from.node(depth - 1).canReplace(index, index, inserted)) return false
  tr.insert($from.before(depth), inserted)
  return true
}

/** Returns the lines if the slice ends at the start of the next one. */
function wholeLines({ content, openEnd }: Slice): Fragment | undefined {
  let [next, open, end] = [content.lastChild, openEnd, content.size]
  for (; next && next.nodeSize > 2 * open; end--) [next, open] = [next.lastChild, open - 1]
  if (!next || open === 0 || end === next.nodeSize) return
  return content.cut(0, end - next.nodeSize)
}

/** Returns all lines if the last one is in a list, a quote or the like. It can't be joined with a paragraph. */
function formattedLines({ content }: Slice): Fragment | undefined {
  const { lastChild } = content
  return lastChild && lastChild.type.name !== 'paragraph' && !lastChild.isLeaf ? content : undefined
}

/** Whether it doesn't begin with an item that lacks its own text, as after a nested item was copied. */
function isComplete(lines: Fragment): boolean {
  for (let node = lines.firstChild; node; node = node.firstChild)
    if (!node.type.validContent(node.content)) return false
  return true
}

/** The depths of the line and of the lists and quotes that begin with it. A line that was cut above them returns there. */
function startDepths($position: ResolvedPos): number[] {
  const depths = [$position.depth]
  for (let depth = $position.depth - 1; depth > 0 && $position.index(depth) === 0; depth--) {
    if ($position.node(depth).type.spec.isolating) break
    depths.push(depth)
  }
  return depths
}

function isSameKind(one: DocumentNode, other: DocumentNode): boolean {
  const isList = ({ firstChild }: DocumentNode) => firstChild?.type.name === 'listItem'
  return one.type === other.type || (isList(one) && isList(other))
}
