import { useEffect, useEffectEvent } from 'react'

const narrow = matchMedia('(max-width: 760px)')
const drawers = matchMedia('(max-width: 1000px), (pointer: coarse)')

/** What is open and covers what it was opened from, the topmost last. Each has an entry in the browser's history. */
const covering: (() => void)[] = []

/** While the browser goes back by our own wish. */
let leaving = false

/** In a narrow window a part of the page covers the one that it was opened from: the browser's Back closes it. */
export function useCloseOnBack(open: boolean, close: () => void): void {
  useCovering(open, close, narrow)
}

/** The same for what lies over the page in every window, where people go back with a finger. */
export function useCloseLayerOnBack(open: boolean, close: () => void): void {
  useCovering(open, close, drawers)
}

function useCovering(open: boolean, onBack: () => void, where: MediaQueryList): void {
  const close = useEffectEvent(onBack)
  useEffect(() => {
    if (!open || !where.matches) return
    const layer = () => close()
    covering.push(layer)
    addEntries()
    return () => {
      covering.splice(covering.indexOf(layer), 1)
      // What opens in its place, as the contact behind a message, takes the entry over.
      setTimeout(leaveEmptyEntries)
    }
  }, [open, where])
}

const entries = (): number => history.state?.covers ?? 0

function addEntries(): void {
  while (!leaving && entries() < covering.length) history.pushState({ covers: entries() + 1 }, '')
}

/** The entry of something that is closed must not take one press of Back. */
function leaveEmptyEntries(): void {
  const empty = entries() - covering.length
  if (leaving || empty <= 0) return
  leaving = true
  history.go(-empty)
}

function moved(): void {
  if (!leaving) for (const close of covering.slice(entries()).reverse()) close()
  leaving = false
  // What stays open all the same, as a form that asks first, is closed by the next press.
  setTimeout(() => {
    addEntries()
    leaveEmptyEntries()
  })
}

// A reload, or the browser's Forward, comes back to the entry, but not to what was open.
leaveEmptyEntries()
window.addEventListener('popstate', moved)
