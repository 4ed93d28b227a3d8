import { type Command, type CommandProps, commands, Extension } from '@tiptap/core'
import { TextAlign } from '@tiptap/extension-text-align'
import { NodeRange } from '@tiptap/pm/model'
import { AllSelection } from '@tiptap/pm/state'
import { findWrapping, liftTarget } from '@tiptap/pm/transform'
import { isEmptyLine } from './empty-lines.ts'
import { endAtLine, separateLines, splitLines } from './split-lines.ts'

/**
 * Formats only the selected lines of a paragraph, with the toolbar and with Tiptap's shortcuts. Text that was written as
 * plain text or pasted is a single paragraph with line breaks.
 */
export const LineFormats = Extension.create({
  name: 'lineFormats',
  // Replaces the commands of extensions with a higher priority.
  priority: 1,
  addCommands: () => ({
    toggleBulletList:
      () =>
      ({ chain }) =>
        chain().command(skipLastLine).command(splitLines).toggleList('bulletList', 'listItem').run(),
    toggleOrderedList:
      () =>
      ({ chain }) =>
        chain().command(skipLastLine).command(splitLines).toggleList('orderedList', 'listItem').run(),
    toggleBlockquote:
      () =>
      ({ chain }) =>
        chain().command(skipLastLine).command(separateLines).command(toggleQuote).run(),
    setHeading:
      (attributes) =>
      ({ chain }) =>
        chain().command(separateLines).setNode('heading', attributes).run(),
    toggleHeading:
      (attributes) =>
      ({ chain }) =>
        chain().command(separateLines).toggleNode('heading', 'paragraph', attributes).run(),
    setParagraph:
      () =>
      ({ chain }) =>
        chain().command(endAtLine).setNode('paragraph').run(),
    toggleCodeBlock:
      (attributes) =>
      ({ chain }) =>
        chain().command(separateLines).toggleNode('codeBlock', 'paragraph', attributes).run(),
    clearNodes: () => (props) => {
      if (props.dispatch) leaveLists(props)
      return commands.clearNodes()(props)
    },
  }),
})

export const LineAlignment = TextAlign.extend({
  addCommands() {
    const commands = this.parent!()
    return {
      ...commands,
      setTextAlign:
        (alignment) =>
        ({ chain }) =>
          chain().command(separateLines).command(commands.setTextAlign!(alignment)).run(),
    }
  },
}).configure({ types: ['heading', 'paragraph'] })

/**
 * Takes items out of their lists before they get another format. Tiptap would do nothing if they have a list of their own,
 * and change the level of the items above.
 */
function leaveLists({ tr, chain }: CommandProps): void {
  let isLifted = true
  while (isLifted) {
    const { $from, $to } = tr.selection
    const isItem = $from.node(-1)?.type.name === 'listItem' && $from.index(-1) === 0
    isLifted = isItem && $from.node(-2) === $to.node(-2) && chain().liftListItem('listItem').run()
  }
}

/** Leaves out the empty line that the editor adds at the end, and adds again. Ctrl+A also selects it. */
const skipLastLine: Command = ({ tr }) => {
  const { selection, doc } = tr
  const isSelected = selection instanceof AllSelection && doc.childCount > 1
  if (isSelected && isEmptyLine(doc.lastChild)) tr.delete(doc.content.size - doc.lastChild!.nodeSize, doc.content.size)
  return true
}

/** Puts the selected lines into a quote, or takes them out of it. Tiptap does nothing in a list, so quote all of it. */
const toggleQuote: Command = ({ tr, editor }) => {
  const { blockquote } = editor.schema.nodes
  const { doc, selection } = tr
  // After Ctrl+A, a quote that is the whole text is only selected from outside.
  const isSingleBlock = selection instanceof AllSelection && doc.childCount === 1
  const $from = isSingleBlock ? doc.resolve(1) : selection.$from
  const $to = isSingleBlock ? doc.resolve(doc.content.size - 1) : selection.$to
  const quoted = $from.blockRange($to, ({ type }) => type === blockquote)
  if (quoted) {
    tr.lift(quoted, liftTarget(quoted)!)
    return true
  }
  for (let { depth } = $from.blockRange($to)!; depth >= 0; depth--) {
    const lines = new NodeRange($from, $to, depth)
    const wrapping = findWrapping(lines, blockquote!)
    // Rows of a table would be put into a new table.
    if (wrapping?.length !== 1) continue
    tr.wrap(lines, wrapping)
    return true
  }
  return false
}
