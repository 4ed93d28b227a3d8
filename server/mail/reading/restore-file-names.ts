import type { JsonObject } from '../../../shared/lib/json.ts'
import type { MailFilePart, MailFileSource } from '../../../shared/mail/mail.ts'
import { parseParameters } from '../../mime/parameters.ts'
import type { OriginalPart } from './original-parts.ts'

/** Arguments of "Email/get" for the headers that contain the names. */
export const NAME_HEADERS = {
  properties: ['id', 'attachments', 'textBody', 'htmlBody'],
  bodyProperties: ['partId', 'header:Content-Disposition'],
}

/**
 * Restores names that Stalwart returns as "sign��.pdf". Programs split long names into sections, even in the middle of a
 * character (RFC 2231, section 3), but Stalwart decodes each section separately. Others write names in the charset of
 * their country (`restoreHeaders`). Such a name is only in the source of the message.
 */
export async function restoreFileNames(
  email: JsonObject,
  readHeaders: () => Promise<JsonObject | undefined>,
  readParts: (partIds: string[]) => Promise<Map<string, Pick<OriginalPart, 'name'>>>,
): Promise<JsonObject> {
  const garbledIds = partsIn(email).flatMap((part) => (isGarbled(part) && part.partId ? part.partId : []))
  if (garbledIds.length === 0) return email
  const headers = partsIn((await readHeaders().catch(() => undefined)) ?? {})
  const names = new Map(headers.map((part) => [part.partId, nameIn(part)]))
  const remainingIds = garbledIds.filter((id) => names.get(id)?.includes('\ufffd') !== false)
  if (remainingIds.length > 0)
    for (const [id, { name }] of await readParts(remainingIds).catch(() => [])) names.set(id, name ?? undefined)
  const restore = (part: MailFilePart) =>
    isGarbled(part) ? { ...part, name: names.get(part.partId) ?? part.name } : part
  const { attachments, textBody, htmlBody } = email as MailFileSource
  return {
    ...email,
    ...(attachments && { attachments: attachments.map(restore) }),
    ...(textBody && { textBody: textBody.map(restore) }),
    ...(htmlBody && { htmlBody: htmlBody.map(restore) }),
  }
}

function partsIn({ attachments, textBody, htmlBody }: MailFileSource): MailFilePart[] {
  return [attachments, textBody, htmlBody].flatMap((parts) => parts ?? [])
}

function isGarbled({ name }: MailFilePart): boolean {
  return name?.includes('\ufffd') ?? false
}

function nameIn(part: MailFilePart & { 'header:Content-Disposition'?: string | null }): string | undefined {
  return parseParameters(part['header:Content-Disposition'] ?? '').params.get('filename')
}
