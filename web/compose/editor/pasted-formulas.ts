import { loweredText, raisedText } from '../../safe-html/raised-digits.ts'

/** The elements of MathML that are read. Others, such as the source of the formula, are omitted. */
export const FORMULA_TAGS = (
  'math semantics mstyle mpadded mrow mi mn mo mtext mspace msup msub msubsup mover munder munderover mfrac msqrt ' +
  'mroot mtable mtr mtd'
).split(' ')
/** Characters that are always raised. */
const MARKS = /^[′″‴∗°]+$/

/** Converts formulas on web pages, such as ChatGPT, to text. Otherwise, "x²" would become "x2". */
export function replaceFormulas(fragment: DocumentFragment): void {
  // KaTeX adds a copy of the formula that consists of positioned characters.
  for (const copy of fragment.querySelectorAll('.katex-mathml + .katex-html')) copy.remove()
  for (const formula of fragment.querySelectorAll('math')) formula.replaceWith(formulaText(formula))
}

function formulaText(element: Element): string {
  const parts = Array.from(element.children, formulaText)
  const [first = '', second = '', third = ''] = parts
  switch (element.localName) {
    case 'msup':
      return first + raised(second)
    case 'msub':
    case 'munder':
      return first + lowered(second)
    case 'msubsup':
    case 'munderover':
      return first + lowered(second) + raised(third)
    case 'mfrac':
      return `${grouped(first)}/${grouped(second)}`
    case 'msqrt':
      return `√${grouped(parts.join(''))}`
    case 'mroot':
      return `${raised(second)}√${grouped(first)}`
    case 'mtable':
      return parts.join('; ')
    case 'mspace':
      return ' '
    default:
      return parts.join('') || characters(element)
  }
}

const raised = (text: string) => raisedText(text) ?? (MARKS.test(text) ? text : `^${grouped(text)}`)
const lowered = (text: string) => loweredText(text) ?? `_${grouped(text)}`
/** Adds parentheses to sums and the like. */
const grouped = (text: string) => (/^[\p{L}\p{N},.]*$/u.test(text) ? text : `(${text})`)

/** Between a function and its argument is an invisible character. */
function characters({ textContent }: Element): string {
  return textContent
    .replace(/^[ \n\t]+|[ \n\t]+$/g, '')
    .replace('\u2061', ' ')
    .replace('∘', '°')
}
