import type { JsonObject } from '../../../shared/lib/json.ts'
import type { MailFilePart } from '../../../shared/mail/mail.ts'
import { parseParameters } from '../../mime/parameters.ts'
import { CONTENT_TYPE, type StoredMessage } from './message-record.ts'
import type { PartHeaders } from './restore-file-names.ts'

/** A line that ends with a space before another line of the same paragraph. */
const CONTINUED_LINE = /^[^>\n].* \r?\n[^>\r\n]/m
const SIGNATURE_LINE = '-- '

/**
 * Joins the lines of paragraphs that the sender's program has wrapped ("format=flowed", RFC 3676), as Thunderbird and
 * Apple Mail do. In a narrow window, each of them would be followed by a line with a few words.
 */
export async function joinFlowedLines(
  message: StoredMessage,
  readHeaders: () => Promise<JsonObject | undefined>,
): Promise<StoredMessage> {
  const { textBody, htmlBody, bodyValues } = message
  const shownIds = new Set(htmlBody?.map(({ partId }) => partId))
  const mayBeFlowed = ({ partId }: MailFilePart) =>
    shownIds.has(partId) && CONTINUED_LINE.test(bodyValues?.[partId ?? '']?.value ?? '')
  if (!textBody?.some(mayBeFlowed)) return message

  const messageType = message[CONTENT_TYPE] ?? ''
  const headers: { textBody?: PartHeaders[] } = /^\s*multipart\//i.test(messageType)
    ? ((await readHeaders().catch(() => undefined)) ?? {})
    : { textBody: textBody.map(({ partId }) => ({ partId, [CONTENT_TYPE]: messageType })) }
  const joined = { ...bodyValues }
  for (const { partId, [CONTENT_TYPE]: type } of headers.textBody ?? []) {
    const text = bodyValues[partId ?? '']
    const { params } = parseParameters(type ?? '')
    if (!partId || !text || params.get('format')?.toLowerCase() !== 'flowed') continue
    joined[partId] = { ...text, value: joinLines(text.value, params.get('delsp')?.toLowerCase() === 'yes') }
  }
  return { ...message, bodyValues: joined }
}

/** Quoted lines stay as they are, so that each of them begins with ">". */
function joinLines(text: string, deletesSpaces: boolean): string {
  const lines: string[] = []
  let isContinued = false
  for (const line of text.split(/\r?\n/)) {
    const isQuoted = line.startsWith('>')
    // Lines that begin with a space, ">" or "From " have an additional space.
    const content = line.replace(/^ /, '')
    const isJoined = isContinued && !isQuoted && content && content !== SIGNATURE_LINE
    isContinued = !isQuoted && content.endsWith(' ') && content !== SIGNATURE_LINE
    const added = isContinued && deletesSpaces ? content.slice(0, -1) : content
    lines.push(isJoined ? lines.pop() + added : added)
  }
  return lines.join('\n')
}
