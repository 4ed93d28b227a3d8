import type { SharePeople, SharePerson } from '../../shared/accounts/sharing.ts'
import { isNonEmptyLine, isObject, type JsonObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import { PRINCIPALS } from './capabilities.ts'
import type { JmapConnection } from './connection.ts'
import { batches } from './ids.ts'
import { callMethod } from './method-call.ts'
import { withIndexedSpellings } from './stalwart-search.ts'

const MAX_ID_LENGTH = 1024
const BATCH_SIZE = 50
const MAX_RESULTS = 20

interface DirectoryMessages {
  /** The prefix of the error codes, for example "MAILBOX_DIRECTORY". */
  code: string
  /** The connection has no directory. */
  unavailable: string
  /** The mail server doesn't allow users to look up others. */
  disabled: string
}

interface Directory {
  id: string
  /** The principal that owns the account, if the mail server reports it. */
  owner: unknown
  /** The signed-in user's own principal. */
  current: string | null
}

/** The people and groups to whom an account's owner can give access (RFC 9670). */
export class ShareDirectory {
  readonly #connection: JmapConnection
  readonly #accountId: string
  readonly #messages: DirectoryMessages

  constructor(connection: JmapConnection, accountId: string, messages: DirectoryMessages) {
    this.#connection = connection
    this.#accountId = accountId
    this.#messages = messages
  }

  /** Reads principals by id. Unknown ids are skipped. */
  async people(ids: string[]): Promise<SharePerson[]> {
    const directory = this.#directory()
    const size = Math.min(this.#connection.session.batchSize, BATCH_SIZE)
    const people: SharePerson[] = []
    for (const batch of batches(ids, size)) {
      const { list } = await this.#call(directory, 'Principal/get', { ids: batch })
      const remainingIds = new Set<unknown>(batch)
      // `delete` returns false for an id that was not requested, and for one that occurs twice.
      if (!Array.isArray(list) || !list.every((person) => isObject(person) && remainingIds.delete(person.id)))
        throw this.#failed('The server returned invalid people.')
      people.push(...list.map(sharePerson))
    }
    return people
  }

  /**
   * Like `people`, without the owner, the current user and principals that can't be given access, such as rooms.
   */
  async readCandidates(ids: string[]): Promise<SharePerson[]> {
    const { owner, current } = this.#directory()
    const people = await this.people(ids)
    return people.filter(
      ({ id, type }) => id !== owner && id !== current && (type === 'individual' || type === 'group'),
    )
  }

  async search(text: string): Promise<SharePeople> {
    const { isStalwart, session } = this.#connection
    const limit = Math.min(session.batchSize, MAX_RESULTS)
    // Some servers compare "name" and "email" only with the whole address.
    const filter = { operator: 'OR', conditions: [{ name: text }, { email: text }, { text }] }
    const { ids } = await this.#call(this.#directory(), 'Principal/query', {
      filter: isStalwart ? withIndexedSpellings(filter) : filter,
      limit,
    })
    if (!Array.isArray(ids) || ids.length > limit || !ids.every(isPrincipalId))
      throw this.#failed('The server returned invalid people.')
    return { items: await this.readCandidates(ids), more: ids.length === limit }
  }

  /** Like `people`. If the directory can't be used, returns the reason as a notice instead of throwing it. */
  async findKnown(ids: string[]): Promise<{ people: SharePerson[]; notice: string }> {
    try {
      return { people: await this.people(ids), notice: '' }
    } catch (error) {
      // Existing access can be managed without the names.
      const isClosed =
        error instanceof Failure && [this.#code('UNAVAILABLE'), this.#code('DISABLED')].includes(error.code)
      if (isClosed) return { people: [], notice: error.message }
      throw error
    }
  }

  #directory(): Directory {
    const { capabilities, accountCapabilities, principalAccounts } = this.#connection.session
    const owner = accountCapabilities[this.#accountId]?.[`${PRINCIPALS}:owner`]
    const onlyId = principalAccounts.length === 1 ? principalAccounts[0]?.id : undefined
    // Some servers list the same directory in every account that the user can open.
    const directoryId = isObject(owner) ? owner.accountIdForPrincipal : (onlyId ?? this.#accountId)
    const account = principalAccounts.find(({ id }) => id === directoryId)
    if (!account || !capabilities.includes(PRINCIPALS))
      throw new Failure(403, this.#code('UNAVAILABLE'), this.#messages.unavailable)
    return {
      id: account.id,
      owner: isObject(owner) ? owner.principalId : undefined,
      current: account.currentUserPrincipalId,
    }
  }

  async #call({ id }: Directory, method: string, args: JsonObject): Promise<JsonObject> {
    const call = { method, accountId: id, args, using: [PRINCIPALS], callId: 'people' }
    const outcome = await callMethod(this.#connection, call)
    if (outcome.kind === 'response') return outcome.args
    if (outcome.kind === 'error' && outcome.type === 'forbidden')
      throw new Failure(403, this.#code('DISABLED'), this.#messages.disabled)
    throw this.#failed('People could not load from this server.')
  }

  #failed(message: string): Failure {
    return new Failure(502, this.#code('FAILED'), message)
  }

  #code(kind: string): string {
    return `${this.#messages.code}_${kind}`
  }
}

export function isPrincipalId(value: unknown): value is string {
  return isNonEmptyLine(value, MAX_ID_LENGTH)
}

/**
 * Returns the text of a people search without spaces around it and a dictated period after it. Returns undefined if it
 * is too short or otherwise invalid.
 */
export function parseSearchText(value: unknown): string | undefined {
  if (!isNonEmptyLine(value, 200)) return undefined
  const text = value.trim().replace(/[.,]+$/, '')
  return text.length < 2 ? undefined : text
}

/** A placeholder for a principal that isn't in the directory. */
export function unknownPerson(id: string): SharePerson {
  return { id, name: `Account ${id}`, email: '', type: 'unknown' }
}

function sharePerson({ id, name, email, type }: JsonObject): SharePerson {
  return {
    id: String(id),
    name: String(name || email || id).slice(0, 300),
    email: typeof email === 'string' ? email.slice(0, 320) : '',
    type: String(type || 'other').slice(0, 30),
  }
}
