import type { SharePeople, SharePerson } from '../../shared/accounts/sharing.ts'
import { type JsonObject, line, object } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import { PRINCIPALS } from './capabilities.ts'
import type { JmapConnection } from './connection.ts'
import { batches } from './ids.ts'
import { callMethod } from './method-call.ts'

const LONGEST_ID = 1024
const MOST_AT_ONCE = 50
const MOST_FOUND = 20

interface DirectoryWords {
  /** "MAILBOX_DIRECTORY": what its error codes begin with. */
  code: string
  /** The connection has no directory. */
  unavailable: string
  /** The mail server keeps people from looking others up. */
  disabled: string
}

interface Directory {
  id: string
  /** The principal that the shared account belongs to, when the mail server says so. */
  owner: unknown
  /** The signed-in user's own principal. */
  current: string | null
}

/** The people and groups with whom something of an account can be shared. */
export class ShareDirectory {
  readonly #connection: JmapConnection
  readonly #accountId: string
  readonly #words: DirectoryWords

  constructor(connection: JmapConnection, accountId: string, words: DirectoryWords) {
    this.#connection = connection
    this.#accountId = accountId
    this.#words = words
  }

  /** The principals of these ids, without those that the directory does not know. */
  async people(ids: string[]): Promise<SharePerson[]> {
    const directory = this.#directory()
    const size = Math.min(this.#connection.session.batchSize, MOST_AT_ONCE)
    const people: SharePerson[] = []
    for (const batch of batches(ids, size)) {
      const { list } = await this.#call(directory, 'Principal/get', { ids: batch })
      const wanted = new Set<unknown>(batch)
      // Taking each id out once finds repeated and foreign ones alike.
      if (!Array.isArray(list) || !list.every((person) => object(person) && wanted.delete(person.id)))
        throw this.#failed('The server returned invalid people.')
      people.push(...list.map(sharePerson))
    }
    return people
  }

  /** The people and groups of these ids who may be given access. */
  async candidates(ids: string[]): Promise<SharePerson[]> {
    const { owner, current } = this.#directory()
    const people = await this.people(ids)
    return people.filter(
      ({ id, type }) => id !== owner && id !== current && (type === 'individual' || type === 'group'),
    )
  }

  async search(words: string): Promise<SharePeople> {
    const limit = Math.min(this.#connection.session.batchSize, MOST_FOUND)
    const { ids } = await this.#call(this.#directory(), 'Principal/query', {
      // Some servers take "name" and "email" for the whole address only.
      filter: { operator: 'OR', conditions: [{ name: words }, { email: words }, { text: words }] },
      limit,
    })
    if (!Array.isArray(ids) || ids.length > limit || !ids.every(principalId))
      throw this.#failed('The server returned invalid people.')
    return { items: await this.candidates(ids), more: ids.length === limit }
  }

  /** Those whom the directory names; where nobody can be looked up, the reason instead. */
  async named(ids: string[]): Promise<{ people: SharePerson[]; notice: string }> {
    try {
      return { people: await this.people(ids), notice: '' }
    } catch (error) {
      // That need not keep anybody from managing those listed.
      const isClosed =
        error instanceof Failure && [this.#code('UNAVAILABLE'), this.#code('DISABLED')].includes(error.code)
      if (isClosed) return { people: [], notice: error.message }
      throw error
    }
  }

  #directory(): Directory {
    const { capabilities, accountCapabilities, principalAccounts } = this.#connection.session
    const owner = accountCapabilities[this.#accountId]?.[`${PRINCIPALS}:owner`]
    const only = principalAccounts.length === 1 ? principalAccounts[0]?.id : undefined
    // Some servers offer the one directory in every account that the user can reach.
    const wanted = object(owner) ? owner.accountIdForPrincipal : (only ?? this.#accountId)
    const account = principalAccounts.find(({ id }) => id === wanted)
    if (!account || !capabilities.includes(PRINCIPALS))
      throw new Failure(403, this.#code('UNAVAILABLE'), this.#words.unavailable)
    return {
      id: account.id,
      owner: object(owner) ? owner.principalId : undefined,
      current: account.currentUserPrincipalId,
    }
  }

  async #call({ id }: Directory, method: string, args: JsonObject): Promise<JsonObject> {
    const call = { method, accountId: id, args, using: [PRINCIPALS], callId: 'people' }
    const outcome = await callMethod(this.#connection, call)
    if (outcome.kind === 'answer') return outcome.args
    if (outcome.kind === 'error' && outcome.type === 'forbidden')
      throw new Failure(403, this.#code('DISABLED'), this.#words.disabled)
    throw this.#failed('People could not load from this server.')
  }

  #failed(message: string): Failure {
    return new Failure(502, this.#code('FAILED'), message)
  }

  #code(kind: string): string {
    return `${this.#words.code}_${kind}`
  }
}

export function principalId(value: unknown): value is string {
  return line(value, LONGEST_ID)
}

/** The words of a people search without the space around them, or nothing when they are not fit for one. */
export function searchWords(value: unknown): string | undefined {
  if (!line(value, 200)) return undefined
  const words = value.trim()
  return words.length < 2 ? undefined : words
}

/** Stands for a principal that the directory does not name. */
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
