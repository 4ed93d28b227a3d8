import type { MailMessage } from '../../api/message.ts'
import { isDisplayError, listedMessageCrashId } from '../../api/message-display-error.ts'
import { ApiError } from '../../api/request.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { openNavigationMemory } from '../../ui/navigation-memory.ts'
import { threadHasUnread } from '../threads.ts'
import type { MailState, StoreCore } from './core.ts'
import { hasFolder } from './load-mail.ts'
import { prefetchNext, takePrefetched } from './prefetch.ts'
import { trackMessageChanges, withRowState } from './view.ts'

/** Loads the selected message. */
export function loadSelected(core: StoreCore): void {
  core.effect(
    () => [core.state.selected, core.source, core.state.detailReloads],
    (selected) => {
      const isSelected = selected !== null
      const cleared = { opened: undefined, messageGone: false, detailError: '', detailUnshowable: false }
      core.set({ ...cleared, bodyLoading: false, bodyError: '', detailLoading: isSelected })
      if (!isSelected) return
      const cancel = loadMessage(core, selected)
      return () => {
        cancel()
        core.abortBodyLoad()
      }
    },
  )
  core.effect(
    () => [core.state.detailError !== '' && !core.state.detailUnshowable],
    (canRetry) => (canRetry ? core.page.onReturn(() => reloadMessage(core)) : undefined),
  )
  followRow(core)
  core.effect(
    () => [core.rows, core.state.selected],
    (rows, selected) => {
      const index = rows.findIndex(({ id }) => id === selected)
      const row = rows[index]
      if (row) core.neighbors = { of: row.id, before: rows[index - 1]?.id, after: rows[index + 1]?.id }
    },
  )
  core.effect(
    () => [core.state.kept],
    (kept) => () => {
      // Other messages of the conversation are still unread, so it remains in a list of unread mail.
      if (kept && !core.state.kept && threadHasUnread(kept.message)) core.checkMail()
    },
  )
  prefetchNext(core)
  core.effect(
    () => [core.state.selected === null || !core.isShown],
    (isHidden) => {
      if (isHidden) core.set({ readerExpanded: false })
    },
  )
}

export function reloadMessage(core: StoreCore): void {
  core.set({ detailReloads: core.state.detailReloads + 1 })
}

/** Loads the selected message again, even if it has crashed the page before. */
export function openAnyway(core: StoreCore): void {
  const { selected } = core.state
  if (selected !== null) core.page.forgetCrash(listedMessageCrashId(core.source, selected))
  reloadMessage(core)
}

/** Lets other sections open a message, whether it is in the list or not. */
export function offerOpenMessage(core: StoreCore): void {
  const { commands, navigation } = core.workspace
  core.effect(
    // Earlier, the list would replace the selection when it opens.
    () => [core.source.mode === 'live' && hasFolder(core.state)],
    (isReady) => {
      if (!isReady) return
      const openMessage = (id: string) => {
        const { source } = core
        navigation.show('mail')
        select(core, source.mode === 'live' && source.unified ? source.unified.defaultMessageId(id) : id)
      }
      commands.set({ openMessage })
      return () => commands.set({ openMessage: undefined })
    },
  )
}

/** Updates the open message when its row changes, and after each change of the mailbox if the row has left the list. */
function followRow(core: StoreCore): void {
  let lastRow: MailMessage | undefined
  const inputs = () => {
    const row = core.list.state.rows.find(({ id }) => id === core.state.opened?.id)
    return [row, row ? undefined : core.list.state.lastPage?.state] as const
  }
  core.effect(inputs, (row) => {
    const { opened, messageGone } = core.state
    const wasListed = lastRow !== undefined && lastRow.id === opened?.id
    const isDifferent = row && opened && row.receivedAt !== opened.receivedAt
    // After a mail server is restored from a backup, it may assign the ids of lost messages to new ones.
    if (isDifferent) deselect(core)
    else if (row && opened && wasListed) core.set({ opened: withRowState(opened, row) })
    if (row || !opened) lastRow = row
    return !row && wasListed && !messageGone ? lookForOpened(core, opened) : undefined
  })
}

/** Called when the open message is no longer in the list, because it was moved or deleted on another device. */
function lookForOpened(core: StoreCore, opened: MailMessage): (() => void) | undefined {
  // The composer replaces a draft each time it saves it. When it closes, the draft is loaded again.
  const isWriting = opened.isDraft && core.workspace.navigation.state.isComposing
  if (core.source.mode !== 'live' || isWriting) return undefined
  const isOpen = () => core.state.opened?.id === opened.id
  const correct = trackMessageChanges(core)
  return core.request(
    (signal) => core.source.message(opened.id, signal),
    (message) => isOpen() && core.set({ opened: withRowState(core.state.opened!, correct(message)) }),
    (error) => isOpen() && isGone(error) && core.set({ messageGone: true }),
  )
}

function isGone(error: unknown): boolean {
  return error instanceof ApiError && error.status === 404
}

export function select(core: StoreCore, id: string, open = true): void {
  core.pendingSelection = null
  core.selectionCount++
  core.direction = undefined
  core.set({ ...withoutKeptRow(core.state, id), selected: id, mailOpen: open })
  core.workspace.navigation.set({ isSidebarOpen: false })
  scrollReaderToTop(core)
}

export function deselect(core: StoreCore): void {
  core.pendingSelection = null
  core.selectionCount++
  core.set({ ...withoutKeptRow(core.state, null), selected: null, mailOpen: false, readerExpanded: false })
}

/** Closes the open message. Its row stays selected and takes the focus. */
export function closeReader(core: StoreCore): void {
  core.set({ readerExpanded: false, mailOpen: false })
  if (core.state.selected !== null) core.page.focusRow(core.state.selected)
}

export function navigate(core: StoreCore, step: 1 | -1, focused?: string): void {
  const { rows, neighbors } = core
  const { selected } = core.state
  const index = rows.findIndex(({ id }) => id === (selected ?? focused))
  // If the open message no longer has a row in the list, continue from the rows that were next to it.
  const neighbor = index < 0 && neighbors?.of === selected ? neighbors[step === 1 ? 'after' : 'before'] : undefined
  // After the open message was removed, the next one has taken its place and the focus.
  const isNext = selected === null && index >= 0 && step === 1
  const row = rows.find(({ id }) => id === neighbor) ?? rows[isNext ? index : index + step]
  if (!row) return
  select(core, row.id)
  core.direction = step
}

/** Whether the list has a message before or after the open one, even if that one is no longer listed. */
export function hasNeighbor({ rows, neighbors, state }: StoreCore, step: 1 | -1): boolean {
  const id = neighbors?.of === state.selected ? neighbors[step === 1 ? 'after' : 'before'] : undefined
  return rows.some((row) => row.id === id)
}

export function setReaderExpanded(core: StoreCore, expanded: boolean): void {
  const readerExpanded = expanded && core.state.selected !== null
  core.set(readerExpanded ? { readerExpanded, mailOpen: true } : { readerExpanded })
}

/** Loads the complete body of a truncated message. */
export function expandMessage(core: StoreCore): void {
  const { opened, selected, bodyLoading } = core.state
  if (!opened || opened.id !== selected || !opened.truncated || opened.expandedPreview || bodyLoading) return
  core.set({ bodyLoading: true, bodyError: '' })
  const correct = trackMessageChanges(core)
  core.abortBodyLoad = core.request(
    (signal) => core.source.message(opened.id, signal, 'expanded'),
    (message) => core.set({ opened: correct(message), bodyLoading: false }),
    (error) =>
      core.set({
        bodyError: errorMessage(error, 'More of this message could not load. Try again.'),
        bodyLoading: false,
      }),
  )
}

export function cancelBodyLoad(core: StoreCore): void {
  core.abortBodyLoad()
  core.set({ bodyLoading: false })
}

/** Scrolls the reader to the top for another message. */
export function scrollReaderToTop(core: StoreCore): void {
  const scroller = core.readerScroll.current
  if (!scroller) return
  scroller.dispatchEvent(new Event('tavro-scroll-reset'))
  scroller.scrollTop = 0
  const scope = core.source.mode === 'live' ? core.source.draftScope : ''
  openNavigationMemory(scope, 'reader-scroll').save({ key: '', top: 0, count: 0 })
}

function loadMessage(core: StoreCore, id: string): () => void {
  const prefetched = takePrefetched(core, id)
  const correct = prefetched?.correct ?? trackMessageChanges(core)
  const cancel = core.request(
    (signal) => prefetched?.response ?? core.source.message(id, signal),
    (message) => core.set({ opened: correct(message), detailLoading: false }),
    (error) => {
      const detailError = errorMessage(error, 'This message could not load.')
      core.set({ detailError, detailUnshowable: isDisplayError(error), detailLoading: false })
      // The list is outdated. Another device may have just saved this draft again, which replaces it.
      if (isGone(error)) core.checkMail()
    },
  )
  return () => {
    cancel()
    prefetched?.cancel()
  }
}

/** A read message stays in a list of unread mail until another one is selected. */
export function withoutKeptRow({ kept }: MailState, selected: string | null): Partial<MailState> {
  return kept && kept.message.id !== selected ? { kept: null } : {}
}
