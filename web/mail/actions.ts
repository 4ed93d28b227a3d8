import type { MailMessage } from '../api/message.ts'
import type { Action } from '../ui/action.ts'
import type { ContextMenuAction } from '../ui/context-menu.ts'
import type { IconName } from '../ui/Icon.tsx'
import type { WorkspaceCommands } from '../workspace/workspace-commands.ts'
import { isInRole } from './mailboxes.ts'
import type { BulkKind, MailController, RoleMove } from './store/mail-controller.ts'

export type OrganizeMode = 'move' | 'label'
/** Opens the dialog that moves or labels messages. */
export type Organize = (mode: OrganizeMode) => void

type ReplyId = 'reply' | 'reply-all' | 'forward'
type ChangeId = BulkKind | OrganizeMode | 'tag'
type Actions<Id extends string> = Record<Id, Action<Id>>

/**
 * How a change of messages is shown: its icon, and its labels for one message, for "#" checked ones, in the bar below
 * the list, and in a menu.
 */
interface ChangeLook {
  icon: IconName
  one: string
  checked?: string
  bar: string
  menu?: [one: string, several?: string]
}

const CHANGES: Record<ChangeId, ChangeLook> = {
  archive: { icon: 'archive', one: 'Archive', checked: 'Archive # selected', bar: 'Archive selected' },
  junk: { icon: 'shield-alert', one: 'Mark as junk', checked: 'Mark # selected as junk', bar: 'Move selected to Junk' },
  inbox: {
    icon: 'inbox',
    one: 'Not junk',
    checked: 'Mark # selected as not junk',
    bar: 'Move selected to Inbox (not junk)',
  },
  trash: { icon: 'trash-2', one: 'Move to Trash', checked: 'Move # selected to Trash', bar: 'Move selected to Trash' },
  drafts: { icon: 'file-pen-line', one: 'Move back to Drafts', bar: 'Move selected back to Drafts' },
  read: {
    icon: 'mail-open',
    one: 'Mark read',
    checked: 'Mark # selected read',
    bar: 'Mark selected read',
    menu: ['Mark as read'],
  },
  unread: {
    icon: 'mail',
    one: 'Mark unread',
    checked: 'Mark # selected unread',
    bar: 'Mark selected unread',
    menu: ['Mark as unread'],
  },
  star: {
    icon: 'star',
    one: 'Star message',
    checked: 'Star # selected',
    bar: 'Star selected',
    menu: ['Star message', 'Star messages'],
  },
  unstar: {
    icon: 'star',
    one: 'Unstar message',
    checked: 'Unstar # selected',
    bar: 'Unstar selected',
    menu: ['Remove star', 'Remove stars'],
  },
  move: {
    icon: 'folder-input',
    one: 'Move message',
    checked: 'Move # selected',
    bar: 'Move selected to a folder',
    menu: ['Move', 'Move to folder'],
  },
  label: { icon: 'tag', one: 'Labels', checked: 'Label # selected', bar: 'Add a label to selected' },
  tag: { icon: 'tags', one: 'Tags', checked: 'Tag # selected', bar: 'Tag selected messages' },
}

const FLAGS = {
  read: ['$seen', true],
  unread: ['$seen', false],
  star: ['$flagged', true],
  unstar: ['$flagged', false],
} as const

/**
 * The actions to reply to the open message or to forward it. They are always available in the sample mailbox, where
 * nothing is sent.
 */
export function replyActions({
  message,
  selected,
  checkedRows,
  live,
  replyEnabled,
  organizationEnabled,
  respond,
}: MailController): Actions<ReplyId> {
  const allowed = (replyEnabled || !live) && message !== undefined && !message.isDraft
  const blocked = allowed ? undefined : replyBlocked(message, organizationEnabled)
  const shared = { group: 'communicate', allowed, blocked } as const
  // The buttons next to "Forward" change all checked messages, and only one would be sent.
  const hasOthers = checkedRows.some(({ id }) => id !== selected)
  const single = hasOthers ? { allowed: false, blocked: 'Clear the selection to forward the open message.' } : {}
  return {
    reply: { ...shared, id: 'reply', label: 'Reply', icon: 'reply', key: 'R', run: () => respond('reply') },
    'reply-all': { ...shared, id: 'reply-all', label: 'Reply all', icon: 'users', run: () => respond('reply-all') },
    forward: { ...shared, ...single, id: 'forward', label: 'Forward', icon: 'forward', run: () => respond('forward') },
  }
}

function replyBlocked(message: MailMessage | undefined, mayChange: boolean): string {
  if (!message) return NO_MESSAGE
  if (message.isDraft) return 'This message is a draft.'
  // E.g. in a mailbox that somebody else shares.
  if (mayChange) return 'This account has no sender address or no Drafts folder.'
  return 'Draft writing is not enabled for this connection'
}
const NO_MESSAGE = 'Open a message first.'
const ONE_FOLDER = 'This provider keeps each message in one folder.'

/** The actions for one message: the given row or the open message. */
export function messageActions(mail: MailController, organize: Organize, row?: MailMessage): Actions<ChangeId> {
  const message = row ?? mail.selectedMessage
  const draft = message?.isDraft || message?.editableDraft
  return changes(
    ({ one, menu = [one] }) => (row ? menu[0] : one),
    (id) => {
      if (!message) return { allowed: false, blocked: NO_MESSAGE, run: () => {} }
      if (id === 'tag') return { allowed: mail.canTag(message), run: () => mail.editTags(message.id) }
      if (isOrganizing(id)) {
        const isPossible = id === 'move' || mail.canLabel(message)
        const allowed = mail.organizationEnabled && !draft && isPossible
        const blocked = isPossible ? changeBlocked(mail, message) : ONE_FOLDER
        return { allowed, blocked: allowed ? undefined : blocked, run: () => organize(id) }
      }
      if (isRoleMove(id)) {
        const allowed = mail.canRoleMove(id, message)
        const isThere = isInRole(id, message, mail.mailboxes)
        const blocked = isThere ? 'This message is already there.' : changeBlocked(mail, message)
        return { allowed, blocked: allowed ? undefined : blocked, run: () => void mail.moveToRole(id, row?.id) }
      }
      const [flag, value] = FLAGS[id]
      const allowed = mail.permittedFlag(message, flag)
      const blocked = allowed ? undefined : changeBlocked(mail)
      return { allowed, blocked, run: () => void mail.setFlag(flag, value, row?.id) }
    },
  )
}

/** Why a change is impossible. `moved` is the message, if it is about moving it. */
function changeBlocked({ organizationEnabled }: MailController, moved?: MailMessage): string {
  if (!organizationEnabled) return 'This mailbox does not allow mail actions.'
  if (moved?.isDraft || moved?.editableDraft) return 'Drafts cannot be moved or labelled.'
  return 'This folder does not permit that change.'
}

/** The actions for all checked messages, with the labels for the place where they are shown. */
export function checkedActions(
  mail: MailController,
  organize: Organize,
  place: 'reader' | 'bar' | 'menu',
): Actions<ChangeId> {
  const { checkedRows, bulkOrganizeBlocked } = mail
  const count = checkedRows.length
  const labelOf = ({ one, checked = one, bar, menu = [one] }: ChangeLook) =>
    ({ reader: checked.replace('#', String(count)), bar, menu: `${menu[1] ?? menu[0]} (${count})` })[place]
  return changes(labelOf, (id) => {
    if (id === 'tag') return { allowed: checkedRows.some(mail.canTag), run: mail.openBulkTags }
    if (isOrganizing(id)) {
      const isPossible = id === 'move' || checkedRows.every(mail.canLabel)
      const blocked = bulkOrganizeBlocked || (isPossible ? undefined : ONE_FOLDER)
      return { allowed: mail.canBulkOrganize && isPossible, blocked, run: () => organize(id) }
    }
    const allowed = mail.canBulk(id)
    const blocked = allowed || mail.actionBusy ? undefined : 'The selected messages do not permit that change.'
    return { allowed, blocked, run: () => void mail.bulkAction(id) }
  })
}

/** The actions in the reader, for the checked messages or, if there are none, for the open one. */
export function readerActions(mail: MailController, organize: Organize) {
  const { selectedMessage, checkedRows, bulkReadKind, bulkStarKind } = mail
  const checked = checkedRows.length > 0
  const actions = checked ? checkedActions(mail, organize, 'reader') : messageActions(mail, organize)
  return {
    ...replyActions(mail),
    ...actions,
    read: actions[checked ? bulkReadKind : selectedMessage?.unread ? 'read' : 'unread'],
    star: actions[checked ? bulkStarKind : selectedMessage?.star ? 'unstar' : 'star'],
  }
}

/** The short label of an action, for places where it is clear what it applies to. */
export function shortLabel({ id, label }: Action<ReplyId | ChangeId>): string {
  if (!isChange(id)) return label
  const { one, menu = [one] } = CHANGES[id]
  return menu[0]
}

/** The context menu of the open message. `messageContextMenu` is the one of a row in the list. */
export function readerContextMenu(mail: MailController, organize: Organize): ContextMenuAction[] {
  if (!mail.selectedMessage) return []
  const { archive, junk, inbox, drafts, trash, forward, move, label, reply, tag } = readerActions(mail, organize)
  const actions = [archive, junk, inbox, drafts, trash, forward, move, label, reply, tag]
  const checked = mail.checkedRows.length
  // Like the buttons of the reader, the menu changes the checked messages instead of the open one.
  const countFor = ({ id }: Action<ReplyId | ChangeId>) => (checked && isChange(id) ? ` (${checked})` : '')
  return messageMenuItems(
    mail,
    actions.map((action) => ({ ...action, label: shortLabel(action) + countFor(action) })),
  )
}

/** Adds the sender of a message to the contacts. */
export function addSender(
  { from, email }: MailMessage,
  addContact: WorkspaceCommands['addContact'],
): Pick<Action, 'icon' | 'label' | 'run'> & ContextMenuAction {
  const run = () => void addContact({ name: from, email })
  return { label: 'Add to contacts', icon: 'book-user', group: 'other', run }
}

/** Creates an event from a message. */
export function eventFrom(message: MailMessage, add: WorkspaceCommands['addEvent']): ContextMenuAction {
  return { label: 'Add to calendar', run: () => add(message) }
}

/**
 * Returns the allowed actions as items for a context menu, like `menuItems`. They are disabled while a change is
 * running, and all in one group.
 */
export function messageMenuItems(mail: MailController, actions: Action[]): ContextMenuAction[] {
  const allowed = actions.filter((action) => action.allowed)
  return allowed.map(({ label, run }) => ({ label, run, disabled: mail.actionBusy, group: 'other' }))
}

function changes(
  labelOf: (look: ChangeLook) => string,
  behaviorOf: (id: ChangeId) => Pick<Action, 'allowed' | 'blocked' | 'run'>,
): Actions<ChangeId> {
  const action = (id: ChangeId): Action<ChangeId> => {
    const look = CHANGES[id]
    return { id, label: labelOf(look), icon: look.icon, group: 'organize', ...behaviorOf(id) }
  }
  const ids = Object.keys(CHANGES) as ChangeId[]
  return Object.fromEntries(ids.map((id) => [id, action(id)])) as Actions<ChangeId>
}

function isChange(id: ReplyId | ChangeId): id is ChangeId {
  return Object.hasOwn(CHANGES, id)
}

function isOrganizing(id: ChangeId): id is OrganizeMode {
  return id === 'move' || id === 'label'
}

function isRoleMove(id: ChangeId): id is RoleMove {
  return ['archive', 'junk', 'inbox', 'drafts', 'trash'].includes(id)
}
