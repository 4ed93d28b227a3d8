import { readOneWay } from '../../shared/plain-text.ts'

const LONGEST_NAME = 180
// Control characters, and what Windows forbids in names.
const UNSAFE = /[\p{Cc}<>:"|?*]/gu
const DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)\d)(\..*)?$/is

/** A name under which any system can store a download. */
export function attachmentName(value?: unknown): string {
  const name = readOneWay(String(value || 'Attachment'))
    .toWellFormed()
    .replace(/^.*[/\\]/s, '')
    .replace(UNSAFE, '_')
    .replace(/^[. ]+/, '')
    .replace(/(?<![. ])[. ]+$/, '') // looking behind, or a long row of dots within the name takes forever
  const short =
    Array.from(name.slice(0, 2 * LONGEST_NAME))
      .slice(0, LONGEST_NAME)
      .join('') || 'Attachment'
  return noDevice(short)
}

/** Windows takes some names for devices, whatever follows their first dot. */
export function noDevice(name: string): string {
  return DEVICE_NAME.test(name) ? `_${name}` : name
}
