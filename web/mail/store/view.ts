import { isSearch } from '../../api/is-search.ts'
import type { MailMessage } from '../../api/message.ts'
import { foldersOf } from '../../api/message-state.ts'
import type { MailFolder, MailPage, MailQuery, MailSource } from '../../api/source.ts'
import { matchesSearchCriteria } from '../search/search-match.ts'
import type { MailState, StoreCore } from './core.ts'

type View = Pick<MailState, 'folder' | 'query' | 'searchCriteria' | 'filter' | 'reverse' | 'grouped'>

/** Two moments with the same key show the same list. */
export function viewKey({ folder, query, searchCriteria, filter, reverse, grouped }: View): string {
  return JSON.stringify([folder, query, searchCriteria, filter, reverse, grouped])
}

export function isSearching({ query, searchCriteria }: View): boolean {
  return isSearch(query, searchCriteria)
}

export function firstPageQuery({ folder, query, searchCriteria, filter, reverse, grouped }: View): MailQuery {
  const view = { mailboxId: folder, query, search: searchCriteria, filter, reverse }
  return grouped ? { ...view, collapse: true } : view
}

/** Whether a changed message still belongs to the list that is shown, as far as a change can tell. */
export function matchesView(message: MailMessage, state: MailState, source: MailSource): boolean {
  const { keyword, mailboxId, unread, starred, attachments } = state.searchCriteria
  // All inboxes can be searched, too, and no message names them among its folders.
  const unified = source.mode === 'live' ? source.unified : undefined
  const place = unified && mailboxId && unified.inMailbox(message, mailboxId) ? undefined : mailboxId
  if (!matchesSearchCriteria(message, { keyword, mailboxId: place, unread, starred, attachments })) return false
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
 * A list answer may have been asked for before a change to one of its messages was confirmed. `asked` holds what was
 * confirmed by then; what came later is put in, and takes out what no longer belongs.
 */
export function applyOverlays(
  core: StoreCore,
  page: MailPage,
  asked: ReadonlyMap<string, Partial<MailMessage>>,
): MailPage {
  const items = page.items.flatMap((item) => {
    const message = applyOverlay(core, item, asked)
    return message === item || matchesView(message, core.state, core.source) ? [message] : []
  })
  const left = page.items.length - items.length
  return { ...page, items, total: page.total === null ? null : Math.max(0, page.total - left) }
}

export function applyOverlay(
  core: StoreCore,
  message: MailMessage,
  asked: ReadonlyMap<string, Partial<MailMessage>>,
): MailMessage {
  const change = core.confirmed.get(message.id)
  return change === undefined || change === asked.get(message.id) ? message : { ...message, ...change }
}

/** The readable folders, and the folder to show among them. */
export function withFolders({ source, state }: StoreCore, answer: MailFolder[]) {
  const mailboxes = answer.filter(({ myRights }) => myRights.mayReadItems !== false)
  const shown =
    mailboxes.find(({ id }) => id === state.folder) ?? mailboxes.find(({ role }) => role === 'inbox') ?? mailboxes[0]
  const folderAccounts = source.mode === 'live' ? (source.unified?.folderAccounts() ?? []) : []
  const folder = shown?.id ?? ''
  return { ...withNewNames(state, mailboxes), mailboxes: reuse(state.mailboxes, mailboxes), folder, folderAccounts }
}

/** Messages carry the names of their folders. */
function withNewNames({ mailboxes: held, rows, opened }: MailState, mailboxes: MailFolder[]): Partial<MailState> {
  const names = new Map(held.map(({ id, name }) => [id, name]))
  if (mailboxes.every(({ id, name }) => (names.get(id) ?? name) === name)) return {}
  const named = (message: MailMessage) => ({ ...message, ...foldersOf(message.mailboxIds, mailboxes) })
  return { rows: reuse(rows, rows.map(named)), opened: opened && named(opened) }
}

/** Keeps what is equal as the same object, so that nothing renders again for it. */
export function reuse<T extends { id: string }>(held: T[], fresh: T[]): T[] {
  const known = new Map(held.map((item) => [item.id, item]))
  const items = fresh.map((item) => {
    const same = known.get(item.id)
    return same && same !== item && JSON.stringify(same) === JSON.stringify(item) ? same : item
  })
  return items.length === held.length && items.every((item, index) => item === held[index]) ? held : items
}
