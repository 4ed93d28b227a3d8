import { isObject } from '../../../shared/lib/json.ts'
import { body, csrf, originCheck } from '../../http/guards.ts'
import { get, post, type Route } from '../../http/route.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { CalendarTasks } from './calendar-tasks.ts'
import { TaskEditor } from './task-editor.ts'
import { listTasks } from './task-list.ts'
import { TaskOccurrenceEditor } from './task-occurrence-editor.ts'

/** A long description. */
const TASK_LIMIT = 131_072

const changing = (limit?: number) => [originCheck, csrf('Reconnect before changing a task.'), body(limit)]

/** Which date of which task the page shows. */
function shown(query: URLSearchParams) {
  const named = (name: string) => query.get(name) ?? ''
  return {
    uid: named('uid'),
    due: named('due'),
    start: named('start'),
    recurrenceId: named('recurrenceId'),
    timeZone: named('timeZone'),
  }
}

export const taskRoutes: Route[] = [
  get('api/tasks', [], ({ mailServer, query }) =>
    listTasks(
      new CalendarsJmap(mailServer, query.get('accountId')),
      Object.fromEntries(
        ['calendarId', 'query', 'position', 'queryState'].flatMap((name) => {
          const value = query.get(name)
          return value === null ? [] : [[name, value]]
        }),
      ),
    ),
  ),
  get('api/task-editor', [], ({ mailServer, query }) =>
    query.get('scope') === 'occurrence'
      ? new TaskOccurrenceEditor(mailServer, query.get('accountId')).occurrenceEditor(query.get('id'), shown(query))
      : new TaskEditor(mailServer, query.get('accountId')).taskEditor(query.get('id'), query.get('uid')),
  ),
  post('api/task-action', changing(TASK_LIMIT), ({ mailServer, body: { accountId, action } }) =>
    isObject(action) && action.scope === 'occurrence'
      ? new TaskOccurrenceEditor(mailServer, accountId).saveOccurrence(action)
      : new TaskEditor(mailServer, accountId).saveTask(action),
  ),
  get('api/calendar-task', [], ({ mailServer, query }) =>
    new CalendarTasks(mailServer, query.get('accountId')).task(query.get('id'), shown(query)),
  ),
  post('api/calendar-task-status', changing(), ({ mailServer, body }) =>
    new CalendarTasks(mailServer, body.accountId).complete(body.action),
  ),
]
