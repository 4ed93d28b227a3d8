import type { MessageFilter, SearchCriteria } from '../../../shared/mail/mail.ts'
import type { MailMessage } from '../../api/message.ts'
import type { MailFolder, MailSource, SourceError } from '../../api/source.ts'
import { remembered } from '../../lib/remembered.ts'
import { type NavigationMemory, openNavigationMemory } from '../../ui/navigation-memory.ts'
import { accountSources, preferenceScope } from '../../workspace/account.ts'
import type { Workspace } from '../../workspace/workspace.ts'
import { threadHasUnread } from '../threads.ts'
import type { ReadableMailStore } from '../use-mail.ts'
import * as bulk from './bulk.ts'
import * as changes from './changes.ts'
import { keepConversations } from './conversations.ts'
import { type MailState, StoreCore, type StorePage } from './core.ts'
import * as folders from './folder-management.ts'
import * as layout from './layout.ts'
import { keepLoaded, keepSelection } from './loading.ts'
import { keepMarkingRead } from './mark-read.ts'
import { pollMailState } from './polling.ts'
import * as reading from './reading.ts'
import type { MailController } from './record.ts'
import * as replying from './replying.ts'
import {
  canLabel,
  canRoleMove,
  canTag,
  membershipsOf,
  organizationEnabled,
  ownerSource,
  permittedFlag,
} from './rights.ts'
import { isSearching, viewKey } from './view.ts'

interface MailStore extends ReadableMailStore {
  /** Begins to load and to follow the mail; the result ends it. */
  start(): () => void
}

/** What is remembered of the mail screens while the page stays open. */
interface SavedView
  extends Pick<MailState, 'folder' | 'filter' | 'query' | 'searchCriteria' | 'reverse' | 'selected' | 'mailOpen'> {}

const LONGEST_SEARCH = 500

/** The state of the mail workspace, outside of what draws it. */
export function createMailStore(workspace: Workspace, page: StorePage): MailStore {
  const { source } = workspace.account.state
  let memory = openViewMemory(source)
  const core = new StoreCore(workspace, page, initialState(source, memory.saved))
  if (memory.saved) core.pending = { view: viewKey(core.state), id: memory.saved.selected }

  core.effect(
    () => [core.source],
    () => {
      // What was remembered of the mailbox ended with its sign-in.
      memory = openViewMemory(core.source)
      return undefined
    },
  )
  reading.offerMessages(core)
  keepSelection(core)
  // Asks how the mail stands before the list is asked for, so that nothing comes unseen between the two.
  pollMailState(core)
  keepLoaded(core)
  keepConversations(core)
  reading.keepOpened(core)
  keepMarkingRead(core)
  replying.keepWritten(core)
  replying.keepSampleReply(core)
  layout.keepPreferences(core)
  core.effect(
    () => Object.values(savedView(core)),
    () => {
      memory.save(savedView(core))
      return undefined
    },
  )

  const commands = commandsOf(core)
  const derive = derivedFields(core)
  let record: MailController | undefined
  core.subscribe(() => {
    record = undefined
  })
  return {
    read: () => {
      record ??= { ...core.state, ...derive(), ...commands }
      return record
    },
    subscribe: (listener) => core.subscribe(listener),
    start: () => core.start(),
  }
}

function openViewMemory(source: MailSource): NavigationMemory<SavedView> {
  return openNavigationMemory(source.mode === 'live' ? source.draftScope : '', 'mail')
}

function initialState(source: MailSource, saved: SavedView | undefined): MailState {
  return {
    folder: saved?.folder ?? 'Inbox',
    filter: saved?.filter ?? 'all',
    query: saved?.query ?? '',
    searchCriteria: saved?.searchCriteria ?? {},
    reverse: saved?.reverse ?? false,
    mailOpen: saved?.mailOpen ?? false,
    ...layout.preferences(source),
    mailboxes: [],
    folderAccounts: [],
    foldersLoaded: false,
    folderError: '',
    kept: null,
    pending: [],
    selected: null,
    messageGone: false,
    detailLoading: false,
    detailError: '',
    detailUnshowable: false,
    bodyLoading: false,
    bodyError: '',
    readerExpanded: false,
    checked: [],
    bulkProgress: '',
    bulkTagsOpen: false,
    tagEditor: null,
    replyOpen: false,
    detailReloads: 0,
    preferenceChanges: 0,
  }
}

function savedView({ state, pending }: StoreCore): SavedView {
  const { folder, filter, query, searchCriteria, reverse, mailOpen } = state
  const selected = pending?.view === viewKey(state) ? pending.id : state.selected
  return { folder, filter, query, searchCriteria, reverse, selected, mailOpen }
}

/** The functions of the record; each reads the state when it runs. */
function commandsOf(core: StoreCore) {
  return {
    searchInput: core.searchInput,
    readerScroll: core.readerScroll,

    changeFolder(folder: string) {
      core.pending = null
      core.set({
        folder,
        filter: 'all',
        query: '',
        searchCriteria: {},
        mailOpen: false,
      })
      core.workspace.navigation.show('mail')
      reading.scrollReaderToTop(core)
    },
    setFilter: (filter: MessageFilter) => core.set({ filter }),
    setReverse: (reverse: boolean) => core.set({ reverse }),
    setQuery(query: string) {
      const begins = query.trim() !== '' && core.state.query.trim() === ''
      core.set(begins ? { query, filter: 'all' } : { query })
    },
    applySearch(query: string, searchCriteria: SearchCriteria) {
      reading.deselect(core)
      const words = query.trim().slice(0, LONGEST_SEARCH)
      core.set({ query: words, searchCriteria, filter: 'all' })
      core.list.hurry()
      core.workspace.navigation.show('mail')
    },
    retry: () => core.workspace.account.reload(),
    reset: core.source.mode === 'demo' ? () => resetSample(core) : undefined,
    loadMore: core.list.more,
    readAhead: core.list.readAhead,
    searchNow: () => core.list.hurry(),

    select: (id: string, open?: boolean) => reading.select(core, id, open),
    deselect: () => reading.deselect(core),
    closeReader: () => reading.closeReader(core),
    navigate: (step: 1 | -1, focused?: string) => reading.navigate(core, step, focused),
    retryDetail: () => reading.openAnyway(core),
    expandMessage: () => reading.expandMessage(core),
    cancelBodyLoad: () => reading.cancelBodyLoad(core),
    setReaderExpanded: (expanded: boolean) => reading.setReaderExpanded(core, expanded),
    messageFolderName: (message) => sampleFolder(core, message)?.name ?? message.folder,
    messageLabels: (message) => message.labels,
    messageMemberships: membershipsOf,

    setFlag: (keyword, value, id) => changes.setFlag(core, keyword, value, id),
    permittedFlag: (message, keyword) => permittedFlag(core, message, keyword),
    moveToRole: (role, id) => changes.moveToRole(core, role, id),
    canRoleMove: (role, message = core.known) => canRoleMove(core, role, message),
    organize: (kind, targetId, sourceId) => changes.organize(core, kind, targetId, sourceId),
    setTag: (keyword, value, id) => changes.setTag(core, keyword, value, id),
    canTag: (message) => canTag(core, message),
    canLabel: (message) => canLabel(core, message),
    editTags: (messageId) => core.set({ tagEditor: messageId === false ? null : { messageId } }),

    toggleChecked: (id, through) => bulk.toggleChecked(core, id, through),
    selectLoaded: () => bulk.selectLoaded(core),
    // What a running change cannot do stays checked for another try.
    clearChecked: () => core.busy || core.set({ checked: [] }),
    bulkAction: (kind) => bulk.bulkAction(core, kind),
    canBulk: (kind) => bulk.canBulk(core, kind),
    bulkOrganize: (kind, targetId) => bulk.bulkOrganize(core, kind, targetId),
    bulkTag: (keyword, value, ids, append) => bulk.bulkTag(core, keyword, value, ids, append),
    openBulkTags: () => core.set({ bulkTagsOpen: true }),
    closeBulkTags: () => core.set({ bulkTagsOpen: false }),
    createLabel: (name, originKey) => folders.createLabel(core, name, originKey),
    manageMailbox: (action) => folders.manageMailbox(core, action),

    setReplyOpen: (replyOpen) => core.set({ replyOpen }),
    composeEmailLink: (fields) => replying.composeEmailLink(core, fields),
    respond: (mode, quick) => replying.respond(core, mode, quick),
    editDraft: () => replying.editDraft(core),

    saveSearch: (name, query, criteria) => layout.saveSearch(core, name, query, criteria),
    removeSearch: (id) => layout.removeSearch(core, id),
  } satisfies Partial<MailController>
}

/** A sample message lies in one folder; what else holds it are its labels. */
function sampleFolder({ source, state }: StoreCore, { mailboxIds }: MailMessage): MailFolder | undefined {
  return source.mode === 'demo' ? state.mailboxes.find(({ id, role }) => role && mailboxIds[id]) : undefined
}

function resetSample(core: StoreCore): void {
  if (core.source.mode !== 'demo') return
  core.source.reset()
  core.set({ folder: 'Inbox', query: '', filter: 'all' })
  core.workspace.account.reload()
  core.workspace.notices.notify('Sample mailbox reset.')
}

/** What follows from the state. A value keeps its identity while what it is made of does. */
function derivedFields(core: StoreCore) {
  const organized = remembered((mailboxes: MailFolder[]) => mailboxes.filter(({ virtual }) => !virtual))
  const ofOrigin = remembered((mailboxes: MailFolder[], origin: string | undefined) =>
    mailboxes.filter(({ originKey }) => originKey === origin),
  )
  const checkedRows = remembered(bulk.checkedRows)
  const exportGroups = remembered((_rows: MailMessage[], _source: MailSource) => bulk.mailExportGroups(core))
  const bulkMailboxes = remembered((mailboxes: MailFolder[], _rows: MailMessage[]) =>
    bulk.bulkOrganizeMailboxes(core, mailboxes),
  )

  return () => {
    const { source, state } = core
    const message = core.opened
    const { known } = core
    const owner = ownerSource(core, known)
    const mailboxes = organized(state.mailboxes)
    const checked = checkedRows(core.rows, state.checked)
    const canOrganize = organizationEnabled(core)
    const { mailboxId } = state.searchCriteria
    return {
      live: source.mode === 'live',
      actionBusy: core.busy,
      isShown: core.isShown,
      replyEnabled: replying.replyEnabled(core),
      imageScope: preferenceScope(owner),
      mailAccountId: owner.mode === 'live' ? owner.accountId : '',
      folderName: state.mailboxes.find(({ id }) => id === state.folder)?.name ?? 'Mail',
      searching: isSearching(state),
      searchLocation: mailboxId
        ? (state.mailboxes.find(({ id }) => id === mailboxId)?.name ?? 'Unavailable folder')
        : 'All folders',
      viewKey: viewKey(state),
      rows: core.rows,
      ...listFields(core),
      message,
      known,
      organizationEnabled: canOrganize,
      organizationMailboxes: mailboxes,
      messageMailboxes: ofOrigin(mailboxes, known?.origin?.key),
      checkedRows: checked,
      selectionEnabled: canOrganize || accountSources(source).some(({ exportMessages }) => exportMessages),
      bulkReadKind: checked.some((row) => threadHasUnread(row) && permittedFlag(core, row, '$seen'))
        ? 'read'
        : 'unread',
      bulkStarKind: checked.some((row) => !row.star && permittedFlag(core, row, '$flagged')) ? 'star' : 'unstar',
      canBulkOrganize: bulk.canBulkOrganize(core),
      bulkOrganizeBlocked: bulk.bulkOrganizeBlocked(core),
      bulkOrganizeMailboxes: bulkMailboxes(mailboxes, checked),
      exportGroups: exportGroups(checked, source),
      mailboxManagementEnabled: folders.mailboxManagementEnabled(core),
    } as const satisfies Partial<MailController>
  }
}

function listFields({ list, rows, state }: StoreCore) {
  const { total, position, loading, loadingMore, outdated, error, answer } = list.state
  const hidden = list.state.rows.length - rows.length + (state.kept ? 1 : 0)
  const folders = !state.folderError && !state.foldersLoaded
  return {
    total: typeof total === 'number' ? Math.max(0, total - hidden) : total,
    hasMore: position !== null && position.nextPosition !== null,
    loading: folders || (!state.folderError && state.folder !== '' && loading),
    loadingMore,
    outdated,
    error: state.folderError || error,
    sourceErrors: answer?.sourceErrors ?? NONE,
  }
}
const NONE: SourceError[] = []
