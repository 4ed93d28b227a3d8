import { setTimeout as sleep } from 'node:timers/promises'
import type { AddressBookItem } from '../../../shared/contacts/contacts.ts'
import { isNonEmptyString, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { CONTACTS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { withImpliedSubscriptions } from '../../jmap/implied-subscriptions.ts'
import { type PageStart, refreshRequired } from '../../jmap/paged-read.ts'
import { type ReadCall, type ReadRules, readCall } from '../../jmap/read-call.ts'
import { invalidResponse, objectsIn, orderByIds } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { recognizeAppleGroups } from './apple-groups.ts'
import { INVALID_ARGUMENTS, withOptionalVcard } from './optional-vcard.ts'

const NOT_LOADED = 'The server could not load contacts.'
const LIST_CHANGED = 'Contacts changed. Refresh this list before continuing.'

const PERMISSION_DENIED = [403, 'PERMISSION_DENIED', 'This account does not permit reading these contacts.'] as const
const READ_RULES: ReadRules = {
  methods: {
    'AddressBook/get': [CONTACTS],
    'ContactCard/query': [CONTACTS],
    'ContactCard/get': [CONTACTS],
    'ContactCard/changes': [CONTACTS],
  },
  readOnly: [405, 'READ_ONLY', 'This operation only reads contacts.'],
  errors: {
    unsupportedSort: [
      400,
      'CONTACT_SORT_UNSUPPORTED',
      'This server could not apply the requested order. Try a name order or choose an address book.',
    ],
    anchorNotFound: [409, 'REFRESH_REQUIRED', LIST_CHANGED],
    cannotCalculateChanges: [409, 'CHANGES_EXPIRED', LIST_CHANGED],
    invalidArguments: [502, INVALID_ARGUMENTS, NOT_LOADED],
    forbidden: PERMISSION_DENIED,
    accountReadOnly: PERMISSION_DENIED,
  },
  failed: [502, 'CONTACTS_FAILED', NOT_LOADED],
}

/** Some mail servers sort by an index that contains a new card only a moment after it was saved. */
const INDEX_DELAY_MS = 50
const MAX_ATTEMPTS = 3

/** Some mail servers require the right `mayDelete` to delete contacts. */
export const DELETION_FORBIDDEN =
  'You may not delete contacts from this shared address book. Ask its owner for the permission "Delete contacts and the address book".'

interface CardQuery {
  filter: JsonObject
  sort?: JsonObject[]
  start: PageStart
  limit: number
  properties: string[]
}

/** A page of a list of cards. */
interface CardPage {
  /** All ids on the page. Cards that were deleted meanwhile are missing in `cards`. */
  ids: string[]
  cards: StoredCard[]
  isLast: boolean
  /**
   * The earliest state at which anything on the page was read, so that later changes can be read with
   * `ContactCard/changes`.
   */
  state: string
  /** Null if the mail server doesn't return it. */
  total: number | null
}

export type StoredCard = JsonObject & { id: string }

/** Reads the contacts of one account. */
export class ContactsJmap {
  readonly connection: JmapConnection
  readonly accountId: string
  /** Stalwart stores cards as vCards, which phones and other programs read. */
  readonly isStalwart: boolean
  /** Calls a method that only reads. */
  readonly call: ReadCall

  constructor(connection: JmapConnection, accountId: unknown) {
    const { capabilities, contactAccounts } = connection.session
    const account = contactAccounts.find(({ id }) => id === accountId)
    if (!account || !capabilities.includes(CONTACTS))
      throw new Failure(403, 'CONTACTS_UNAVAILABLE', 'Contacts are unavailable for this account.')
    this.connection = connection
    this.accountId = account.id
    this.isStalwart = connection.isStalwart
    const call = withImpliedSubscriptions(connection, account.id, readCall(connection, account.id, READ_RULES))
    this.call = recognizeAppleGroups(withOptionalVcard(connection, call))
  }

  /** Throws unless contacts of the account may be changed. */
  checkWritable(): void {
    const { server, session } = this.connection
    const account = session.contactAccounts.find(({ id }) => id === this.accountId)
    if (server.mailActions !== true || account?.readOnly !== false)
      throw new Failure(403, 'CONTACTS_READ_ONLY', 'Contact changes are not enabled for this connection.')
  }

  async books(): Promise<AddressBookItem[]> {
    const properties = ['id', 'name', 'isDefault', 'isSubscribed', 'myRights']
    const response = await this.call('AddressBook/get', { properties })
    return objectsIn(response, 'Invalid address books.').map(toAddressBookItem)
  }

  /** Reads the state of all contacts in the account. */
  async readState(): Promise<string> {
    return stateOf(await this.call('ContactCard/get', { ids: [], properties: ['id'] }))
  }

  /** Queries a page of cards and reads them. */
  async readPage(query: CardQuery): Promise<CardPage> {
    for (let attempt = 1; ; attempt++) {
      const { isIncomplete, ...page } = await this.#page(query)
      if (!isIncomplete || attempt === MAX_ATTEMPTS) return page
      await sleep(INDEX_DELAY_MS)
    }
  }

  async #page({ properties, start, ...query }: CardQuery): Promise<CardPage & { isIncomplete: boolean }> {
    const { filter, sort, limit } = query
    const stateRead = this.call('ContactCard/get', { ids: [], properties: ['id'] })
    const search = this.call('ContactCard/query', { ...query, ...start, calculateTotal: true })
    const cardsRead = this.call('ContactCard/get', { ids: resultReference(search, '/ids'), properties })
    const count = sort && this.call('ContactCard/query', { filter, limit: 1, calculateTotal: true })
    const [stateResponse, { ids, position, total }, cardsResponse, countResponse] = await Promise.all([
      stateRead,
      search,
      cardsRead,
      count,
    ])
    if (!isListOfDistinctIds(ids) || ids.length > limit) throw invalidResponse('Invalid contacts list.')
    const firstPosition = isWholeNumber(position) ? position : 'position' in start ? start.position : 0
    return {
      ids,
      cards: orderByIds(ids, objectsIn<StoredCard>(cardsResponse, 'Invalid contact details.')),
      // Without a total, a full page may be followed by another one.
      isLast: ids.length === 0 || (isWholeNumber(total) ? firstPosition + ids.length >= total : ids.length < limit),
      state: stateOf(stateResponse),
      total: isWholeNumber(total) ? total : null,
      isIncomplete: isWholeNumber(total) && isWholeNumber(countResponse?.total) && countResponse.total > total,
    }
  }

  /** Reads cards. Those that no longer exist are left out. */
  async readCards(ids: string[], properties: string[]): Promise<StoredCard[]> {
    if (ids.length === 0) return []
    const response = await this.call('ContactCard/get', { ids, properties })
    return orderByIds(ids, objectsIn<StoredCard>(response, 'Invalid contact details.'))
  }
}

export function listChanged(): Failure {
  return refreshRequired(LIST_CHANGED)
}

function stateOf({ state }: JsonObject): string {
  if (!isNonEmptyString(state)) throw invalidResponse('Contact state could not load.')
  return state
}

function isListOfDistinctIds(ids: unknown): ids is string[] {
  return Array.isArray(ids) && ids.every((id) => isNonEmptyString(id)) && new Set(ids).size === ids.length
}

function toAddressBookItem({ id, name, isDefault, isSubscribed, myRights }: JsonObject): AddressBookItem {
  const { mayRead, mayWrite, mayDelete } = objectOf(myRights)
  return {
    id: String(id),
    name: typeof name === 'string' ? name : '',
    isDefault: isDefault === true,
    isSubscribed: isSubscribed !== false,
    myRights: { mayRead: mayRead === true, mayWrite: mayWrite === true, mayDelete: mayDelete === true },
  }
}
