import { token } from '../http/tokens.ts'
import { ExpiringCache } from '../lib/expiring-cache.ts'
import { emailId, type Place, parseEmailId } from './ids.ts'

/** In characters. Enough for some 100,000 moved messages. */
const MAX_SIZE = 5_000_000
const MAX_CHANGES = 8

/**
 * The id of a message never changes (RFC 8621, section 4.1.1), but the bridge's ids contain a place. So a message keeps
 * the id of its first place when it is moved or its folder is renamed, and this remembers where it is now. All accounts
 * share it, because they are closed while their users are away.
 */
export class MovedMessages {
  /** Changes with each restart. Then the ids change, so clients have to load their lists again. */
  readonly version = token()
  /** Of messages, by the ids of their places. */
  readonly #moves = new Changes()
  /** Of folders, by their UIDVALIDITY and path, since another folder can get the old path. */
  readonly #renames = new Changes()

  recordMove(accountId: string, from: Place, to: Place): void {
    const name = (place: Place) => `${accountId} ${emailId(this.#withFirstPath(accountId, place))}`
    this.#moves.record(name(from), name(to))
  }

  recordRename(accountId: string, uidValidity: number | undefined, from: string, to: string): void {
    const name = (path: string) => `${accountId} ${uidValidity} ${path}`
    this.#renames.record(name(from), name(to))
  }

  /**
   * Called for each folder that exists. If it has the old path of a renamed one, that leads to it from now on: another
   * program has renamed the folder back, or created a new one. Some servers use the same UIDVALIDITY for all folders.
   */
  recordFolder(accountId: string, uidValidity: number | undefined, path: string): void {
    this.#renames.forget(`${accountId} ${uidValidity} ${path}`)
  }

  /** Whether the message in a place was moved there. */
  wasMoved(accountId: string, place: Place): boolean {
    return this.idOf(accountId, place) !== emailId(this.#withFirstPath(accountId, place))
  }

  /** Returns the id of the message in a place. */
  idOf(accountId: string, place: Place): string {
    const prefix = `${accountId} `
    return this.#moves.first(prefix + emailId(this.#withFirstPath(accountId, place))).slice(prefix.length)
  }

  /** Returns the current place of a message. Undefined if the id is invalid. */
  placeOf(accountId: string, id: string): Place | undefined {
    const prefix = `${accountId} `
    const place = parseEmailId(this.#moves.current(prefix + id).slice(prefix.length))
    return place && this.#withPath(accountId, place, (name) => this.#renames.current(name))
  }

  #withFirstPath(accountId: string, place: Place): Place {
    return this.#withPath(accountId, place, (name) => this.#renames.first(name))
  }

  #withPath(accountId: string, place: Place, find: (name: string) => string): Place {
    const prefix = `${accountId} ${place.uidValidity} `
    return { ...place, path: find(prefix + place.path).slice(prefix.length) }
  }
}

/** Finds the first and the current name of what has changed its name. */
class Changes {
  readonly #next = new ExpiringCache<string>({ maxSize: MAX_SIZE, sizeOf: ({ length }) => length })
  readonly #first = new ExpiringCache<string>({ maxSize: MAX_SIZE, sizeOf: ({ length }) => length })

  record(from: string, to: string): void {
    const first = this.first(from)
    for (const old of [first, from]) this.#next.set(old, to)
    this.#first.set(to, first)
  }

  /** Forgets to which other name this one has changed. */
  forget(name: string): void {
    this.#next.delete(name)
  }

  first(name: string): string {
    const first = this.#first.get(name)
    return first !== undefined && this.current(first) === name ? first : name
  }

  current(name: string): string {
    let current = name
    for (let changes = 0; changes < MAX_CHANGES; changes++) current = this.#next.get(current) ?? current
    return current
  }
}
