import { InputRule, wrappingInputRule } from '@tiptap/core'
import { BulletList, ListKeymap, OrderedList } from '@tiptap/extension-list'
import { splitLines } from './split-lines.ts'

/** The `list-style-type` for each `type` of an `ol` element. */
const STYLES: Record<string, string> = { a: 'lower-alpha', A: 'upper-alpha', i: 'lower-roman', I: 'upper-roman' }

export const BulletedList = BulletList.extend({
  addInputRules() {
    return this.parent!().map(forOneLine)
  },
  // In Hebrew and Arabic lists, the bullets are on the right.
  renderHTML: ({ HTMLAttributes }) => ['ul', { ...HTMLAttributes, dir: 'auto' }, 0],
})

export const NumberedList = OrderedList.extend({
  // Tiptap would turn pasted plain text such as "1. May" into a list.
  addProseMirrorPlugins: () => [],
  // Tiptap would also start a list at 15 when a date is typed: "15. Mai".
  addInputRules() {
    return [forOneLine(wrappingInputRule({ find: /^1\.\s$/, type: this.type, joinPredicate: () => false }))]
  },
  renderHTML({ HTMLAttributes }) {
    const { start, type } = HTMLAttributes
    // The page's style sheet has precedence over the attribute.
    const style = type && `list-style-type: ${STYLES[type]}`
    return ['ol', { ...HTMLAttributes, start: start === 1 ? null : start, style, dir: 'auto' }, 0]
  },
})

export const ListKeys = ListKeymap.extend({
  addKeyboardShortcuts() {
    // Tiptap would move the line below a list into the last item, from where Tab can't lead to the buttons.
    return { ...this.parent?.(), Tab: () => false }
  },
})

/**
 * Makes an item of the line in which its marker is typed, and only of that line. Text that was written as plain text or
 * pasted is a single paragraph with line breaks.
 */
function forOneLine({ find, handler }: InputRule): InputRule {
  return new InputRule({
    find(text) {
      const line = text.slice(text.lastIndexOf('\n') + 1)
      return (find as RegExp).test(line) ? { index: text.length - line.length, text: line } : null
    },
    handler({ range, ...props }) {
      const { state, commands } = props
      commands.command(splitLines)
      const { mapping, doc } = state.tr
      const marker = { from: mapping.map(range.from), to: mapping.map(range.to) }
      // Lines in a list item or heading aren't split.
      return doc.resolve(marker.from).parentOffset > 0 ? null : handler({ range: marker, ...props })
    },
  })
}

/** Google Docs sets the type of a list on its items, and has nested lists between the items. */
export function repairLists(fragment: DocumentFragment): void {
  for (const list of fragment.querySelectorAll('ol')) {
    const styles = [list, list.querySelector('li')].map((element) => element?.style.listStyleType)
    const type = Object.keys(STYLES).find((type) =>
      styles.some((style) => style?.replace('latin', 'alpha') === STYLES[type]),
    )
    if (type) list.type = type
  }
  for (const list of fragment.querySelectorAll(':is(ul, ol) > :is(ul, ol)')) list.previousElementSibling?.append(list)
  for (const item of fragment.querySelectorAll<HTMLLIElement>('ol > li[value]')) beginListAt(item)
}

/** Moves the number of an item, which LibreOffice sets, to a new list. Messages have numbers only there. */
function beginListAt(item: HTMLLIElement): void {
  const list = item.parentElement as HTMLOListElement
  const items = Array.from(list.children)
  const index = items.indexOf(item)
  if (!item.value || item.value === list.start + index) return
  const newList = list.cloneNode() as HTMLOListElement
  newList.start = item.value
  newList.append(...items.slice(index))
  if (index) list.after(newList)
  else list.replaceWith(newList)
}
