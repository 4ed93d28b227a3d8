import { createHash } from 'node:crypto'
import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import { accountOf, type Context, type DataType, ownAccountOf } from '../protocol/context.ts'
import { knownId, withKnownIds } from '../protocol/creation-ids.ts'
import { filled, outcomes } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import { readBlob } from '../store/read-blob.ts'
import { storeUpload } from '../store/uploads.ts'

export const BLOB_LIMITS = { maxSizeBlobSet: 7_499_488, maxDataSources: 16 }

/** The names that clients use for digests, with those of the crypto module. */
export const DIGESTS: Record<string, string> = { sha: 'sha1', 'sha-256': 'sha256', 'sha-512': 'sha512' }

export const blob: DataType = {
  name: 'Blob',
  methods: {
    get(args, context) {
      const account = ownAccountOf(args, context)
      const list: JsonObject[] = []
      const notFound: string[] = []
      for (const given of wantedIds(args.ids)) {
        const id = knownId(given, context.createdIds)
        const bytes = readBlob(context.store, context.user, id)
        if (bytes) list.push({ id, ...described(bytes, args) })
        else notFound.push(id)
      }
      return { accountId: account.id, list, notFound }
    },
    upload(args, context) {
      const account = accountOf(args, context)
      const create = (args.create ?? {}) as JsonObject
      const { done, failed } = outcomes(Object.keys(create), (key) => {
        const { id, type, size } = upload(create[key], account, context)
        context.createdIds.set(key, id)
        return { id, type, size }
      })
      return { accountId: account.id, ...filled('created', done), ...filled('notCreated', failed) }
    },
    lookup(args, context) {
      const account = accountOf(args, context)
      const types = Array.isArray(args.typeNames) ? args.typeNames : []
      const unknown = types.find((type) => !LOOKED_UP.includes(type))
      if (unknown !== undefined) throw new MethodError('unknownDataType', `Blobs are not looked up in ${unknown}.`)
      const ids = wantedIds(args.ids).map((id) => knownId(id, context.createdIds))
      const isOpen = (id: string) => readBlob(context.store, context.user, id) !== undefined
      const list = ids.filter(isOpen).map((id) => ({ id, matchedIds: matchedIds(id, types, account, context) }))
      return { accountId: account.id, list, notFound: ids.filter((id) => !isOpen(id)) }
    },
    copy(args, context) {
      const from = accountOf(args, context, 'fromAccountId')
      const account = accountOf(args, context)
      const { done, failed } = outcomes(wantedIds(args.blobIds), (id) => {
        const bytes = readBlob(context.store, context.user, id)
        if (!bytes) throw new SetError('notFound', 'No such blob.')
        return keep(bytes, 'application/octet-stream', account, context).id
      })
      return {
        fromAccountId: from.id,
        accountId: account.id,
        ...filled('copied', done),
        ...filled('notCopied', failed),
      }
    },
  },
}

/** Files are known here, but never found. */
const LOOKED_UP: unknown[] = ['Email', 'Thread', 'SieveScript', 'FileNode']

function wantedIds(ids: unknown): string[] {
  if (!Array.isArray(ids)) throw new MethodError('invalidArguments', 'Missing ids.')
  return ids as string[]
}

function keep(bytes: Buffer, type: string, account: Account, { store, user }: Context) {
  const added = storeUpload(store, account, user, bytes, type)
  if (!added) throw new SetError('overQuota', 'Too many uploads are waiting.')
  return { id: added.id, type, size: bytes.length }
}

function described(bytes: Buffer, args: JsonObject): JsonObject {
  const { offset = 0, length } = args as { offset?: number; length?: number | null }
  const part = bytes.subarray(offset, offset + (length ?? bytes.length))
  const isTruncated = offset > bytes.length || (typeof length === 'number' && offset + length > bytes.length)
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(part)
  const problem = text.includes('\ufffd')
  const properties = (args.properties as string[] | null | undefined) ?? ['data', 'size']
  const values = properties.flatMap((property): [string, unknown][] => {
    if (property === 'size') return [[property, bytes.length]]
    if (property === 'data:asText') return [[property, problem ? null : text]]
    if (property === 'data:asBase64') return [[property, part.toString('base64')]]
    if (property === 'data') return problem ? [['data:asBase64', part.toString('base64')]] : [['data:asText', text]]
    const algorithm = DIGESTS[property.replace(/^digest:/, '')]
    return algorithm ? [[property, createHash(algorithm).update(part).digest('base64')]] : []
  })
  return {
    ...Object.fromEntries(values),
    ...(problem && properties.some((name) => name === 'data' || name === 'data:asText')
      ? { isEncodingProblem: true }
      : {}),
    ...(isTruncated ? { isTruncated } : {}),
  }
}

function upload(given: unknown, account: Account, context: Context) {
  const sources = isObject(given) && Array.isArray(given.data) ? given.data.filter(isObject) : []
  if (!isObject(given) || sources.length === 0 || sources.length > BLOB_LIMITS.maxDataSources) {
    throw invalidProperties('Data sources are needed.', 'data')
  }
  const bytes = Buffer.concat(sources.map((source) => bytesOf(source, context)))
  if (bytes.length > BLOB_LIMITS.maxSizeBlobSet) throw new SetError('tooLarge', 'The blob is too large.')
  return keep(bytes, typeof given.type === 'string' ? given.type : 'application/octet-stream', account, context)
}

function bytesOf(source: JsonObject, { store, user, createdIds }: Context): Buffer {
  const text = source['data:asText']
  const base64 = source['data:asBase64']
  if (typeof text === 'string') return Buffer.from(text)
  if (typeof base64 === 'string') return Buffer.from(base64, 'base64')
  const { blobId, offset, length } = withKnownIds(source, createdIds) as {
    blobId?: unknown
    offset?: number | null
    length?: number | null
  }
  const bytes = readBlob(store, user, String(blobId))
  if (!bytes) throw new SetError('blobNotFound', 'No such blob.', { notFound: [blobId] })
  const start = offset ?? 0
  return bytes.subarray(start, start + (length ?? bytes.length))
}

function matchedIds(id: string, types: unknown[], account: Account, { store }: Context): JsonObject {
  const message = account.messages.get(store.blobs.find(id)?.blob.messageId ?? '')
  const found: Record<string, string[]> = message ? { Email: [message.id], Thread: [message.threadId] } : {}
  return Object.fromEntries(types.map((type) => [type, found[String(type)] ?? []]))
}
