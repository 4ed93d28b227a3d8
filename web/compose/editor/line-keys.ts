import { type Command, Extension } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'
import { liftTarget } from '@tiptap/pm/transform'
import { startsWithEmptyLine } from './empty-lines.ts'
import { endAtLine } from './split-lines.ts'

/** Keys in lists and quotes, where Tiptap's own shortcuts would end, divide or extend them unexpectedly. */
export const LineKeys = Extension.create({
  name: 'lineKeys',
  // Before the shortcuts of lists.
  priority: 200,
  addKeyboardShortcuts: () => ({
    Enter: ({ editor }) => editor.commands.command(startNextItem) || editor.commands.command(answerQuote),
    Backspace: ({ editor }) => editor.commands.command(joinItemAbove) || editor.commands.command(joinQuotedLine),
    Delete: ({ editor }) => editor.commands.command(joinLineBelow),
    // Lists then indent the selected items.
    Tab: ({ editor }) => !editor.commands.command(endAtLine),
    'Shift-Tab': ({ editor }) => !editor.commands.command(endAtLine),
  }),
})

/** Makes an empty line below other content of a list item the next item. Tiptap would end the list. */
const startNextItem: Command = ({ tr }) => {
  const { $from, empty } = tr.selection
  const isBelowContent = $from.node(-1)?.type.name === 'listItem' && $from.index(-1) > 0
  if (!empty || !isBelowContent || $from.parent.childCount > 0) return false
  tr.split($from.before()).scrollIntoView()
  return true
}

/**
 * Moves an item with an image, a list or further lines below its text into the item above. Tiptap would move all of it
 * out of the list, which people don't expect who correct an Enter.
 */
const joinItemAbove: Command = ({ tr }) => {
  const { $from, empty } = tr.selection
  const item = $from.node(-1)
  if (!empty || item?.type.name !== 'listItem' || item.childCount < 2) return false
  const isAtStart = $from.parentOffset === 0 && $from.index(-1) === 0
  if (!isAtStart || $from.index(-2) === 0) return false
  tr.join($from.before(-1)).scrollIntoView()
  return true
}

/** Ends a quote above an empty line, to answer between its lines. Tiptap would first only divide it above the line. */
const answerQuote: Command = ({ tr }) => {
  const { $from, empty } = tr.selection
  const { parent, parentOffset, pos } = $from
  const isInQuote = $from.node(-1)?.type.name === 'blockquote'
  if (!empty || !isInQuote || parentOffset > 0 || !startsWithEmptyLine(parent)) return false
  // Pasted lines are a single paragraph with line breaks. The rest of them stays in the quote.
  if (parent.childCount > 0)
    tr.delete(pos, pos + 1)
      .split(pos)
      .setSelection(TextSelection.create(tr.doc, pos))
  const line = tr.selection.$from.blockRange()!
  tr.lift(line, liftTarget(line)!).scrollIntoView()
  return true
}

/** Joins a quoted line with the one above. Tiptap would take it out of the quote, or divide the quote there. */
const joinQuotedLine: Command = ({ tr, commands }) => {
  const { $from, empty } = tr.selection
  const isBelowOthers = $from.node(-1)?.type.name === 'blockquote' && $from.index(-1) > 0
  if (!empty || !isBelowOthers || $from.parentOffset > 0) return false
  return commands.joinTextblockBackward() || commands.joinBackward()
}

/**
 * Joins the line below with one that contains text. Tiptap would make it another item of the list above, or another line
 * of the quote.
 */
const joinLineBelow: Command = ({ tr, commands }) =>
  tr.selection.$from.parent.childCount > 0 && commands.joinTextblockForward()
