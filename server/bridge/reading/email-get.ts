import type { JsonObject } from '../../../shared/lib/json.ts'
import { utcTime } from '../../../shared/mail/mail-backup.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { othersTurn } from '../../lib/others-turn.ts'
import { fromBodyStructure, tellsContent } from '../../mime/body-structure.ts'
import { type HeaderField, parseHeaders } from '../../mime/headers.ts'
import { type MimeNode, parseMessage } from '../../mime/parse.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import type { Listing } from '../folders/folders.ts'
import { emailId, messageBlobId, nativeThreadId, partBlobId, threadId } from '../ids.ts'
import type { FetchedMessage, FetchRequest } from '../imap/mailbox-connection.ts'
import { keywordsFromFlags } from '../keywords.ts'
import { marksOf } from '../message-memory.ts'
import { LARGEST_MESSAGE, readBlob } from './blobs.ts'
import { emailObject, type Question, questionOf, valueLimit, valueParts } from './email-object.ts'
import { type LocatedMessage, locate, readAhead } from './message-rows.ts'
import { contentsOf, type PartContent, readContents } from './part-contents.ts'
import { readPreviews } from './previews.ts'

const MOST_IDS = 500
/** Letters of a header field, which name a thousand people. */
const LONGEST_LISTED = 65_536

export async function getEmails(args: JsonObject, call: Call): Promise<JsonObject> {
  const { ids } = args
  if (!Array.isArray(ids) || ids.length > MOST_IDS)
    throw new MethodError('requestTooLarge', `At most ${MOST_IDS} messages are read at once.`)
  const question = questionOf(args)
  const read = readAhead(call, ids, requestFor(question, call.account))
  const { folders } = call.account
  const readAt = (listing: Listing) => findEmails(ids, { question, read, listing }, call)
  return ids.length > 0 ? folders.whileUsable(readAt) : readAt(await folders.recent())
}

interface Reading {
  question: Question
  read: ReturnType<typeof readAhead>
  listing: Listing
}

async function findEmails(ids: unknown[], { question, read, listing }: Reading, call: Call): Promise<JsonObject> {
  const places = new Map(ids.flatMap((id) => [[id, locate(call, listing, id)] as const]))
  const found = [...places.values()].filter((place) => place !== undefined)
  const rows = await read(found)
  const list = [...places].flatMap(([id, place]) => {
    const row = place && rows.get(emailId(place))
    return row ? { id: id as string, place, row, structure: structureOf(row, question) } : []
  })
  // Somebody has taken a message away since the folders were read, and it may be in another one by now.
  if (list.length < found.length) call.account.folders.outdated()
  const objects = await describe(list, question, call)
  const known = new Set<unknown>(objects.map(({ id }) => id))
  return { state: listing.mailState, list: objects, notFound: [...places.keys()].filter((id) => !known.has(id)) }
}

interface FoundMessage {
  /** As it was asked for. */
  id: string
  place: LocatedMessage
  row: FetchedMessage
  structure: MimeNode | undefined
}

function requestFor({ properties, headers, hasBody }: Question, { isGmail }: Account): FetchRequest {
  const asks = (...names: string[]) => names.some((name) => properties.includes(name))
  return {
    // Also tells whether the message exists.
    flags: true,
    ...(asks('receivedAt') && { internalDate: true }),
    ...(asks('size') && { size: true }),
    ...(isGmail && asks('threadId') && { threadId: true }),
    ...((headers === true || headers.length > 0) && { headers }),
    ...((hasBody || asks('hasAttachment', 'preview')) && { bodyStructure: true }),
  }
}

/** A list goes on without a structure that nobody can read; whoever opens that message is told. */
function structureOf({ bodyStructure }: FetchedMessage, { hasBody }: Question): MimeNode | undefined {
  try {
    return bodyStructure && fromBodyStructure(bodyStructure)
  } catch (error) {
    if (hasBody) throw error
    return undefined
  }
}

async function describe(list: FoundMessage[], question: Question, call: Call): Promise<JsonObject[]> {
  const { properties, hasBody } = question
  const described: (FoundMessage & Body)[] = []
  for (const message of list) {
    const body = hasBody ? await readBody(message, question, call).catch(unlessGone) : { contents: new Map() }
    if (body) described.push({ ...message, ...body })
  }
  const previews = properties.includes('preview') ? await readPreviews(call, described) : new Map<string, string>()
  const objects: JsonObject[] = []
  for (const { id, place, row, structure, contents } of described) {
    // Strangers write headers of any length.
    await othersTurn()
    const message = {
      stored: storedProperties(id, place, row, marksOf(call.account, place)),
      fields: hasBody ? parseHeaders(row.headers ?? '') : parseHeaders(row.headers ?? '').map(shortField),
      structure,
      contents,
      preview: previews.get(emailId(place)) ?? '',
      blobId: (part: string) => partBlobId(place, part),
    }
    objects.push({ id, ...emailObject(message, question) })
  }
  return objects
}

/** Of a header that goes on and on, a list needs no more. */
function shortField({ name, raw }: HeaderField): HeaderField {
  return { name, raw: raw.slice(0, LONGEST_LISTED) }
}

/** A message that somebody takes away at this moment is gone, and not one without text. */
function unlessGone(error: unknown): undefined {
  if (!(error instanceof BridgeError && error.kind === 'missing')) throw error
}

interface Body {
  structure?: MimeNode
  contents: ReadonlyMap<string, PartContent>
}

async function readBody({ place, structure }: FoundMessage, { args }: Question, call: Call): Promise<Body> {
  if (structure && tellsContent(structure)) {
    const texts = valueParts(structure, args)
    const limit = valueLimit(args) ?? Number.POSITIVE_INFINITY
    const contents = await readContents(call, place, structure, { texts, limit, isExact: !texts.length })
    if (contents) return { structure, contents }
  }
  // Some servers cannot make out the structure of a message or give its parts, but still give all of it.
  const source = await readBlob(call, messageBlobId(place), LARGEST_MESSAGE)
  if (!source) return { contents: new Map() }
  const message = parseMessage(source)
  return { structure: message, contents: contentsOf(source, valueParts(message, args)) }
}

function storedProperties(
  id: string,
  place: LocatedMessage,
  row: FetchedMessage,
  marks: ReadonlySet<string>,
): JsonObject {
  const { flags = [], size, internalDate, threadId: thread } = row
  return {
    id,
    blobId: messageBlobId(place),
    threadId: thread ? nativeThreadId(place.path, thread) : threadId(place),
    mailboxIds: { [place.folder.id]: true },
    keywords: keywordsFromFlags([...flags, ...marks]),
    size,
    receivedAt: internalDate && utcTime(internalDate.getTime()),
  }
}
