import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { batches } from '../../jmap/ids.ts'
import type { ReadCall } from '../../jmap/read-call.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { restoreHeaders } from './restore-headers.ts'

/** The maximum length of a text and of an address list. No list shows more. */
const MAX_TEXT_LENGTH = 1000
const MAX_ADDRESSES = 500
/** The number of requests that replace one whose response was too large. */
const SPLIT_COUNT = 8
/** Headers that senders can make as long as they like. */
const SENDER_HEADERS = ['from', 'to', 'subject']

/**
 * Reads messages for a list. A few with extremely long headers can make the response too large. The request is then
 * split into smaller ones, and in the end a single message is read without these headers. So users can still see and
 * delete it.
 */
export async function readSummaries(
  call: ReadCall,
  ids: string[],
  properties: string[],
  request = call('Email/get', { ids, properties }),
): Promise<JsonObject[]> {
  try {
    return (await restoreHeaders(call, objectsIn(await request, 'Invalid message summaries.'))).map(truncateHeaders)
  } catch (error) {
    if (!isTooLarge(error)) throw error
  }
  if (ids.length <= 1)
    return objectsIn(
      await call('Email/get', { ids, properties: properties.filter((name) => !SENDER_HEADERS.includes(name)) }),
      'Invalid message summaries.',
    )
  const messages: JsonObject[] = []
  // One after the other, since all of them together may not fit into memory.
  for (const batch of batches(ids, Math.ceil(ids.length / SPLIT_COUNT)))
    messages.push(...(await readSummaries(call, batch, properties)))
  return messages
}

export function isTooLarge(error: unknown): boolean {
  return error instanceof Failure && error.code === 'RESPONSE_TOO_LARGE'
}

function truncateHeaders(message: JsonObject): JsonObject {
  const headers = SENDER_HEADERS.filter((name) => name in message).map((name) => [name, truncate(message[name])])
  return { ...message, ...Object.fromEntries(headers) }
}

function truncate(value: unknown): unknown {
  if (typeof value === 'string') return value.slice(0, MAX_TEXT_LENGTH)
  if (Array.isArray(value)) return value.slice(0, MAX_ADDRESSES).map(truncate)
  return isObject(value)
    ? Object.fromEntries(Object.entries(value).map(([name, each]) => [name, truncate(each)]))
    : value
}
