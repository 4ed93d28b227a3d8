const RAISED = characterMap('0123456789+-=()abcdefghijklmnoprstuvwxyz', '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ᵃᵇᶜᵈᵉᶠᵍʰⁱʲᵏˡᵐⁿᵒᵖʳˢᵗᵘᵛʷˣʸᶻ')
const LOWERED = characterMap('0123456789+-=()aehijklmnoprstuvx', '₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₐₑₕᵢⱼₖₗₘₙₒₚᵣₛₜᵤᵥₓ')
/** "1st" and "5e" (French for "5th") mean the same without raised letters, and can be searched. */
const RAISED_WORD = /\p{L}{2}|^[aeo]$/u
const LOWERED_WORD = /\p{L}{2}/u
/** Longer texts aren't exponents. In nested elements, they could block the page for seconds. */
const MAX_LENGTH = 100

/**
 * Replaces raised and lowered digits and variables with their Unicode characters. Otherwise, "10³" would become "103" as
 * text, and "10ⁿ" would become "10n".
 */
export function replaceRaisedDigits(fragment: DocumentFragment): void {
  for (const element of fragment.querySelectorAll<HTMLElement>('sup, sub, [style*="vertical-align" i]')) {
    const { verticalAlign } = element.style
    const isRaised = element.localName === 'sup' || verticalAlign === 'super'
    const isLowered = element.localName === 'sub' || verticalAlign === 'sub'
    const { textContent } = element
    if (!(isRaised || isLowered) || textContent.length > MAX_LENGTH) continue
    const [replace, word] = isRaised ? [raisedText, RAISED_WORD] : [loweredText, LOWERED_WORD]
    const content = textContent.replace(/\s/g, '')
    if (word.test(content) || replace(content) === undefined) continue
    const texts = fragment.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      text.data = replace(text.data)!
    }
  }
}

/** Returns the text in raised characters; undefined if Unicode doesn't have all of them. */
export const raisedText = (text: string) => withCharacters(text, RAISED)
export const loweredText = (text: string) => withCharacters(text, LOWERED)

function withCharacters(text: string, characters: Map<string, string>): string | undefined {
  const plain = text.replaceAll('−', '-')
  const isComplete = Array.from(plain).every((character) => characters.has(character) || !character.trim())
  return isComplete ? plain.replace(/\S/g, (character) => characters.get(character)!) : undefined
}

function characterMap(plain: string, replacements: string): Map<string, string> {
  return new Map(Array.from(plain, (character, index) => [character, replacements[index]!]))
}
