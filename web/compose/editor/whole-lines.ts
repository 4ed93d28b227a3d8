import { type Node as DocumentNode, type Fragment, type ResolvedPos, Slice } from '@tiptap/pm/model'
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
 * Pastes whole lines above the one at whose start the caret is. ProseMirror would exchange their formats, or move the
 * first item out of a list when another one is pasted above it.
 */
export function pasteLinesAbove(view: EditorView, slice: Slice): boolean {
  const lines = wholeLines(slice)
  const tr = view.state.tr.deleteSelection()
  const { $from } = tr.selection
  const isAtStart = $from.parent.isTextblock && $from.parentOffset === 0 && $from.parent.childCount > 0
  if (!lines || !isAtStart || !isComplete(lines)) return false
  const depths = startDepths($from)
  // Items are added to a list, and quoted lines to a quote.
  const { firstChild: list, childCount } = lines
  const listDepth = childCount === 1 ? depths.find((depth) => isSameKind($from.node(depth - 1), list!)) : undefined
  const [depth, inserted] = listDepth ? [listDepth, list!.content] : [depths.at(-1)!, lines]
  const index = $from.index(depth - 1)
  if (!$from.node(depth - 1).canReplace(index, index, inserted)) return false
  tr.insert($from.before(depth), inserted).setMeta('paste', true).setMeta('uiEvent', 'paste')
  view.dispatch(tr.scrollIntoView())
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
