import { replaceBidiControls } from '../../shared/lib/plain-text.ts'

const MAX_NAME_LENGTH = 180
/** Names in messages may be of any length. Only the end is used, since it contains the file name and its extension. */
const MAX_INPUT_LENGTH = 10_000
/** Control characters, and characters that Windows doesn't allow in file names. */
const UNSAFE_CHARACTERS = /[\p{Cc}<>:"|?*]/gu
/** The beginning of a path, or a backslash anywhere. A slash alone can belong to the name: "Invoice 12/2026.pdf". */
const PATH = /^(?:[a-z]:|~|\.{0,2})\/|\\/i
const DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)\d)(\..*)?$/is

/** Returns a file name that is valid on every operating system. */
export function attachmentName(value?: unknown): string {
  const text = replaceBidiControls(String(value || 'Attachment').slice(-MAX_INPUT_LENGTH)).toWellFormed()
  const name = (PATH.test(text) ? text.replace(/^.*[/\\]/s, '') : text.replaceAll('/', '_'))
    .replace(UNSAFE_CHARACTERS, '_')
    .replace(/^[. ]+/, '')
    .replace(/(?<![. ])[. ]+$/, '') // Without the lookbehind, many dots within the name would take forever.
  return avoidDeviceName(shortenFileName(name) || 'Attachment')
}

/** Returns a file name for a subject or a title, which is never a path: "./. Meyer (12 O 345/26)". */
export function titleToFileName(title: string): string {
  return attachmentName(title.replace(/[/\\]/g, '_'))
}

/** Shortens a name, but keeps its extension. */
export function shortenFileName(name: string): string {
  if (name.length <= MAX_NAME_LENGTH) return name
  const [extension = ''] = /\.[^.]{1,16}$/u.exec(name.slice(-MAX_NAME_LENGTH)) ?? []
  const characters = Array.from(name.slice(0, 2 * MAX_NAME_LENGTH + 2))
  if (characters.length <= MAX_NAME_LENGTH) return name
  return characters.slice(0, MAX_NAME_LENGTH - Array.from(extension).length).join('') + extension
}

/** Adds an underscore to names such as "con.txt", which mean a device on Windows. */
export function avoidDeviceName(name: string): string {
  return DEVICE_NAME.test(name) ? `_${name}` : name
}
