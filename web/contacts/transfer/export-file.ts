import type { ContactExportOptions, ContactFileFormat } from '../../../shared/contacts/contact-files.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { type RetryContext, retryAfterRateLimit } from '../../api/rate-limit.ts'
import { ApiError } from '../../api/request.ts'

const FILES = {
  vcard: { name: 'tavro-contacts.vcf', type: 'text/vcard;charset=utf-8' },
  json: { name: 'tavro-contacts.json', type: 'application/json' },
}
const MAX_ATTEMPTS = 5
/** The server's limit for contacts that are selected individually. Groups can have more members. */
const MAX_SELECTED = 200

interface ExportedFile {
  file: File
  count: number
  /** The names of contacts that could not be exported. */
  leftOut: string[]
}

type ExportApi = Pick<ContactsSource['transfer'], 'export'>

/** Exports all pages to one file. Starts again if contacts change in the meantime. */
export async function exportFile(
  transfer: ExportApi,
  accountId: string,
  options: ContactExportOptions,
  context: RetryContext,
): Promise<ExportedFile> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await exportOnce(transfer, accountId, options, context)
    } catch (error) {
      const hasChanged = error instanceof ApiError && error.code === 'EXPORT_CHANGED'
      if (!hasChanged || attempt === MAX_ATTEMPTS) throw error
    }
  }
}

async function exportOnce(
  transfer: ExportApi,
  accountId: string,
  options: ContactExportOptions,
  context: RetryContext,
): Promise<ExportedFile> {
  const { name, type } = FILES[options.format]
  // Browsers store blobs outside the memory of the page. An address book with photos can be too large for a string.
  const pages: Blob[] = []
  const leftOut: string[] = []
  let count = 0
  let status = 'Preparing export...'
  let continuation: Pick<ContactExportOptions, 'position' | 'queryState' | 'state'> = {}
  let remainingIds = options.ids
  for (;;) {
    context.setStatus(status)
    const ids = remainingIds?.slice(0, MAX_SELECTED)
    const read = () => transfer.export(accountId, { ...options, ids, ...continuation }, context.stop)
    const page = await retryAfterRateLimit(context, status, read)
    context.stop.throwIfAborted()
    const text = options.format === 'json' ? page.text.slice(1, -1) : page.text
    if (text) pages.push(new Blob([text]))
    count += page.count
    leftOut.push(...page.leftOut)
    status = `Preparing ${count} contacts...`
    const { nextPosition, queryState, state } = page
    if (nextPosition === null) {
      remainingIds = remainingIds?.slice(MAX_SELECTED)
      if (!remainingIds?.length) break
      continuation = {}
      continue
    }
    if (nextPosition <= (continuation.position ?? 0))
      throw new Error('The export did not advance. No partial file was downloaded.')
    continuation = { position: nextPosition, queryState, state }
  }
  if (count === 0 && leftOut.length > 0) throw new Error(notExportedText(leftOut, options.format))
  const list = pages.flatMap((page, index) => (index > 0 ? [',', page] : page))
  return { file: new File(options.format === 'json' ? ['[', ...list, ']'] : pages, name, { type }), count, leftOut }
}

/** Lists the contacts that are missing in the file. */
export function notExportedText(names: readonly string[], format: ContactFileFormat): string {
  const advice = format === 'vcard' ? ' Export them as JSContact JSON instead.' : ''
  return `These contacts could not be exported: ${names.join(', ')}.${advice}`
}
