import type { TaskSummary } from '../../../shared/calendar/calendar.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import type { TaskPage, TaskQuery } from '../../../shared/calendar/tasks.ts'
import { isNonEmptyString, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { isPlainText } from '../../../shared/lib/plain-text.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { isIdList, objectsIn } from '../../jmap/responses.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { isSeries, taskSummary } from '../entries/calendar-records.ts'
import { type CalendarsJmap, isCalendarId } from '../reading/calendars.ts'
import { wordMatcher } from '../reading/matching-words.ts'
import { rulesOf } from '../recurrence/too-frequent.ts'
import { findTaskOccurrence } from './task-exceptions.ts'

const PAGE_SIZE = 500
const MAX_POSITION = 100_000
const CACHE_LIFETIME_MS = 600_000
const MAX_CACHED_TASKS = 20_000
const NOT_LOADED = 'Tasks could not load.'

/** All tasks of an account, with the state in which they were read. */
interface CachedTasks {
  state: string
  tasks: Map<string, TaskSummary>
}

/**
 * Mail servers can't search for tasks only, and most entries are events. So all tasks are cached, and only changes are
 * read.
 */
const cachesOf = perUser(
  () =>
    new ExpiringCache<CachedTasks>({
      lifetimeMs: CACHE_LIFETIME_MS,
      maxSize: MAX_CACHED_TASKS,
      sizeOf: ({ tasks }) => tasks.size + 1,
    }),
)

export const tasksChanged = () =>
  new Failure(409, 'TASK_CHANGED', 'This task changed elsewhere. Reload it before saving. Your edits are kept here.')

/** Lists the tasks with and without dates: first the open ones, ordered by due time. */
export async function listTasks(calendars: CalendarsJmap, options: TaskQuery): Promise<TaskPage> {
  const { calendarId, query, queryState: last } = options
  const position = Number(options.position || 0)
  const hasAnchor = position === 0 || isCalendarId(last)
  const isValidFilter = (!calendarId || isCalendarId(calendarId)) && (query === undefined || isPlainText(query, 500))
  if (!isWholeNumber(position, 0, MAX_POSITION) || !hasAnchor || !isValidFilter)
    throw new Failure(400, 'INVALID_TASK_QUERY', 'Refresh the task list.')

  const [cached, matchingIds] = await Promise.all([
    currentTasks(calendars),
    query ? searchIds(calendars, query) : undefined,
  ])
  const hasWords = wordMatcher(query ?? '')
  const tasks = [...cached.tasks.values()]
    .filter((task) => !calendarId || task.calendarIds.includes(calendarId))
    .filter((task) => !matchingIds || matchingIds.has(task.id) || hasWords(task))
    .sort(byStatusAndDue)
  const before = position === 0 ? -1 : tasks.findIndex(({ id }) => id === last)
  const start = before < 0 ? position : before + 1
  const items = tasks.slice(start, start + PAGE_SIZE)
  const end = start + items.length
  return {
    items,
    queryState: items.at(-1)?.id ?? '',
    scanned: items.length,
    nextPosition: end < tasks.length ? end : null,
  }
}

const isClosed = ({ progress }: TaskSummary) => progress === 'completed' || progress === 'cancelled'
/** Closed tasks come last, and tasks without a due time before the others. */
const sortKey = (task: TaskSummary) => `${isClosed(task) ? 1 : 0}${task.due}`
const byStatusAndDue = (a: TaskSummary, b: TaskSummary) =>
  sortKey(a) < sortKey(b) ? -1 : sortKey(a) > sortKey(b) ? 1 : 0

async function currentTasks(calendars: CalendarsJmap): Promise<CachedTasks> {
  const cache = cachesOf(calendars.connection.session)
  const previous = cache.get(calendars.accountId)
  const current = (previous && (await applyChanges(calendars, previous))) ?? (await readAllTasks(calendars))
  cache.set(calendars.accountId, current)
  return current
}

/**
 * Updates the tasks with all changes since they were read. Undefined if the mail server no longer knows these changes.
 */
async function applyChanges(calendars: CalendarsJmap, { state, tasks }: CachedTasks): Promise<CachedTasks | undefined> {
  const changes = await calendars.call('CalendarEvent/changes', { sinceState: state }).catch((error: unknown) => {
    if (error instanceof Failure && error.code === 'CALENDAR_FAILED') return undefined
    throw error
  })
  if (!changes || !isNonEmptyString(changes.newState) || changes.hasMoreChanges === true) return undefined
  const [changed, gone] = [[changes.created, changes.updated].flat(), changes.destroyed]
  if (!isIdList(changed) || !isIdList(gone)) return undefined
  const current = new Map(tasks)
  for (const id of [...changed, ...gone]) current.delete(id)
  for (const task of await readTasks(calendars, changed)) current.set(task.id, task)
  return { state: changes.newState, tasks: current }
}

async function readAllTasks(calendars: CalendarsJmap): Promise<CachedTasks> {
  const { state } = await calendars.call('CalendarEvent/get', { ids: [], properties: ['id'] })
  if (!isNonEmptyString(state)) throw tasksChanged()
  const ids: string[] = []
  for await (const { list } of readPages(calendars, {}))
    ids.push(...list.flatMap((each) => (each['@type'] === 'Task' ? [String(each.id)] : [])))
  const all = { state, tasks: new Map((await readTasks(calendars, ids)).map((task) => [task.id, task])) }
  // Reading thousands of tasks takes time, in which some may have changed.
  return (await applyChanges(calendars, all)) ?? all
}

async function searchIds(calendars: CalendarsJmap, query: string): Promise<Set<string>> {
  const ids = new Set<string>()
  for await (const page of readPages(calendars, { text: query })) for (const id of page.ids) ids.add(id)
  return ids
}

/** Reads the ids and types of all entries that match a filter. */
async function* readPages(calendars: CalendarsJmap, filter: JsonObject) {
  const limit = maxObjectsPerCall(calendars.connection)
  const readFrom = (start: JsonObject) => {
    const args = { filter, expandRecurrences: false, ...start, limit, calculateTotal: true }
    const query = calendars.call('CalendarEvent/query', args)
    const get = calendars.call('CalendarEvent/get', {
      ids: resultReference(query, '/ids'),
      properties: ['id', '@type'],
    })
    return Promise.all([query, get])
  }
  let last: string | undefined
  for (let position = 0; position < MAX_POSITION; ) {
    // Continue after the last entry. A position would skip some if others delete entries in the meantime.
    const next = last && readFrom({ anchor: last, anchorOffset: 1 }).catch(() => undefined)
    const [response, types] = (await next) || (await readFrom({ position }))
    const { ids, total } = response
    if (!isIdList(ids)) throw tasksChanged()
    yield { ids, list: objectsIn(types, NOT_LOADED) }
    position = (isWholeNumber(response.position) ? response.position : position) + ids.length
    last = ids.at(-1)
    if (ids.length === 0 || (isWholeNumber(total) && position >= total)) return
  }
}

/** Reads those of the entries that are tasks. */
async function readTasks(calendars: CalendarsJmap, ids: string[]): Promise<TaskSummary[]> {
  const size = maxObjectsPerCall(calendars.connection)
  const tasks: TaskSummary[] = []
  for (let start = 0; start < ids.length; start += size) {
    const response = await calendars.call('CalendarEvent/get', { ids: ids.slice(start, start + size) })
    const list = objectsIn(response, NOT_LOADED).filter((each) => each['@type'] === 'Task')
    const restored = await calendars.restoreEntries({ state: String(response.state), list })
    for (const task of restored.list) tasks.push(taskSummary(await atFirstOpenOccurrence(task, calendars.isStalwart)))
  }
  return tasks
}

/** A series is listed with its first open occurrence, or as completed if there is none. */
async function atFirstOpenOccurrence(series: JsonObject, isStalwart: boolean): Promise<JsonObject> {
  await yieldToEventLoop()
  if (!isSeries(series)) return series
  try {
    let first: JsonObject | undefined
    for (const recurrenceId of recurrenceIdsToTry(series)) {
      // There may be thousands of exceptions.
      await yieldToEventLoop()
      const occurrence = findTaskOccurrence(series, { id: '', recurrenceId }, isStalwart)
      if (occurrence && !isClosed(taskSummary(occurrence)) && (!first || timeOf(occurrence) < timeOf(first)))
        first = occurrence
    }
    return { ...series, ...(first ? { start: first.start, due: first.due } : { progress: 'completed' }) }
  } catch {
    // The rule is invalid or takes too long to evaluate.
    return series
  }
}

const timeOf = ({ due, start }: JsonObject) => String(due ?? start)

/** The recurrence ids of all exceptions, including completed occurrences, and of the first occurrence without one. */
function recurrenceIdsToTry(series: JsonObject): string[] {
  const exceptions = overridesOf(series)
  const changedIds = Object.keys(exceptions)
  const start = String(series.start ?? series.due)
  const regular = rulesOf(series).map((rule) => ruleStarts(rule, start, { limit: changedIds.length + 1 }))
  const unchangedIds = [[start], ...regular].flatMap(
    (dates) => dates.find((date) => !Object.hasOwn(exceptions, date)) ?? [],
  )
  return [...new Set(unchangedIds), ...changedIds]
}
