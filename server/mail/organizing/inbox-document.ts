import { isNonEmptyString, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { MAIL, METADATA } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { updateObject } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, revisionOf } from '../../lib/revision.ts'

const VERSION = 1

/** A document that is stored on the mail server, so that all devices of a user share it. */
export interface DocumentKind<Name extends string, Content> {
  /** The metadata key on the mail server. It must never change, or users lose what they have saved. */
  namespace: string
  /** The name of the content in the local API. */
  content: Name
  /** The fields of the stored document. */
  fields: string[]
  callId: string
  /** The prefix of its error codes, such as "TAG_CATALOG". */
  code: string
  /** Its name in messages, such as "tag definitions" in "Reload tag definitions before retrying." */
  name: string
  /**
   * Returns a form in which equal contents also have the same JSON text. Throws a failure with status 400 if the input
   * is invalid.
   */
  normalize: (content: unknown) => Content
  toStored: (content: Content) => JsonObject
  fromStored: (fields: JsonObject) => unknown
  invalid: () => Failure
}

type Document<Name extends string, Content> = Record<Name, Content | null> & { revision: string; unchanged?: true }

interface Snapshot<Content> {
  inboxId: string
  state: string
  content: Content | null
  revision: string
}

/** Whether the mail server can store private documents with the folders of an account. */
export function supportsPrivateDocuments(session: JmapDiscovery, accountId: unknown): boolean {
  const account = session.accounts.find(({ id }) => id === accountId)
  if (!account || !session.capabilities.includes(METADATA)) return false
  const metadata = session.accountCapabilities[account.id]?.[METADATA]
  const mailbox = isObject(metadata) && isObject(metadata.dataTypes) && metadata.dataTypes.Mailbox
  return isObject(mailbox) && mailbox.supportsPrivate === true && mailbox.supportsVendorNamespaces === true
}

/** Stores a document in the private metadata of the account's Inbox. Each save replaces the whole document. */
export abstract class InboxDocument<Name extends string, Content> {
  protected abstract readonly kind: DocumentKind<Name, Content>
  readonly #connection: JmapConnection
  readonly #accountId: unknown

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#connection = connection
    this.#accountId = accountId
  }

  async read(): Promise<Document<Name, Content>> {
    const accountId = this.#checkSupport()
    return this.#toDocument(await this.#snapshot(accountId))
  }

  async save(input: unknown): Promise<Document<Name, Content>> {
    const accountId = this.#checkSupport()
    this.#checkPermission(accountId)
    const { revision, content } = this.#parseAction(input)
    const previous = await this.#snapshot(accountId)
    // Checked before comparing revisions, so that a repeated save succeeds.
    if (isEqual(previous.content, content)) return { ...this.#toDocument(previous), unchanged: true }
    if (previous.revision !== revision) throw this.#changed()

    await this.#write(accountId, previous, content)
    const updated = await this.#snapshot(accountId)
    if (updated.inboxId !== previous.inboxId || !isEqual(updated.content, content)) throw this.#changed()
    return this.#toDocument(updated)
  }

  #checkSupport(): string {
    const { session } = this.#connection
    const account = session.accounts.find(({ id }) => id === this.#accountId)
    if (!account || !supportsPrivateDocuments(session, account.id))
      throw this.#unavailable(`This account does not support synced ${this.kind.name}.`)
    return account.id
  }

  #checkPermission(accountId: string): void {
    const { server, session } = this.#connection
    const readOnly = session.accounts.find(({ id }) => id === accountId)?.readOnly
    if (server.mailActions !== true || readOnly)
      throw new Failure(403, 'ACTIONS_DISABLED', 'Changes are disabled for this connection.')
  }

  #parseAction(input: unknown): { revision: string; content: Content | null } {
    const { content: name, normalize, invalid } = this.kind
    const isValid = isObject(input) && Object.keys(input).every((field) => field === name || field === 'revision')
    if (!isValid || !isRevision(input.revision)) throw invalid()
    // Normalized twice, since the result can be longer than the input, and has to be valid when it is read again.
    return { revision: input.revision, content: input[name] === null ? null : normalize(normalize(input[name])) }
  }

  async #snapshot(accountId: string): Promise<Snapshot<Content>> {
    const { name, namespace } = this.kind
    const { list, state } = await this.#readFolders(accountId, {
      properties: ['id', 'role', 'myRights', `privateMetadata/${namespace}`],
    })
    const inboxes = Array.isArray(list) ? list.filter((mailbox) => isObject(mailbox) && mailbox.role === 'inbox') : []
    const [inbox] = inboxes as JsonObject[]
    const isReadable = isObject(inbox?.myRights) && inbox.myRights.mayReadItems === true
    if (!inbox || inboxes.length > 1 || !isNonEmptyString(inbox.id) || !isReadable || !isNonEmptyString(state))
      throw this.#unavailable(`An accessible Inbox is required for synced ${name}.`)
    if (!isObject(inbox.privateMetadata)) throw this.#readFailed(`Private ${name} were not returned by the server.`)
    const content = this.#parseContent(inbox.privateMetadata[namespace])
    return { inboxId: inbox.id, state, content, revision: revisionOf([inbox.id, content]) }
  }

  #parseContent(document: unknown): Content | null {
    if (document === undefined || document === null) return null
    const { name, fields, fromStored, normalize } = this.kind
    const hasOnlyKnownFields =
      isObject(document) && Object.keys(document).every((field) => field === 'version' || fields.includes(field))
    if (!hasOnlyKnownFields || document.version !== VERSION)
      throw new Failure(409, this.#code('VERSION'), `These ${name} use an unsupported format.`)
    try {
      return normalize(fromStored(document))
    } catch {
      throw this.#readFailed(`The stored ${name} are invalid.`)
    }
  }

  async #readFolders(accountId: string, args: JsonObject): Promise<JsonObject> {
    const { callId, name } = this.kind
    const call = { method: 'Mailbox/get', accountId, args, using: [MAIL, METADATA], callId }
    const outcome = await callMethod(this.#connection, call)
    if (outcome.kind === 'response') return outcome.args
    throw this.#readFailed(
      outcome.kind === 'error' ? `The server could not read or save ${name}.` : `The server returned invalid ${name}.`,
    )
  }

  async #write(accountId: string, previous: Snapshot<Content>, content: Content | null): Promise<void> {
    const { name, namespace, toStored } = this.kind
    // The state changes with each new message. Only the document matters.
    const reread = async () => {
      const current = await this.#snapshot(accountId)
      return current.revision === previous.revision ? current.state : undefined
    }
    const document = content === null ? null : { version: VERSION, ...toStored(content) }
    const rejected = () => new Failure(403, this.#code('REJECTED'), `The server rejected this change to ${name}.`)
    await updateObject(
      this.#connection,
      { type: 'Mailbox', using: [MAIL, METADATA], accountId, state: previous.state, basis: { reread } },
      previous.inboxId,
      { [`privateMetadata/${namespace}`]: document },
      {
        changed: () => this.#changed(),
        noResponse: () =>
          new Failure(409, this.#code('UNCERTAIN'), `Saving could not be confirmed. Reload ${name} before retrying.`),
        rejected: ({ type }) => (type === 'stateMismatch' ? this.#changed() : rejected()),
        notListed: rejected,
      },
    )
  }

  #toDocument({ content, revision }: Snapshot<Content>): Document<Name, Content> {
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

  #readFailed(message: string): Failure {
    return new Failure(502, this.#code('FAILED'), message)
  }

  #code(kind: string): string {
    return `${this.kind.code}_${kind}`
  }
}

function isEqual(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other)
}
