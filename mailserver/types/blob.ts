/*
 * Implements the JMAP methods that read, create, find and copy blobs. Reading depends on what the
 * user can read, whichever account the call names. New content from upload and copy takes the same
 * path into the store as an uploaded file, so it counts toward the same hourly limits and expires
 * after an hour unless it is kept otherwise. Ids may refer to blobs created earlier in the
 * request.
 */
import { createHash } from 'node:crypto'
import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { type Context, type DataType, requireAccount, requireOwnAccount } from '../protocol/context.ts'
import { resolveCreationIds, resolveId } from '../protocol/creation-ids.ts'
import { runEach, unlessEmpty } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import { readBlob } from '../store/read-blob.ts'
import { storeUpload } from '../store/uploads.ts'

/**
 * The size is in bytes and applies to the joined result of an upload, while maxDataSources limits
 * how many parts it is made of.
 */
export const BLOB_LIMITS = { maxSizeBlobSet: 7_499_488, maxDataSources: 16 }

/** The names of digest algorithms in JMAP and in Node's crypto module. */
export const DIGESTS: Record<string, string> = { sha: 'sha1', 'sha-256': 'sha256', 'sha-512': 'sha512' }

export const blob: DataType = {
  name: 'Blob',
  methods: {
    get(args, context) {
      const account = requireOwnAccount(args, context)
      const list: JsonObject[] = []
      const notFound: string[] = []
      for (const requestedId of requireIds(args.ids)) {
        // Both lists contain the resolved id, not the reference that the client sent.
        const id = resolveId(requestedId, context.createdIds)
        const bytes = readBlob(context.store, context.user, id)
        if (bytes) list.push({ id, ...describeBlob(bytes, args) })
        else notFound.push(id)
      }
      return { accountId: account.id, list, notFound }
    },
    upload(args, context) {
      const account = requireAccount(args, context)
      const create = (args.create ?? {}) as JsonObject
      // Each creation succeeds or fails by itself, so a SetError for one key doesn't undo the
      // others.
      const { done, failed } = runEach(Object.keys(create), (key) => {
        const { id, type, size } = createBlob(create[key], account, context)
        // Registers the new id under its key, so that a later blob can use this one as a data
        // source.
        context.createdIds.set(key, id)
        return { id, type, size }
      })
      return { accountId: account.id, ...unlessEmpty('created', done), ...unlessEmpty('notCreated', failed) }
    },
    lookup(args, context) {
      const account = requireAccount(args, context)
      const types = Array.isArray(args.typeNames) ? args.typeNames : []
      // A single unknown type fails the whole call, before any blob is looked up.
      const unknown = types.find((type) => !LOOKUP_TYPES.includes(type))
      if (unknown !== undefined) throw new MethodError('unknownDataType', `Blobs can't be looked up in ${unknown}.`)
      const ids = requireIds(args.ids).map((id) => resolveId(id, context.createdIds))
      // Blobs that the user can't read are reported as not found, so a lookup doesn't reveal that
      // they exist.
      const canRead = (id: string) => readBlob(context.store, context.user, id) !== undefined
      const list = ids.filter(canRead).map((id) => ({ id, matchedIds: findMatchingIds(id, types, account, context) }))
      return { accountId: account.id, list, notFound: ids.filter((id) => !canRead(id)) }
    },
    copy(args, context) {
      // The source account is checked and returned, but the bytes are found through the user's own
      // access to the blob.
      const from = requireAccount(args, context, 'fromAccountId')
      const account = requireAccount(args, context)
      const { done, failed } = runEach(requireIds(args.blobIds), (id) => {
        const bytes = readBlob(context.store, context.user, id)
        if (!bytes) throw new SetError('notFound', 'No such blob.')
        // The copy gets a generic type, as only the bytes are read from the original.
        return storeBytes(bytes, 'application/octet-stream', account, context).id
      })
      return {
        fromAccountId: from.id,
        accountId: account.id,
        ...unlessEmpty('copied', done),
        ...unlessEmpty('notCopied', failed),
      }
    },
  },
}

/** Blob/lookup accepts FileNode, but never finds any. */
const LOOKUP_TYPES: unknown[] = ['Email', 'Thread', 'SieveScript', 'FileNode']

function requireIds(ids: unknown): string[] {
  // Unlike in some other methods, null doesn't mean all: without an array the call fails.
  if (!Array.isArray(ids)) throw new MethodError('invalidArguments', 'Missing ids.')
  return ids as string[]
}

/**
 * The limits count against the user who makes the call, while the blob goes to the given account,
 * which may be another one.
 */
function storeBytes(bytes: Buffer, type: string, account: Account, { store, user }: Context) {
  const stored = storeUpload(store, account, user, bytes, type)
  if (!stored) throw new SetError('overQuota', 'Too many uploads.')
  return { id: stored.id, type, size: bytes.length }
}

/**
 * Offset and length choose a part. Texts and digests cover only that part, while size is that of
 * the whole blob.
 */
function describeBlob(bytes: Buffer, args: JsonObject): JsonObject {
  const { offset = 0, length } = args as { offset?: number; length?: number | null }
  const part = bytes.subarray(offset, offset + (length ?? bytes.length))
  // With 10 bytes, offset 8 and length 5 return 2 bytes and are truncated. Offset 10 without a
  // length returns nothing but isn't, as it doesn't go past the end.
  const isTruncated = offset > bytes.length || (typeof length === 'number' && offset + length > bytes.length)
  // Keeps a byte order mark in the text, which the decoder would otherwise drop, so the text
  // matches the bytes.
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(part)
  // The decoder replaces invalid bytes with this character. A range that cuts a character in two,
  // such as offset 1 in "é", has the same effect.
  const hasEncodingProblem = text.includes('\ufffd')
  const properties = (args.properties as string[] | null | undefined) ?? ['data', 'size']
  const values = properties.flatMap((property): [string, unknown][] => {
    // Each property yields a list of entries, so that unknown ones can yield none and data can
    // answer under another name.
    if (property === 'size') return [[property, bytes.length]]
    if (property === 'data:asText') return [[property, hasEncodingProblem ? null : text]]
    if (property === 'data:asBase64') return [[property, part.toString('base64')]]
    if (property === 'data')
      return hasEncodingProblem ? [['data:asBase64', part.toString('base64')]] : [['data:asText', text]]
    // A property such as digest:sha-256 selects the algorithm by the part after the prefix.
    // Unknown algorithms are left out of the result.
    const algorithm = DIGESTS[property.replace(/^digest:/, '')]
    return algorithm ? [[property, createHash(algorithm).update(part).digest('base64')]] : []
  })
  return {
    ...Object.fromEntries(values),
    ...(hasEncodingProblem && properties.some((name) => name === 'data' || name === 'data:asText')
      ? { isEncodingProblem: true }
      : {}),
    ...(isTruncated ? { isTruncated } : {}),
  }
}

function createBlob(value: unknown, account: Account, context: Context) {
  // Entries that aren't objects are dropped before counting, so a list of only such entries is
  // rejected like an empty one.
  const sources = isObject(value) && Array.isArray(value.data) ? value.data.filter(isObject) : []
  if (!isObject(value) || sources.length === 0 || sources.length > BLOB_LIMITS.maxDataSources) {
    throw invalidProperties('Data sources are needed.', 'data')
  }
  // The sources are joined in the order given, and one that can't be read fails the whole blob.
  const bytes = Buffer.concat(sources.map((source) => readSource(source, context)))
  // Checked before storing, so a blob that is too large doesn't use up the user's upload limit.
  if (bytes.length > BLOB_LIMITS.maxSizeBlobSet) throw new SetError('tooLarge', 'The blob is too large.')
  return storeBytes(bytes, typeof value.type === 'string' ? value.type : 'application/octet-stream', account, context)
}

function readSource(source: JsonObject, { store, user, createdIds }: Context): Buffer {
  const text = source['data:asText']
  const base64 = source['data:asBase64']
  // Text comes first, then base64, then a reference to a blob. A source with several of them uses
  // only the first in this order.
  if (typeof text === 'string') return Buffer.from(text)
  if (typeof base64 === 'string') return Buffer.from(base64, 'base64')
  const { blobId, offset, length } = resolveCreationIds(source, createdIds) as {
    blobId?: unknown
    offset?: number | null
    length?: number | null
  }
  const bytes = readBlob(store, user, String(blobId))
  if (!bytes) throw new SetError('blobNotFound', 'No such blob.', { notFound: [blobId] })
  const start = offset ?? 0
  // Null and missing values mean from the start and to the end. A length past the end returns what
  // is there, without an error.
  return bytes.subarray(start, start + (length ?? bytes.length))
}

/**
 * Only blobs that belong to a message in this account match. Each requested type still gets a
 * list, which is empty without a match.
 */
function findMatchingIds(id: string, types: unknown[], account: Account, { store }: Context): JsonObject {
  const message = account.messages.get(store.blobs.find(id)?.blob.messageId ?? '')
  const idsByType: Record<string, string[]> = message ? { Email: [message.id], Thread: [message.threadId] } : {}
  return Object.fromEntries(types.map((type) => [type, idsByType[String(type)] ?? []]))
}
