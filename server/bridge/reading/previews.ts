import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { bodyLists } from '../../mime/body-lists.ts'
import { hasContent } from '../../mime/body-structure.ts'
import { decodeText, decodeTransfer } from '../../mime/charset.ts'
import { type MimeNode, parseMessage, partBytes } from '../../mime/parse.ts'
import { previewText } from '../../mime/preview.ts'
import type { Account } from '../account.ts'
import type { Call } from '../call.ts'
import { emailId, type Place } from '../ids.ts'
import { fetchByUid } from './fetch-messages.ts'
import { forEachFolder } from './for-each-folder.ts'
import type { PartContent } from './part-contents.ts'

const MAX_PREVIEWS = 5000
/**
 * How many bytes are read for a preview. More are needed if the first contain no text, as in HTML that starts with
 * styles.
 */
const SIZES = [2048, 32_768]

const previews = perSignIn<ExpiringCache<string>, Account>(() => new ExpiringCache({ maxSize: MAX_PREVIEWS }))

interface PreviewSource {
  place: Place
  structure: MimeNode | undefined
  /** Texts that have already been read, by part. */
  contents?: ReadonlyMap<string, PartContent>
}

/** Returns the first words of messages, by message id. Messages never change, so these are cached. */
export async function readPreviews({ account, mailbox }: Call, messages: readonly PreviewSource[]) {
  const cache = previews(account)
  const result = new Map<string, string>()
  const add = ({ place }: PreviewSource, preview: string) => {
    result.set(emailId(place), preview)
    cache.set(emailId(place), preview)
  }
  let remaining: (PreviewSource & { text: MimeNode })[] = []
  for (const message of messages) {
    const preview = cache.get(emailId(message.place))
    const text = message.structure && firstText(message.structure)
    const content = text && message.contents?.get(text.partId!)
    if (preview !== undefined) result.set(emailId(message.place), preview)
    else if (content) add(message, createPreview(text, content.bytes))
    else if (text) remaining.push({ ...message, text })
    else add(message, '')
  }
  // Without a usable structure, the message itself shows where its text is.
  const partOf = ({ structure, text }: (typeof remaining)[0]) => (hasContent(structure!) ? text.partId! : '')
  for (const maxLength of SIZES) {
    const empty: typeof remaining = []
    const groups = [...Map.groupBy(remaining, (message) => `${partOf(message)} ${message.place.path}`).values()]
    await forEachFolder(mailbox, groups, async (mailbox, group) => {
      const key = partOf(group[0]!)
      const places = group.map(({ place }) => place)
      const rows = await fetchByUid(mailbox, places, key ? { parts: [{ key, maxLength }] } : { source: { maxLength } })
      for (const message of group) {
        const row = rows.get(message.place.uid)
        const encoded = (key ? row?.parts?.get(key) : row?.source) ?? Buffer.alloc(0)
        const preview = key
          ? createPreview(message.text, decodeTransfer(encoded, message.text.encoding))
          : previewOfSource(encoded)
        if (preview === '' && encoded.length === maxLength && maxLength !== SIZES.at(-1)) empty.push(message)
        else add(message, preview)
      }
    })
    remaining = empty
  }
  return result
}

/** Returns the main text of a message. */
export function firstText<Node extends MimeNode>(structure: Node): Node | undefined {
  const { textBody, htmlBody } = bodyLists(structure)
  return [...textBody, ...htmlBody].find(({ type }) => type.startsWith('text/'))
}

/** Creates a preview from the beginning of a message. */
function previewOfSource(source: Buffer): string {
  const text = firstText(parseMessage(source))
  return text ? createPreview(text, partBytes(source, text)) : ''
}

/** Creates a preview from the beginning of a text, which may end in the middle of a character. */
export function createPreview({ charset, type }: MimeNode, bytes: Buffer): string {
  const { text } = decodeText(bytes.subarray(0, SIZES.at(-1)), charset)
  return previewText(text.replace(/(?<!\ufffd)\ufffd+$|=[0-9A-F]?$/, ''), type)
}
