import sanitizeHtml from 'sanitize-html'
import { validContentId } from '../../../shared/lib/image-bytes.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { RICH_ATTRIBUTE_NAMES, RICH_TAGS, richAttributes } from '../../../shared/lib/rich-text.ts'
import { Failure } from '../../lib/failure.ts'
import { type DraftFile, invalidImage } from './draft-file-list.ts'
import { refusingDepth } from './html-depth.ts'

export const richFormat = 'header:X-Tavro-Body-Format:asText'

/** For the plain and for the formatted body. */
export const LARGEST_BODY = 262_144
const LONGEST_ALT = 500
const WIDEST_IMAGE = 1200
const ALIASES: Record<string, string> = { b: 'strong', i: 'em' }
/** Makes sanitize-html remove the element but keep its content. */
const NOT_ALLOWED = ''
/** Removed together with their content. Of all other elements that are not allowed, the content stays. */
const SWALLOWED = [
  'script',
  'style',
  'textarea',
  'option',
  'iframe',
  'svg',
  'math',
  'xmp',
  'noembed',
  'noscript',
  'template',
]

/**
 * Returns the formatted body of a draft with only the elements that the editor supports and the draft's own images.
 * Sanitizing the result again doesn't change it. That shows whether a stored draft is still as it was saved.
 */
export function draftHtml(html: unknown, files: readonly Pick<DraftFile, 'cid'>[] = []): string | undefined {
  const images = new Set(files.flatMap(({ cid }) => cid ?? []))
  if (html === undefined || html === null) {
    if (images.size > 0) throw invalidImage('Embedded images require a formatted message body.')
    return undefined
  }
  const source = bounded(html)
  const shown = new Set<string>()
  // The first pass can leave an element where HTML doesn't allow it, such as a paragraph in a paragraph. The second one
  // then closes the elements around it.
  const clean = sanitized(sanitized(source, images, shown), images, shown)
  if (shown.size < images.size)
    throw invalidImage('An embedded image is no longer in the message. Remove it or attach it normally before saving.')
  return bounded(clean)
}

/** Called before and after sanitizing, which can make the text longer. */
function bounded(html: unknown): string {
  if (typeof html !== 'string' || Buffer.byteLength(html) > LARGEST_BODY)
    throw new Failure(400, 'INVALID_DRAFT', 'Keep formatted message content under 256 KiB.')
  return html
}

function sanitized(html: string, images: Set<string>, shown: Set<string>): string {
  return sanitizeHtml(html.replace(/\r\n?/g, '\n'), {
    ...refusingDepth('INVALID_DRAFT'),
    allowedTags: RICH_TAGS,
    allowedAttributes: { '*': RICH_ATTRIBUTE_NAMES },
    nonTextTags: SWALLOWED,
    selfClosing: ['br', 'hr', 'img', 'col'],
    // The attributes are already checked by `transformTags`. Checking a long one again takes seconds.
    allowedSchemesAppliedToAttributes: [],
    parseStyleAttributes: false,
    transformTags: {
      '*': (tagName, given) => {
        const attribs = tagName === 'img' ? imageAttributes(given, images, shown) : richAttributes(tagName, given)
        return { tagName: leadsNowhere(tagName, attribs) ? NOT_ALLOWED : (ALIASES[tagName] ?? tagName), attribs }
      },
    },
  })
}

function leadsNowhere(tag: string, { src, href = '' }: Record<string, string>): boolean {
  return (tag === 'img' && !src) || (tag === 'a' && !/^(https?:\/\/|mailto:)/i.test(href))
}

function imageAttributes(
  { src = '', alt = '', width }: Record<string, string | undefined>,
  images: Set<string>,
  shown: Set<string>,
): Record<string, string> {
  if (!src.startsWith('cid:')) return {}
  const cid = src.slice(4)
  if (!validContentId(cid) || !images.has(cid))
    throw invalidImage('An image is missing its attachment. Add the image again before saving.')
  shown.add(cid)
  const pixels = Number(width)
  return {
    src,
    // A character may have been cut in half, which mail servers reject.
    alt: alt.slice(0, LONGEST_ALT).toWellFormed(),
    ...(isWholeNumber(pixels, 1, WIDEST_IMAGE) && { width: String(pixels) }),
  }
}
