import { OrderedList } from '@tiptap/extension-list'

/** The `list-style-type` for each `type` of an `ol` element. */
const STYLES: Record<string, string> = { a: 'lower-alpha', A: 'upper-alpha', i: 'lower-roman', I: 'upper-roman' }

export const NumberedList = OrderedList.extend({
  // Tiptap would turn pasted plain text such as "1. May" into a list.
  addProseMirrorPlugins: () => [],
  renderHTML({ HTMLAttributes }) {
    const { start, type } = HTMLAttributes
    // The page's style sheet has precedence over the attribute.
    const style = type && `list-style-type: ${STYLES[type]}`
    return ['ol', { ...HTMLAttributes, start: start === 1 ? null : start, style }, 0]
  },
})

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
}
