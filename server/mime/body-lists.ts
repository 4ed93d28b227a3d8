/*
 * Sorts the leaves of a MIME tree into a text body, an HTML body and attachments, and uses the
 * result to tell whether a message has attachments. The recursive walk appends to shared arrays,
 * so the lists keep the order of the message. A part can be in several lists.
 */
import { isAlternativeText } from '../../shared/mail/mail-body-files.ts'
import { type MimeNode, partsOf } from './parse.ts'

interface BodyLists<Node> {
  textBody: Node[]
  htmlBody: Node[]
  attachments: Node[]
}

export const isMedia = ({ type }: MimeNode) => /^(image|audio|video)\//.test(type)

const isFile = ({ disposition }: MimeNode) => disposition === 'attachment'

/**
 * Returns the parts that are shown as the body, and those that are attachments, as defined in RFC 8621 (section 4.1.4).
 */
export function bodyLists<Node extends MimeNode>(root: Node, isAttached: (part: Node) => boolean = isFile) {
  const lists: BodyLists<Node> = { textBody: [], htmlBody: [], attachments: [] }
  // Treating the root as the first child of a mixed part lets a message with a single part take
  // the same path as any other.
  addParts([root], 'mixed', false, lists.textBody, lists.htmlBody)
  return lists

  /** If a list is null, the parts are not added to it. */
  function addParts(
    parts: Node[],
    parentType: string,
    inAlternative: boolean,
    textBody: Node[] | null,
    htmlBody: Node[] | null,
  ): void {
    // Remembers the lengths so that the end of this call can tell which parts were added at this
    // level or below.
    const textBefore = textBody?.length
    const htmlBefore = htmlBody?.length
    for (const [index, part] of parts.entries()) {
      if (part.subParts) {
        const kind = part.type.slice('multipart/'.length)
        addParts(part.subParts as Node[], kind, inAlternative || kind === 'alternative', textBody, htmlBody)
      } else if (isAttached(part) || !isInline(part, index, parentType)) {
        lists.attachments.push(part)
      } else if (parentType === 'alternative') {
        const list = part.type === 'text/plain' ? textBody : part.type === 'text/html' ? htmlBody : lists.attachments
        list?.push(part)
      } else {
        // Changes only this call's parameter: later siblings are affected, the caller's lists are
        // not. In a mixed part inside an alternative, HTML followed by an image puts the image in
        // `htmlBody` and, through the check below, in the attachments.
        if (inAlternative && part.type === 'text/plain') htmlBody = null
        if (inAlternative && part.type === 'text/html') textBody = null
        textBody?.push(part)
        htmlBody?.push(part)
        if (!(textBody && htmlBody) && isMedia(part)) lists.attachments.push(part)
      }
    }
    if (parentType !== 'alternative' || !textBody || !htmlBody) return
    // An alternative with only one kind fills the other list too. If both lists had 1 part and
    // only HTML was added, `slice(1)` copies just the new parts.
    if (textBefore === textBody.length && htmlBefore !== htmlBody.length) textBody.push(...htmlBody.slice(htmlBefore))
    else if (htmlBefore === htmlBody.length && textBefore !== textBody.length)
      htmlBody.push(...textBody.slice(textBefore))
  }
}

function isInline(part: MimeNode, index: number, within: string): boolean {
  if (part.type !== 'text/plain' && part.type !== 'text/html' && !isMedia(part)) return false
  // The first part is inline even with a file name. Later ones never are within related;
  // elsewhere, text must have no name.
  return index === 0 || (within !== 'related' && (isMedia(part) || !part.name))
}

/**
 * Whether a message has attachments. These include photos between two texts, but not images that the HTML refers to.
 */
export function hasAttachment(root: MimeNode): boolean {
  const related = partsOf(root).filter(({ type }) => type === 'multipart/related')
  const embedded = new Set(
    related.flatMap(({ subParts }) => subParts ?? []).filter((part) => part.cid && !isFile(part)),
  )
  const { attachments, htmlBody } = bodyLists(root)
  return htmlBody.some(isMedia) || attachments.some((part) => !embedded.has(part) && !isAlternativeText(part))
}
