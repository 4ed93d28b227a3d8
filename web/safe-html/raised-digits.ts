const DIGITS = '0123456789+-=()'
const RAISED = '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾'
const LOWERED = '₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎'
/** Letters are ignored, because Unicode has only a few raised ones. */
const CONVERTIBLE = /^[\s\d+\-−=()]+$/

/** Replaces raised and lowered digits with their Unicode characters. Otherwise, "10³" would become "103" as text. */
export function replaceRaisedDigits(fragment: DocumentFragment): void {
  for (const element of fragment.querySelectorAll<HTMLElement>('sup, sub, [style*="vertical-align" i]')) {
    const { verticalAlign } = element.style
    const isRaised = element.localName === 'sup' || verticalAlign === 'super'
    const isLowered = element.localName === 'sub' || verticalAlign === 'sub'
    if (!(isRaised || isLowered) || !CONVERTIBLE.test(element.textContent)) continue
    const characters = isRaised ? RAISED : LOWERED
    const texts = fragment.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      text.data = text.data.replaceAll('−', '-').replace(/\S/g, (digit) => characters[DIGITS.indexOf(digit)] ?? digit)
    }
  }
}
