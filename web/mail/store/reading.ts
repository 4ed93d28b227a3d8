import type { MailMessage } from '../../api/message.ts'
import { ApiError } from '../../api/request.ts'
import { isUnshowable, shownMessageMark } from '../../api/unshown-message.ts'
import { messageOf } from '../../lib/message-of.ts'
import { openNavigationMemory } from '../../ui/navigation-memory.ts'
import type { MailState, StoreCore } from './core.ts'
import { keepReadingOn, takeEarly } from './read-on.ts'
import { watchMessage, withStateOf } from './view.ts'

/** Loads the selected message whenever another is selected. */
export function keepOpened(core: StoreCore): void {
  core.effect(
    () => [core.source, core.state.selected, core.state.detailReloads],
    () => {
      const { selected } = core.state
      const isSelected = selected !== null
      const nothing = { opened: undefined, messageGone: false, detailError: '', detailUnshowable: false }
      core.set({ ...nothing, bodyLoading: false, bodyError: '', detailLoading: isSelected })
      if (!isSelected) return undefined
      const end = loadMessage(core, selected)
      return () => {
        end()
        core.endBodyLoad()
      }
    },
  )
  core.effect(
    () => [core.state.detailError !== '' && !core.state.detailUnshowable],
    () =>
      core.state.detailError && !core.state.detailUnshowable ? core.page.onReturn(() => readAgain(core)) : undefined,
  )
  followRow(core)
  core.effect(
    () => [core.rows, core.state.selected],
    () => {
      const { rows, state } = core
      const place = rows.findIndex(({ id }) => id === state.selected)
      const row = rows[place]
      if (row) core.neighbours = { of: row.id, before: rows[place - 1]?.id, after: rows[place + 1]?.id }
      return undefined
    },
  )
  keepReadingOn(core)
  core.effect(
    () => [core.state.selected === null || !core.isShown],
    () => {
      if (core.state.selected === null || !core.isShown) core.set({ readerExpanded: false })
      return undefined
    },
  )
}

export function readAgain(core: StoreCore): void {
  core.set({ detailReloads: core.state.detailReloads + 1 })
}

/** Also one that has brought the page down. */
export function openAnyway(core: StoreCore): void {
  const { selected } = core.state
  if (selected !== null) core.page.forgetCrash(shownMessageMark(core.source, selected))
  readAgain(core)
}

/** Shows a message that another workspace names, whether the list has it or not. */
export function offerMessages(core: StoreCore): void {
  const { handOvers, navigation } = core.workspace
  core.effect(
    () => [core.source.mode],
    () => {
      if (core.source.mode !== 'live') return undefined
      const openMessage = (id: string) => {
        const { source } = core
        navigation.show('mail')
        select(core, source.mode === 'live' && source.unified ? source.unified.defaultMessageId(id) : id)
      }
      handOvers.set({ openMessage })
      return () => handOvers.set({ openMessage: undefined })
    },
  )
}

/** The open message learns from the list what happens to it elsewhere. */
function followRow(core: StoreCore): void {
  let last: MailMessage | undefined
  const rowOfOpened = () => core.list.state.rows.find(({ id }) => id === core.state.opened?.id)
  core.effect(
    () => [rowOfOpened()],
    () => {
      const row = rowOfOpened()
      const { opened } = core.state
      const hasLeft = !row && last !== undefined && last.id === opened?.id
      const isOther = row && opened && row.receivedAt !== opened.receivedAt
      // A mail server that was restored from a backup gives the ids of lost messages to new ones.
      if (isOther) deselect(core)
      else if (row && opened && last?.id === row.id) core.set({ opened: withStateOf(opened, row) })
      last = row
      return hasLeft ? lookForOpened(core, opened) : undefined
    },
  )
}

/** It was moved or deleted on another device. */
function lookForOpened(core: StoreCore, opened: MailMessage): (() => void) | undefined {
  if (core.source.mode !== 'live') return undefined
  const isOpen = () => core.state.opened?.id === opened.id
  return core.ask(
    (signal) => core.source.message(opened.id, signal),
    (message) => isOpen() && core.set({ opened: withStateOf(core.state.opened!, message) }),
    (error) => isOpen() && error instanceof ApiError && error.status === 404 && core.set({ messageGone: true }),
  )
}

export function select(core: StoreCore, id: string, open = true): void {
  core.pending = null
  core.selections++
  core.direction = undefined
  core.set({ ...withoutKeptRow(core.state, id), selected: id, mailOpen: open })
  core.workspace.navigation.set({ sidebarShown: false })
  scrollReaderToTop(core)
}

export function deselect(core: StoreCore): void {
  core.pending = null
  core.selections++
  core.set({ ...withoutKeptRow(core.state, null), selected: null, mailOpen: false, readerExpanded: false })
}

/** Leaves the opened message; its row stays selected and gets the focus back. */
export function closeReader(core: StoreCore): void {
  core.set({ readerExpanded: false, mailOpen: false })
  if (core.state.selected !== null) core.page.focusRow(core.state.selected)
}

export function navigate(core: StoreCore, step: 1 | -1, focused?: string): void {
  const { rows, neighbours } = core
  const { selected } = core.state
  const place = rows.findIndex(({ id }) => id === (selected ?? focused))
  // Others took the open message out of the list, or an answer took its conversation to another place there.
  const beside = place < 0 && neighbours?.of === selected ? neighbours[step === 1 ? 'after' : 'before'] : undefined
  // Where the open message has gone, the next one has taken its place and the focus.
  const isNext = selected === null && place >= 0 && step === 1
  const row = rows.find(({ id }) => id === beside) ?? rows[isNext ? place : place + step]
  if (!row) return
  select(core, row.id)
  core.direction = step
}

export function setReaderExpanded(core: StoreCore, wanted: boolean): void {
  const readerExpanded = wanted && core.state.selected !== null
  core.set(readerExpanded ? { readerExpanded, mailOpen: true } : { readerExpanded })
}

/** Loads the longer body of a message whose body came back cut. */
export function expandMessage(core: StoreCore): void {
  const { opened, selected, bodyLoading } = core.state
  if (!opened || opened.id !== selected || !opened.truncated || opened.expandedPreview || bodyLoading) return
  core.set({ bodyLoading: true, bodyError: '' })
  const correct = watchMessage(core)
  core.endBodyLoad = core.ask(
    (signal) => core.source.message(opened.id, signal, 'expanded'),
    (message) => core.set({ opened: correct(message), bodyLoading: false }),
    (error) =>
      core.set({ bodyError: messageOf(error, 'More of this message could not load. Try again.'), bodyLoading: false }),
  )
}

export function cancelBodyLoad(core: StoreCore): void {
  core.endBodyLoad()
  core.set({ bodyLoading: false })
}

/** A message opened anew shows from its top. */
export function scrollReaderToTop(core: StoreCore): void {
  const scroller = core.readerScroll.current
  if (!scroller) return
  scroller.dispatchEvent(new Event('tavro-scroll-reset'))
  scroller.scrollTop = 0
  const scope = core.source.mode === 'live' ? core.source.draftScope : ''
  openNavigationMemory(scope, 'reader-scroll').save({ key: '', top: 0, count: 0 })
}

function loadMessage(core: StoreCore, id: string): () => void {
  const early = takeEarly(core, id)
  const correct = early?.correct ?? watchMessage(core)
  const end = core.ask(
    (signal) => early?.answer ?? core.source.message(id, signal),
    (message) => core.set({ opened: correct(message), detailLoading: false }),
    (error) => {
      const detailError = messageOf(error, 'This message could not load.')
      core.set({ detailError, detailUnshowable: isUnshowable(error), detailLoading: false })
    },
  )
  return () => {
    end()
    early?.end()
  }
}

/** The message that was read out of an unread list leaves it when another one is selected. */
function withoutKeptRow({ kept }: MailState, selected: string | null): Partial<MailState> {
  return kept && kept.message.id !== selected ? { kept: null } : {}
}
