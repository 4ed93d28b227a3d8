import { setTimeout as sleep } from 'node:timers/promises'
import { isObject, type JsonObject, trueKeys } from '../../shared/lib/json.ts'
import { resultReference } from './batched-reads.ts'
import type { WriteResult } from './object-write.ts'
import type { ReadCall } from './read-call.ts'

/** How long a write may take that the mail server started before the container was destroyed. */
const MAX_WRITE_MS = 250
const MAX_CHANGES = 500

/** What a folder, calendar or address book contains. */
interface Contents {
  call: ReadCall
  type: 'Email' | 'CalendarEvent' | 'ContactCard'
  /** The property with the ids of the containers that an object is in. */
  idsProperty: 'mailboxIds' | 'calendarIds' | 'addressBookIds'
  /** The container for objects that are in no other. */
  defaultId: string | undefined
}

/**
 * Destroys an empty folder, calendar or address book. Mail servers first check that it is empty and destroy it a moment
 * later. Whatever another program adds in between would be in no existing container, where nobody finds it. `move` gets
 * the containers in which to put such an object.
 */
export async function destroyContainer(
  containerId: string,
  { call, type, idsProperty, defaultId }: Contents,
  destroy: () => Promise<WriteResult>,
  move: (id: string, patch: JsonObject) => Promise<unknown>,
): Promise<WriteResult> {
  const { state } = await call(`${type}/get`, { ids: [], properties: ['id'] })
  const result = await destroy()
  await sleep(MAX_WRITE_MS)
  const changes = call(`${type}/changes`, { sinceState: state, maxChanges: MAX_CHANGES })
  const reads = ['/created', '/updated'].map((path) =>
    call(`${type}/get`, { ids: resultReference(changes, path), properties: ['id', idsProperty] }),
  )
  // The container is destroyed, so a mail server that can't report changes is no reason to fail.
  const responses = await Promise.all(reads).catch(() => [])
  for (const { list } of responses)
    for (const { id, [idsProperty]: ids } of Array.isArray(list) ? list.filter(isObject) : []) {
      const otherIds = trueKeys(ids).filter((other) => other !== containerId)
      const newIds = otherIds.length > 0 ? otherIds : defaultId === undefined ? [] : [defaultId]
      if (trueKeys(ids).includes(containerId) && newIds.length > 0)
        await move(String(id), { [idsProperty]: Object.fromEntries(newIds.map((newId) => [newId, true])) })
    }
  return result
}
