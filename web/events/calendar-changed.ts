const EVENT_ADDED = 'tavro-calendar-event-added'

/** Tells the calendar that something may have come into it, or changed, in another part of the page. */
export function notifyCalendarChanged(): void {
  window.dispatchEvent(new Event(EVENT_ADDED))
}

export function onCalendarChanged(heard: () => void): () => void {
  window.addEventListener(EVENT_ADDED, heard)
  return () => window.removeEventListener(EVENT_ADDED, heard)
}
