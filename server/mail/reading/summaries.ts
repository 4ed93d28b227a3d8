import type { JsonObject } from '../../../shared/lib/json.ts'
import { isObject } from '../../../shared/lib/json.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { batches } from '../../jmap/ids.ts'
import type { ReadCall } from '../../jmap/read-call.ts'
import { Failure } from '../../lib/failure.ts'

/** Letters and people of a header that anybody sees in a list. */
const LONGEST_TEXT = 1000
const MOST_PEOPLE = 500
/** In how many answers comes what was too much for one. */
const PORTIONS = 8
/** What whoever writes a letter can make as long as they like. */
const WRITTEN = ['from', 'to', 'subject']

/**
 * What lists show of messages. Some letters with endless headers would keep the whole list away, so these come in
 * portions, and at last without such headers: then they can still be seen, and deleted.
 */
export async function readSummaries(
  call: ReadCall,
  ids: string[],
  properties: string[],
  reading = call('Email/get', { ids, properties }),
): Promise<JsonObject[]> {
  try {
    return objectsIn(await reading, 'Invalid message summaries.').map(shortened)
  } catch (error) {
    if (!isTooLarge(error)) throw error
  }
  if (ids.length <= 1)
    return objectsIn(
      await call('Email/get', { ids, properties: properties.filter((name) => !WRITTEN.includes(name)) }),
      'Invalid message summaries.',
    )
  const found: JsonObject[] = []
  // One after the other, as all of them together may not fit into the memory.
  for (const portion of batches(ids, Math.ceil(ids.length / PORTIONS)))
    found.push(...(await readSummaries(call, portion, properties)))
  return found
}

export function isTooLarge(error: unknown): boolean {
  return error instanceof Failure && error.code === 'RESPONSE_TOO_LARGE'
}

function shortened(message: JsonObject): JsonObject {
  const written = WRITTEN.filter((name) => name in message).map((name) => [name, short(message[name])])
  return { ...message, ...Object.fromEntries(written) }
}

function short(value: unknown): unknown {
  if (typeof value === 'string') return value.slice(0, LONGEST_TEXT)
  if (Array.isArray(value)) return value.slice(0, MOST_PEOPLE).map(short)
  return isObject(value) ? Object.fromEntries(Object.entries(value).map(([name, each]) => [name, short(each)])) : value
}
