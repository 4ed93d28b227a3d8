/*
 * Builds the object that the mail section reads and subscribes to. createMailStore fills a
 * StoreCore with defaults and the remembered view, registers the behaviours of the sibling modules
 * on it, and exposes one controller that merges the raw state, the derived fields and the
 * commands. Commands write through the shared core or hand it to those modules. A notification
 * from the core drops the cached controller, and the next read builds a new one from the state of
 * that moment.
 */
import type { MailMessage } from '../../api/message.ts'
import type { MailFolder, MailSource, SourceError } from '../../api/source.ts'
import { memoizeLast } from '../../lib/memoize-last.ts'
import { type NavigationMemory, openNavigationMemory } from '../../ui/navigation-memory.ts'
import { accountSources, preferenceScope } from '../../workspace/account.ts'
import type { Workspace } from '../../workspace/workspace.ts'
import { threadHasUnread } from '../threads.ts'
import type { ReadableMailStore } from '../use-mail.ts'
import * as bulk from './bulk.ts'
import * as changes from './changes.ts'
import { loadConversations } from './conversations.ts'
import { type MailState, StoreCore, type StorePage } from './core.ts'
import * as folders from './folder-management.ts'
import { loadMail, restoreSelection } from './load-mail.ts'
import type { MailController } from './mail-controller.ts'
import { markOpenedRead } from './mark-read.ts'
import * as reading from './open-message.ts'
import { pollMailState } from './polling.ts'
import * as replying from './replying.ts'
import {
  canLabel,
  canRoleMove,
  canTag,
  mayAddTopFolder,
  membershipsOf,
  organizationEnabled,
  ownerSource,
  permittedFlag,
} from './rights.ts'
import * as layout from './store-preferences.ts'
import { isSearching, viewKey } from './view.ts'

interface MailStore extends ReadableMailStore {
  /** Starts loading the mail and keeping it up to date. Returns a function that stops it. */
  start(): () => void
}

/** The part of the state that is restored when the user returns to this mailbox. */
interface SavedView
  extends Pick<MailState, 'folder' | 'filter' | 'query' | 'searchCriteria' | 'reverse' | 'selected' | 'mailOpen'> {}

/**
 * Counted in UTF-16 units after trimming. Only applySearch cuts to it; setQuery stores the text as
 * typed.
 */
const MAX_SEARCH_LENGTH = 500

/** Creates the store of the mail section. */
export function createMailStore(workspace: Workspace, page: StorePage): MailStore {
  // This source serves only the first memory and the initial state. The source can be replaced
  // later, so everything else reads core.source.
  const { source } = workspace.account.state
  let memory = openViewMemory(source)
  const core = new StoreCore(workspace, page, initialState(source, memory.saved))
  // The remembered message goes in as a pending selection, not into state.selected, because no
  // rows are loaded yet. The view key ties it to the folder and search it was saved for.
  if (memory.saved) core.pendingSelection = { view: viewKey(core.state), id: memory.saved.selected }

  core.effect(
    () => [core.source],
    (source) => {
      // The memory belongs to a session, so a new session needs a new one.
      memory = openViewMemory(source)
    },
  )
  restoreSelection(core)
  // Polling starts before the list is loaded, so that no change between the two is missed.
  pollMailState(core)
  loadMail(core)
  reading.offerOpenMessage(core)
  loadConversations(core)
  reading.loadSelected(core)
  markOpenedRead(core)
  replying.refreshAfterWriting(core)
  replying.announceOpenAccount(core)
  replying.saveQuickReplyBeforeSuspension(core)
  replying.openSampleReply(core)
  layout.followPreferences(core)
  // The values are listed one by one because savedView returns a new object on each call, which
  // would never compare equal as a single dependency. The callback reads the variable memory when
  // it runs, so after a session change it saves to the new memory.
  core.effect(
    () => Object.values(savedView(core)),
    () => memory.save(savedView(core)),
  )

  // Some derived fields depend on it.
  core.effect(
    () => [],
    () => workspace.environment.onNarrowChange(() => core.set({})),
  )

  // Built once per store, so the command functions keep their identity from one controller to the
  // next. Whatever is read directly while building, such as core.list.loadMore or the mode that
  // decides whether reset exists, is fixed at this point; the arrow functions read the core when
  // called.
  const commands = commandsOf(core)
  // Also called once: the returned function holds the memoized arrays, which would be lost if it
  // were created for each read.
  const derive = derivedFields(core)
  let controller: MailController | undefined
  // Subscribed before the store is returned, and so ahead of the listeners added through it, which
  // may read the controller as soon as they are notified.
  core.subscribe(() => {
    controller = undefined
  })
  return {
    // Reads between two notifications return the same object, so callers can compare by identity
    // to see whether anything changed. On a name clash, derived fields win over the state and
    // commands win over both.
    read: () => {
      controller ??= { ...core.state, ...derive(), ...commands }
      return controller
    },
    subscribe: (listener) => core.subscribe(listener),
    start: () => core.start(),
  }
}

function openViewMemory(source: MailSource): NavigationMemory<SavedView> {
  return openNavigationMemory(source.mode === 'live' ? source.draftScope : '', 'mail')
}

/**
 * Only the view is restored. The selection starts as null even if one was saved, because it
 * travels through core.pendingSelection.
 */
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
    pendingChanges: [],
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

function savedView({ state, pendingSelection }: StoreCore): SavedView {
  const { folder, filter, query, searchCriteria, reverse, mailOpen } = state
  // While a restored selection is pending, state.selected is still null, and saving that would
  // erase the memory. Example: with 'm7' pending for the current view, 'm7' is saved again. Once
  // the folder or search gives another view key, the pending id is ignored and the actual
  // selection is saved.
  const selected = pendingSelection?.view === viewKey(state) ? pendingSelection.id : state.selected
  return { folder, filter, query, searchCriteria, reverse, selected, mailOpen }
}

/** The functions of the controller, which read the state when they are called. */
function commandsOf(core: StoreCore) {
  return {
    searchInput: core.searchInput,
    readerScroll: core.readerScroll,

    // The pending selection is cleared before the state changes, so a message remembered for the
    // earlier view can't be picked up afterwards.
    changeFolder(folder) {
      core.pendingSelection = null
      core.set({ folder, filter: 'all', query: '', searchCriteria: {}, mailOpen: false })
      core.workspace.navigation.show('mail')
      reading.scrollReaderToTop(core)
    },
    setFilter: (filter) => core.set({ filter }),
    setReverse: (reverse) => core.set({ reverse }),
    // The filter is reset only when a blank query becomes a real one. Going from '' or spaces to
    // 'a' shows all matches, while going from 'a' to 'ab' keeps a filter chosen during the search.
    setQuery(query) {
      const isNewSearch = query.trim() !== '' && core.state.query.trim() === ''
      core.set(isNewSearch ? { query, filter: 'all' } : { query })
    },
    // The new query must be in the state before openNow, which takes no arguments. Trimming comes
    // before cutting, so leading spaces don't use up the permitted length.
    applySearch(query, searchCriteria) {
      reading.deselect(core)
      const text = query.trim().slice(0, MAX_SEARCH_LENGTH)
      core.set({ query: text, searchCriteria, filter: 'all' })
      core.list.openNow()
      core.workspace.navigation.show('mail')
    },
    retry: () => core.workspace.account.reload(),
    reset: core.source.mode === 'demo' ? () => resetSample(core) : undefined,
    loadMore: core.list.loadMore,
    readAhead: core.list.prefetch,
    searchNow: () => core.list.openNow(),

    select: (id, open) => reading.select(core, id, open),
    deselect: () => reading.deselect(core),
    closeReader: () => reading.closeReader(core),
    navigate: (step, focused) => reading.navigate(core, step, focused),
    hasNeighbor: (step) => reading.hasNeighbor(core, step),
    retryDetail: () => reading.openAnyway(core),
    expandMessage: () => reading.expandMessage(core),
    cancelBodyLoad: () => reading.cancelBodyLoad(core),
    setReaderExpanded: (expanded) => reading.setReaderExpanded(core, expanded),
    // sampleFolder finds nothing outside the demo mode, so other messages show their own folder
    // field.
    messageFolderName: (message) => sampleFolder(core, message)?.name ?? message.folder,
    messageLabels: (message) => message.labels,
    messageMemberships: membershipsOf,

    setFlag: (keyword, value, id) => changes.setFlag(core, keyword, value, id),
    permittedFlag: (message, keyword) => permittedFlag(core, message, keyword),
    moveToRole: (role, id) => changes.moveToRole(core, role, id),
    // The default is evaluated at each call, so leaving out the message means the one selected at
    // that moment. An explicit null is passed on as null.
    canRoleMove: (role, message = core.selectedMessage) => canRoleMove(core, role, message),
    organize: (kind, targetId, sourceId) => changes.organize(core, kind, targetId, sourceId),
    setTag: (keyword, value, id) => changes.setTag(core, keyword, value, id),
    canTag: (message) => canTag(core, message),
    canLabel: (message) => canLabel(core, message),
    // Exactly false closes the editor. Any other value, undefined included, opens it with that id.
    editTags(messageId) {
      if (messageId !== false) return core.set({ tagEditor: { messageId } })
      // The message may no longer have the tag whose mail is listed.
      core.set({ ...reading.withoutKeptRow(core.state, core.state.selected), tagEditor: null })
    },

    toggleChecked: (id, through) => bulk.toggleChecked(core, id, through),
    toggleAnotherChecked: (id) => bulk.toggleAnotherChecked(core, id),
    selectLoaded: () => bulk.selectLoaded(core),
    // Ignored while a change is running: the messages that fail must stay checked for another attempt.
    clearChecked: () => core.isBusy || core.set({ checked: [] }),
    bulkAction: (kind) => bulk.bulkAction(core, kind),
    canBulk: (kind) => bulk.canBulk(core, kind),
    bulkOrganize: (kind, targetId) => bulk.bulkOrganize(core, kind, targetId),
    bulkTag: (keyword, value, ids, append) => bulk.bulkTag(core, keyword, value, ids, append),
    openBulkTags: () => core.set({ bulkTagsOpen: true }),
    closeBulkTags: () => core.set({ bulkTagsOpen: false }),
    mayAddTopFolder: (originKey) => mayAddTopFolder(core, originKey),
    createLabel: (name, originKey) => folders.createLabel(core, name, originKey),
    manageMailbox: (action) => folders.manageMailbox(core, action),

    setReplyOpen: (replyOpen) => core.set({ replyOpen }),
    composeEmailLink: (fields) => replying.composeEmailLink(core, fields),
    respond: (mode, quick) => replying.respond(core, mode, quick),
    // Stores undefined when no message is open.
    noteResponse: () => core.set({ respondedTo: core.opened?.id }),
    editDraft: () => replying.editDraft(core),

    saveSearch: (name, query, criteria) => layout.saveSearch(core, name, query, criteria),
    removeSearch: (id) => layout.removeSearch(core, id),
  } satisfies Partial<MailController>
}

/** The folder of a sample message. All others that contain it are labels. */
function sampleFolder({ source, state }: StoreCore, { mailboxIds }: MailMessage): MailFolder | undefined {
  // A message can be in several mailboxes; the first listed one that has a role counts as its
  // folder. Example: in an inbox with a role and a 'Travel' mailbox without one, the result is the
  // inbox.
  return source.mode === 'demo' ? state.mailboxes.find(({ id, role }) => role && mailboxIds[id]) : undefined
}

function resetSample(core: StoreCore): void {
  // Checked again because the source may have changed since the commands were built. The check
  // also narrows the type, which makes reset available.
  if (core.source.mode !== 'demo') return
  // The data is reset before the account reloads, since a reload that came first could still read
  // the old messages.
  core.source.reset()
  core.set({ folder: 'Inbox', query: '', filter: 'all' })
  core.workspace.account.reload()
  core.workspace.notices.notify('Sample mailbox reset.')
}

/**
 * The fields of the controller that are computed from the state. Arrays stay the same objects while their content
 * doesn't change.
 */
function derivedFields(core: StoreCore) {
  // filter creates a new array each time. Keeping this one stable matters twice, because it is
  // also an argument of ofOrigin and bulkMailboxes, whose caches would otherwise miss on every
  // read.
  const realFolders = memoizeLast((mailboxes: MailFolder[]) => mailboxes.filter(({ virtual }) => !virtual))
  const ofOrigin = memoizeLast((mailboxes: MailFolder[], origin: string | undefined) =>
    mailboxes.filter(({ originKey }) => originKey === origin),
  )
  const checkedRows = memoizeLast(bulk.checkedRows)
  // The underscored parameters aren't read; they only decide when the groups are computed again,
  // as mailExportGroups takes its input from the core. If it comes to depend on more of the state,
  // that must be passed here too, or the result goes stale. The same holds for _rows below.
  const exportGroups = memoizeLast((_rows: MailMessage[], _source: MailSource) => bulk.mailExportGroups(core))
  const bulkMailboxes = memoizeLast((mailboxes: MailFolder[], _rows: MailMessage[]) =>
    bulk.bulkOrganizeMailboxes(core, mailboxes),
  )

  return () => {
    const { source, state } = core
    const message = core.opened
    const { selectedMessage } = core
    const owner = ownerSource(core, selectedMessage)
    const mailboxes = realFolders(state.mailboxes)
    // On phones, the open message covers the list. Nobody would notice that its buttons change other messages instead.
    const isListCovered = state.mailOpen && core.workspace.environment.isNarrow()
    // The checks stay in the state and count again once the list is visible. NO_IDS is one
    // constant array, so the memoized result stays stable meanwhile.
    const checked = checkedRows(core.rows, isListCovered ? NO_IDS : state.checked)
    const canOrganize = organizationEnabled(core)
    // Without an id the search covers all folders. An id that no longer matches a mailbox gives
    // 'Unavailable folder'.
    const { mailboxId } = state.searchCriteria
    // One changeable row decides each bulk kind: with three threads checked and one of them
    // unread, the kind is 'read'. Rows whose flag may not be changed don't count, and with nothing
    // checked the kinds are 'unread' and 'unstar'.
    return {
      live: source.mode === 'live',
      actionBusy: core.isBusy,
      isShown: core.isShown,
      draftsEnabled: replying.draftsEnabled(core),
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
      selectedMessage,
      organizationEnabled: canOrganize,
      organizationMailboxes: mailboxes,
      messageMailboxes: ofOrigin(mailboxes, selectedMessage?.origin?.key),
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
  const { total, position, loading, loadingMore, outdated, error, lastPage } = list.state
  // Rows loaded but not displayed are taken off the total. Example: 50 loaded, 48 displayed and a
  // total of 120 give 118; with a kept row one more is taken off, giving 117. A total that isn't a
  // number passes unchanged.
  const hiddenCount = list.state.rows.length - rows.length + (state.kept ? 1 : 0)
  // The list counts as loading until the folders have arrived or failed. A folder error ends the
  // loading state and takes precedence over the list's own error.
  const isLoadingFolders = !state.folderError && !state.foldersLoaded
  return {
    total: typeof total === 'number' ? Math.max(0, total - hiddenCount) : total,
    hasMore: position !== null && position.nextPosition !== null,
    loading: isLoadingFolders || (!state.folderError && state.folder !== '' && loading),
    loadingMore,
    outdated,
    error: state.folderError || error,
    mailState: lastPage?.state,
    sourceErrors: lastPage?.sourceErrors ?? NONE,
  }
}
/**
 * Shared constants instead of new empty arrays, so identity comparisons see no change. They must
 * not be modified.
 */
const NONE: SourceError[] = []
const NO_IDS: string[] = []
