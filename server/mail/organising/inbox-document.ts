/*
 * Stores small per-user documents on the mail server, as private metadata of the Inbox, so that
 * all devices see the same. A subclass describes its document in a DocumentKind; reading, saving
 * and error codes are shared here. A save takes a snapshot, compares content and revision, writes,
 * and takes a second snapshot to confirm the result. Two marks guard it: the revision covers the
 * document alone, while the state covers all folders and makes the write conditional.
 */
import { type JsonObject, isObject, isNonEmptyString } from '../../../shared/lib/json.ts'
import { MAIL, METADATA } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { updateObject } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, revisionOf } from '../../lib/revision.ts'

const VERSION = 1

/** A document that is kept on the mail server for all devices of a user. */
export interface DocumentKind<Name extends string, Content> {
  /** Where the mail server keeps it: never changes, or what people have stored is lost to them. */
  namespace: string
  /** What the local API calls its content. */
  content: Name
  /** The fields that it is stored in. */
  fields: string[]
  callId: string
  /** "TAG_CATALOG": what its error codes are made of. */
  code: string
  /** "tag definitions" in "Reload tag definitions before retrying." */
  name: string
  /** Gives the one form in which equal content is equal text, or throws a 400. */
  canonical: (content: unknown) => Content
  /**
   * Gives the fields as they are stored; the version is added on writing.
   */
  stored: (content: Content) => JsonObject
  /**
   * The way back from stored fields to what canonical accepts. The result is unknown because
   * stored data is checked again like input.
   */
  restored: (fields: JsonObject) => unknown
  invalid: () => Failure
}

type Document<Name extends string, Content> = Record<Name, Content | null> & { revision: string; unchanged?: true }

/**
 * The Inbox and its document as they were at one moment. Content is null when nothing is stored.
 */
interface Snapshot<Content> {
  inboxId: string
  state: string
  content: Content | null
  revision: string
}

/** Whether the mail server keeps private documents with the folders of an account. */
export function keepsPrivateDocuments(session: JmapDiscovery, accountId: unknown): boolean {
  const account = session.accounts.find(({ id }) => id === accountId)
  if (!account || !session.capabilities.includes(METADATA)) return false
  const metadata = session.accountCapabilities[account.id]?.[METADATA]
  const mailbox = isObject(metadata) && isObject(metadata.dataTypes) && metadata.dataTypes.Mailbox
  return isObject(mailbox) && mailbox.supportsPrivate === true && mailbox.supportsVendorNamespaces === true
}

/** Keeps a document in the private metadata of the account's Inbox, replaced whole by each save. */
export abstract class InboxDocument<Name extends string, Content> {
  /**
   * Set by the subclass after this constructor has run, so the constructor must not read it.
   */
  protected abstract readonly kind: DocumentKind<Name, Content>
  readonly #connection: JmapConnection
  readonly #accountId: unknown

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#connection = connection
    this.#accountId = accountId
  }

  async read(): Promise<Document<Name, Content>> {
    const accountId = this.#supported()
    return this.#answer(await this.#snapshot(accountId))
  }

  /**
   * Replaces the document, or removes it when the content is null. The caller passes the revision
   * it last read, so that a change from another device is not overwritten unseen.
   */
  async save(input: unknown): Promise<Document<Name, Content>> {
    const accountId = this.#supported()
    this.#writable(accountId)
    const { revision, content } = this.#action(input)
    const before = await this.#snapshot(accountId)
    // Before the comparison of revisions, so that a repeated save finds its own result.
    if (same(before.content, content)) return { ...this.#answer(before), unchanged: true }
    if (before.revision !== revision) throw this.#changed()

    await this.#write(accountId, before, content)
    const after = await this.#snapshot(accountId)
    // Reads back what is stored now. If another device saved right after, or another folder became
    // the Inbox, the caller is told instead of getting an answer that no longer holds.
    if (after.inboxId !== before.inboxId || !same(after.content, content)) throw this.#changed()
    return this.#answer(after)
  }

  #supported(): string {
    const { session } = this.#connection
    const account = session.accounts.find(({ id }) => id === this.#accountId)
    if (!account || !keepsPrivateDocuments(session, account.id))
      throw this.#unavailable(`This account does not support synced ${this.kind.name}.`)
    return account.id
  }

  /**
   * Checked for saves only: a read-only connection may still read its documents.
   */
  #writable(accountId: string): void {
    const { server, session } = this.#connection
    const readOnly = session.accounts.find(({ id }) => id === accountId)?.readOnly
    if (server.mailActions !== true || readOnly)
      throw new Failure(403, 'ACTIONS_DISABLED', 'Changes are disabled for this connection.')
  }

  #action(input: unknown): { revision: string; content: Content | null } {
    const { content: name, canonical, invalid } = this.kind
    // An unknown field is refused rather than dropped, so nothing a caller sends is lost without a
    // word.
    const valid = isObject(input) && Object.keys(input).every((field) => field === name || field === 'revision')
    if (!valid || !isRevision(input.revision)) throw invalid()
    // Twice, since the canonical form can be longer than what was typed, and has to pass when it is read again.
    return { revision: input.revision, content: input[name] === null ? null : canonical(canonical(input[name])) }
  }

  async #snapshot(accountId: string): Promise<Snapshot<Content>> {
    const { name, namespace } = this.kind
    const { list, state } = await this.#get(accountId, {
      properties: ['id', 'role', 'myRights', `privateMetadata/${namespace}`],
    })
    const inboxes = Array.isArray(list) ? list.filter((mailbox) => isObject(mailbox) && mailbox.role === 'inbox') : []
    const [inbox] = inboxes as JsonObject[]
    const readable = isObject(inbox?.myRights) && inbox.myRights.mayReadItems === true
    // Exactly one Inbox that the user may read, with id and state, is needed. With two there would
    // be no telling which one holds the document.
    if (!inbox || inboxes.length > 1 || !isNonEmptyString(inbox.id) || !readable || !isNonEmptyString(state))
      throw this.#unavailable(`An accessible Inbox is required for synced ${name}.`)
    if (!isObject(inbox.privateMetadata)) throw this.#failed(`Private ${name} were not returned by the server.`)
    const content = this.#content(inbox.privateMetadata[namespace])
    // The Inbox id goes into the revision, so a revision from one Inbox does not fit another, even
    // with equal content. An absent document has a revision too, which makes a first save
    // possible.
    return { inboxId: inbox.id, state, content, revision: revisionOf([inbox.id, content]) }
  }

  #content(document: unknown): Content | null {
    if (document === undefined || document === null) return null
    const { name, fields, restored, canonical } = this.kind
    // An extra field counts as another format, just like another version: saving over it would
    // lose what this code does not know.
    const known =
      isObject(document) && Object.keys(document).every((field) => field === 'version' || fields.includes(field))
    if (!known || document.version !== VERSION)
      throw new Failure(409, this.#code('VERSION'), `These ${name} use an unsupported format.`)
    try {
      return canonical(restored(document))
    } catch {
      // The check throws a 400, which would blame the user's input. Here the stored data is at
      // fault, so it becomes a 502.
      throw this.#failed(`The stored ${name} are invalid.`)
    }
  }

  async #get(accountId: string, args: JsonObject): Promise<JsonObject> {
    const { callId, name } = this.kind
    const call = { method: 'Mailbox/get', accountId, args, using: [MAIL, METADATA], callId }
    const outcome = await callMethod(this.#connection, call)
    if (outcome.kind === 'response') return outcome.args
    throw this.#failed(
      outcome.kind === 'error' ? `The server could not read or save ${name}.` : `The server returned invalid ${name}.`,
    )
  }

  async #write(accountId: string, before: Snapshot<Content>, content: Content | null): Promise<void> {
    const { name, namespace, stored } = this.kind
    // An Inbox changes with each message; what matters is the document in it.
    const reread = async () => {
      const now = await this.#snapshot(accountId)
      // A new message changes the state but not the revision, so the write may go on with the new
      // state. If the document itself differs, undefined says that this save is out of date.
      return now.revision === before.revision ? now.state : undefined
    }
    // In a JMAP update null removes the entry. The path names one namespace, so other metadata of
    // the Inbox stays as it is.
    const document = content === null ? null : { version: VERSION, ...stored(content) }
    const rejected = () => new Failure(403, this.#code('REJECTED'), `The server rejected this change to ${name}.`)
    await updateObject(
      this.#connection,
      { type: 'Mailbox', using: [MAIL, METADATA], accountId, state: before.state, basis: { reread } },
      before.inboxId,
      { [`privateMetadata/${namespace}`]: document },
      {
        changed: () => this.#changed(),
        noResponse: () =>
          new Failure(409, this.#code('UNCERTAIN'), `Saving could not be confirmed. Reload ${name} before retrying.`),
        // A state mismatch means that others were faster, not that the change is forbidden, so the
        // user is asked to reload.
        rejected: ({ type }) => (type === 'stateMismatch' ? this.#changed() : rejected()),
        notListed: rejected,
      },
    )
  }

  /**
   * The content goes under the name its kind gives it, such as "rules". The cast is needed because
   * TypeScript can't follow a computed key of a generic type.
   */
  #answer({ content, revision }: Snapshot<Content>): Document<Name, Content> {
    return { [this.kind.content]: content, revision } as Document<Name, Content>
  }

  #changed(): Failure {
    const { name } = this.kind
    const title = name.charAt(0).toUpperCase() + name.slice(1)
    return new Failure(409, this.#code('CHANGED'), `${title} changed on another device. Reload before saving.`)
  }

  #unavailable(message: string): Failure {
    return new Failure(403, this.#code('UNAVAILABLE'), message)
  }

  #failed(message: string): Failure {
    return new Failure(502, this.#code('FAILED'), message)
  }

  #code(kind: string): string {
    return `${this.kind.code}_${kind}`
  }
}

/**
 * Compares as text, so the order of fields and entries counts. That works because both sides come
 * from canonical, or are null.
 */
function same(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other)
}
