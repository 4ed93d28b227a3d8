import type { ShareAction, ShareDetail, SharePeople, ShareResult, ShareRights } from '../../shared/accounts/sharing.ts'
import { object, text, trueKeys } from '../../shared/lib/json.ts'
import { pointer } from '../../shared/lib/json-pointer.ts'
import { exactRecord, nullable } from '../../shared/lib/record.ts'
import { Failure } from '../lib/failure.ts'
import { isRevision, revisionOf } from '../lib/revision.ts'
import type { JmapConnection } from './connection.ts'
import { callMethod } from './method-call.ts'
import { updateObject } from './object-write.ts'
import { principalId, ShareDirectory, searchWords, unknownPerson } from './share-directory.ts'

const MOST_ENTRIES = 200
const REFUSALS = ['forbidden', 'accountReadOnly', 'accountNotFound']

export const isShareAction = exactRecord<ShareAction>({
  id: principalId,
  revision: isRevision,
  principalId,
  rights: nullable(shareRights),
})

/** Something that its owner can share, and how its access is spoken of. */
export interface SharedKind {
  /** The JMAP type. */
  type: 'Mailbox' | 'AddressBook'
  using: string[]
  /** The properties beside its name that a review covers. */
  properties: string[]
  /** The rights that sharing edits, in the order to show them. */
  rights: readonly string[]
  /** The right without which nobody sees it. */
  readRight: string
  /** Rights that mail servers keep as one, so that both have to agree. */
  linked?: { pairs: [string, string][]; message: string }
  /** Nobody gives more than the own rights, and what was saved is read once more: some mail servers keep less of it. */
  strict?: true
  /** "MAILBOX": what the error codes are made of. */
  code: string
  /** "folder" in "for this folder". */
  name: string
  /** "Folder" in "Folder access changed." */
  title: string
}

/** Principal to what it may do. */
export type AccessList = Map<string, ShareRights>

interface Shared {
  id: string
  name: string
  state: string
  revision: string
  rights: string[]
  /** The user's own. */
  held: string[]
  access: AccessList
}

/** Who else may use the folders, or other things of one kind, of an account. */
export class AccessLists {
  readonly #connection: JmapConnection
  readonly #accountId: string
  readonly #kind: SharedKind
  readonly #directory: ShareDirectory

  constructor(connection: JmapConnection, accountId: string, kind: SharedKind) {
    this.#connection = connection
    this.#accountId = accountId
    this.#kind = kind
    this.#directory = new ShareDirectory(connection, accountId, {
      code: `${kind.code}_DIRECTORY`,
      unavailable: 'This connection does not provide a directory for sharing. Existing access can still be removed.',
      disabled: 'Your server does not allow looking up people. Existing access can still be managed.',
    })
  }

  async detail(id: unknown): Promise<ShareDetail> {
    const { legacyCalendarAlerts: isMainPeer } = this.#connection.session
    const shared = await this.#read(id)
    const { people, notice } = await this.#directory.named([...shared.access.keys()])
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
      // It asks whether a message may be added to the one folder, and not whether it may be taken from the other.
      ...(isMainPeer && this.#kind.type === 'Mailbox' && { addersReadAll: true }),
    }
  }

  /** Who could be added, by a part of the name or address. */
  async search(id: unknown, query: unknown): Promise<SharePeople> {
    await this.#read(id)
    const words = searchWords(query)
    if (!words) throw this.#invalid()
    return this.#directory.search(words)
  }

  /** Gives, changes or takes one person's rights. */
  async save(input: unknown): Promise<ShareResult> {
    const { id, revision, principalId: principal, rights } = this.#action(input)
    const shared = await this.#read(id)
    if (rights) this.#checkRights(rights, shared.rights)

    const existing = shared.access.get(principal)
    const wanted = rights && { ...existing, ...rights }
    // Before the comparison with what was reviewed, so that a repeated request finds its own result.
    if (wanted ? existing && sameRights(existing, wanted) : !existing) return { id, unchanged: true }
    if (revision !== shared.revision) throw this.#changed()
    if (!existing && (await this.#directory.candidates([principal])).length === 0)
      throw this.#denied('This person is no longer available for sharing. Search again before saving.')

    const added = granted(wanted).filter((right) => existing?.[right] !== true)
    if (this.#kind.strict && !added.every((right) => shared.held.includes(right)))
      throw this.#denied('You cannot grant a permission you do not hold.')

    const access = new Map(shared.access)
    if (wanted) access.set(principal, wanted)
    else access.delete(principal)
    await this.#write(shared, principal, wanted)
    if (this.#kind.strict && !isSameAccess((await this.#read(id)).access, access))
      throw new Failure(
        409,
        `${this.#kind.code}_SHARING_UNCERTAIN`,
        'Saved access differs from the reviewed change. Refresh before continuing.',
      )
    return { id }
  }

  async #read(id: unknown): Promise<Shared> {
    if (!principalId(id)) throw this.#invalid()
    const { type, properties, using, name, readRight, rights } = this.#kind
    const outcome = await callMethod(this.#connection, {
      method: `${type}/get`,
      accountId: this.#accountId,
      args: { ids: [id], properties: ['id', 'name', ...properties, 'myRights', 'shareWith'] },
      using,
      callId: 'share',
    })
    if (outcome.kind === 'error' && REFUSALS.includes(outcome.type)) throw this.#lost()
    if (outcome.kind !== 'answer') throw this.#failed(`${this.#kind.title} access could not be confirmed.`)

    const { list, state } = outcome.args
    if (!Array.isArray(list) || list.length > 1 || !text(state))
      throw this.#failed(`The server returned invalid ${name} access.`)
    const found: unknown = list[0]
    if (!object(found) || found.id !== id) throw this.#changed()
    const mine = object(found.myRights) ? found.myRights : {}
    if (mine[readRight] !== true || mine.mayShare !== true)
      throw this.#denied(`You cannot manage sharing for this ${name}.`)
    const access = accessList(found.shareWith)
    if (!access) throw this.#failed('The server returned an unsupported access list.')

    const shown = ['name', ...properties].map((property) => found[property] ?? null)
    return {
      id,
      name: String(found.name),
      state,
      revision: revisionOf([this.#accountId, id, ...shown, granted(mine), comparable(access)]),
      rights: rights.filter((right) => Object.hasOwn(mine, right)),
      held: granted(mine),
      access,
    }
  }

  /**
   * Of two who write at once, mail servers can let both through. As each writes one person alone, nobody gets back what the
   * other one has just taken away.
   */
  async #write({ id, state }: Shared, principal: string, rights: ShareRights | null): Promise<void> {
    const { type, using, code } = this.#kind
    await updateObject(
      this.#connection,
      { type, using, accountId: this.#accountId, state },
      id,
      { [`shareWith/${pointer(principal)}`]: rights },
      {
        changed: () => this.#changed(),
        lost: () =>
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
        refused: (error) => (REFUSALS.includes(error) ? this.#lost() : undefined),
      },
    )
  }

  #action(input: unknown): ShareAction {
    if (!isShareAction(input)) throw this.#invalid()
    return input
  }

  /** All rights that apply have to be decided, and linked ones alike. */
  #checkRights(rights: ShareRights, applicable: string[]): void {
    const given = new Set(Object.keys(rights))
    if (given.symmetricDifference(new Set(applicable)).size > 0) throw this.#invalid()
    const { linked } = this.#kind
    const torn = linked?.pairs.some(
      ([one, other]) => given.has(one) && given.has(other) && rights[one] !== rights[other],
    )
    if (torn) throw this.#invalid(linked?.message)
  }

  #invalid(message = 'Choose a person and review all access permissions.'): Failure {
    return new Failure(400, `INVALID_${this.#kind.code}_SHARING`, message)
  }

  #changed(): Failure {
    const { code, title } = this.#kind
    return new Failure(
      409,
      `${code}_SHARING_CHANGED`,
      `${title} access changed. Refresh and review before saving again.`,
    )
  }

  #denied(message: string): Failure {
    return new Failure(403, `${this.#kind.code}_SHARING_PERMISSION`, message)
  }

  #lost(): Failure {
    return this.#denied(`You can no longer manage sharing for this ${this.#kind.name}.`)
  }

  #failed(message: string): Failure {
    return new Failure(502, `${this.#kind.code}_SHARING_FAILED`, message)
  }
}

/** The access list of a shared object; nothing when it is none that can be edited safely. */
export function accessList(shareWith: unknown): AccessList | undefined {
  if (shareWith === null || shareWith === undefined) return new Map()
  if (!object(shareWith)) return undefined
  const entries = Object.entries(shareWith)
  const valid =
    entries.length <= MOST_ENTRIES && entries.every(([id, rights]) => principalId(id) && shareRights(rights))
  return valid ? new Map(entries as [string, ShareRights][]) : undefined
}

/** An access list in a form that is equal for equal access: absent and refused rights are alike. */
export function comparable(access: AccessList): [string, string[]][] {
  return Array.from(access, ([id, rights]): [string, string[]] => [id, granted(rights)]).sort(([a], [b]) =>
    a < b ? -1 : 1,
  )
}

function isSameAccess(one: AccessList, other: AccessList): boolean {
  return JSON.stringify(comparable(one)) === JSON.stringify(comparable(other))
}

export function sameRights(one: ShareRights, other: ShareRights): boolean {
  return granted(one).join() === granted(other).join()
}

export function granted(rights: unknown): string[] {
  return trueKeys(rights).sort()
}

function shareRights(value: unknown): value is ShareRights {
  return object(value) && Object.values(value).every((allowed) => typeof allowed === 'boolean')
}
