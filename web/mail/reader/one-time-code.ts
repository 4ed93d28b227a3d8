export interface OneTimeCode {
  /** The code as it is written in the message. */
  display: string
  /** The text to copy. */
  copy: string
}

const MAX_BODY_LENGTH = 6_000

const CODE_WORD = new RegExp(
  [
    String.raw`\b(?:verification|verify|one[- ]?time|otp|2fa|two[- ]?factor|two[- ]?step|pass ?code|security code`,
    'login code|sign[- ]?in code|auth code|authentication code|authorization code|confirmation code',
    String.raw`access code|your code|code is|pin)\b`,
    String.raw`\bcode:\b`,
    String.raw`\bis your\b[^.\n]{0,40}\b(?:code|pin|passcode)\b`,
  ].join('|'),
  'i',
)
const PREFIXED = String.raw`[a-z]{1,4}-\d{4,8}`
const MIXED = String.raw`(?=[a-z]*\d)(?=\d*[a-z])[a-z\d]{5,8}`
const CODE_BEFORE = new RegExp(
  String.raw`(?:^|[\s:>(])(${PREFIXED}|\d{3}[ -]\d{3}|\d{4,8})\s+(?:is|=)\s+(?:your|the)\b`,
  'i',
)
const CODE_AFTER = new RegExp(
  String.raw`\b(?:code|passcode|otp|pin|token)\b(?:\s+(?:is|was|below))?\s*[:#-]?\s*(?:is\s+)?[:#]?\s*(?:<[^<>]*>\s*)*` +
    String.raw`(${PREFIXED}|\d{3,4}[ -]\d{3,4}|\d{4,8}|${MIXED})(?![\w%$/]|[.,]\d)`,
  'i',
)
/** A number in three or more groups, such as the token of an electricity meter. Its beginning is not a code. */
const LONG_NUMBER = /(?<!\d)\d{3,5}(?:[ -]\d{3,5}){2,}(?!\d)/g
const STANDALONE_NUMBER = /(?<![\w$#.,/:+-])\d{4,8}(?![\w%$/:-]|[.,]\d)/g

/** Finds a sign-in code in a message that mentions one. */
export function findOneTimeCode(subject: string, body: string): OneTimeCode | null {
  const part = body.slice(0, MAX_BODY_LENGTH)
  if (!CODE_WORD.test(`${subject}\n${part}`)) return null
  // Long whitespace doesn't matter to the patterns, but slows them down.
  const texts = [subject, part].map((text) => text.replace(/\s{3,}/g, '  ').replace(LONG_NUMBER, '…'))
  for (const text of texts) {
    for (const pattern of [CODE_BEFORE, CODE_AFTER]) {
      const code = acceptCodeCandidate(pattern.exec(text)?.[1])
      if (code) return code
    }
  }
  return firstNumber(texts[0]!, 4) ?? firstNumber(texts[1]!, 6)
}

function firstNumber(text: string, minLength: number): OneTimeCode | null {
  for (const [number] of text.matchAll(STANDALONE_NUMBER)) {
    const code = number.length >= minLength && acceptCodeCandidate(number)
    if (code) return code
  }
  return null
}

function acceptCodeCandidate(candidate = ''): OneTimeCode | null {
  const display = candidate.trim()
  const digits = /^[A-Z]{1,4}-\d{4,8}$|^\d{3,4}[ -]\d{3,4}$/.test(display)
  const copy = digits ? display.replace(/\D/g, '') : display
  if (!copy || /^(?:\d{1,3}|\d{9,}|(?:19|20)\d\d)$/.test(copy)) return null
  return { display, copy }
}

export function htmlToPlainForCode(html: string): string {
  return ['style', 'script', 'head']
    .reduce(withoutElement, html)
    .replace(/<[^<>]*>/g, ' ')
    .replace(/&nbsp;|&#160;/g, ' ')
    .replace(/&amp;/g, '&')
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/&#(\d{1,7});/g, (reference, code) =>
      Number(code) <= 0x10ffff ? String.fromCodePoint(Number(code)) : reference,
    )
    .replace(/\s+/g, ' ')
}

/** Removes an element in a single pass. A single regular expression would start over at every unclosed tag. */
function withoutElement(html: string, name: string): string {
  const closing = new RegExp(`</${name}\\s*>`, 'i')
  const [before = '', ...pieces] = html.split(new RegExp(`<${name}\\b[^<>]*>`, 'i'))
  let result = before
  let unclosed = ''
  for (const piece of pieces) {
    const end = closing.exec(piece)
    if (end) result += piece.slice(end.index + end[0].length)
    unclosed = end ? '' : unclosed + piece
  }
  return result + unclosed
}
