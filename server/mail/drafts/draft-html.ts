import sanitizeHtml from 'sanitize-html'
import { validContentId } from '../../../shared/lib/image-bytes.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { RICH_ATTRIBUTE_NAMES, RICH_TAGS, richAttributes } from '../../../shared/lib/rich-text.ts'
import { Failure } from '../../lib/failure.ts'
import { type DraftFile, invalidImage } from './draft-file-list.ts'
import { limitHtmlDepth } from './limit-html-depth.ts'

export const richFormat = 'header:X-Tavro-Body-Format:asText'

/** For the plain and for the formatted body. */
export const MAX_BODY_BYTES = 262_144
const MAX_ALT_LENGTH = 500
const MAX_IMAGE_WIDTH = 1200
const ALIASES: Record<string, string> = { b: 'strong', i: 'em' }
/** Makes sanitize-html remove the element but keep its content. */
const REMOVED_TAG = ''
/** Removed together with their content. Of all other elements that are not allowed, the content stays. */
const REMOVED_WITH_CONTENT = [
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
 * Sanitizing the result again doesn't change it. So if a stored draft would be changed, another program has edited it.
 */
export function draftHtml(html: unknown, files: readonly Pick<DraftFile, 'cid'>[] = []): string | undefined {
  const allowedCids = new Set(files.flatMap(({ cid }) => cid ?? []))
  if (html === undefined || html === null) {
    if (allowedCids.size > 0) throw invalidImage('Embedded images require a formatted message body.')
    return undefined
  }
  const source = checkSize(html)
  const usedCids = new Set<string>()
  // The first pass can leave an element where HTML doesn't allow it, such as a paragraph in a paragraph. The second one
  // then closes the elements around it.
  const clean = sanitize(sanitize(source, allowedCids, usedCids), allowedCids, usedCids)
  if (usedCids.size < allowedCids.size)
    throw invalidImage('An embedded image is no longer in the message. Remove it or attach it normally before saving.')
  return checkSize(clean)
}

/** Called before and after sanitizing, which can make the text longer. */
function checkSize(html: unknown): string {
  if (typeof html !== 'string' || Buffer.byteLength(html) > MAX_BODY_BYTES)
    throw new Failure(400, 'INVALID_DRAFT', 'Keep formatted message content under 256 KiB.')
  return html
}

function sanitize(html: string, allowedCids: Set<string>, usedCids: Set<string>): string {
  return sanitizeHtml(html.replace(/\r\n?/g, '\n'), {
    ...limitHtmlDepth('INVALID_DRAFT'),
    allowedTags: RICH_TAGS,
    allowedAttributes: { '*': RICH_ATTRIBUTE_NAMES },
    nonTextTags: REMOVED_WITH_CONTENT,
    selfClosing: ['br', 'hr', 'img', 'col'],
    // The attributes are already checked by `transformTags`. Checking a long one again takes seconds.
    allowedSchemesAppliedToAttributes: [],
    parseStyleAttributes: false,
    transformTags: {
      '*': (tagName, attributes) => {
        const attribs =
          tagName === 'img' ? imageAttributes(attributes, allowedCids, usedCids) : richAttributes(tagName, attributes)
        return { tagName: hasNoTarget(tagName, attribs) ? REMOVED_TAG : (ALIASES[tagName] ?? tagName), attribs }
      },
    },
  })
}

function hasNoTarget(tag: string, { src, href = '' }: Record<string, string>): boolean {
  return (tag === 'img' && !src) || (tag === 'a' && !/^(https?:\/\/|mailto:)/i.test(href))
}

function imageAttributes(
  { src = '', alt = '', width }: Record<string, string | undefined>,
  allowedCids: Set<string>,
  usedCids: Set<string>,
): Record<string, string> {
  if (!src.startsWith('cid:')) return {}
  const cid = src.slice(4)
  if (!validContentId(cid) || !allowedCids.has(cid))
    throw invalidImage('An image is missing its attachment. Add the image again before saving.')
  usedCids.add(cid)
  const widthInPixels = Number(width)
  return {
    src,
    // A character may have been cut in half, which mail servers reject.
    alt: alt.slice(0, MAX_ALT_LENGTH).toWellFormed(),
    ...(isWholeNumber(widthInPixels, 1, MAX_IMAGE_WIDTH) && { width: String(widthInPixels) }),
  }
}
