import { useEffect } from 'react'

const narrow = matchMedia('(max-width: 760px)')

/** In a narrow window, what is open covers what it was opened from: the browser's Back closes it, and not the page. */
export function useBackCloses(open: boolean, close: () => void): void {
  useEffect(() => {
    if (!open || !narrow.matches) return
    // Reloaded, the page stands on its own entry already.
    if (!history.state?.covers) history.pushState({ covers: true }, '')
    window.addEventListener('popstate', close)
    return () => {
      window.removeEventListener('popstate', close)
      if (history.state?.covers) history.back()
    }
  }, [open, close])
}
