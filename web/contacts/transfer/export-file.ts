import type { ContactExportOptions } from '../../../shared/contact-files.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'

const LARGEST_EXPORT = 26_214_400

const FILES = {
  vcard: { name: 'tavro-contacts.vcf', type: 'text/vcard;charset=utf-8' },
  json: { name: 'tavro-contacts.json', type: 'application/json' },
}

/** All pages of an export as one file, or none of it. */
export async function exportFile(
  transfer: Pick<ContactsSource['transfer'], 'export'>,
  accountId: string,
  options: ContactExportOptions,
  signal: AbortSignal,
  tell: (count: number) => void,
): Promise<{ file: File; count: number }> {
  const { name, type } = FILES[options.format]
  const pages: string[] = []
  let bytes = 0
  let count = 0
  let place: Pick<ContactExportOptions, 'position' | 'queryState' | 'state'> = {}
  for (;;) {
    const page = await transfer.export(accountId, { ...options, ...place }, signal)
    signal.throwIfAborted()
    bytes += new Blob([page.text]).size
    if (bytes > LARGEST_EXPORT) {
      throw new Error(
        'The export exceeds 25 MiB. Export separate address books or individual contacts. No partial file was downloaded.',
      )
    }
    pages.push(page.text)
    count += page.count
    tell(count)
    const { nextPosition, queryState, state } = page
    if (nextPosition === null) break
    if (nextPosition <= (place.position ?? 0))
      throw new Error('The export did not advance. No partial file was downloaded.')
    place = { position: nextPosition, queryState, state }
  }
  const text = options.format === 'json' ? JSON.stringify(pages.flatMap((page) => JSON.parse(page))) : pages.join('')
  return { file: new File([text], name, { type }), count }
}
