import type { JsonObject } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { type ParsedNode, parseMessage, partBytes } from '../../mime/parse.ts'
import type { Call } from '../call.ts'
import { lossOfProvider } from '../set-outcomes.ts'
import { LARGEST_MESSAGE, readBlob } from './blobs.ts'
import { DEFAULT_PROPERTIES, emailObject, questionOf, valueParts } from './email-object.ts'
import { contentsOf } from './part-contents.ts'
import { firstText, previewOf } from './previews.ts'

const MOST_BLOBS = 20
/** Parts of a message that is not stored have no blobs. */
const OF_PARTS = ['bodyStructure', 'textBody', 'htmlBody', 'attachments']
const OF_STORE = ['id', 'mailboxIds', 'keywords', 'receivedAt']
const DEFAULTS = DEFAULT_PROPERTIES.filter((property) => !OF_STORE.includes(property))

export async function parseEmails(args: JsonObject, call: Call): Promise<JsonObject> {
  const { blobIds } = args
  if (!Array.isArray(blobIds) || blobIds.length > MOST_BLOBS)
    throw new MethodError('requestTooLarge', `At most ${MOST_BLOBS} messages are parsed at once.`)
  const question = questionOf(args, DEFAULTS)
  question.properties = question.properties.filter((property) => !OF_PARTS.includes(property))
  const parsed: JsonObject = {}
  const notParsable: unknown[] = []
  const notFound: unknown[] = []
  for (const blobId of new Set(blobIds)) {
    const source = await readBlob(call, blobId, LARGEST_MESSAGE).catch((error: unknown) => {
      if (lossOfProvider(error)) throw error
      return undefined
    })
    const structure = source && parsable(source)
    if (!source) notFound.push(blobId)
    else if (!structure) notParsable.push(blobId)
    else {
      const text = firstText(structure)
      const message = {
        stored: { blobId, size: source.length },
        fields: structure.headers,
        structure,
        contents: contentsOf(source, valueParts(structure, args)),
        preview: text ? previewOf(text, partBytes(source, text)) : '',
        blobId: String,
      }
      parsed[String(blobId)] = emailObject(message, question)
    }
  }
  return { parsed, notParsable, notFound }
}

function parsable(source: Buffer): ParsedNode | undefined {
  try {
    const message = parseMessage(source)
    return message.headers.length > 0 ? message : undefined
  } catch {
    return undefined
  }
}
