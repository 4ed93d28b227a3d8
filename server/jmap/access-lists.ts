import type { ShareAction, ShareDetail, SharePeople, ShareResult, ShareRights } from '../../shared/accounts/sharing.ts'
import { isNonEmptyString, isObject, objectOf, trueKeys } from '../../shared/lib/json.ts'
import { escapePointer } from '../../shared/lib/json-pointer.ts'
import { exactRecord, nullable } from '../../shared/lib/record.ts'
import { Failure } from '../lib/failure.ts'
import { isRevision, revisionOf } from '../lib/revision.ts'
import type { JmapConnection } from './connection.ts'
import { callMethod } from './method-call.ts'
import { updateObject } from './object-write.ts'
import { isPrincipalId, parseSearchText, ShareDirectory, unknownPerson } from './share-directory.ts'

const MAX_ENTRIES = 200
const ACCESS_ERRORS = ['forbidden', 'accountReadOnly', 'accountNotFound']

export const isShareAction = exactRecord<ShareAction>({
  id: isPrincipalId,
  revision: isRevision,
  principalId: isPrincipalId,
  rights: nullable(isShareRights),
})

/** A type of object that its owner can share, and what error messages call it. */
export interface Shareable {
  /** The JMAP type. */
  type: 'Mailbox' | 'AddressBook'
  using: string[]
  /** Properties that users see in addition to the name. If one has changed, they have to review the access again. */
  properties: string[]
  /** The rights that can be granted, in the order in which they are shown. */
  rights: readonly string[]
  /** The right to see the object at all. */
  readRight: string
  /** Pairs of rights that mail servers store as one, so both must have the same value. */
  linked?: { pairs: [string, string][]; message: string }
  /**
   * Users can only grant rights that they have themselves. The result is checked, since some mail servers save fewer
   * rights.
   */
  strict?: true
  /** Part of the error codes, for example "MAILBOX". */
  code: string
  /** As in "for this folder". */
  name: string
  /** As in "Folder access changed." */
  title: string
}

/** Rights by principal id. */
export type AccessList = Map<string, ShareRights>

interface SharedObject {
  id: string
  name: string
  state: string
  revision: string
  rights: string[]
  ownRights: string[]
  access: AccessList
}

/** Shows and changes who else may use the folders or address books of an account. */
export class AccessLists {
  readonly #connection: JmapConnection
  readonly #accountId: string
  readonly #shareable: Shareable
  readonly #directory: ShareDirectory

  constructor(connection: JmapConnection, accountId: string, shareable: Shareable) {
    this.#connection = connection
    this.#accountId = accountId
    this.#shareable = shareable
    this.#directory = new ShareDirectory(connection, accountId, {
      code: `${shareable.code}_DIRECTORY`,
      unavailable: 'This connection does not provide a directory for sharing. Existing access can still be removed.',
      disabled: 'Your server does not allow looking up people. Existing access can still be managed.',
    })
  }

  async detail(id: unknown): Promise<ShareDetail> {
    const { isStalwart } = this.#connection
    const shared = await this.#read(id)
    const { people, notice } = await this.#directory.findKnown([...shared.access.keys()])
    return {
      id: shared.id,
      name: shared.name,
      revision: shared.revision,
      rights: shared.rights,
      directoryNotice: notice,
      entries: Array.from(shared.access, ([principal, rights]) => ({
        id: principal,
        rights,
        person: people.find((person) => person.id === principal) ?? unknownPerson(principal),
      })),
      // Stalwart only checks whether a user may add messages to a folder, not whether they may read where these come
      // from.
      ...(isStalwart && this.#shareable.type === 'Mailbox' && { addersReadAll: true }),
    }
  }

  /** Finds people to share with by a part of their name or address. */
  async search(id: unknown, query: unknown): Promise<SharePeople> {
    await this.#read(id)
    const text = parseSearchText(query)
    if (!text) throw this.#invalid()
    return this.#directory.search(text)
  }

  /** Grants, changes or removes one person's access. */
  async save(input: unknown): Promise<ShareResult> {
    const { id, revision, principalId: principal, rights } = this.#parseAction(input)
    const shared = await this.#read(id)
    if (rights) this.#checkRights(rights, shared.rights)

    const existing = shared.access.get(principal)
    const newRights = rights && { ...existing, ...rights }
    // This comes before the check of the revision, so that a repeated request succeeds.
    if (newRights ? existing && hasSameRights(existing, newRights) : !existing) return { id, unchanged: true }
    if (revision !== shared.revision) throw this.#changed()
    if (!existing && (await this.#directory.readCandidates([principal])).length === 0)
      throw this.#denied('This person is no longer available for sharing. Search again before saving.')

    const added = grantedRights(newRights).filter((right) => existing?.[right] !== true)
    if (this.#shareable.strict && !added.every((right) => shared.ownRights.includes(right)))
      throw this.#denied('You cannot grant a permission you do not hold.')

    const access = new Map(shared.access)
    if (newRights) access.set(principal, newRights)
    else access.delete(principal)
    await this.#write(shared, principal, newRights)
    if (!this.#shareable.strict) return { id }
    const saved = (await this.#read(id)).access
    // People who have left are removed together with the change (`updateObjects`).
    const expected = new Map([...access].filter(([person]) => person === principal || saved.has(person)))
    if (!isSameAccess(saved, expected))
      throw new Failure(
        409,
        `${this.#shareable.code}_SHARING_UNCERTAIN`,
        'Saved access differs from the reviewed change. Refresh before continuing.',
      )
    return { id }
  }

  async #read(id: unknown): Promise<SharedObject> {
    if (!isPrincipalId(id)) throw this.#invalid()
    const { type, properties, using, name, readRight, rights } = this.#shareable
    const outcome = await callMethod(this.#connection, {
      method: `${type}/get`,
      accountId: this.#accountId,
      args: { ids: [id], properties: ['id', 'name', ...properties, 'myRights', 'shareWith'] },
      using,
      callId: 'share',
    })
    if (outcome.kind === 'error' && ACCESS_ERRORS.includes(outcome.type)) throw this.#accessLost()
    if (outcome.kind !== 'response') throw this.#failed(`${this.#shareable.title} access could not be confirmed.`)

    const { list, state } = outcome.args
    if (!Array.isArray(list) || list.length > 1 || !isNonEmptyString(state))
      throw this.#failed(`The server returned invalid ${name} access.`)
    const object: unknown = list[0]
    if (!isObject(object) || object.id !== id) throw this.#changed()
    const myRights = objectOf(object.myRights)
    if (myRights[readRight] !== true || myRights.mayShare !== true)
      throw this.#denied(`You cannot manage sharing for this ${name}.`)
    const access = parseAccessList(object.shareWith)
    if (!access) throw this.#failed('The server returned an unsupported access list.')

    const reviewed = ['name', ...properties].map((property) => object[property] ?? null)
    return {
      id,
      name: String(object.name),
      state,
      revision: revisionOf([this.#accountId, id, ...reviewed, grantedRights(myRights), normalizedAccess(access)]),
      rights: rights.filter((right) => Object.hasOwn(myRights, right)),
      ownRights: grantedRights(myRights),
      access,
    }
  }

  /**
   * Mail servers may accept two simultaneous writes in spite of `ifInState`. So this only writes the entry of one
   * person, and can't restore access that somebody has just removed from another.
   */
  async #write({ id, state }: SharedObject, principal: string, rights: ShareRights | null): Promise<void> {
    const { type, using, code } = this.#shareable
    await updateObject(
      this.#connection,
      { type, using, accountId: this.#accountId, state },
      id,
      { [`shareWith/${escapePointer(principal)}`]: rights },
      {
        changed: () => this.#changed(),
        noResponse: () =>
          new Failure(
            409,
            `${code}_SHARING_UNCERTAIN`,
            'The change could not be confirmed. Retry the same action to check its result.',
          ),
        rejected: () =>
          new Failure(
            409,
            `${code}_SHARING_REJECTED`,
            'The server rejected this access change. Refresh and check your permissions.',
          ),
        methodError: (error) => (ACCESS_ERRORS.includes(error) ? this.#accessLost() : undefined),
      },
    )
  }

  #parseAction(input: unknown): ShareAction {
    if (!isShareAction(input)) throw this.#invalid()
    return input
  }

  /** There must be a value for each applicable right, and the same one for linked rights. */
  #checkRights(rights: ShareRights, applicable: string[]): void {
    const names = new Set(Object.keys(rights))
    if (names.symmetricDifference(new Set(applicable)).size > 0) throw this.#invalid()
    const { linked } = this.#shareable
    const isInconsistent = linked?.pairs.some(
      ([one, other]) => names.has(one) && names.has(other) && rights[one] !== rights[other],
    )
    if (isInconsistent) throw this.#invalid(linked?.message)
  }

  #invalid(message = 'Choose a person and review all access permissions.'): Failure {
    return new Failure(400, `INVALID_${this.#shareable.code}_SHARING`, message)
  }

  #changed(): Failure {
    const { code, title } = this.#shareable
    return new Failure(
      409,
      `${code}_SHARING_CHANGED`,
      `${title} access changed. Refresh and review before saving again.`,
    )
  }

  #denied(message: string): Failure {
    return new Failure(403, `${this.#shareable.code}_SHARING_PERMISSION`, message)
  }

  #accessLost(): Failure {
    return this.#denied(`You can no longer manage sharing for this ${this.#shareable.name}.`)
  }

  #failed(message: string): Failure {
    return new Failure(502, `${this.#shareable.code}_SHARING_FAILED`, message)
  }
}

/** Parses the `shareWith` property of an object. Returns undefined if it can't be edited safely. */
export function parseAccessList(shareWith: unknown): AccessList | undefined {
  if (shareWith === null || shareWith === undefined) return new Map()
  if (!isObject(shareWith)) return undefined
  const entries = Object.entries(shareWith)
  const valid =
    entries.length <= MAX_ENTRIES && entries.every(([id, rights]) => isPrincipalId(id) && isShareRights(rights))
  return valid ? new Map(entries as [string, ShareRights][]) : undefined
}

/** Brings an access list into a form that can be compared: a right that is false equals a missing one. */
export function normalizedAccess(access: AccessList): [string, string[]][] {
  return Array.from(access, ([id, rights]): [string, string[]] => [id, grantedRights(rights)]).sort(([a], [b]) =>
    a < b ? -1 : 1,
  )
}

function isSameAccess(one: AccessList, other: AccessList): boolean {
  return JSON.stringify(normalizedAccess(one)) === JSON.stringify(normalizedAccess(other))
}

export function hasSameRights(one: ShareRights, other: ShareRights): boolean {
  return grantedRights(one).join() === grantedRights(other).join()
}

export function grantedRights(rights: unknown): string[] {
  return trueKeys(rights).sort()
}

function isShareRights(value: unknown): value is ShareRights {
  return isObject(value) && Object.values(value).every((allowed) => typeof allowed === 'boolean')
}
