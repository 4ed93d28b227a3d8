import { useEffect, useState } from 'react'

const DELAY_MS = 150

/**
 * Returns false at first, while a new text should have `aria-hidden`. Screen readers only announce what changes in an
 * element that they already know. But a reminder appears together with the element around it, and when a dialog is
 * closed, the whole page becomes accessible again, together with "Event saved."
 */
export function useDelayedAnnouncement(id: string | number): boolean {
  const [announced, setAnnounced] = useState<typeof id>()
  useEffect(() => {
    const timer = setTimeout(() => setAnnounced(id), DELAY_MS)
    return () => clearTimeout(timer)
  }, [id])
  return announced === id
}
