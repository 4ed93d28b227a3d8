import { type MimeNode, partsOf } from './parse.ts'

interface BodyLists<Node> {
  textBody: Node[]
  htmlBody: Node[]
  attachments: Node[]
}

export const isMedia = ({ type }: MimeNode) => /^(image|audio|video)\//.test(type)

const isFile = ({ disposition }: MimeNode) => disposition === 'attachment'

/** What a reader shows and what it lists as attachments, by the method of RFC 8621 (section 4.1.4). */
export function bodyLists<Node extends MimeNode>(root: Node, isAttached: (part: Node) => boolean = isFile) {
  const lists: BodyLists<Node> = { textBody: [], htmlBody: [], attachments: [] }
  sort([root], 'mixed', false, lists.textBody, lists.htmlBody)
  return lists

  /** A list that is null takes no more of these parts. */
  function sort(parts: Node[], within: string, inAlternative: boolean, text: Node[] | null, html: Node[] | null): void {
    const textBefore = text?.length
    const htmlBefore = html?.length
    for (const [index, part] of parts.entries()) {
      if (part.subParts) {
        const kind = part.type.slice('multipart/'.length)
        sort(part.subParts as Node[], kind, inAlternative || kind === 'alternative', text, html)
      } else if (isAttached(part) || !isInline(part, index, within)) {
        lists.attachments.push(part)
      } else if (within === 'alternative') {
        const list = part.type === 'text/plain' ? text : part.type === 'text/html' ? html : lists.attachments
        list?.push(part)
      } else {
        if (inAlternative && part.type === 'text/plain') html = null
        if (inAlternative && part.type === 'text/html') text = null
        text?.push(part)
        html?.push(part)
        if (!(text && html) && isMedia(part)) lists.attachments.push(part)
      }
    }
    if (within !== 'alternative' || !text || !html) return
    if (textBefore === text.length && htmlBefore !== html.length) text.push(...html.slice(htmlBefore))
    else if (htmlBefore === html.length && textBefore !== text.length) html.push(...text.slice(textBefore))
  }
}

function isInline(part: MimeNode, index: number, within: string): boolean {
  if (part.type !== 'text/plain' && part.type !== 'text/html' && !isMedia(part)) return false
  return index === 0 || (within !== 'related' && (isMedia(part) || !part.name))
}

/** Whether there is a file beside the text, as a photo between two of them. Pictures that the text shows are none. */
export function hasAttachment(root: MimeNode): boolean {
  const related = partsOf(root).filter(({ type }) => type === 'multipart/related')
  const embedded = new Set(
    related.flatMap(({ subParts }) => subParts ?? []).filter((part) => part.cid && !isFile(part)),
  )
  const { attachments, htmlBody } = bodyLists(root)
  return htmlBody.some(isMedia) || attachments.some((part) => !embedded.has(part))
}
