import type { ContactExportOptions, ContactFileFormat } from '../../../shared/contacts/contact-files.ts'
import { retryAfterRateLimit, type RetryContext } from '../../api/rate-limit.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { ApiError } from '../../api/request.ts'

const FILES = {
  vcard: { name: 'tavro-contacts.vcf', type: 'text/vcard;charset=utf-8' },
  json: { name: 'tavro-contacts.json', type: 'application/json' },
}
const MOST_TRIES = 5

interface ExportedFile {
  file: File
  count: number
  /** The names of contacts that could not be written. */
  leftOut: string[]
}

type Exporting = Pick<ContactsSource['transfer'], 'export'>

/** All pages of an export as one file, or none of it. It begins anew when a contact changes meanwhile. */
export async function exportFile(
  transfer: Exporting,
  accountId: string,
  options: ContactExportOptions,
  context: RetryContext,
): Promise<ExportedFile> {
  for (let tries = 1; ; tries++) {
    try {
      return await exportOnce(transfer, accountId, options, context)
    } catch (error) {
      const isOvertaken = error instanceof ApiError && error.code === 'EXPORT_CHANGED'
      if (!isOvertaken || tries === MOST_TRIES) throw error
    }
  }
}

async function exportOnce(
  transfer: Exporting,
  accountId: string,
  options: ContactExportOptions,
  context: RetryContext,
): Promise<ExportedFile> {
  const { name, type } = FILES[options.format]
  // The browser keeps blobs outside of the page: an address book with photos can be larger than a text may be.
  const pages: Blob[] = []
  const leftOut: string[] = []
  let count = 0
  let status = 'Preparing export...'
  let place: Pick<ContactExportOptions, 'position' | 'queryState' | 'state'> = {}
  for (;;) {
    context.setStatus(status)
    const read = () => transfer.export(accountId, { ...options, ...place }, context.stop)
    const page = await retryAfterRateLimit(context, status, read)
    context.stop.throwIfAborted()
    const text = options.format === 'json' ? page.text.slice(1, -1) : page.text
    if (text) pages.push(new Blob([text]))
    count += page.count
    leftOut.push(...page.leftOut)
    status = `Preparing ${count} contacts...`
    const { nextPosition, queryState, state } = page
    if (nextPosition === null) break
    if (nextPosition <= (place.position ?? 0))
      throw new Error('The export did not advance. No partial file was downloaded.')
    place = { position: nextPosition, queryState, state }
  }
  if (count === 0 && leftOut.length > 0) throw new Error(notWritten(leftOut, options.format))
  const list = pages.flatMap((page, index) => (index > 0 ? [',', page] : page))
  return { file: new File(options.format === 'json' ? ['[', ...list, ']'] : pages, name, { type }), count, leftOut }
}

/** Tells which contacts are not in the file. */
export function notWritten(names: readonly string[], format: ContactFileFormat): string {
  const way = format === 'vcard' ? ' Export JSContact JSON to preserve their data.' : ''
  return `Not exported, as this file cannot hold them: ${names.join(', ')}.${way}`
}
