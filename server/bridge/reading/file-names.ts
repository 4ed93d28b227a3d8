import { type MimeNode, parseMessage, partsOf } from '../../mime/parse.ts'
import type { Call } from '../call.ts'
import type { Place } from '../ids.ts'

/** In bytes. The header of an attachment is hardly ever longer. */
const MAX_HEADER = 4096
const MAX_FILES = 50

/**
 * Completes file names that the server has cut off, and updates them in `structure`. Many shops send names with spaces,
 * but without quotation marks. Dovecot ends these at the first space, so "Invoice 12.pdf" would be "Invoice".
 */
export async function completeFileNames({ mailbox }: Call, place: Place, structure: MimeNode): Promise<void> {
  const files = partsOf(structure)
    .filter(({ partId, name }) => partId && name && !name.includes('.'))
    .slice(0, MAX_FILES)
  if (files.length === 0) return
  const headerKey = ({ partId }: MimeNode) => `${partId}.mime`
  const parts = files.map((file) => ({ key: headerKey(file), maxLength: MAX_HEADER }))
  // Without the headers, the names stay as they are.
  const [message] = await mailbox.fetch(place.path, [place.uid], { parts }).catch(() => [])
  for (const file of files) {
    const header = message?.parts?.get(headerKey(file))
    if (header) file.name = parseMessage(header).name ?? file.name
  }
}
