import type { ClipboardEvent, ComponentProps } from 'react'
import { ADDRESS_SEPARATOR, INVISIBLE_CHARACTERS, isEmailAddress } from '../../shared/mail/mail-address.ts'
import { insertText } from './insert-text.ts'

/** The props of an input for addresses separated by commas. */
export const addressInput: ComponentProps<'input'> = {
  type: 'text',
  inputMode: 'email',
  autoComplete: 'off',
  autoCapitalize: 'none',
  autoCorrect: 'off',
  spellCheck: false,
  onPaste: pasteAddresses,
}

/** Some programs also write the address as the display name: `a@b.c <a@b.c>`. */
const ADDRESS_AS_NAME = /(?<![^\s<>,;])[^\s<>,;]+@[^\s<>,;]+(?=[ \t]*<)/g
/**
 * The address may be in quotation marks, or followed by the punctuation of a sentence. Mistyped ones, such as
 * "ann@ x.org" in a list of members, are also found. They are then reported, instead of leaving somebody out. A name
 * before an address may look the same: `Help @ Shop.com <help@shop.com>`.
 */
const ADDRESSES =
  /[\p{L}\p{N}_+][^\s<>@,;:"()[\]\\]*(?:@|[ \u00a0]?@+[ \u00a0]?(?=[\p{L}\p{N}-]+\.\p{L})(?![^\t\r\n,;<>]{0,99}<))[\p{L}\p{M}\p{N}_.-]+(?<![.-])/gu
export const EAST_ASIAN = '[\\p{scx=Han}\\p{scx=Hira}\\p{scx=Kana}\\p{scx=Hang}]'
/** Where an address touches a Chinese, Japanese or Korean word. There are no spaces between words. */
const ADDRESS_EDGE = new RegExp(`(?<=${EAST_ASIAN})(?=[\\w.+-]+@)|(?=${EAST_ASIAN})(?<=@[\\w.-]+\\.[a-z]{2,})`, 'giu')

/**
 * Inserts only the addresses of what is pasted, after the address at the caret. `separator` follows them at the end of
 * the field, so that the next address isn't typed into the last one.
 */
export function pasteAddresses(event: ClipboardEvent<HTMLInputElement>, separator = ''): void {
  const field = event.currentTarget
  const pasted = event.clipboardData.getData('text/plain')
  const addresses = pastedAddresses(pasted)
  const text = addresses ?? pasted.trim()
  const end = pasted.includes('@') ? endOfAddress(field) : undefined
  const [start, rest] = [end ?? field.selectionStart ?? 0, field.value.slice(end ?? field.selectionEnd ?? 0)]
  const next = /^[\s,]*$/.test(rest) && endsWithAddress(text) ? separator : ''
  if (!addresses && end === undefined && !next) return
  event.preventDefault()
  if (next) field.setSelectionRange(start, field.value.length)
  else if (end !== undefined) field.setSelectionRange(end, end)
  insertText((end === undefined ? '' : ', ') + text + next)
}

export function endsWithAddress(text: string): boolean {
  return isEmailAddress(text.split(ADDRESS_SEPARATOR).at(-1)?.trim())
}

/** Returns where the address at the caret ends. Undefined if there is none, or if the user has selected text. */
function endOfAddress({ value, selectionStart, selectionEnd }: HTMLInputElement): number | undefined {
  if (selectionStart === null || selectionStart !== selectionEnd) return undefined
  const start = selectionStart - value.slice(0, selectionStart).split(ADDRESS_SEPARATOR).at(-1)!.length
  const address = value.slice(start).split(ADDRESS_SEPARATOR)[0]!.trimEnd()
  return isEmailAddress(address.trimStart()) ? start + address.length : undefined
}

/**
 * Extracts the addresses from pasted text, which may be a `mailto:` link, contain names, or have one address per line.
 * Returns undefined if the text can be inserted as it is.
 */
export function pastedAddresses(pasted: string): string | undefined {
  const text = withAsciiPunctuation(pasted).replace(ADDRESS_EDGE, ' ').trim()
  const isPlain = text === pasted.trim() && !/[\s<:"'()]|[.?!]$/.test(text)
  // Without an "@", the search takes minutes in a long text without spaces, such as the address of a copied image.
  const addresses = !isPlain && text.includes('@') && text.replace(ADDRESS_AS_NAME, '').match(ADDRESSES)
  if (!addresses) return undefined
  // Lists often contain people twice, with different capital letters.
  return [...new Map(addresses.map((address) => [address.toLowerCase(), address])).values()].join(', ')
}

/** Replaces typographic, Chinese and Japanese punctuation, and removes invisible characters. */
function withAsciiPunctuation(text: string): string {
  return text
    .replace(INVISIBLE_CHARACTERS, '')
    .replaceAll('’', "'")
    .replace(/[、。،؛“”„‘‚«»‹›「」『』【】《》]/g, ',')
    .replace(/[！-～]/g, (character) => String.fromCharCode(character.charCodeAt(0) - 0xfee0))
}
