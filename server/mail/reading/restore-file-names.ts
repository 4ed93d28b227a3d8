import type { JsonObject } from '../../../shared/lib/json.ts'
import type { MailFilePart, MailFileSource } from '../../../shared/mail/mail.ts'
import { parseParameters } from '../../mime/parameters.ts'
import type { OriginalPart } from './original-parts.ts'

/** Arguments of "Email/get" for the headers that contain the names. */
export const NAME_HEADERS = {
  properties: ['id', 'attachments', 'textBody', 'htmlBody'],
  bodyProperties: ['partId', 'header:Content-Disposition', 'header:Content-Type'],
}

interface NameSources {
  /** Undefined to restore the names of all parts. */
  partId?: string | undefined
  readHeaders: () => Promise<JsonObject | undefined>
  readParts: (partIds: string[]) => Promise<Map<string, Pick<OriginalPart, 'name'>>>
}

/**
 * Restores names that Stalwart loses because a line ends before them, as in messages from Exchange, and those that it
 * returns as "sign��.pdf". Programs split long names into sections, even in the middle of a character (RFC 2231,
 * section 3), but Stalwart decodes each section separately. Others write names in the charset of their country
 * (`restoreHeaders`). Such a name is only in the source of the message.
 */
export async function restoreFileNames(
  email: JsonObject,
  { partId, readHeaders, readParts }: NameSources,
): Promise<JsonObject> {
  const isNeeded = (part: MailFilePart) => partId === undefined || part.partId === partId
  const parts = partsIn(email).filter((part) => isNeeded(part) && (isLost(part) || isGarbled(part)))
  if (parts.length === 0) return email
  const headers = partsIn((await readHeaders().catch(() => undefined)) ?? {})
  const names = new Map(headers.map((part) => [part.partId, nameIn(part)]))
  const remainingIds = parts.flatMap(({ partId, name }) =>
    partId && isGarbled({ name: names.get(partId) ?? name }) ? partId : [],
  )
  if (remainingIds.length > 0)
    for (const [id, { name }] of await readParts(remainingIds).catch(() => [])) names.set(id, name ?? undefined)
  const restore = (part: MailFilePart) =>
    parts.includes(part) ? { ...part, name: names.get(part.partId) ?? part.name } : part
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

const isLost = ({ name, disposition }: MailFilePart) => !name && disposition === 'attachment'

const isGarbled = ({ name }: Pick<MailFilePart, 'name'>) => name?.includes('\ufffd') ?? false

export interface PartHeaders extends MailFilePart {
  'header:Content-Disposition'?: string | null
  'header:Content-Type'?: string | null
}

function nameIn(part: PartHeaders): string | undefined {
  const { 'header:Content-Disposition': disposition, 'header:Content-Type': type } = part
  return parseParameters(disposition ?? '').params.get('filename') ?? parseParameters(type ?? '').params.get('name')
}
