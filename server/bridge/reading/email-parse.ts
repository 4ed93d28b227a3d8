/*
 * Creates Email objects from blobs that contain whole messages. Each distinct blob ID ends up in
 * one of three results: parsed, not parsable or not found. The source is read, parsed and passed
 * to emailObject with the texts and the preview taken from the same bytes.
 */
import type { JsonObject } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { type ParsedNode, parseMessage, partBytes } from '../../mime/parse.ts'
import type { Call } from '../call.ts'
import { providerFailure } from '../provider-errors.ts'
import { MAX_MESSAGE_SIZE, readBlob } from './blobs.ts'
import { DEFAULT_PROPERTIES, emailObject, parseEmailRequest, requestedTexts } from './email-object.ts'
import { contentsOf } from './part-contents.ts'
import { createPreview, firstText } from './previews.ts'

const MAX_BLOBS = 20
/** Not supported, as the parts of a message that isn't stored have no blobs. */
const PART_PROPERTIES = ['bodyStructure', 'textBody', 'htmlBody', 'attachments']
const STORED_ONLY = ['id', 'mailboxIds', 'keywords', 'receivedAt']
/**
 * `threadId` remains a default and comes out as null, since only `blobId` and `size` are given as
 * stored data below.
 */
const DEFAULT_PARSE_PROPERTIES = DEFAULT_PROPERTIES.filter((property) => !STORED_ONLY.includes(property))

export async function parseEmails(args: JsonObject, call: Call): Promise<JsonObject> {
  const { blobIds } = args
  if (!Array.isArray(blobIds) || blobIds.length > MAX_BLOBS)
    throw new MethodError('requestTooLarge', `At most ${MAX_BLOBS} messages can be parsed at the same time.`)
  const request = parseEmailRequest(args, DEFAULT_PARSE_PROPERTIES)
  // Happens after the check of the names, so these properties are left out silently, while unknown
  // ones are still an error.
  request.properties = request.properties.filter((property) => !PART_PROPERTIES.includes(property))
  const parsed: JsonObject = {}
  const notParsable: unknown[] = []
  const notFound: unknown[] = []
  for (const blobId of new Set(blobIds)) {
    // A failure of the provider ends the whole call, because it says nothing about this blob.
    // Other errors only mark the blob as not found.
    const source = await readBlob(call, blobId, MAX_MESSAGE_SIZE).catch((error: unknown) => {
      if (providerFailure(error)) throw error
      return undefined
    })
    // An empty buffer is truthy, so it goes on to the parser instead of counting as not found.
    const structure = source && tryParse(source)
    if (!source) notFound.push(blobId)
    else if (!structure) notParsable.push(blobId)
    else {
      const text = firstText(structure)
      // The contents are chosen with the same structure and arguments that emailObject uses later,
      // so bodyValues finds each text it looks up.
      const message = {
        stored: { blobId, size: source.length },
        fields: structure.headers,
        structure,
        contents: contentsOf(source, requestedTexts(structure, args)),
        preview: text ? createPreview(text, partBytes(source, text)) : '',
        blobId: String,
      }
      parsed[String(blobId)] = emailObject(message, request)
    }
  }
  return { parsed, notParsable, notFound }
}

/**
 * Input without a single header field is treated like input on which the parser throws: it is not
 * a message.
 */
function tryParse(source: Buffer): ParsedNode | undefined {
  try {
    const message = parseMessage(source)
    return message.headers.length > 0 ? message : undefined
  } catch {
    return undefined
  }
}
