import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { invalidResponse, objectsIn } from '../../jmap/responses.ts'
import { recognizeAppleGroup } from './apple-groups.ts'
import type { ContactsJmap, StoredCard } from './contacts-jmap.ts'
import { withSharedLabels } from './entry-groups.ts'
import { withOneName } from './one-name.ts'

interface ContactSnapshot {
  /** The earliest at which anything of it was read. */
  state: string
  list: StoredCard[]
  /** The ids of which the mail server says that nothing has them. */
  notFound: unknown[]
}

const UNREADABLE = 'Contact details could not load.'

/**
 * Whole cards, with what their vCards hold beside JSContact: a write without it would lose it, and mail servers
 * tell it only to those who ask. Without ids just the state.
 */
export async function readSnapshot(contacts: ContactsJmap, ids: string[]): Promise<ContactSnapshot> {
  const [answer, preserved] = await Promise.all([
    contacts.call('ContactCard/get', { ids }),
    contacts.call('ContactCard/get', { ids, properties: ['id', 'vCard'] }),
  ])
  const list = objectsIn<StoredCard>(answer, UNREADABLE)
  const { state } = answer
  if (typeof state !== 'string') throw invalidResponse(UNREADABLE)
  const extras = new Map(objectsIn<JsonObject>(preserved, UNREADABLE).map(({ id, vCard }) => [id, vCard]))
  // What left between the two has left.
  const [found, gone] = [list.filter(({ id }) => extras.has(id)), list.filter(({ id }) => !extras.has(id))]
  return {
    state,
    notFound: [...(Array.isArray(answer.notFound) ? answer.notFound : []), ...gone.map(({ id }) => id)],
    list: found.map(({ vCard: _, ...card }) => {
      const vCard = extras.get(card.id)
      return isObject(vCard) ? withSharedLabels(recognizeAppleGroup(withOneName({ ...card, vCard }))) : card
    }),
  }
}
