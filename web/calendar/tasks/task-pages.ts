import type { CalendarSource } from '../../api/calendar-source.ts'
import { type EventWindow, type PageSource, standsStill } from '../loading/event-windows.ts'

/** All tasks, whenever they are due: a window without an end. */
export const ALL_TASKS: EventWindow = { after: '', before: '', page: null }

/** Every task or series once, as pages that `LoadedEvents` can read. */
export function taskPages(source: CalendarSource): PageSource {
  return {
    list: async (accountId, { calendarId, query, position, queryState }, signal) => {
      const { items, ...page } = await source.tasks(accountId, { calendarId, query, position, queryState }, signal)
      if (standsStill(page, queryState)) throw new Error('The server repeated a task page. Refresh the list.')
      return { ...page, items: [], tasks: items, total: null }
    },
  }
}
