import { type MailtoFields, parseMailtoUrl } from './mailto.ts'
import { parseWebUrl } from './web-url.ts'

interface TextLink {
  start: number
  end: number
  href: string
  /** The fields of a mailto link. */
  mail?: MailtoFields
}

const MAX_LINKS = 1_000
const MAX_LOCAL_PART_LENGTH = 64

/** Finds URLs and email addresses in a text. Runs in linear time, even for hostile texts. */
export function findTextLinks(text: string): TextLink[] {
  const links: TextLink[] = []
  const trigger = /https?:\/\/|mailto:|(?<=\S)@(?=[a-z\d])/gi
  let unusedFrom = 0
  let count = 0
  for (let match = trigger.exec(text); match && count < MAX_LINKS; match = trigger.exec(text)) {
    const isBareAddress = match[0] === '@'
    const range = isBareAddress ? emailRange(text, match.index, unusedFrom) : urlRange(text, match.index)
    if (!range) continue
    count++
    const address = trimPunctuation(text.slice(range.start, range.end))
    const { start } = range
    const end = start + address.length
    unusedFrom = trigger.lastIndex = Math.max(range.end, trigger.lastIndex)
    const link = linkOf(address, isBareAddress)
    if (link) links.push({ start, end, ...link })
  }
  return links
}

function linkOf(address: string, isBareAddress: boolean): Pick<TextLink, 'href' | 'mail'> | null {
  const href = isBareAddress ? `mailto:${encodeURIComponent(address)}` : address
  if (/^mailto:/i.test(href)) {
    const mail = parseMailtoUrl(href)
    return mail && { href, mail }
  }
  const url = parseWebUrl(href)
  return url && { href: url.href }
}

interface Range {
  start: number
  end: number
}

/** In Chinese and Japanese, text continues after a link without a space. */
function urlRange(text: string, start: number): Range {
  const stop = /[\s<>"'‘’“”„«»‹›。、，；：！？…（）［］｛｝「」『』【】〈〉《》]/g
  stop.lastIndex = start
  return { start, end: stop.exec(text)?.index ?? text.length }
}

/**
 * Extends from the "@" in both directions. Letters such as "ü" belong to the address: without them, it would be somebody
 * else's. Chinese characters, which have no upper and lower case, are the text around it.
 */
function emailRange(text: string, at: number, start: number): Range | null {
  const before = text.slice(Math.max(start, at - MAX_LOCAL_PART_LENGTH - 1), at)
  const localPart = /[\w\p{Lu}\p{Ll}\p{M}.!#$%&'*+/=?^`{|}~-]*$/u.exec(before)![0]
  const domain = /[\p{Lu}\p{Ll}\p{M}\d.-]*/uy
  domain.lastIndex = at + 1
  const host = /^.+\.[\p{Lu}\p{Ll}\p{M}]{2,}/u.exec(domain.exec(text)![0])?.[0]
  return localPart && localPart.length <= MAX_LOCAL_PART_LENGTH && host
    ? { start: at - localPart.length, end: at + 1 + host.length }
    : null
}

/** Removes punctuation from the end, and brackets that were opened before the link. */
function trimPunctuation(address: string): string {
  const countUnmatched = (open: string, close: string) => address.split(close).length - address.split(open).length
  const unmatched = new Map([
    [')', countUnmatched('(', ')')],
    [']', countUnmatched('[', ']')],
  ])
  let end = address.length
  for (; end > 0; end--) {
    const character = address[end - 1]!
    const unmatchedCount = unmatched.get(character) ?? 0
    if (unmatchedCount > 0) unmatched.set(character, unmatchedCount - 1)
    else if (!'.,!?:;'.includes(character)) break
  }
  return address.slice(0, end)
}
