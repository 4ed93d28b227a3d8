import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'

const KB = 1024
const MB = 1_048_576

export function attachmentSizeLabel(bytes?: number | null): string {
  if (typeof bytes !== 'number') return ''
  if (bytes < KB) return `${bytes} B`
  if (bytes < MB) return `${Math.round(bytes / KB)} KB`
  return `${(bytes / MB).toFixed(bytes < 10 * MB ? 1 : 0)} MB`
}

/** Which of the chosen files can be attached, and why the others cannot. */
export function checkFiles(files: File[]): { accepted: File[]; error: string } {
  const tooLarge = files.filter(({ size }) => size > ATTACHMENT_LIMIT)
  const empty = files.filter(({ size }) => size === 0)
  const error = [complaint(tooLarge, 'over 25 MB'), complaint(empty, 'empty')].filter(Boolean).join(' ')
  return { accepted: files.filter(({ size }) => size > 0 && size <= ATTACHMENT_LIMIT), error }
}

function complaint(files: File[], what: string): string {
  if (files.length === 0) return ''
  return `${files.map(({ name }) => name).join(', ')} ${files.length === 1 ? 'is' : 'are'} ${what}.`
}
