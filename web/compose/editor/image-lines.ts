import { type Editor, Extension } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { type EditorState, NodeSelection, Plugin, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isEmptyLine, startsWithEmptyLine } from './empty-lines.ts'

/** Keeps images that people type next to, and the lines around them. An image that is selected would be replaced. */
export const ImageLines = Extension.create({
  name: 'imageLines',
  // Before everything else that handles keys and text.
  priority: 2000,
  addProseMirrorPlugins() {
    return [
      new Plugin({
        appendTransaction: keepLineOfImage,
        props: {
          handleTextInput: (view, _from, _to, text) => typeBelowImage(view, text),
          handleKeyDown: selectNextImage,
          handleDOMEvents: { keydown: (_, event) => addLineAtImage(this.editor, event) },
        },
      }),
    ]
  },
})

/**
 * Continues in a line below a selected image, so that what people type or paste doesn't replace it. An arrow key or one
 * Backspace too many selects the image above the caret, which people who go on writing don't notice. If they have
 * clicked between two images, the line is there.
 */
export function leaveImage(view: EditorView): boolean {
  if (!isAtImage(view)) return false
  const { selection, tr } = view.state
  view.dispatch(continueAt(tr, selection.to))
  return true
}

function typeBelowImage(view: EditorView, text: string): boolean {
  if (!leaveImage(view)) return false
  view.dispatch(view.state.tr.insertText(text).scrollIntoView())
  return true
}

/**
 * Adds a line if Enter is pressed while an image is selected, to write above one at the beginning. Otherwise,
 * Shift+Enter would replace the image.
 */
function addLineAtImage(editor: Editor, event: KeyboardEvent): boolean {
  if (event.key !== 'Enter' || !editor.isEditable || !editor.commands.createParagraphNear()) return false
  event.preventDefault()
  return true
}

/**
 * Selects the image next to the caret when Backspace or Delete is pressed at the edge of a line with text. ProseMirror
 * would delete the image, which people who want to join two lines don't expect.
 */
function selectNextImage(view: EditorView, { key }: KeyboardEvent): boolean {
  const { doc, selection, tr } = view.state
  const { $from, empty } = selection
  const isForward = key === 'Delete'
  const isDeletion = isForward || key === 'Backspace'
  const edge = isForward ? $from.parent.content.size : 0
  if (!isDeletion || !empty || !$from.parent.childCount || $from.parentOffset !== edge || !$from.depth) return false
  const $edge = doc.resolve(isForward ? $from.after() : $from.before())
  const image = isForward ? $edge.nodeAfter : $edge.nodeBefore
  if (image?.type.name !== 'inlineImage') return false
  const start = isForward ? $edge.pos : $edge.pos - image.nodeSize
  view.dispatch(tr.setSelection(NodeSelection.create(doc, start)).scrollIntoView())
  return true
}

/**
 * Leaves an empty line with the caret where a selected image was deleted, cut or removed. Otherwise, people would go on
 * writing in the next line, which can be their signature.
 */
function keepLineOfImage(
  transactions: readonly Transaction[],
  { selection }: EditorState,
  { tr }: EditorState,
): Transaction | null {
  const wasSelected = selection instanceof NodeSelection && selection.node.type.name === 'inlineImage'
  const isOtherChange = transactions.some(
    (each) => each.getMeta('history$') || each.getMeta('preventUpdate') || each.getMeta('uiEvent') === 'drop',
  )
  if (!wasSelected || isOtherChange) return null
  let place = selection.from
  let isRemoved = false
  for (const { mapping } of transactions) {
    const { pos, deletedAfter } = mapping.mapResult(place)
    place = pos
    isRemoved ||= deletedAfter
  }
  return isRemoved ? continueAt(tr, place) : null
}

/** Returns where the next words are inserted. A selected image stays above them. */
export function caretOf(selection: Selection): number {
  return selection instanceof NodeSelection ? selection.to : selection.from
}

/** Whether an image or a horizontal line is selected, or the caret is between two of them. */
export function isAtImage({ state: { selection } }: EditorView): boolean {
  const isSelected = selection instanceof NodeSelection && selection.node.isBlock && selection.node.isLeaf
  return isSelected || selection instanceof GapCursor
}

/**
 * Puts the caret into the empty line at a position between blocks, or adds one there. It gets the font, size and color of
 * the text above.
 */
function continueAt(tr: Transaction, position: number): Transaction {
  const { nodeBefore, nodeAfter } = tr.doc.resolve(position)
  let line = position
  if (!startsWithEmptyLine(nodeAfter)) {
    if (isEmptyLine(nodeBefore)) line -= nodeBefore!.nodeSize
    else tr.insert(position, tr.doc.type.schema.nodes.paragraph!.create())
  }
  const above = Selection.findFrom(tr.doc.resolve(line), -1, true)
  const style = above?.$head.marks().filter(({ type }) => type.name === 'textStyle') ?? []
  return tr
    .setSelection(TextSelection.create(tr.doc, line + 1))
    .setStoredMarks(style)
    .scrollIntoView()
}
