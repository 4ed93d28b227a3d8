import { RICH_ATTRIBUTE_NAMES, RICH_TAGS, richColor } from '../../../shared/lib/rich-text.ts'
import { sanitizeToFragment } from '../../safe-html/html-sanitizer.ts'
import { keepAllowed, markupOf } from '../composer-html.ts'
import { BLOCKS, keepLines, makeEmptyLines, STRUCTURE } from './pasted-lines.ts'
import { isLight } from './text-style.ts'
import { makeWordLists } from './word-lists.ts'

const BLACK = /^#([0-3].){3}$/
const HEADINGS = { h1: 'h2', 'h4, h5, h6': 'h3' }

/** What another program has copied, as HTML and as plain text, for the framework to read. */
export function pastedHtml(html: string, plain: string): string {
  const fragment = sanitizeToFragment(html, [...RICH_TAGS, ...BLOCKS], RICH_ATTRIBUTE_NAMES)
  keepLines(fragment, plain)
  makeWordLists(fragment)
  for (const element of fragment.querySelectorAll<HTMLElement>('[style]')) {
    countColors(element.style)
    dropPage(element.style)
    if (!element.matches(STRUCTURE)) for (const tag of emphasisOf(element.style)) element.append(holding(element, tag))
    // One program wraps all that it copies in a "b" that is not bold.
    if (element.matches('b, strong') && /^(normal|400)$/.test(element.style.fontWeight))
      element.replaceWith(...element.childNodes)
  }
  keepAllowed(fragment)
  makeEmptyLines(fragment)
  for (const [selector, tag] of Object.entries(HEADINGS))
    for (const heading of fragment.querySelectorAll(selector)) heading.replaceWith(holding(heading, tag))
  return markupOf(fragment)
}

/** Office programs call colours by their names, which messages do not know, and say "background" for short. */
function countColors(style: CSSStyleDeclaration): void {
  const ground = style.backgroundColor
  style.removeProperty('background')
  style.backgroundColor = numberOf(ground)
  style.color = numberOf(style.color)
}

/** It knows the names of all colours. */
const pen = document.createElement('canvas').getContext('2d')!

function numberOf(color: string): string {
  if (!/^[a-z]+$/i.test(color)) return color
  pen.fillStyle = 'transparent'
  pen.fillStyle = color
  return String(pen.fillStyle)
}

/** The page that a text stood on is not part of it: white paper and its ink, or a dark one that made the letters light. */
function dropPage(style: CSSStyleDeclaration): void {
  // Browsers write down with it all that the text had from its page. No program would name this one.
  const isOfPage = style.webkitTextStrokeWidth !== ''
  if (isOfPage) for (const property of ['font-family', 'font-size']) style.removeProperty(property)
  const ground = richColor(style.backgroundColor) ?? '#ffffff'
  if (ground !== '#ffffff' && !(isOfPage && BLACK.test(ground))) return
  style.backgroundColor = ''
  const color = richColor(style.color) ?? ''
  if (isLight(color) || BLACK.test(color)) style.color = ''
}

/** The tags for what some programs say with styles. */
function emphasisOf({ fontWeight, fontStyle, textDecorationLine }: CSSStyleDeclaration): string[] {
  const tags = { strong: /^(bold|[6-9]00)$/.test(fontWeight), em: fontStyle === 'italic' }
  const lines = { u: textDecorationLine.includes('underline'), s: textDecorationLine.includes('line-through') }
  return Object.entries({ ...tags, ...lines }).flatMap(([tag, isMeant]) => (isMeant ? tag : []))
}

/** A new element with all that the other held. */
function holding(element: Element, tag: string): Element {
  const holder = element.ownerDocument.createElement(tag)
  holder.append(...element.childNodes)
  return holder
}
