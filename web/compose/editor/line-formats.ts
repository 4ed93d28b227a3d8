import { Extension } from '@tiptap/core'
import { TextAlign } from '@tiptap/extension-text-align'
import { separateLines, skipLastLine, splitLines, toggleQuote } from './line-commands.ts'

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
