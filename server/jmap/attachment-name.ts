import { readOneWay } from '../../shared/lib/plain-text.ts'

const LONGEST_NAME = 180
/** Strangers write names of any length; what a file is called stands at the end. */
const MOST_READ = 10_000
// Control characters, and what Windows forbids in names.
const UNSAFE = /[\p{Cc}<>:"|?*]/gu
const DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)\d)(\..*)?$/is

/** A name under which any system can store a download. */
export function attachmentName(value?: unknown): string {
  const name = readOneWay(String(value || 'Attachment').slice(-MOST_READ))
    .toWellFormed()
    .replace(/^.*[/\\]/s, '')
    .replace(UNSAFE, '_')
    .replace(/^[. ]+/, '')
    .replace(/(?<![. ])[. ]+$/, '') // looking behind, or a long row of dots within the name takes forever
  return noDevice(shortName(name) || 'Attachment')
}

/** A long name loses the end of its stem, not the ending by which systems know what opens the file. */
export function shortName(name: string): string {
  if (name.length <= LONGEST_NAME) return name
  const [ending = ''] = /\.[^.]{1,16}$/u.exec(name.slice(-LONGEST_NAME)) ?? []
  const stem = Array.from(name.slice(0, 2 * LONGEST_NAME + 2))
  if (stem.length <= LONGEST_NAME) return name
  return stem.slice(0, LONGEST_NAME - Array.from(ending).length).join('') + ending
}

/** Windows takes some names for devices, whatever follows their first dot. */
export function noDevice(name: string): string {
  return DEVICE_NAME.test(name) ? `_${name}` : name
}
