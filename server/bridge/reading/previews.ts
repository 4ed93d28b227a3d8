import { perSignIn, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { bodyLists } from '../../mime/body-lists.ts'
import { decodeText, decodeTransfer } from '../../mime/charset.ts'
import type { MimeNode } from '../../mime/parse.ts'
import { previewText } from '../../mime/preview.ts'
import type { Account } from '../account.ts'
import type { Call } from '../call.ts'
import { emailId, type Place } from '../ids.ts'
import { inFolders } from './in-folders.ts'
import { fetchByUid } from './message-rows.ts'
import type { PartContent } from './part-contents.ts'

const MOST_KEPT = 5000
/** Bytes of a text that are read for its preview; more where the first say nothing, as in HTML that begins with styles. */
const PORTIONS = [2048, 32_768]

const previews = perSignIn<ShortMemory<string>, Account>(() => new ShortMemory({ most: MOST_KEPT }))

interface Described {
  place: Place
  structure: MimeNode | undefined
  /** Texts that were read already, by part. */
  contents?: ReadonlyMap<string, PartContent>
}

/** What messages begin with, by their ids. A message never changes, so that is read once. */
export async function readPreviews({ account, mailbox }: Call, messages: readonly Described[]) {
  const kept = previews(account)
  const found = new Map<string, string>()
  const keep = ({ place }: Described, preview: string) => {
    found.set(emailId(place), preview)
    kept.set(emailId(place), preview)
  }
  let open: (Described & { text: MimeNode })[] = []
  for (const message of messages) {
    const preview = kept.get(emailId(message.place))
    const text = message.structure && firstText(message.structure)
    const content = text && message.contents?.get(text.partId!)
    if (preview !== undefined) found.set(emailId(message.place), preview)
    else if (content) keep(message, previewOf(text, content.bytes))
    else if (text) open.push({ ...message, text })
    else keep(message, '')
  }
  for (const maxLength of PORTIONS) {
    const empty: typeof open = []
    const groups = [...Map.groupBy(open, ({ place, text }) => `${text.partId} ${place.path}`).values()]
    await inFolders(mailbox, groups, async (mailbox, group) => {
      const key = group[0]!.text.partId!
      const places = group.map(({ place }) => place)
      const rows = await fetchByUid(mailbox, places, { parts: [{ key, maxLength }] })
      for (const message of group) {
        const sent = rows.get(message.place.uid)?.parts?.get(key) ?? Buffer.alloc(0)
        const preview = previewOf(message.text, decodeTransfer(sent, message.text.encoding))
        if (preview === '' && sent.length === maxLength && maxLength !== PORTIONS.at(-1)) empty.push(message)
        else keep(message, preview)
      }
    })
    open = empty
  }
  return found
}

/** The text that stands for the whole message. */
export function firstText<Node extends MimeNode>(structure: Node): Node | undefined {
  const { textBody, htmlBody } = bodyLists(structure)
  return [...textBody, ...htmlBody].find(({ type }) => type.startsWith('text/'))
}

/** The bytes may end within a character. */
export function previewOf({ charset, type }: MimeNode, bytes: Buffer): string {
  const { text } = decodeText(bytes.subarray(0, PORTIONS.at(-1)), charset)
  return previewText(text.replace(/(?<!\ufffd)\ufffd+$|=[0-9A-F]?$/, ''), type)
}
