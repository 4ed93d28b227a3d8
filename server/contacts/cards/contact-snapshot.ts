import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { invalidResponse, objectsIn } from '../../jmap/responses.ts'
import { recognizeAppleGroup } from './apple-groups.ts'
import type { ContactsJmap, StoredCard } from './contacts-jmap.ts'
import { withSharedLabels } from './entry-groups.ts'
import { withOneName } from './one-name.ts'

interface ContactSnapshot {
  /** The earliest state at which any of the cards was read. */
  state: string
  list: StoredCard[]
  /** The ids that no card has. */
  notFound: unknown[]
}

const INVALID_RESPONSE = 'Contact details could not load.'

/**
 * Reads complete cards, including the `vCard`, which mail servers return only on request. Without it, a write would
 * delete what it contains. Without ids, only the state is read.
 */
export async function contactSnapshot(contacts: ContactsJmap, ids: string[]): Promise<ContactSnapshot> {
  const [response, vcardResponse] = await Promise.all([
    contacts.call('ContactCard/get', { ids }),
    contacts.call('ContactCard/get', { ids, properties: ['id', 'vCard'] }),
  ])
  const list = objectsIn<StoredCard>(response, INVALID_RESPONSE)
  const { state } = response
  if (typeof state !== 'string') throw invalidResponse(INVALID_RESPONSE)
  const vcards = new Map(objectsIn<JsonObject>(vcardResponse, INVALID_RESPONSE).map(({ id, vCard }) => [id, vCard]))
  // Cards that were deleted between the two reads count as not found.
  const [existing, deleted] = [list.filter(({ id }) => vcards.has(id)), list.filter(({ id }) => !vcards.has(id))]
  return {
    state,
    notFound: [...(Array.isArray(response.notFound) ? response.notFound : []), ...deleted.map(({ id }) => id)],
    list: existing.map(({ vCard: _, ...card }) => {
      const vCard = vcards.get(card.id)
      return isObject(vCard) ? withSharedLabels(recognizeAppleGroup(withOneName({ ...card, vCard }))) : card
    }),
  }
}
