import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { type Context, METADATA_EXTENSION } from '../protocol/context.ts'
import { setObjects } from '../protocol/set.ts'
import { may, visibleMailboxes } from '../store/access.ts'
import { type Account, MAILBOX_RIGHTS, type Mailbox, type MailboxRight } from '../store/account.ts'
import { noteShares } from '../store/share-notices.ts'
import { patchedShares } from '../store/sharing.ts'

const MOST_MAILBOXES = 250
const DEEPEST = 10
const LONGEST_NAME = 255
const FIXED_ROLES = ['inbox', 'trash', 'junk']
const ROLES = [...FIXED_ROLES, 'drafts', 'sent', 'archive', 'important', 'memos', 'scheduled', 'snoozed', 'shared']

export function setMailboxes(args: JsonObject, context: Context, account: Account): JsonObject {
  const writer = new MailboxWriter(account, context, args.onDestroyRemoveEmails === true)
  return setObjects(args, context, account, {
    type: 'Mailbox',
    create: (given) => ({ id: writer.create(given).id }),
    update: (id, patch) => writer.update(id, patch),
    destroy: (id) => writer.destroy(id),
  })
}

class MailboxWriter {
  readonly #account: Account
  readonly #context: Context
  readonly #removesEmails: boolean

  constructor(account: Account, context: Context, removesEmails: boolean) {
    this.#account = account
    this.#context = context
    this.#removesEmails = removesEmails
  }

  create(given: JsonObject): Mailbox {
    const { mailboxes } = this.#account
    const { user } = this.#context
    if (mailboxes.size >= MOST_MAILBOXES) throw new SetError('overQuota', 'Too many mailboxes.')
    const draft: Mailbox = {
      id: '',
      name: '',
      parentId: null,
      role: null,
      sortOrder: 0,
      subscribers: new Set(),
      shareWith: new Map(),
      privateMetadata: new Map(),
    }
    for (const [property, value] of Object.entries(given)) this.#apply(draft, property, value)
    if (draft.name === '') throw invalidProperties('A mailbox needs a name.', 'name')
    const parent = mailboxes.get(draft.parentId ?? '')
    if (parent) this.#permit(parent, 'mayCreateChild')
    else if (this.#account !== user) throw new SetError('forbidden', 'Only the owner adds top-level mailboxes.')
    this.#checkName(draft)
    // Who adds a folder to somebody else's must see it afterwards.
    if (this.#account !== user) draft.shareWith = new Map(parent!.shareWith)
    const mailbox = mailboxes.add({ ...draft, id: mailboxes.newId() })
    this.#noteShares(mailbox, new Map())
    return mailbox
  }

  update(id: string, patch: JsonObject): undefined {
    const mailbox = this.#find(id)
    const draft = { ...mailbox, subscribers: new Set(mailbox.subscribers) }
    for (const [property, value] of Object.entries(patch)) {
      const right = rightFor(property.split('/')[0]!)
      if (right) this.#permit(mailbox, right)
      this.#apply(draft, property, value)
    }
    if (draft.name !== mailbox.name) this.#checkName(draft)
    if (draft.parentId !== mailbox.parentId && draft.parentId !== null) {
      this.#permit(this.#find(draft.parentId), 'mayCreateChild')
    }
    const { shareWith } = mailbox
    Object.assign(mailbox, draft)
    this.#account.mailboxes.changed(id)
    this.#noteShares(mailbox, shareWith)
  }

  destroy(id: string): void {
    const { mailboxes, messages } = this.#account
    const mailbox = this.#find(id)
    this.#permit(mailbox, 'mayDelete')
    if (FIXED_ROLES.includes(mailbox.role ?? '')) throw new SetError('forbidden', 'This mailbox always exists.')
    if (mailboxes.all().some((other) => other.parentId === id)) {
      throw new SetError('mailboxHasChild', 'The mailbox has others in it.')
    }
    const held = [...messages.inOrder(id)]
    if (held.length > 0 && !this.#removesEmails) throw new SetError('mailboxHasEmail', 'The mailbox is not empty.')
    for (const message of held) {
      if (message.mailboxIds.size === 1) messages.remove(message)
      else messages.update(message, message.mailboxIds.difference(new Set([id])), message.keywords)
    }
    mailboxes.remove(id)
  }

  #noteShares({ id, shareWith }: Mailbox, before: Mailbox['shareWith']): void {
    const { store, user } = this.#context
    noteShares(store, user, { type: 'Mailbox', id, accountId: this.#account.id }, before, shareWith)
  }

  #find(id: string): Mailbox {
    const mailbox = visibleMailboxes(this.#account, this.#context.user).find((item) => item.id === id)
    if (!mailbox) throw new SetError('notFound', 'No such mailbox.')
    return mailbox
  }

  #permit(mailbox: Mailbox, right: MailboxRight): void {
    if (!may(this.#account, mailbox, this.#context.user, right)) {
      throw new SetError('forbidden', `You need the right ${right} for this mailbox.`)
    }
  }

  #apply(draft: Mailbox, path: string, value: unknown): void {
    const [property = '', ...steps] = path.split('/').map(unescapePointer)
    if (steps.length > 0 && property !== 'shareWith' && property !== 'privateMetadata') throw unknown(path)
    switch (property) {
      case 'name':
        draft.name = checkedName(value)
        return
      case 'parentId':
        draft.parentId = this.#checkedParent(draft, value)
        return
      case 'role':
        draft.role = this.#checkedRole(draft, value)
        return
      case 'sortOrder':
        if (!Number.isSafeInteger(value) || (value as number) < 0) throw invalidProperties('Not a number.', property)
        draft.sortOrder = value as number
        return
      case 'isSubscribed':
        if (value) draft.subscribers.add(this.#context.user.id)
        else draft.subscribers.delete(this.#context.user.id)
        return
      case 'shareWith':
        draft.shareWith = this.#checkedShares(draft, steps, value)
        return
      case 'privateMetadata':
        draft.privateMetadata = this.#checkedMetadata(draft, steps, value)
        return
      default:
        throw unknown(path)
    }
  }

  /** A folder meets itself too: "work" cannot become "Work". */
  #checkName({ name, parentId }: Mailbox): void {
    const twin = this.#account.mailboxes
      .all()
      .find((other) => other.parentId === parentId && sameName(other.name, name))
    if (twin) throw new SetError('alreadyExists', 'The name is taken.', { existingId: twin.id })
  }

  #checkedParent(draft: Mailbox, value: unknown): string | null {
    if (value === null) return null
    const { mailboxes } = this.#account
    let depth = 1
    for (let id = value as string | null; id !== null; id = mailboxes.get(id)!.parentId) {
      if (typeof id !== 'string' || !mailboxes.get(id)) throw invalidProperties('No such parent.', 'parentId')
      if (id === draft.id) throw invalidProperties('A mailbox cannot lie in itself.', 'parentId')
      if (++depth > DEEPEST) throw invalidProperties('Too deep.', 'parentId')
    }
    return value as string
  }

  #checkedRole(draft: Mailbox, value: unknown): string | null {
    if (FIXED_ROLES.includes(draft.role ?? '') && value !== draft.role) {
      throw invalidProperties('This mailbox keeps its role.', 'role')
    }
    if (value === null) return null
    const taken = this.#account.mailboxes.all().some((other) => other.id !== draft.id && other.role === value)
    if (typeof value !== 'string' || !ROLES.includes(value) || taken) {
      throw invalidProperties(taken ? 'The role is taken.' : 'Unknown role.', 'role')
    }
    return value
  }

  #checkedShares(draft: Mailbox, steps: string[], value: unknown): Mailbox['shareWith'] {
    // Both rights are one on this server: who writes one writes the other.
    const path = steps[1] === 'maySetKeywords' ? [steps[0]!, 'maySetSeen'] : steps
    const shares = patchedShares(draft.shareWith, path, value, MAILBOX_RIGHTS)
    for (const [id, rights] of shares) {
      if (!this.#context.store.account(id) || id === this.#account.id) {
        throw invalidProperties('No such account.', 'shareWith')
      }
      const marks = rights.maySetSeen || (path.length < 2 && rights.maySetKeywords)
      shares.set(id, { ...rights, maySetSeen: marks, maySetKeywords: marks })
    }
    return shares
  }

  /** Each user has metadata of the own, whole under one namespace. */
  #checkedMetadata(draft: Mailbox, steps: string[], value: unknown): Mailbox['privateMetadata'] {
    const [namespace, deeper] = steps
    if (!this.#context.using.has(METADATA_EXTENSION) || deeper !== undefined) throw unknown('privateMetadata')
    const { id } = this.#context.user
    const metadata = new Map(namespace === undefined ? [] : draft.privateMetadata.get(id))
    const given = namespace === undefined ? (value ?? {}) : { [namespace]: value }
    if (!isObject(given)) throw invalidProperties('Not a map of namespaces.', 'privateMetadata')
    for (const [name, content] of Object.entries(given)) {
      if (content === null) metadata.delete(name)
      else metadata.set(name, content)
    }
    return new Map([...draft.privateMetadata, [id, metadata]])
  }
}

const unknown = (path: string) => invalidProperties('This property cannot be set.', path)
const sameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

function rightFor(property: string): MailboxRight | undefined {
  if (property === 'shareWith') return 'mayShare'
  return property === 'isSubscribed' || property === 'privateMetadata' ? undefined : 'mayRename'
}

function checkedName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : ''
  if (name === '' || Buffer.byteLength(name) > LONGEST_NAME) throw invalidProperties('Not a fitting name.', 'name')
  return name
}
