import { useEffect, useEffectEvent } from 'react'

const narrow = matchMedia('(max-width: 760px)')
const mobile = matchMedia('(max-width: 1000px), (pointer: coarse)')

/** What is open and covers what it was opened from, the topmost last. Each has an entry in the browser's history. */
const layers: (() => void)[] = []

/** While the browser goes back by our own wish. */
let isGoingBack = false

/** In a narrow window a part of the page covers the one that it was opened from: the browser's Back closes it. */
export function useCloseOnBack(open: boolean, close: () => void): void {
  useLayer(open, close, narrow)
}

/** The same for what lies over the page in every window, where people go back with a finger. */
export function useCloseLayerOnBack(open: boolean, close: () => void): void {
  useLayer(open, close, mobile)
}

function useLayer(open: boolean, onBack: () => void, condition: MediaQueryList): void {
  const close = useEffectEvent(onBack)
  useEffect(() => {
    if (!open || !condition.matches) return
    const layer = () => close()
    layers.push(layer)
    pushEntries()
    return () => {
      layers.splice(layers.indexOf(layer), 1)
      // What opens in its place, as the contact behind a message, takes the entry over.
      setTimeout(removeUnusedEntries)
    }
  }, [open, condition])
}

const historyDepth = (): number => history.state?.covers ?? 0

function pushEntries(): void {
  while (!isGoingBack && historyDepth() < layers.length) history.pushState({ covers: historyDepth() + 1 }, '')
}

/** The entry of something that is closed must not take one press of Back. */
function removeUnusedEntries(): void {
  const unused = historyDepth() - layers.length
  if (isGoingBack || unused <= 0) return
  isGoingBack = true
  history.go(-unused)
}

function onPopState(): void {
  if (!isGoingBack) for (const close of layers.slice(historyDepth()).reverse()) close()
  isGoingBack = false
  // What stays open all the same, as a form that asks first, is closed by the next press.
  setTimeout(() => {
    pushEntries()
    removeUnusedEntries()
  })
}

// A reload, or the browser's Forward, comes back to the entry, but not to what was open.
removeUnusedEntries()
window.addEventListener('popstate', onPopState)
