import { RICH_ATTRIBUTE_NAMES, RICH_TAGS, richColor } from '../../../shared/lib/rich-text.ts'
import { sanitizeToFragment } from '../../safe-html/html-sanitizer.ts'
import { htmlOf, keepAllowed } from '../composer-html.ts'
import { BLOCKS, keepLines, makeEmptyLines, STRUCTURE } from './pasted-lines.ts'
import { isLight } from './text-style.ts'
import { makeWordLists } from './word-lists.ts'

const BLACK = /^#([0-3].){3}$/
const HEADINGS = { h1: 'h2', 'h4, h5, h6': 'h3' }

/** Prepares HTML that was copied from another program for the editor. `plain` is the plain text on the clipboard. */
export function pastedHtml(html: string, plain: string): string {
  const fragment = sanitizeToFragment(html, [...RICH_TAGS, ...BLOCKS], RICH_ATTRIBUTE_NAMES)
  keepLines(fragment, plain)
  makeWordLists(fragment)
  for (const element of fragment.querySelectorAll<HTMLElement>('[style]')) {
    replaceColorNames(element.style)
    removePageStyle(element.style)
    if (!element.matches(STRUCTURE)) for (const tag of emphasisOf(element.style)) element.append(renamed(element, tag))
    // Google Docs wraps everything that it copies in a `b` element with normal weight.
    if (element.matches('b, strong') && /^(normal|400)$/.test(element.style.fontWeight))
      element.replaceWith(...element.childNodes)
  }
  keepAllowed(fragment)
  makeEmptyLines(fragment)
  for (const [selector, tag] of Object.entries(HEADINGS))
    for (const heading of fragment.querySelectorAll(selector)) heading.replaceWith(renamed(heading, tag))
  return htmlOf(fragment)
}

/** Office programs use color names, which messages don't support, and the `background` shorthand. */
function replaceColorNames(style: CSSStyleDeclaration): void {
  const background = style.backgroundColor
  style.removeProperty('background')
  style.backgroundColor = hexColor(background)
  style.color = hexColor(style.color)
}

/** A canvas converts color names to numbers. */
const context = document.createElement('canvas').getContext('2d')!

function hexColor(color: string): string {
  if (!/^[a-z]+$/i.test(color)) return color
  context.fillStyle = 'transparent'
  context.fillStyle = color
  return String(context.fillStyle)
}

/** Removes the colors of the page that the text was copied from: black on white, or light text on a dark page. */
function removePageStyle(style: CSSStyleDeclaration): void {
  // Chromium and Safari copy all computed styles of the text. Only they include this property.
  const isComputed = style.webkitTextStrokeWidth !== ''
  if (isComputed) for (const property of ['font-family', 'font-size']) style.removeProperty(property)
  const background = richColor(style.backgroundColor) ?? '#ffffff'
  if (background !== '#ffffff' && !(isComputed && BLACK.test(background))) return
  style.backgroundColor = ''
  const color = richColor(style.color) ?? ''
  if (isLight(color) || BLACK.test(color)) style.color = ''
}

/** The tags for emphasis that some programs express with styles. */
function emphasisOf({ fontWeight, fontStyle, textDecorationLine }: CSSStyleDeclaration): string[] {
  const tags = { strong: /^(bold|[6-9]00)$/.test(fontWeight), em: fontStyle === 'italic' }
  const lines = { u: textDecorationLine.includes('underline'), s: textDecorationLine.includes('line-through') }
  return Object.entries({ ...tags, ...lines }).flatMap(([tag, isSet]) => (isSet ? tag : []))
}

/** Moves the content of an element to a new one with another tag. */
function renamed(element: Element, tag: string): Element {
  const replacement = element.ownerDocument.createElement(tag)
  replacement.append(...element.childNodes)
  return replacement
}
