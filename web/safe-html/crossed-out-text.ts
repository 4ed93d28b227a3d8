/** Surrounds crossed-out words in plain text, as in Markdown and chats. */
export const CROSSED_OUT = '~~'

const ELEMENTS = 's, strike, del, [style*="line-through" i]'

/** Marks crossed-out words. Otherwise, "is ~~not~~ liable" would become "is not liable" as text. */
export function markCrossedOutText(fragment: DocumentFragment): void {
  for (const element of fragment.querySelectorAll(ELEMENTS)) {
    if (element.parentElement?.closest(ELEMENTS)) continue
    const walker = fragment.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT)
    const texts: Text[] = []
    while (walker.nextNode()) if ((walker.currentNode as Text).data.trim()) texts.push(walker.currentNode as Text)
    const [first, last] = [texts[0], texts.at(-1)]
    if (!first || !last) continue
    first.data = first.data.replace(/\S/, `${CROSSED_OUT}$&`)
    last.data = last.data.trimEnd() + CROSSED_OUT + last.data.slice(last.data.trimEnd().length)
  }
}
