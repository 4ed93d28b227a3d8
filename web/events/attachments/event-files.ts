/*
 * Formats attachment sizes and separates the files that can be attached from those that are too
 * large or empty.
 */
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'

const KB = 1024
const MB = 1_048_576

export function attachmentSizeLabel(bytes?: number | null): string {
  if (typeof bytes !== 'number') return ''
  if (bytes < KB) return `${bytes} B`
  // The unit is chosen before rounding, so 1,048,575 bytes become "1024 KB" and not "1.0 MB".
  if (bytes < MB) return `${Math.round(bytes / KB)} KB`
  // Keeps one decimal below 10 MB: 1,572,864 bytes give "1.5 MB".
  return `${(bytes / MB).toFixed(bytes < 10 * MB ? 1 : 0)} MB`
}

/** Returns the files that can be attached, and an error message for the others. */
export function checkFiles(files: File[]): { accepted: File[]; error: string } {
  const tooLarge = files.filter(({ size }) => size > ATTACHMENT_LIMIT)
  const empty = files.filter(({ size }) => size === 0)
  // Files that are too large are named first; a reason without files adds nothing.
  const error = [describeRejected(tooLarge, 'over 25 MB'), describeRejected(empty, 'empty')].filter(Boolean).join(' ')
  return { accepted: files.filter(({ size }) => size > 0 && size <= ATTACHMENT_LIMIT), error }
}

function describeRejected(files: File[], reason: string): string {
  if (files.length === 0) return ''
  return `${files.map(({ name }) => name).join(', ')} ${files.length === 1 ? 'is' : 'are'} ${reason}.`
}
