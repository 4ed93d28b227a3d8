import type { CalendarSource } from '../../api/calendar-source.ts'
import { type EventWindow, isRepeatedPage, type PageSource } from '../loading/event-windows.ts'

/** A range without limits, for all tasks whenever they are due. */
export const ALL_TASKS: EventWindow = { after: '', before: '', page: null }

/** Returns each task or series once, in pages that `LoadedEvents` can load. */
export function taskPages(source: CalendarSource): PageSource {
  return {
    list: async (accountId, { calendarId, query, position, queryState }, signal) => {
      const { items, ...page } = await source.tasks(accountId, { calendarId, query, position, queryState }, signal)
      if (isRepeatedPage(page, queryState)) throw new Error('The server repeated a task page. Refresh the list.')
      return { ...page, items: [], tasks: items, total: null }
    },
  }
}
