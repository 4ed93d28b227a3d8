import type { Node as DocumentNode } from '@tiptap/pm/model'

/** What browsers put between cells, rows and items when they copy text from a page. */
const SEPARATORS: Partial<Record<string, string>> = {
  tableRow: '\t',
  table: '\n',
  bulletList: '\n',
  orderedList: '\n',
  listItem: '\n',
}

/** Returns the plain text of copied blocks, for programs that can't paste formatted text. */
export function copiedText(blocks: readonly DocumentNode[]): string {
  // Selected cells are copied as rows without their table.
  return joinedText(blocks, blocks[0]?.type.name === 'tableRow' ? '\n' : undefined)
}

function joinedText(blocks: readonly DocumentNode[], separator = '\n\n'): string {
  return blocks.map(blockText).join(separator)
}

function blockText({ type, isTextblock, children }: DocumentNode): string {
  return isTextblock ? children.map(({ text }) => text ?? '\n').join('') : joinedText(children, SEPARATORS[type.name])
}
