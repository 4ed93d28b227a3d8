/*
 * Answers a quota request with the storage use of the mailbox, as one entry or none.
 */
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { Call } from '../call.ts'
import { digest } from '../folders/folders.ts'

export async function getQuota(_args: JsonObject, { mailbox }: Call): Promise<JsonObject> {
  const quota = await mailbox.quota()
  const { used, limit: hardLimit = 0 } = quota ?? {}
  const storage = {
    id: 'storage',
    resourceType: 'octets',
    used,
    hardLimit,
    scope: 'account',
    name: 'Storage',
    types: ['Mail'],
  }
  // A missing quota counts as a limit of 0, which gives an empty list.
  return { state: digest(['quota', quota ?? null]), list: hardLimit > 0 ? [storage] : [], notFound: [] }
}
