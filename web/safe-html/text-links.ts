import { type MailtoFields, parseMailtoUrl } from './mailto.ts'
import { parseWebUrl } from './web-url.ts'

interface TextLink {
  start: number
  end: number
  href: string
  /** A link that writes to somebody. */
  mail?: MailtoFields
}

const MOST_LINKS = 1_000
const LONGEST_LOCAL_PART = 64

/** The web and mail addresses in a text. Each character is read a few times at most, however hostile the text. */
export function findTextLinks(text: string): TextLink[] {
  const links: TextLink[] = []
  const trigger = /https?:\/\/|mailto:|(?<=\S)@(?=[a-z\d])/gi
  let free = 0
  let found = 0
  for (let match = trigger.exec(text); match && found < MOST_LINKS; match = trigger.exec(text)) {
    const bare = match[0] === '@'
    const range = bare ? bareAddress(text, match.index, free) : wholeAddress(text, match.index)
    if (!range) continue
    found++
    const address = trimPunctuation(text.slice(range.start, range.end))
    const { start } = range
    const end = start + address.length
    free = trigger.lastIndex = Math.max(range.end, trigger.lastIndex)
    const link = linkOf(address, bare)
    if (link) links.push({ start, end, ...link })
  }
  return links
}

function linkOf(address: string, bare: boolean): Pick<TextLink, 'href' | 'mail'> | null {
  const href = bare ? `mailto:${encodeURIComponent(address)}` : address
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

function wholeAddress(text: string, start: number): Range {
  const stop = /[\s<>"']/g
  stop.lastIndex = start
  return { start, end: stop.exec(text)?.index ?? text.length }
}

/** Reads outwards from the "@". */
function bareAddress(text: string, at: number, free: number): Range | null {
  const before = text.slice(Math.max(free, at - LONGEST_LOCAL_PART - 1), at)
  const local = /[\w.!#$%&'*+/=?^`{|}~-]*$/.exec(before)![0]
  const domain = /[a-z\d.-]*/iy
  domain.lastIndex = at + 1
  const host = /^.+\.[a-z]{2,}/i.exec(domain.exec(text)![0])?.[0]
  return local && local.length <= LONGEST_LOCAL_PART && host
    ? { start: at - local.length, end: at + 1 + host.length }
    : null
}

function trimPunctuation(address: string): string {
  let kept = withoutStops(address)
  let surplus = kept.split(')').length - kept.split('(').length
  while (surplus-- > 0 && kept.endsWith(')')) kept = kept.slice(0, -1)
  return withoutStops(kept)
}

function withoutStops(text: string): string {
  return text.replace(/(?<![.,!?:;])[.,!?:;]+$/, '')
}
