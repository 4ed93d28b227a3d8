import type { MailMessage } from '../api/message.ts'
import type { Action } from '../ui/action.ts'
import type { ContextMenuAction } from '../ui/context-menu.ts'
import type { IconName } from '../ui/Icon.tsx'
import type { HandOvers } from '../workspace/hand-overs.ts'
import { liesInRole } from './mailboxes.ts'
import type { BulkKind, MailController, RoleMove } from './store/record.ts'

export type OrganizeMode = 'move' | 'label'
/** Opens the dialog that moves or labels messages. */
export type Organize = (mode: OrganizeMode) => void

type AnswerId = 'reply' | 'reply-all' | 'forward'
type ChangeId = BulkKind | OrganizeMode | 'tag'
type Actions<Id extends string> = Record<Id, Action<Id>>

/** What is done to messages, and its words: for one, for "#" ticked ones, in the bar below the list, in a menu. */
interface ChangeLook {
  icon: IconName
  one: string
  ticked?: string
  bar: string
  menu?: [one: string, several?: string]
}

const CHANGES: Record<ChangeId, ChangeLook> = {
  archive: { icon: 'archive', one: 'Archive', ticked: 'Archive # selected', bar: 'Archive selected' },
  junk: { icon: 'shield-alert', one: 'Mark as junk', ticked: 'Mark # selected as junk', bar: 'Move selected to Junk' },
  inbox: {
    icon: 'inbox',
    one: 'Not junk',
    ticked: 'Mark # selected as not junk',
    bar: 'Move selected to Inbox (not junk)',
  },
  trash: { icon: 'trash-2', one: 'Move to Trash', ticked: 'Move # selected to Trash', bar: 'Move selected to Trash' },
  drafts: { icon: 'file-pen-line', one: 'Put back into Drafts', bar: 'Put selected back into Drafts' },
  read: {
    icon: 'mail-open',
    one: 'Mark read',
    ticked: 'Mark # selected read',
    bar: 'Mark selected read',
    menu: ['Mark as read'],
  },
  unread: {
    icon: 'mail',
    one: 'Mark unread',
    ticked: 'Mark # selected unread',
    bar: 'Mark selected unread',
    menu: ['Mark as unread'],
  },
  star: {
    icon: 'star',
    one: 'Star message',
    ticked: 'Star # selected',
    bar: 'Star selected',
    menu: ['Star message', 'Star messages'],
  },
  unstar: {
    icon: 'star',
    one: 'Unstar message',
    ticked: 'Unstar # selected',
    bar: 'Unstar selected',
    menu: ['Remove star', 'Remove stars'],
  },
  move: {
    icon: 'folder-input',
    one: 'Move message',
    ticked: 'Move # selected',
    bar: 'Move selected to a folder',
    menu: ['Move', 'Move to folder'],
  },
  label: { icon: 'tag', one: 'Labels', ticked: 'Label # selected', bar: 'Add a label to selected' },
  tag: { icon: 'tags', one: 'Tags', ticked: 'Tag # selected', bar: 'Tag selected messages' },
}

const FLAGS = {
  read: ['$seen', true],
  unread: ['$seen', false],
  star: ['$flagged', true],
  unstar: ['$flagged', false],
} as const

/** Answers to the open message. In the sample mailbox they are always possible, as nothing is sent. */
export function answerActions({
  message,
  live,
  replyEnabled,
  organizationEnabled,
  respond,
}: MailController): Actions<AnswerId> {
  const allowed = (replyEnabled || !live) && message !== undefined && !message.isDraft
  const blocked = allowed ? undefined : whyNotAnswered(message, organizationEnabled)
  const shared = { group: 'communicate', allowed, blocked } as const
  return {
    reply: { ...shared, id: 'reply', label: 'Reply', icon: 'reply', key: 'R', run: () => respond('reply') },
    'reply-all': { ...shared, id: 'reply-all', label: 'Reply all', icon: 'users', run: () => respond('reply-all') },
    forward: { ...shared, id: 'forward', label: 'Forward', icon: 'forward', run: () => respond('forward') },
  }
}

function whyNotAnswered(message: MailMessage | undefined, mayChange: boolean): string {
  if (!message) return NONE_OPEN
  if (message.isDraft) return 'This message is a draft.'
  // As in mail that somebody shares.
  if (mayChange) return 'You have no sender address or no Drafts folder in this account.'
  return 'Draft writing is not enabled for this connection'
}
const NONE_OPEN = 'Open a message first.'
const ONE_FOLDER = 'This provider keeps each message in one folder.'

/** What can be done to one message: the open one, unless a row is given. */
export function messageActions(mail: MailController, organize: Organize, row?: MailMessage): Actions<ChangeId> {
  const message = row ?? mail.known
  const draft = message?.isDraft || message?.editableDraft
  return changes(
    ({ one, menu = [one] }) => (row ? menu[0] : one),
    (id) => {
      if (!message) return { allowed: false, blocked: NONE_OPEN, run: () => {} }
      if (id === 'tag') return { allowed: mail.canTag(message), run: () => mail.editTags(message.id) }
      if (isOrganizing(id)) {
        const isPossible = id === 'move' || mail.canLabel(message)
        const allowed = mail.organizationEnabled && !draft && isPossible
        const blocked = isPossible ? whyNotChanged(mail, message) : ONE_FOLDER
        return { allowed, blocked: allowed ? undefined : blocked, run: () => organize(id) }
      }
      if (isRoleMove(id)) {
        const allowed = mail.canRoleMove(id, message)
        const isThere = liesInRole(id, message, mail.mailboxes)
        const blocked = isThere ? 'This message is there already.' : whyNotChanged(mail, message)
        return { allowed, blocked: allowed ? undefined : blocked, run: () => void mail.moveToRole(id, row?.id) }
      }
      const [flag, value] = FLAGS[id]
      const allowed = mail.permittedFlag(message, flag)
      const blocked = allowed ? undefined : whyNotChanged(mail)
      return { allowed, blocked, run: () => void mail.setFlag(flag, value, row?.id) }
    },
  )
}

/** `moved` is what cannot be put elsewhere. */
function whyNotChanged({ organizationEnabled }: MailController, moved?: MailMessage): string {
  if (!organizationEnabled) return 'This mailbox does not allow mail actions.'
  if (moved?.isDraft || moved?.editableDraft) return 'Drafts cannot be moved or labelled.'
  return 'This folder does not permit that change.'
}

/** What can be done to the ticked messages together, in the words of the place that offers it. */
export function tickedActions(
  mail: MailController,
  organize: Organize,
  place: 'reader' | 'bar' | 'menu',
): Actions<ChangeId> {
  const { checkedRows, bulkOrganizeBlocked } = mail
  const count = checkedRows.length
  const words = ({ one, ticked = one, bar, menu = [one] }: ChangeLook) =>
    ({ reader: ticked.replace('#', String(count)), bar, menu: `${menu[1] ?? menu[0]} (${count})` })[place]
  return changes(words, (id) => {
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

/** What the reader offers: for the ticked messages when there are any, else for the open one. */
export function readerActions(mail: MailController, organize: Organize) {
  const { known, checkedRows, bulkReadKind, bulkStarKind } = mail
  const ticked = checkedRows.length > 0
  const actions = ticked ? tickedActions(mail, organize, 'reader') : messageActions(mail, organize)
  return {
    ...answerActions(mail),
    ...actions,
    read: actions[ticked ? bulkReadKind : known?.unread ? 'read' : 'unread'],
    star: actions[ticked ? bulkStarKind : known?.star ? 'unstar' : 'star'],
  }
}

/** The shortest words for an action, where it is plain what it is for. */
export function nameOf({ id, label }: Action<AnswerId | ChangeId>): string {
  if (!isChange(id)) return label
  const { one, menu = [one] } = CHANGES[id]
  return menu[0]
}

/** The context menu anywhere in the reader. */
export function readerMenu(mail: MailController, organize: Organize): ContextMenuAction[] {
  if (!mail.known) return []
  const { archive, junk, inbox, drafts, trash, forward, move, label, reply, tag } = readerActions(mail, organize)
  const actions = [archive, junk, inbox, drafts, trash, forward, move, label, reply, tag]
  return menuOf(
    mail,
    actions.map((action) => ({ ...action, label: nameOf(action) })),
  )
}

/** Keeps the sender of a message in the contacts. */
export function addSender(
  { from, email }: MailMessage,
  addContact: HandOvers['addContact'],
): Pick<Action, 'icon' | 'label' | 'run'> & ContextMenuAction {
  const run = () => void addContact({ name: from, email })
  return { label: 'Add to contacts', icon: 'book-user', group: 'other', run }
}

/** Makes an event out of a message. */
export function eventFrom({ subject }: MailMessage, add: HandOvers['addEvent']): ContextMenuAction {
  return { label: 'Add to calendar', run: () => add(subject) }
}

/** Menus leave out what is not allowed. */
export function menuOf(mail: MailController, actions: Action[]): ContextMenuAction[] {
  const allowed = actions.filter((action) => action.allowed)
  return allowed.map(({ label, run }) => ({ label, run, disabled: mail.actionBusy, group: 'other' }))
}

function changes(
  words: (look: ChangeLook) => string,
  deed: (id: ChangeId) => Pick<Action, 'allowed' | 'blocked' | 'run'>,
): Actions<ChangeId> {
  const action = (id: ChangeId): Action<ChangeId> => {
    const look = CHANGES[id]
    return { id, label: words(look), icon: look.icon, group: 'organize', ...deed(id) }
  }
  const ids = Object.keys(CHANGES) as ChangeId[]
  return Object.fromEntries(ids.map((id) => [id, action(id)])) as Actions<ChangeId>
}

function isChange(id: AnswerId | ChangeId): id is ChangeId {
  return Object.hasOwn(CHANGES, id)
}

function isOrganizing(id: ChangeId): id is OrganizeMode {
  return id === 'move' || id === 'label'
}

function isRoleMove(id: ChangeId): id is RoleMove {
  return ['archive', 'junk', 'inbox', 'drafts', 'trash'].includes(id)
}
