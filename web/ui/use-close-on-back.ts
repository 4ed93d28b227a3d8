import { useEffect, useEffectEvent } from 'react'

const narrowQuery = matchMedia('(max-width: 760px)')
const mobile = matchMedia('(max-width: 1000px), (pointer: coarse)')

type Layers = (() => void)[]

/** What is shown instead of the inbox, such as another folder or the calendar. */
const places: Layers = []

/** The open parts of the page that cover others, such as a message that covers the list. The topmost is last. */
const parts: Layers = []

/** The open dialogs, drawers and menus. They are above the parts of the page. */
const dialogs: Layers = []

/** Returns all open layers. Each has its own entry in the browser's history. */
const openLayers = (): Layers => [...places, ...parts, ...dialogs]

/** Whether this code itself is navigating back. */
let isGoingBack = false

/** Makes the browser's Back button return to the inbox, once everything above is closed, instead of leaving Tavro. */
export function useReturnOnBack(isElsewhere: boolean, goToInbox: () => void): void {
  useLayer(places, isElsewhere, goToInbox, narrowQuery)
}

/**
 * Makes the browser's Back button close a part of the page that covers another one. This only happens in narrow
 * windows.
 */
export function useCloseOnBack(open: boolean, close: () => void): void {
  useLayer(parts, open, close, narrowQuery)
}

/** Does the same for dialogs, drawers and menus, which also cover the page on tablets. */
export function useCloseLayerOnBack(open: boolean, close: () => void): void {
  useLayer(dialogs, open, close, mobile)
}

function useLayer(layers: Layers, open: boolean, onBack: () => void, condition: MediaQueryList): void {
  const close = useEffectEvent(onBack)
  useEffect(() => {
    if (!open) return
    const layer = () => close()
    const add = () => {
      layers.push(layer)
      pushEntries()
    }
    // A message beside the list covers it when the phone is turned.
    if (condition.matches) add()
    else condition.addEventListener('change', add, { once: true })
    return () => {
      condition.removeEventListener('change', add)
      if (!layers.includes(layer)) return
      layers.splice(layers.indexOf(layer), 1)
      // Delayed, because a layer that replaces this one can use its history entry.
      setTimeout(removeUnusedEntries)
    }
  }, [layers, open, condition])
}

const historyDepth = (): number => history.state?.covers ?? 0

function pushEntries(): void {
  while (!isGoingBack && historyDepth() < openLayers().length) history.pushState({ covers: historyDepth() + 1 }, '')
}

/** Removes the history entries of closed layers, so that they don't take up a press of Back. */
function removeUnusedEntries(): void {
  const unused = historyDepth() - openLayers().length
  if (isGoingBack || unused <= 0) return
  isGoingBack = true
  history.go(-unused)
}

function onPopState(): void {
  if (!isGoingBack) for (const close of openLayers().slice(historyDepth()).reverse()) close()
  isGoingBack = false
  // A layer can stay open, such as a form that asks for confirmation. The next press of Back tries again.
  setTimeout(() => {
    pushEntries()
    removeUnusedEntries()
  })
}

// After a reload or the Forward button, the history entry exists, but its layer is closed.
removeUnusedEntries()
window.addEventListener('popstate', onPopState)
