import { richColor } from '../../../shared/lib/rich-text.ts'
import { parseSheet } from '../../safe-html/message-styles.ts'
import { replaceRaisedDigits } from '../../safe-html/raised-digits.ts'
import { replaceSymbolFonts } from '../../safe-html/symbol-fonts.ts'
import { hexColor, replaceFonts } from '../replace-fonts.ts'
import { INLINE, STRUCTURE } from './pasted-lines.ts'
import { isLight } from './text-style.ts'

const BLACK = /^#([0-3].){3}$/
const COLORED = '[style*="background-color"]'

/** Brings the styles of other programs into the form that messages support. */
export function convertStyles(fragment: DocumentFragment): void {
  replaceSymbolFonts(fragment)
  applyAttributes(fragment)
  replaceFonts(fragment)
  const styled = Array.from(fragment.querySelectorAll<HTMLElement>('[style]'))
  // The page has chosen the fonts of its items and cells, too. They would differ from the paragraphs around them.
  if (styled.some(hasComputedStyle))
    for (const element of styled) if (!element.matches(INLINE)) removeFont(element.style)
  for (const element of styled) {
    replaceColorNames(element.style)
    // How browsers express the `align` attribute, which messages have in tables. It aligns nested tables, but not their text.
    const { textAlign } = element.style
    if (textAlign.startsWith('-'))
      element.style.textAlign = element.querySelector('table') ? '' : textAlign.replace(/^-[a-z]+-/, '')
    removePageStyle(element)
    if (!element.matches(STRUCTURE)) for (const tag of emphasisOf(element.style)) element.append(renamed(element, tag))
    // Google Docs wraps everything that it copies in a `b` element with normal weight.
    if (element.matches('b, strong') && /^(normal|400)$/.test(element.style.fontWeight))
      element.replaceWith(...element.childNodes)
  }
  replaceRaisedDigits(fragment)
}

/**
 * Links are blue and underlined anyway. If they had these styles, so would the words that people type after a link. Some
 * programs have them around the link instead of within it.
 */
export function removeLinkStyles(fragment: DocumentFragment): void {
  for (const element of fragment.querySelectorAll<HTMLElement>('u, [style]')) {
    const isLink =
      element.closest('a[href]') !== null || element.querySelector('a[href]')?.textContent === element.textContent
    if (!isLink) continue
    if (element.localName === 'u') element.replaceWith(...element.childNodes)
    // Text in a colored button was chosen for its color.
    else if (!element.closest(COLORED)) element.style.color = ''
  }
}

/** Excel writes the styles of cells as classes, and Word and Outlook those of paragraphs and headings. */
export function applyClasses(fragment: DocumentFragment): void {
  for (const sheet of fragment.querySelectorAll('style')) {
    sheet.remove()
    const rules = parseSheet(sheet.textContent).filter((rule) => rule instanceof CSSStyleRule)
    const text = rules.find(({ selectorText }) => selectorText.startsWith('p.MsoNormal'))?.style
    for (const { selectorText, style: declared } of rules) {
      if (!/^(p?\.\w|h\d)/.test(selectorText)) continue
      const isClause = selectorText.startsWith('h') && looksLikeText(declared, text)
      for (const element of fragment.querySelectorAll(selectorText)) {
        const css = /^\.\w+$/.test(selectorText) ? declared.cssText : paragraphStyle(declared, element)
        const styled = isClause ? renamed(element, 'p') : element
        // A change of `style.cssText` would remove what browsers don't know, such as the lists of Word.
        styled.setAttribute('style', `${css}; ${element.getAttribute('style') ?? ''}`)
        element.replaceWith(styled)
      }
    }
  }
}

/** The styles of a paragraph or heading that matter in a message. */
function paragraphStyle({ margin, textAlign, fontWeight }: CSSStyleDeclaration, element: Element): string {
  // Headings are bold anyway. If only a part of the text is, the rest must not become bold, too.
  const isPartlyNormal = Array.from(element.querySelectorAll('span')).some(
    ({ style, textContent }) => style.fontWeight === 'normal' && textContent.trim(),
  )
  const hasWeight = element.matches('p') && !isPartlyNormal
  return `margin: ${margin}; text-align: ${textAlign}; font-weight: ${hasWeight ? fontWeight : ''}`
}

/**
 * Law firms often write the clauses of contracts in heading styles that look like ordinary text. Some of Word's own
 * headings only differ from it by their color.
 */
function looksLikeText({ color, fontWeight, fontStyle, fontSize }: CSSStyleDeclaration, text?: CSSStyleDeclaration) {
  const isPlain = fontWeight === 'normal' && fontStyle !== 'italic' && ['', 'black', 'windowtext'].includes(color)
  return isPlain && fontSize === text?.fontSize
}

function applyAttributes(fragment: DocumentFragment): void {
  for (const element of fragment.querySelectorAll<HTMLElement>('[align], [bgcolor]')) {
    element.style.textAlign ||= element.getAttribute('align') ?? ''
    element.style.backgroundColor ||= element.getAttribute('bgcolor') ?? ''
  }
}

/** Office programs use color names, which messages don't support, and the `background` shorthand. */
function replaceColorNames(style: CSSStyleDeclaration): void {
  const background = style.backgroundColor
  style.removeProperty('background')
  style.backgroundColor = hexColor(background)
  style.color = hexColor(style.color)
}

/** Removes the colors of the page that the text was copied from: black on white, or light text on a dark page. */
function removePageStyle(element: HTMLElement): void {
  const { style } = element
  const isComputed = hasComputedStyle(element)
  if (isComputed || element.matches(STRUCTURE)) removeFont(style)
  const background = richColor(style.backgroundColor) ?? '#ffffff'
  if (background !== '#ffffff' && !(isComputed && BLACK.test(background))) return
  style.backgroundColor = ''
  // Text in a colored cell was chosen for its color.
  if (element.closest(COLORED)) return
  const color = richColor(style.color) ?? ''
  if (isLight(color) || BLACK.test(color)) style.color = ''
}

/** Chromium and Safari copy all computed styles of the text. Only they include this property. */
function hasComputedStyle({ style }: HTMLElement): boolean {
  return style.webkitTextStrokeWidth !== ''
}

function removeFont(style: CSSStyleDeclaration): void {
  for (const property of ['font-family', 'font-size']) style.removeProperty(property)
}

/** The tags for emphasis that some programs express with styles. */
function emphasisOf(style: CSSStyleDeclaration): string[] {
  const { fontWeight, fontStyle, textDecorationLine, verticalAlign } = style
  const tags = { strong: /^(bold|[6-9]00)$/.test(fontWeight), em: fontStyle === 'italic' }
  const lines = { u: textDecorationLine.includes('underline'), s: textDecorationLine.includes('line-through') }
  const positions = { sup: verticalAlign === 'super', sub: verticalAlign === 'sub' }
  return Object.entries({ ...tags, ...lines, ...positions }).flatMap(([tag, isSet]) => (isSet ? tag : []))
}

/** Moves the content of an element to a new one with another tag. */
export function renamed(element: Element, tag: string): Element {
  const replacement = element.ownerDocument.createElement(tag)
  replacement.append(...element.childNodes)
  return replacement
}
