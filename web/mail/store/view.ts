import { isSearch } from '../../api/is-search.ts'
import type { MailMessage } from '../../api/message.ts'
import { folderFields } from '../../api/message-fields.ts'
import type { MailFolder, MailPage, MailQuery, MailSource } from '../../api/source.ts'
import { reuseEqualItems } from '../../workspace/merge-first-page.ts'
import type { MailState, StoreCore } from './core.ts'
import { matchesSearchCriteria } from './matches-search.ts'

type View = Pick<MailState, 'folder' | 'query' | 'searchCriteria' | 'filter' | 'reverse' | 'grouped'>

/** Identifies the list by its folder, search and filter. */
export function viewKey({ folder, query, searchCriteria, filter, reverse, grouped }: View): string {
  return JSON.stringify([folder, query, searchCriteria, filter, reverse, grouped])
}

export function isSearching({ query, searchCriteria }: View): boolean {
  return isSearch(query, searchCriteria)
}

export function firstPageQuery(state: View & Pick<MailState, 'mailboxes'>): MailQuery {
  const { folder, query, searchCriteria, filter, reverse, grouped } = state
  const view = { mailboxId: folder, query, search: searchCriteria, filter, reverse }
  // Each draft has its own row. Otherwise, one of two drafts in the same conversation would be hidden.
  return grouped && !isDraftFolder(state) ? { ...view, collapse: true } : view
}

export function isDraftFolder({ folder, mailboxes }: Pick<MailState, 'folder' | 'mailboxes'>): boolean {
  return mailboxes.find(({ id }) => id === folder)?.role === 'drafts'
}

/** Whether a changed message still belongs to the list. Only criteria that a change can affect are checked. */
export function matchesView(message: MailMessage, state: MailState, source: MailSource): boolean {
  const { keyword, mailboxId, unread, starred } = state.searchCriteria
  // When searching all inboxes, the folder id is a virtual one, which no message contains.
  const unified = source.mode === 'live' ? source.unified : undefined
  const realMailboxId = unified && mailboxId && unified.inMailbox(message, mailboxId) ? undefined : mailboxId
  if (!matchesSearchCriteria(message, { keyword, mailboxId: realMailboxId, unread, starred })) return false
  if (state.filter === 'unread' && !message.unread) return false
  return isSearching(state) || isInFolder(message, state, source)
}

function isInFolder(message: MailMessage, { folder, mailboxes }: MailState, source: MailSource): boolean {
  const special = source.mode === 'live' ? source.unified : source
  if (!(special ? special.inMailbox(message, folder) : message.mailboxIds[folder])) return false
  const trash = mailboxes.find(({ role, originKey }) => role === 'trash' && originKey === message.origin?.key)
  return !trash || trash.id === folder || !message.mailboxIds[trash.id]
}

/**
 * Call this before requesting a page of the list. The returned function corrects the response with changes that were
 * confirmed in the meantime, and removes messages that no longer belong to the list.
 */
export function trackPageChanges(core: StoreCore): (page: MailPage) => MailPage {
  const correct = trackMessageChanges(core)
  return (page) => {
    const items = correctMessages(page.items, correct, core.state, core.source)
    const removed = page.items.length - items.length
    return { ...page, items, total: page.total === null ? null : Math.max(0, page.total - removed) }
  }
}

export function correctMessages(
  messages: MailMessage[],
  correct: (message: MailMessage) => MailMessage,
  state: MailState,
  source: MailSource,
): MailMessage[] {
  return messages.flatMap((message) => {
    const current = correct(message)
    return current === message || matchesView(current, state, source) ? [current] : []
  })
}

/** The same for a single message. */
export function trackMessageChanges(core: StoreCore): (message: MailMessage) => MailMessage {
  const before = new Map(core.confirmedChanges)
  return (message) => {
    const change = core.confirmedChanges.get(message.id)
    return change === undefined || change === before.get(message.id) ? message : { ...message, ...change }
  }
}

/** Updates a message with the current flags and folders from its row. */
export function withRowState(message: MailMessage, row: MailMessage): MailMessage {
  const { keywords, unread, star, isDraft, mailboxIds, folder, labels } = row
  return { ...message, keywords, unread, star, isDraft, mailboxIds, folder, labels }
}

export function isReadable({ myRights }: MailFolder): boolean {
  return myRights.mayReadItems !== false
}

/** Sets the folders, without unreadable ones. If the current folder is gone, the inbox is shown. */
export function setFolders(core: StoreCore, folders: MailFolder[], changes: Partial<MailState> = {}): void {
  const { source, state } = core
  const mailboxes = folders.filter(isReadable)
  const openId = changes.folder ?? state.folder
  const current =
    mailboxes.find(({ id }) => id === openId) ?? mailboxes.find(({ role }) => role === 'inbox') ?? mailboxes[0]
  const folderAccounts = source.mode === 'live' ? (source.unified?.folderAccounts() ?? []) : []
  const oldNames = new Map(state.mailboxes.map(({ id, name }) => [id, name]))
  const isRenamed = mailboxes.some(({ id, name }) => (oldNames.get(id) ?? name) !== name)
  core.set({
    ...changes,
    mailboxes: reuseEqualItems(state.mailboxes, mailboxes),
    folder: current?.id ?? '',
    folderAccounts,
  })
  if (isRenamed) updateFolderNames(core)
}

/** Updates the folder names that the messages contain. */
function updateFolderNames(core: StoreCore): void {
  const { state, list } = core
  const withNewNames = (message: MailMessage) => ({ ...message, ...folderFields(message.mailboxIds, state.mailboxes) })
  const { rows } = list.state
  list.set({ rows: reuseEqualItems(rows, rows.map(withNewNames)) })
  if (state.opened) core.set({ opened: withNewNames(state.opened) })
}
