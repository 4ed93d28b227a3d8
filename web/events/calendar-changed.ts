const CALENDAR_CHANGED = 'tavro-calendar-event-added'

/** Notifies the calendar that another part of the page may have changed events. */
export function notifyCalendarChanged(): void {
  window.dispatchEvent(new Event(CALENDAR_CHANGED))
}

export function onCalendarChanged(listener: () => void): () => void {
  window.addEventListener(CALENDAR_CHANGED, listener)
  return () => window.removeEventListener(CALENDAR_CHANGED, listener)
}
