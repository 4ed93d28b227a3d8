import type { AddressBookItem } from '../../../shared/contacts.ts'
import { type JsonObject, object, text, whole } from '../../../shared/json.ts'
import { foundObjects, inOrder, invalidAnswer } from '../../jmap/answers.ts'
import { CONTACTS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { Failure } from '../../jmap/failure.ts'
import { type MethodOutcome, methodOutcome, postMethods } from '../../jmap/method-call.ts'
import { refreshRequired } from '../../jmap/paged-read.ts'

type ContactRead = 'AddressBook/get' | 'ContactCard/query' | 'ContactCard/get'

export interface CardQuery {
  filter: JsonObject
  sort?: JsonObject[]
  position: number
  limit: number
  properties: string[]
}

/** A part of a card list, read in one state of the account's contacts. */
export interface CardPage {
  cards: StoredCard[]
  state: string
  queryState: string
  /** Null when the mail server does not tell. */
  total: number | null
}

export type StoredCard = JsonObject & { id: string }

/** Reads the contacts of one account. */
export class ContactsJmap {
  readonly connection: JmapConnection
  readonly accountId: string

  constructor(connection: JmapConnection, accountId: unknown) {
    const { capabilities, contactAccounts } = connection.session
    const account = contactAccounts.find(({ id }) => id === accountId)
    if (!account || !capabilities.includes(CONTACTS))
      throw new Failure(403, 'CONTACTS_UNAVAILABLE', 'Contacts are unavailable for this account.')
    this.connection = connection
    this.accountId = account.id
  }

  /** Refuses an account whose contacts may not be changed. */
  checkWritable(): void {
    const { server, session } = this.connection
    const account = session.contactAccounts.find(({ id }) => id === this.accountId)
    if (server.mailActions !== true || account?.readOnly !== false)
      throw new Failure(403, 'CONTACTS_READ_ONLY', 'Contact changes are not enabled for this connection.')
  }

  async call(method: ContactRead, args: JsonObject): Promise<JsonObject> {
    const [answer = {}] = await this.all([method, args])
    return answer
  }

  /** Several reads in one request; the first is called "0" where a later one takes its result. */
  async all(...calls: [ContactRead, JsonObject][]): Promise<JsonObject[]> {
    const { connection, accountId } = this
    const methodCalls = calls.map(([method, args], index): [ContactRead, JsonObject, string] => [
      method,
      { ...args, accountId },
      String(index),
    ])
    const responses = await postMethods(connection, [CONTACTS], methodCalls)
    return methodCalls.map(([method, , callId]) => answered(methodOutcome(responses, method, accountId, callId)))
  }

  async books(): Promise<AddressBookItem[]> {
    const properties = ['id', 'name', 'isDefault', 'isSubscribed', 'myRights']
    const answer = await this.call('AddressBook/get', { properties })
    return foundObjects(answer, 'Invalid address books.').map(addressBookItem)
  }

  /** The state that all contacts of the account share. */
  async state(): Promise<string> {
    return stateOf(await this.call('ContactCard/get', { ids: [], properties: ['id'] }))
  }

  /** Finds cards and reads them. All goes in one request, and a change in between is refused in the words given. */
  async page({ properties, ...query }: CardQuery, changed: string): Promise<CardPage> {
    const ids = { resultOf: '1', name: 'ContactCard/query', path: '/ids' }
    const [before = {}, found = {}, read = {}] = await this.all(
      ['ContactCard/get', { ids: [], properties: ['id'] }],
      ['ContactCard/query', { ...query, calculateTotal: true }],
      ['ContactCard/get', { '#ids': ids, properties }],
    )
    const state = stateOf(before)
    const { queryState, total } = found
    if (!isDistinctList(found.ids) || found.ids.length > query.limit || typeof queryState !== 'string')
      throw invalidAnswer('Invalid contacts list.')
    const cards = inOrder(found.ids, foundObjects<StoredCard>(read, 'Invalid contact details.'))
    if (read.state !== state || cards.length !== found.ids.length) throw refreshRequired(changed)
    return { cards, state, queryState, total: whole(total) ? total : null }
  }

  /** Certain cards, as long as they all are there and the contacts are in this state. */
  async cardsIn(state: string, ids: string[], properties: string[], changed: string): Promise<StoredCard[]> {
    if (ids.length === 0) return []
    const answer = await this.call('ContactCard/get', { ids, properties })
    const cards = inOrder(ids, foundObjects<StoredCard>(answer, 'Invalid contact details.'))
    if (answer.state !== state || cards.length !== ids.length) throw refreshRequired(changed)
    return cards
  }
}

function answered(outcome: MethodOutcome): JsonObject {
  if (outcome.kind === 'answer') return outcome.args
  const type = outcome.kind === 'error' ? outcome.type : ''
  if (type === 'unsupportedSort')
    throw new Failure(
      400,
      'CONTACT_SORT_UNSUPPORTED',
      'This server could not apply the requested order. Try a name order or choose an address book.',
    )
  if (type === 'forbidden' || type === 'accountReadOnly')
    throw new Failure(403, 'PERMISSION_DENIED', 'This account does not permit reading these contacts.')
  throw new Failure(502, 'CONTACTS_FAILED', 'The server could not load contacts.')
}

function stateOf({ state }: JsonObject): string {
  if (!text(state)) throw invalidAnswer('Contact state could not load.')
  return state
}

function isDistinctList(ids: unknown): ids is string[] {
  return Array.isArray(ids) && ids.every((id) => text(id)) && new Set(ids).size === ids.length
}

function addressBookItem({ id, name, isDefault, isSubscribed, myRights }: JsonObject): AddressBookItem {
  const { mayRead, mayWrite, mayDelete } = object(myRights) ? myRights : {}
  return {
    id: String(id),
    name: typeof name === 'string' ? name : '',
    isDefault: isDefault === true,
    isSubscribed: isSubscribed !== false,
    myRights: { mayRead: mayRead === true, mayWrite: mayWrite === true, mayDelete: mayDelete === true },
  }
}
