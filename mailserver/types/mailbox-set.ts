/*
 * Creates, updates and destroys the mailboxes of an account on behalf of a user, who may be its
 * owner or a sharee. setMailboxes makes one MailboxWriter per call and lets setObjects call it for
 * each object. Creation and update both fill a draft through #setProperty, check it and only then
 * touch the store, so a refused change leaves the mailbox as it was. Rights are checked for the
 * acting user, while names, roles and nesting are checked against the whole account.
 */
import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { type Context, METADATA_EXTENSION } from '../protocol/context.ts'
import { setObjects } from '../protocol/set.ts'
import { type Account, MAILBOX_RIGHTS, type Mailbox, type MailboxRight } from '../store/account.ts'
import { hasRight, visibleMailboxes } from '../store/mailbox-access.ts'
import { notifySharees } from '../store/share-notifications.ts'
import { checkSharees, patchShares } from '../store/sharing.ts'

const MAX_MAILBOXES = 250
const MAX_DEPTH = 10
const MAX_NAME_LENGTH = 255
/**
 * Folders with these roles can't be destroyed or given another role.
 */
const FIXED_ROLES = ['inbox', 'trash', 'junk']
const ROLES = [...FIXED_ROLES, 'drafts', 'sent', 'archive', 'important', 'memos', 'scheduled', 'snoozed', 'shared']

export function setMailboxes(args: JsonObject, context: Context, account: Account): JsonObject {
  const writer = new MailboxWriter(account, context, args.onDestroyRemoveEmails === true)
  return setObjects(args, context, account, {
    type: 'Mailbox',
    create: (properties) => ({ id: writer.create(properties).id }),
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

  create(properties: JsonObject): Mailbox {
    const { mailboxes } = this.#account
    const { user } = this.#context
    if (mailboxes.size >= MAX_MAILBOXES) throw new SetError('overQuota', 'Too many mailboxes.')
    // The empty id marks a folder that isn't stored yet. In #parseRole it equals no stored id, so
    // any mailbox that holds the role blocks it.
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
    for (const [property, value] of Object.entries(properties)) this.#setProperty(draft, property, value)
    checkSharees(draft.shareWith, this.#context.store, this.#account.id)
    // parseName refuses empty names, so the name is empty here only if none was given.
    if (draft.name === '') throw invalidProperties('A mailbox needs a name.', 'name')
    const parent = mailboxes.get(draft.parentId ?? '')
    // #parseParent has already refused unknown parents, so no parent here means top level, which
    // is left to the owner.
    if (parent) this.#requireRight(parent, 'mayCreateChild')
    else if (this.#account !== user) throw new SetError('forbidden', 'Only the owner adds top-level mailboxes.')
    this.#checkName(draft)
    // On Stalwart, sharees can't see a folder that they have added unless they also share it with themselves.
    if (this.#account !== user && this.#context.isStandard) draft.shareWith = new Map(parent!.shareWith)
    const mailbox = mailboxes.add({ ...draft, id: mailboxes.newId() })
    // The empty map says that nobody had access before.
    this.#notifySharees(mailbox, new Map())
    return mailbox
  }

  update(id: string, patch: JsonObject): undefined {
    const mailbox = this.#find(id)
    // The subscribers are copied because #setProperty changes that set in place. The other maps
    // can be shared with the stored mailbox because a change puts a new map into the draft.
    const draft = { ...mailbox, subscribers: new Set(mailbox.subscribers) }
    for (const [property, value] of Object.entries(patch)) {
      // A path such as "shareWith/u1/mayRename" needs the right for its first part. Rights are
      // looked up on the stored mailbox, so a patch can't influence its own checks by changing the
      // shares first.
      const right = requiredRight(property.split('/')[0]!)
      if (right) this.#requireRight(mailbox, right)
      this.#setProperty(draft, property, value)
    }
    // Without a change to the shares, the draft still holds the very same map, and the check is
    // skipped.
    if (draft.shareWith !== mailbox.shareWith) checkSharees(draft.shareWith, this.#context.store, this.#account.id)
    if (draft.name !== mailbox.name) this.#checkName(draft)
    if (draft.parentId !== mailbox.parentId && draft.parentId !== null) {
      // #parseParent accepts any existing folder of the account. #find narrows that to those the
      // user can see, so a hidden one is reported as not found.
      this.#requireRight(this.#find(draft.parentId), 'mayCreateChild')
    }
    // Must be read before the assignment, which replaces the old shares that the notification is
    // compared with.
    const { shareWith } = mailbox
    Object.assign(mailbox, draft)
    this.#account.mailboxes.recordUpdate(id)
    this.#notifySharees(mailbox, shareWith)
  }

  /**
   * All checks come before the first message is touched, so a refused call removes no mail.
   */
  destroy(id: string): void {
    const { mailboxes, messages } = this.#account
    const mailbox = this.#find(id)
    this.#requireRight(mailbox, 'mayDelete')
    if (FIXED_ROLES.includes(mailbox.role ?? '')) throw new SetError('forbidden', 'This mailbox always exists.')
    // Looks at the whole account, so subfolders that the user can't see also prevent the removal.
    if (mailboxes.all().some((other) => other.parentId === id)) {
      throw new SetError('mailboxHasChild', 'The mailbox has subfolders.')
    }
    // Copied into an array because the loop below changes the folder's messages while going
    // through them.
    const containedMessages = [...messages.inOrder(id)]
    if (containedMessages.length > 0 && !this.#removesEmails)
      throw new SetError('mailboxHasEmail', 'The mailbox is not empty.')
    for (const message of containedMessages) {
      // A message is removed only if this is its last folder. One in folders "a" and "b" merely
      // leaves "a" when "a" is destroyed, and keeps its keywords.
      if (message.mailboxIds.size === 1) messages.remove(message)
      else messages.update(message, message.mailboxIds.difference(new Set([id])), message.keywords)
    }
    mailboxes.remove(id)
  }

  #notifySharees({ id, shareWith }: Mailbox, before: Mailbox['shareWith']): void {
    const { store, user } = this.#context
    notifySharees(store, user, { type: 'Mailbox', id, accountId: this.#account.id }, before, shareWith)
  }

  /**
   * Searches only what the user can see, so a hidden mailbox gives the same error as a missing
   * one.
   */
  #find(id: string): Mailbox {
    const mailbox = visibleMailboxes(this.#account, this.#context.user).find((item) => item.id === id)
    if (!mailbox) throw new SetError('notFound', 'No such mailbox.')
    return mailbox
  }

  #requireRight(mailbox: Mailbox, right: MailboxRight): void {
    if (!hasRight(this.#account, mailbox, this.#context.user, right)) {
      throw new SetError('forbidden', `You need the right ${right} for this mailbox.`)
    }
  }

  #setProperty(draft: Mailbox, path: string, value: unknown): void {
    // Splitting comes before unescaping, so an escaped slash stays inside its step:
    // "shareWith/a~1b" gives the steps "shareWith" and "a/b".
    const [property = '', ...steps] = path.split('/').map(unescapePointer)
    if (steps.length > 0 && property !== 'shareWith' && property !== 'privateMetadata') throw cannotSet(path)
    switch (property) {
      case 'name':
        draft.name = parseName(value)
        return
      case 'parentId':
        draft.parentId = this.#parseParent(draft, value)
        return
      case 'role':
        draft.role = this.#parseRole(draft, value)
        return
      case 'sortOrder':
        if (!Number.isSafeInteger(value) || (value as number) < 0) throw invalidProperties('Not a number.', property)
        draft.sortOrder = value as number
        return
      case 'isSubscribed':
        // Affects the acting user alone; the subscriptions of others stay.
        if (value) draft.subscribers.add(this.#context.user.id)
        else draft.subscribers.delete(this.#context.user.id)
        return
      case 'shareWith':
        draft.shareWith = this.#parseShares(draft, steps, value)
        return
      case 'privateMetadata':
        draft.privateMetadata = this.#parseMetadata(draft, steps, value)
        return
      default:
        throw cannotSet(path)
    }
  }

  /** Throws if the name is taken. The folder itself counts as well, so "work" can't become "Work". */
  #checkName({ name, parentId }: Mailbox): void {
    const existing = this.#account.mailboxes
      .all()
      .find((other) => other.parentId === parentId && isSameName(other.name, name))
    if (existing) throw new SetError('alreadyExists', 'The name is taken.', { existingId: existing.id })
  }

  /**
   * Walks from the new parent up to the top. This checks that the parent exists, keeps a folder
   * from being moved into itself or its own descendants, and limits the depth.
   */
  #parseParent(draft: Mailbox, value: unknown): string | null {
    if (value === null) return null
    const { mailboxes } = this.#account
    // Counts the folder itself, then adds one for each ancestor. Below a parent on level 9 it
    // reaches 10 and is accepted; below one on level 10 it reaches 11 and is refused.
    let depth = 1
    for (let id = value as string | null; id !== null; id = mailboxes.get(id)!.parentId) {
      if (typeof id !== 'string' || !mailboxes.get(id)) throw invalidProperties('No such parent.', 'parentId')
      if (id === draft.id) throw invalidProperties("A mailbox can't contain itself.", 'parentId')
      if (++depth > MAX_DEPTH) throw invalidProperties('Too many nested mailboxes.', 'parentId')
    }
    return value as string
  }

  #parseRole(draft: Mailbox, value: unknown): string | null {
    // Setting a fixed role to its present value is allowed, so a client may send the property
    // unchanged.
    if (FIXED_ROLES.includes(draft.role ?? '') && value !== draft.role) {
      throw invalidProperties('This mailbox keeps its role.', 'role')
    }
    if (value === null) return null
    // A role belongs to at most one mailbox of the account. The folder itself is left out so that
    // it can keep its own.
    const isTaken = this.#account.mailboxes.all().some((other) => other.id !== draft.id && other.role === value)
    if (typeof value !== 'string' || !ROLES.includes(value) || isTaken) {
      throw invalidProperties(isTaken ? 'The role is taken.' : 'Unknown role.', 'role')
    }
    return value
  }

  #parseShares(draft: Mailbox, steps: string[], value: unknown): Mailbox['shareWith'] {
    // Stalwart stores these two rights as one, so setting one also sets the other.
    const path = steps[1] === 'maySetKeywords' ? [steps[0]!, 'maySetSeen'] : steps
    const shares = patchShares(draft.shareWith, path, value, MAILBOX_RIGHTS)
    for (const [id, rights] of shares) {
      // If a whole entry or map is written, either right grants both. If a single right is
      // patched, maySetSeen alone decides, as the other still has its old value: with both true,
      // setting maySetKeywords to false changes maySetSeen, and the old true must not win.
      const maySetAny = rights.maySetSeen || (path.length < 2 && rights.maySetKeywords)
      shares.set(id, { ...rights, maySetSeen: maySetAny, maySetKeywords: maySetAny })
    }
    return shares
  }

  /** Each user has their own metadata. It is written as a whole for each namespace. */
  #parseMetadata(draft: Mailbox, steps: string[], value: unknown): Mailbox['privateMetadata'] {
    const [namespace, deeper] = steps
    if (!this.#context.using.has(METADATA_EXTENSION) || deeper !== undefined) throw cannotSet('privateMetadata')
    const { id } = this.#context.user
    // Without a namespace in the path, the user's map starts empty and is replaced. Otherwise it
    // starts as a copy, and one entry changes. From { a: 1, b: 2 }, writing null to
    // "privateMetadata/a" leaves { b: 2 }, whereas writing { c: 3 } to "privateMetadata" leaves
    // only c.
    const metadata = new Map(namespace === undefined ? [] : draft.privateMetadata.get(id))
    const namespaces = namespace === undefined ? (value ?? {}) : { [namespace]: value }
    if (!isObject(namespaces)) throw invalidProperties('Not a map of namespaces.', 'privateMetadata')
    for (const [name, content] of Object.entries(namespaces)) {
      if (content === null) metadata.delete(name)
      else metadata.set(name, content)
    }
    // The later entry replaces the user's old one, and the metadata of other users is carried
    // over.
    return new Map([...draft.privateMetadata, [id, metadata]])
  }
}

const cannotSet = (path: string) => invalidProperties('This property cannot be set.', path)
const isSameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

/**
 * Subscriptions and metadata belong to each user, so they need no right. Everything else,
 * including moves, roles and unknown names, falls under mayRename.
 */
function requiredRight(property: string): MailboxRight | undefined {
  if (property === 'shareWith') return 'mayShare'
  return property === 'isSubscribed' || property === 'privateMetadata' ? undefined : 'mayRename'
}

function parseName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : ''
  // The limit applies to UTF-8 bytes after trimming: 127 two-byte characters (254 bytes) fit, 128
  // (256 bytes) don't.
  if (name === '' || Buffer.byteLength(name) > MAX_NAME_LENGTH) throw invalidProperties('Invalid name.', 'name')
  return name
}
