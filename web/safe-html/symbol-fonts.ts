/** What Outlook and Word write in these fonts: arrows, smileys, bullets and check marks, and the letters of formulas. */
const FONTS = new Map([
  ['wingdings', characterMap('à→ ß← è⇒ ç⇐ ó⇔ ð⇨ Ø➢ F☞ J☺ K😐 L☹ §▪ n■ o□ l● u◆ v❖ q❑ ü✓ û✗ þ☑ ý☒ ¨☐ (☎ )✆ *✉')],
  [
    'symbol',
    characterMap(
      'aα bβ gγ dδ eε zζ hη qθ iι kκ lλ mμ nν xξ pπ rρ sσ tτ uυ fφ cχ yψ wω GΓ DΔ QΘ LΛ XΞ PΠ SΣ FΦ YΨ WΩ ' +
        '£≤ ³≥ ¹≠ »≈ ¥∞ ´× ¸÷ Ö√ ®→ Þ⇒ Û⇔ Î∈ Ð∠ ·•',
    ),
  ],
])
const ELEMENTS = '[style*="wingdings" i], [style*="symbol" i], [face*="wingdings" i], [face*="symbol" i]'

/**
 * Replaces characters of symbol fonts with their Unicode characters. In any other font, "→" would be "à", and "5 μg"
 * would be "5 mg". Longer texts are left alone: other programs show them as they are, whatever their font.
 */
export function replaceSymbolFonts(fragment: DocumentFragment): void {
  const fonts = new Map<Element, string>()
  for (const element of fragment.querySelectorAll(ELEMENTS)) {
    if (element.parentElement?.closest(ELEMENTS)) continue
    const texts = fragment.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      const character = text.data.trim()
      if (character.length !== 1) continue
      const symbol = FONTS.get(fontOf(text.parentElement, fonts))?.get(withoutOffset(character))
      if (symbol) text.data = text.data.replace(character, symbol)
    }
  }
}

function characterMap(pairs: string): Map<string, string> {
  return new Map(pairs.split(' ').map((pair) => [pair.charAt(0), pair.slice(1)]))
}

/** Remembers the fonts, since looking for them again and again would take seconds in a deeply nested message. */
function fontOf(element: HTMLElement | null, fonts: Map<Element, string>): string {
  if (!element) return ''
  let font = fonts.get(element)
  if (font === undefined) {
    const families = element.style.fontFamily || element.getAttribute('face')
    font = families
      ? families.split(',')[0]!.replace(/["']/g, '').trim().toLowerCase()
      : fontOf(element.parentElement, fonts)
    fonts.set(element, font)
  }
  return font
}

/** Office programs also write these characters as U+F000 to U+F0FF. */
function withoutOffset(character: string): string {
  const code = character.charCodeAt(0)
  return code >= 0xf000 && code <= 0xf0ff ? String.fromCharCode(code - 0xf000) : character
}
