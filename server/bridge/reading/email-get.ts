/*
 * Answers Email/get: it turns the requested properties into one IMAP request, finds the folder of
 * each id, reads the messages and builds their JSON objects. Texts are read part by part if the
 * structure of the message allows it, otherwise from its complete source. Messages can disappear
 * between these steps. They are then dropped from the list, and at the end each id without an
 * object is reported in `notFound`. Throughout, `place` is where a message is read, while `origin`
 * is what its permanent ids are made of.
 */
import type { JsonObject } from '../../../shared/lib/json.ts'
import { toUtcTime } from '../../../shared/mail/mail-backup.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { fromBodyStructure, hasContent } from '../../mime/body-structure.ts'
import { type HeaderField, parseHeaders } from '../../mime/headers.ts'
import { type MimeNode, parseMessage } from '../../mime/parse.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import type { ListedFolder, Listing } from '../folders/folders.ts'
import { emailId, messageBlobId, nativeThreadId, type Place, parseEmailId, partBlobId, threadId } from '../ids.ts'
import type { FetchedMessage, FetchRequest } from '../imap/mailbox-connection.ts'
import { keywordsFromFlags } from '../keywords.ts'
import { volatileKeywordsOf } from '../message-memory.ts'
import { MAX_MESSAGE_SIZE, readBlob } from './blobs.ts'
import {
  ALL_MAILBOX_IDS,
  type EmailRequest,
  emailObject,
  maxTextBytes,
  parseEmailRequest,
  requestedTexts,
} from './email-object.ts'
import { isDeleted, type LocatedMessage, locate, prefetch } from './fetch-messages.ts'
import { completeFileNames } from './file-names.ts'
import { foldersWithLabels } from './gmail-labels.ts'
import { contentsOf, type PartContent, readContents } from './part-contents.ts'
import { readPreviews } from './previews.ts'

const MAX_IDS = 500
/** Enough for a thousand recipients. */
const MAX_LISTED_HEADER = 65_536

export async function getEmails(args: JsonObject, call: Call): Promise<JsonObject> {
  const { ids } = args
  // Exactly 500 ids are still accepted. An empty list is valid, too, and returns only the state.
  if (!Array.isArray(ids) || ids.length > MAX_IDS)
    throw new MethodError('requestTooLarge', `At most ${MAX_IDS} messages can be read at the same time.`)
  const request = parseEmailRequest(args)
  // Starts from the ids alone, before a listing is chosen. `findIn` uses the same reader for
  // whichever listing it gets.
  const read = prefetch(call, ids, fetchRequestFor(request, call.account))
  const { folders } = call.account
  const findIn = (listing: Listing) => findEmails(ids, { request, read, listing }, call)
  // Opening messages shouldn't wait for a new listing, so a cached one is enough. Without ids, the
  // caller only learns the state, which has to be recent.
  return ids.length > 0 ? folders.withCached(findIn) : findIn(await folders.recent())
}

interface ReadContext {
  request: EmailRequest
  read: ReturnType<typeof prefetch>
  listing: Listing
}

async function findEmails(ids: unknown[], { request, read, listing }: ReadContext, call: Call): Promise<JsonObject> {
  // The map removes repeated ids and keeps the order of the request. Ids that can't be located
  // stay in it with `undefined`, so that they get into `notFound` below.
  const places = new Map(ids.flatMap((id) => [[id, locate(call, listing, id)] as const]))
  const located = [...places.values()].filter((place) => place !== undefined)
  const rows = await read(located)
  const list = [...places].flatMap(([id, place]) => {
    const row = place && rows.get(emailId(place))
    // A message that is only marked as deleted is treated as missing, but remembered if it is
    // unread.
    if (row && isDeleted(row)) noteDeleted(place, row, call)
    if (!row || isDeleted(row)) return []
    const folders = foldersWithLabels(place.folder, row.labels ?? new Set(), listing)
    const structure = structureOf(row, request)
    return { id: id as string, origin: parseEmailId(id) ?? place, place, row, folders, structure }
  })
  // If a message is missing, somebody has removed it since the folders were read. It may be in another one now.
  if (list.length < located.length) call.account.folders.invalidate()
  const objects = await toEmailObjects(list, request, call)
  // Taken from the finished objects, not from `list`, since a message may also vanish while its
  // text is read.
  const foundIds = new Set<unknown>(objects.map(({ id }) => id))
  return { state: listing.mailState, list: objects, notFound: [...places.keys()].filter((id) => !foundIds.has(id)) }
}

function noteDeleted({ folder, path, uid }: LocatedMessage, { flags }: FetchedMessage, { account }: Call): void {
  // Only unread messages are noted, so one that was read changes nothing.
  if (flags?.has('\\Seen')) return
  // Passes a new set with the earlier UIDs and this one, and leaves the existing set unchanged.
  account.folders.noteDeletedUnread(folder, new Set([...account.folders.deletedUnread(path), uid]))
}

interface FoundEmail {
  /** The id in the request. */
  id: string
  /**
   * The place in that id, which the message may have left. The ids of its files and its conversation contain it, too,
   * because they never change (RFC 8621, section 4.1.1).
   */
  origin: Place
  /**
   * Where the message is now. All reading uses this place.
   */
  place: LocatedMessage
  row: FetchedMessage
  /** All folders that show the message. */
  folders: ListedFolder[]
  /**
   * Undefined if it wasn't requested or returned, or if a list ignores it because of an error.
   */
  structure: MimeNode | undefined
}

/**
 * Asks the server only for what the properties need. A condition that is false adds no key at all.
 * Conversations and labels are requested only at Gmail.
 */
function fetchRequestFor({ properties, headers, hasBody }: EmailRequest, { isGmail }: Account): FetchRequest {
  const asks = (...names: string[]) => names.some((name) => properties.includes(name))
  return {
    // Always requested, to check whether the message exists.
    flags: true,
    ...(asks('receivedAt') && { internalDate: true }),
    ...(asks('size') && { size: true }),
    ...(isGmail && asks('threadId') && { threadId: true }),
    ...(isGmail && asks(ALL_MAILBOX_IDS) && { labels: true }),
    ...((headers === true || headers.length > 0) && { headers }),
    ...((hasBody || asks('hasAttachment', 'preview')) && { bodyStructure: true }),
  }
}

/** A list ignores a structure that can't be parsed. Opening the message reports the error. */
function structureOf({ bodyStructure }: FetchedMessage, { hasBody }: EmailRequest): MimeNode | undefined {
  try {
    return bodyStructure && fromBodyStructure(bodyStructure)
  } catch (error) {
    if (hasBody) throw error
    return undefined
  }
}

/**
 * Works in three steps: it reads the texts message by message, then the previews of all remaining
 * messages together, and finally builds the objects.
 */
async function toEmailObjects(list: FoundEmail[], request: EmailRequest, call: Call): Promise<JsonObject[]> {
  const { properties, hasBody } = request
  const readable: (FoundEmail & Body)[] = []
  for (const message of list) {
    // Without a body, the result has no `structure`, so spreading it below keeps the one that was
    // fetched. A structure parsed from the complete source replaces it.
    const body = hasBody ? await readBody(message, request, call).catch(ignoreMissing) : { contents: new Map() }
    // There is no body if the message was deleted meanwhile. It is left out here and ends up in
    // `notFound`.
    if (body) readable.push({ ...message, ...body })
  }
  const previews = properties.includes('preview') ? await readPreviews(call, readable) : new Map<string, string>()
  const objects: JsonObject[] = []
  for (const found of readable) {
    const { origin, place, row, structure, contents } = found
    // Anybody can send messages with huge headers, so other requests get their turn in between.
    await yieldToEventLoop()
    const message = {
      stored: storedProperties(found, volatileKeywordsOf(call.account, place)),
      fields: hasBody ? parseHeaders(row.headers ?? '') : parseHeaders(row.headers ?? '').map(truncateField),
      structure,
      contents,
      preview: previews.get(emailId(place)) ?? '',
      // Uses `origin`, so the ids of files stay the same after the message was moved.
      blobId: (part: string) => partBlobId(origin, part),
    }
    objects.push({ id: found.id, ...emailObject(message, request) })
  }
  return objects
}

/** In a list, the beginning of a huge header field is enough. */
function truncateField({ name, raw }: HeaderField): HeaderField {
  return { name, raw: raw.slice(0, MAX_LISTED_HEADER) }
}

/** Skips messages that were deleted at this moment, instead of returning them without text. */
function ignoreMissing(error: unknown): undefined {
  // Other errors fail the whole request. For a missing message, the function returns undefined.
  if (!(error instanceof BridgeError && error.kind === 'missing')) throw error
}

interface Body {
  structure?: MimeNode
  contents: ReadonlyMap<string, PartContent>
}

async function readBody({ place, structure }: FoundEmail, { args }: EmailRequest, call: Call): Promise<Body> {
  // A structure without content is not trusted to describe the message, so the complete source is
  // read.
  if (structure && hasContent(structure)) {
    const texts = requestedTexts(structure, args)
    const limit = maxTextBytes(args) ?? Number.POSITIVE_INFINITY
    // The file names are completed in the same step, but only the contents are returned. Contents
    // are requested as exact only if no text is needed.
    const [contents] = await Promise.all([
      readContents(call, place, structure, { texts, limit, isExact: !texts.length }),
      completeFileNames(call, place, structure),
    ])
    // Without contents, the structure is dropped as well, and the source below provides both.
    if (contents) return { structure, contents }
  }
  // Some servers can't parse the structure of a message or return its parts, but still return all of it.
  const source = await readBlob(call, messageBlobId(place), MAX_MESSAGE_SIZE)
  if (!source) return { contents: new Map() }
  const message = parseMessage(source)
  // The texts are chosen again, because the parsed message may have other parts than the structure
  // from the server.
  return { structure: message, contents: contentsOf(source, requestedTexts(message, args)) }
}

function storedProperties({ id, origin, place, row, folders }: FoundEmail, volatile: ReadonlySet<string>): JsonObject {
  const { flags = [], size, internalDate, threadId: thread } = row
  return {
    id,
    blobId: messageBlobId(origin),
    threadId: thread ? nativeThreadId(place.path, thread) : threadId(origin),
    mailboxIds: { [place.folder.id]: true },
    [ALL_MAILBOX_IDS]: Object.fromEntries(folders.map((folder) => [folder.id, true])),
    keywords: keywordsFromFlags([...flags, ...volatile]),
    size,
    receivedAt: internalDate && toUtcTime(internalDate.getTime()),
  }
}
