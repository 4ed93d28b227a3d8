import { useEffect } from 'react'

const narrow = matchMedia('(max-width: 760px)')

/** How many things are open that cover what they were opened from. */
let covering = 0

/** In a narrow window, what is open covers what it was opened from: the browser's Back closes it, and not the page. */
export function useBackCloses(open: boolean, close: () => void): void {
  useEffect(() => {
    if (!open || !narrow.matches) return
    covering++
    if (!history.state?.covers) history.pushState({ covers: true }, '')
    window.addEventListener('popstate', close)
    return () => {
      covering--
      window.removeEventListener('popstate', close)
      // What opens in its place, as the contact behind a message, takes the entry over.
      setTimeout(leaveEmptyEntry)
    }
  }, [open, close])
}

/** The entry of something that is closed must not take one press of Back. */
function leaveEmptyEntry(): void {
  if (covering === 0 && history.state?.covers) history.back()
}

// A reload, or the browser's Forward, comes back to the entry, but not to what was open.
leaveEmptyEntry()
window.addEventListener('popstate', leaveEmptyEntry)
