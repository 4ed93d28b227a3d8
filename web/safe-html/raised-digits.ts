const RAISED = characterMap('0123456789+-=()abcdefghijklmnoprstuvwxyz', '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ᵃᵇᶜᵈᵉᶠᵍʰⁱʲᵏˡᵐⁿᵒᵖʳˢᵗᵘᵛʷˣʸᶻ')
const LOWERED = characterMap('0123456789+-=()aehijklmnoprstuvx', '₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₐₑₕᵢⱼₖₗₘₙₒₚᵣₛₜᵤᵥₓ')
/** Text such as "1st" and "5e" (French for "5th") means the same without raised letters, and can be searched. */
const ABBREVIATION = /\p{L}{2}|^[aeo]$/u

/**
 * Replaces raised and lowered digits and variables with their Unicode characters. Otherwise, "10³" would become "103" as
 * text, and "10ⁿ" would become "10n".
 */
export function replaceRaisedDigits(fragment: DocumentFragment): void {
  for (const element of fragment.querySelectorAll<HTMLElement>('sup, sub, [style*="vertical-align" i]')) {
    const { verticalAlign } = element.style
    const isRaised = element.localName === 'sup' || verticalAlign === 'super'
    const isLowered = element.localName === 'sub' || verticalAlign === 'sub'
    if (!(isRaised || isLowered)) continue
    const characters = isRaised ? RAISED : LOWERED
    const content = element.textContent.replace(/\s/g, '').replaceAll('−', '-')
    if (ABBREVIATION.test(content) || Array.from(content).some((character) => !characters.has(character))) continue
    const texts = fragment.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      text.data = text.data.replaceAll('−', '-').replace(/\S/g, (character) => characters.get(character)!)
    }
  }
}

function characterMap(plain: string, replacements: string): Map<string, string> {
  return new Map(Array.from(plain, (character, index) => [character, replacements[index]!]))
}
