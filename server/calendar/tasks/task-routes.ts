/*
 * Maps the HTTP requests for tasks to the classes that read and change them. Reads have an empty
 * list of guards, while both writes take theirs from `changeGuards`. Each handler passes on the
 * connection and the account id from the query or the body, so nothing is kept between requests
 * here. In the two editor routes, a `scope` of `occurrence` selects the editor for one date of a
 * series, and any other value the one for the whole task.
 */
import { isObject } from '../../../shared/lib/json.ts'
import { body, csrf, originCheck } from '../../http/guards.ts'
import { get, post, type Route } from '../../http/route.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { CalendarTasks } from './calendar-tasks.ts'
import { TaskEditor } from './task-editor.ts'
import { listTasks } from './task-list.ts'
import { TaskOccurrenceEditor } from './task-occurrence-editor.ts'

/** In bytes: enough for a long description. */
const BODY_LIMIT = 131_072

/**
 * Only saving in the editor passes a limit, as a description can be long. The status route leaves
 * it undefined.
 */
const changeGuards = (limit?: number) => [originCheck, csrf('Reconnect before changing a task.'), body(limit)]

/** The task or occurrence that the page shows. */
function addressFrom(query: URLSearchParams) {
  // An absent parameter becomes an empty string, so the address has five strings in any case.
  const parameter = (name: string) => query.get(name) ?? ''
  return {
    uid: parameter('uid'),
    due: parameter('due'),
    start: parameter('start'),
    recurrenceId: parameter('recurrenceId'),
    timeZone: parameter('timeZone'),
  }
}

export const taskRoutes: Route[] = [
  get('api/tasks', [], ({ connection, query }) =>
    listTasks(
      new CalendarsJmap(connection, query.get('accountId')),
      Object.fromEntries(
        ['calendarId', 'query', 'position', 'queryState'].flatMap((name) => {
          const value = query.get(name)
          // Absent parameters are left out instead of being passed as null, but `?query=` still
          // arrives as an empty string.
          return value === null ? [] : [[name, value]]
        }),
      ),
    ),
  ),
  get('api/task-editor', [], ({ connection, query }) =>
    query.get('scope') === 'occurrence'
      ? new TaskOccurrenceEditor(connection, query.get('accountId')).occurrenceEditor(
          query.get('id'),
          addressFrom(query),
        )
      : new TaskEditor(connection, query.get('accountId')).taskEditor(query.get('id'), query.get('uid')),
  ),
  post('api/task-action', changeGuards(BODY_LIMIT), ({ connection, body: { accountId, action } }) =>
    isObject(action) && action.scope === 'occurrence'
      ? new TaskOccurrenceEditor(connection, accountId).saveOccurrence(action)
      : new TaskEditor(connection, accountId).saveTask(action),
  ),
  get('api/calendar-task', [], ({ connection, query }) =>
    new CalendarTasks(connection, query.get('accountId')).task(query.get('id'), addressFrom(query)),
  ),
  post('api/calendar-task-status', changeGuards(), ({ connection, body }) =>
    new CalendarTasks(connection, body.accountId).complete(body.action),
  ),
]
