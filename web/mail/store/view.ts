import { isSearch } from '../../api/is-search.ts'
import type { MailMessage } from '../../api/message.ts'
import { foldersOf } from '../../api/message-state.ts'
import type { MailFolder, MailPage, MailQuery, MailSource } from '../../api/source.ts'
import { reuse } from '../../workspace/merge-first-page.ts'
import type { MailState, StoreCore } from './core.ts'
import { matchesSearchCriteria } from './search-match.ts'

type View = Pick<MailState, 'folder' | 'query' | 'searchCriteria' | 'filter' | 'reverse' | 'grouped'>

/** Two moments with the same key show the same list. */
export function viewKey({ folder, query, searchCriteria, filter, reverse, grouped }: View): string {
  return JSON.stringify([folder, query, searchCriteria, filter, reverse, grouped])
}

export function isSearching({ query, searchCriteria }: View): boolean {
  return isSearch(query, searchCriteria)
}

export function firstPageQuery(state: View & Pick<MailState, 'mailboxes'>): MailQuery {
  const { folder, query, searchCriteria, filter, reverse, grouped, mailboxes } = state
  const view = { mailboxId: folder, query, search: searchCriteria, filter, reverse }
  // Two drafts of one conversation are two letters, and the one behind the other would seem lost.
  const holdsDrafts = mailboxes.find(({ id }) => id === folder)?.role === 'drafts'
  return grouped && !holdsDrafts ? { ...view, collapse: true } : view
}

/** Whether a changed message still belongs to the list that is shown, as far as a change can tell. */
export function matchesView(message: MailMessage, state: MailState, source: MailSource): boolean {
  const { keyword, mailboxId, unread, starred } = state.searchCriteria
  // All inboxes can be searched, too, and no message names them among its folders.
  const unified = source.mode === 'live' ? source.unified : undefined
  const place = unified && mailboxId && unified.inMailbox(message, mailboxId) ? undefined : mailboxId
  if (!matchesSearchCriteria(message, { keyword, mailboxId: place, unread, starred })) return false
  if (state.filter === 'unread' && !message.unread) return false
  return isSearching(state) || liesInFolder(message, state, source)
}

function liesInFolder(message: MailMessage, { folder, mailboxes }: MailState, source: MailSource): boolean {
  const special = source.mode === 'live' ? source.unified : source
  if (!(special ? special.inMailbox(message, folder) : message.mailboxIds[folder])) return false
  const trash = mailboxes.find(({ role, originKey }) => role === 'trash' && originKey === message.origin?.key)
  return !trash || trash.id === folder || !message.mailboxIds[trash.id]
}

/**
 * A list answer may have been asked for before a change to one of its messages was confirmed. What is confirmed from now
 * on is put into the answer, and takes out what no longer belongs.
 */
export function watchChanges(core: StoreCore): (page: MailPage) => MailPage {
  const correct = watchMessage(core)
  return (page) => {
    const items = corrected(page.items, correct, core.state, core.source)
    const left = page.items.length - items.length
    return { ...page, items, total: page.total === null ? null : Math.max(0, page.total - left) }
  }
}

export function corrected(
  messages: MailMessage[],
  correct: (message: MailMessage) => MailMessage,
  state: MailState,
  source: MailSource,
): MailMessage[] {
  return messages.flatMap((message) => {
    const now = correct(message)
    return now === message || matchesView(now, state, source) ? [now] : []
  })
}

/** The same for an answer about one message. */
export function watchMessage(core: StoreCore): (message: MailMessage) => MailMessage {
  const asked = new Map(core.confirmed)
  return (message) => {
    const change = core.confirmed.get(message.id)
    return change === undefined || change === asked.get(message.id) ? message : { ...message, ...change }
  }
}

/** A message with its body, as its row says that it stands. */
export function withStateOf(message: MailMessage, row: MailMessage): MailMessage {
  const { keywords, unread, star, isDraft, mailboxIds, folder, labels } = row
  return { ...message, keywords, unread, star, isDraft, mailboxIds, folder, labels }
}

/** Takes the readable folders, and shows one that is among them. */
export function takeFolders(core: StoreCore, answer: MailFolder[], changes: Partial<MailState> = {}): void {
  const { source, state } = core
  const mailboxes = answer.filter(({ myRights }) => myRights.mayReadItems !== false)
  const shown =
    mailboxes.find(({ id }) => id === state.folder) ?? mailboxes.find(({ role }) => role === 'inbox') ?? mailboxes[0]
  const folderAccounts = source.mode === 'live' ? (source.unified?.folderAccounts() ?? []) : []
  const names = new Map(state.mailboxes.map(({ id, name }) => [id, name]))
  const renamed = mailboxes.some(({ id, name }) => (names.get(id) ?? name) !== name)
  core.set({ mailboxes: reuse(state.mailboxes, mailboxes), folder: shown?.id ?? '', folderAccounts, ...changes })
  if (renamed) nameFolders(core)
}

/** Messages carry the names of their folders. */
function nameFolders(core: StoreCore): void {
  const { state, list } = core
  const named = (message: MailMessage) => ({ ...message, ...foldersOf(message.mailboxIds, state.mailboxes) })
  const { rows } = list.state
  list.set({ rows: reuse(rows, rows.map(named)) })
  if (state.opened) core.set({ opened: named(state.opened) })
}
