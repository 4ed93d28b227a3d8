import { useEffect, useEffectEvent } from 'react'

/** Where the Back button closes something. */
const conditions = {
  /** Where it would cover the list. On tablets, it is next to the list. */
  narrow: matchMedia('(max-width: 760px)'),
  /** On phones and tablets, where people close menus with this button. */
  mobile: matchMedia('(max-width: 1000px), (pointer: coarse)'),
  everywhere: matchMedia('all'),
}

type Layers = (() => void)[]

/**
 * What is open, and how to close it, from the bottom to the top. Each has its own entry in the browser's history. What is
 * open in mail stays below another section. Chromium's Back button skips entries that are added after Back was pressed,
 * without a tap in between, so it would leave Tavro.
 */
const layers = {
  /** Another folder, search results, or a message that covers the list. */
  mail: [] as Layers,
  /** The calendar, contacts or files. */
  section: [] as Layers,
  /** Parts of a section that cover others, such as a contact. */
  part: [] as Layers,
  /** Dialogs, drawers and menus. */
  dialog: [] as Layers,
}

const openLayers = (): Layers => Object.values(layers).flat()

/** Whether this code itself is navigating back. */
let isGoingBack = false

/** Set while closed layers may still have history entries. */
let removalTimer = 0

/** Makes the browser's Back button close a part of the page, or return from it, instead of leaving Tavro. */
export function useCloseOnBack(
  open: boolean,
  close: () => void,
  level: 'mail' | 'section' | 'part' = 'part',
  condition: 'narrow' | 'everywhere' = 'everywhere',
): void {
  useLayer(layers[level], open, close, conditions[condition])
}

/** Does the same for dialogs, drawers and menus. */
export function useCloseLayerOnBack(
  open: boolean,
  close: () => void,
  condition: 'mobile' | 'everywhere' = 'mobile',
): void {
  useLayer(layers.dialog, open, close, conditions[condition])
}

function useLayer(level: Layers, open: boolean, onBack: () => void, condition: MediaQueryList): void {
  const close = useEffectEvent(onBack)
  useEffect(() => {
    if (!open) return
    const layer = () => close()
    const add = () => {
      level.push(layer)
      pushEntries()
    }
    // A message beside the list covers it when the phone is turned.
    if (condition.matches) add()
    else condition.addEventListener('change', add, { once: true })
    return () => {
      condition.removeEventListener('change', add)
      if (!level.includes(layer)) return
      level.splice(level.indexOf(layer), 1)
      // Delayed, because a layer that replaces this one can use its history entry. Also, Chromium needs some time to tell
      // screen readers where the focus is now, and never does so while it navigates.
      clearTimeout(removalTimer)
      removalTimer = window.setTimeout(removeUnusedEntries, 500)
    }
  }, [level, open, condition])
}

const historyDepth = (): number => history.state?.covers ?? 0

function pushEntries(): void {
  while (!isGoingBack && historyDepth() < openLayers().length) history.pushState({ covers: historyDepth() + 1 }, '')
}

/** Removes the history entries of closed layers, so that they don't take up a press of Back. */
function removeUnusedEntries(): void {
  removalTimer = 0
  const unused = historyDepth() - openLayers().length
  if (isGoingBack || unused <= 0) return
  isGoingBack = true
  history.go(-unused)
}

function onPopState(): void {
  const unused = historyDepth() - openLayers().length
  if (removalTimer && !isGoingBack && unused >= 0) {
    // Back has only removed the entry of a closed layer, but people mean what is below.
    history.go(-unused - 1)
    return
  }
  if (!isGoingBack) for (const close of openLayers().slice(historyDepth()).reverse()) close()
  isGoingBack = false
  showCurrentTitle()
  // A layer can stay open, such as a form that asks for confirmation. The next press of Back tries again.
  setTimeout(() => {
    pushEntries()
    removeUnusedEntries()
  })
}

/** Chromium's tab returns to the title that the page had before, such as an old number of unread messages. */
function showCurrentTitle(): void {
  const { title } = document
  document.title = ''
  document.title = title
}

// After a reload or the Forward button, the history entry exists, but its layer is closed.
removeUnusedEntries()
window.addEventListener('popstate', onPopState)
