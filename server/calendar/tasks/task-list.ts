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
import { rulesOf } from '../recurrence/too-frequent.ts'
import { dateOfTask } from './task-exceptions.ts'

const PAGE = 500
const LAST_POSITION = 100_000
const LIFETIME = 600_000
const MOST_KEPT = 20_000
const COMPLAINT = 'Tasks could not load.'

/** All tasks of an account in one of its states. */
interface KnownTasks {
  state: string
  tasks: Map<string, TaskSummary>
}

/** No mail server finds tasks alone, and most records are events: once found, only what has changed is read again. */
const memories = perUser(
  () =>
    new ExpiringCache<KnownTasks>({ lifetimeMs: LIFETIME, maxSize: MOST_KEPT, sizeOf: ({ tasks }) => tasks.size + 1 }),
)

export const tasksChanged = () =>
  new Failure(409, 'TASK_CHANGED', 'This task changed elsewhere. Reload it before saving. Your edits are kept here.')

/** Tasks, dated or not, however many events there are: first what is still to do, in the order in which it is due. */
export async function listTasks(calendars: CalendarsJmap, options: TaskQuery): Promise<TaskPage> {
  const { calendarId, query, queryState: last } = options
  const position = Number(options.position || 0)
  const isFirst = position === 0 || isCalendarId(last)
  const isKnown = (!calendarId || isCalendarId(calendarId)) && (query === undefined || isPlainText(query, 500))
  if (!isWholeNumber(position, 0, LAST_POSITION) || !isFirst || !isKnown)
    throw new Failure(400, 'INVALID_TASK_QUERY', 'Refresh the task list.')

  const [known, matching] = await Promise.all([currentTasks(calendars), query ? found(calendars, query) : undefined])
  const all = [...known.tasks.values()]
    .filter((task) => !calendarId || task.calendarIds.includes(calendarId))
    .filter(({ id }) => !matching || matching.has(id))
    .sort(inTheirOrder)
  const before = position === 0 ? -1 : all.findIndex(({ id }) => id === last)
  const start = before < 0 ? position : before + 1
  const items = all.slice(start, start + PAGE)
  const end = start + items.length
  return {
    items,
    queryState: items.at(-1)?.id ?? '',
    scanned: items.length,
    nextPosition: end < all.length ? end : null,
  }
}

const isOver = ({ progress }: TaskSummary) => progress === 'completed' || progress === 'cancelled'
/** What is done last, and what has no date before all that has one. */
const keyOf = (task: TaskSummary) => `${isOver(task) ? 1 : 0}${task.due}`
const inTheirOrder = (a: TaskSummary, b: TaskSummary) => (keyOf(a) < keyOf(b) ? -1 : keyOf(a) > keyOf(b) ? 1 : 0)

async function currentTasks(calendars: CalendarsJmap): Promise<KnownTasks> {
  const memory = memories(calendars.connection.session)
  const before = memory.get(calendars.accountId)
  const known = (before && (await caughtUp(calendars, before))) ?? (await allTasks(calendars))
  memory.set(calendars.accountId, known)
  return known
}

/** The tasks with what has changed since; nothing where the mail server cannot tell that any more. */
async function caughtUp(calendars: CalendarsJmap, { state, tasks }: KnownTasks): Promise<KnownTasks | undefined> {
  const changes = await calendars.call('CalendarEvent/changes', { sinceState: state }).catch((error: unknown) => {
    if (error instanceof Failure && error.code === 'CALENDAR_FAILED') return undefined
    throw error
  })
  if (!changes || !isNonEmptyString(changes.newState) || changes.hasMoreChanges === true) return undefined
  const [changed, gone] = [[changes.created, changes.updated].flat(), changes.destroyed]
  if (!isIdList(changed) || !isIdList(gone)) return undefined
  const current = new Map(tasks)
  for (const id of [...changed, ...gone]) current.delete(id)
  for (const task of await read(calendars, changed)) current.set(task.id, task)
  return { state: changes.newState, tasks: current }
}

async function allTasks(calendars: CalendarsJmap): Promise<KnownTasks> {
  const { state } = await calendars.call('CalendarEvent/get', { ids: [], properties: ['id'] })
  if (!isNonEmptyString(state)) throw tasksChanged()
  const ids: string[] = []
  for await (const { list } of pages(calendars, {}))
    ids.push(...list.flatMap((each) => (each['@type'] === 'Task' ? [String(each.id)] : [])))
  const all = { state, tasks: new Map((await read(calendars, ids)).map((task) => [task.id, task])) }
  // Thousands take their time, in which some may have come or gone.
  return (await caughtUp(calendars, all)) ?? all
}

async function found(calendars: CalendarsJmap, query: string): Promise<Set<string>> {
  const ids = new Set<string>()
  for await (const page of pages(calendars, { text: query })) for (const id of page.ids) ids.add(id)
  return ids
}

/** All records that a filter finds, each with its kind. */
async function* pages(calendars: CalendarsJmap, filter: JsonObject) {
  const limit = maxObjectsPerCall(calendars.connection)
  const readFrom = (place: JsonObject) => {
    const args = { filter, expandRecurrences: false, ...place, limit, calculateTotal: true }
    const query = calendars.call('CalendarEvent/query', args)
    const get = calendars.call('CalendarEvent/get', {
      ids: resultReference(query, '/ids'),
      properties: ['id', '@type'],
    })
    return Promise.all([query, get])
  }
  let last: string | undefined
  for (let position = 0; position < LAST_POSITION; ) {
    // Behind the last one: where others delete something meanwhile, a position would pass over what moves up.
    const behind = last && readFrom({ anchor: last, anchorOffset: 1 }).catch(() => undefined)
    const [found, kinds] = (await behind) || (await readFrom({ position }))
    const { ids, total } = found
    if (!isIdList(ids)) throw tasksChanged()
    yield { ids, list: objectsIn(kinds, COMPLAINT) }
    position = (isWholeNumber(found.position) ? found.position : position) + ids.length
    last = ids.at(-1)
    if (ids.length === 0 || (isWholeNumber(total) && position >= total)) return
  }
}

/** Those of some records that are tasks. */
async function read(calendars: CalendarsJmap, ids: string[]): Promise<TaskSummary[]> {
  const size = maxObjectsPerCall(calendars.connection)
  const tasks: TaskSummary[] = []
  for (let start = 0; start < ids.length; start += size) {
    const answer = await calendars.call('CalendarEvent/get', { ids: ids.slice(start, start + size) })
    const list = objectsIn(answer, COMPLAINT).filter((each) => each['@type'] === 'Task')
    const restored = await calendars.restoreEntries({ state: String(answer.state), list })
    for (const task of restored.list) tasks.push(taskSummary(await asListed(task, calendars.isStalwart)))
  }
  return tasks
}

/** A series stands at its first date that is still open, and is over after the last one. */
async function asListed(series: JsonObject, isStalwart: boolean): Promise<JsonObject> {
  await yieldToEventLoop()
  if (!isSeries(series)) return series
  try {
    let first: JsonObject | undefined
    for (const recurrenceId of datesToTry(series)) {
      // There may be thousands.
      await yieldToEventLoop()
      const date = dateOfTask(series, { id: '', recurrenceId }, isStalwart)
      if (date && !isOver(taskSummary(date)) && (!first || timeOf(date) < timeOf(first))) first = date
    }
    return { ...series, ...(first ? { start: first.start, due: first.due } : { progress: 'completed' }) }
  } catch {
    // Nobody can follow such a rule.
    return series
  }
}

const timeOf = ({ due, start }: JsonObject) => String(due ?? start)

/** The dates that have changed, as those do that are done, and the first of the others. */
function datesToTry(series: JsonObject): string[] {
  const changes = overridesOf(series)
  const changed = Object.keys(changes)
  const start = String(series.start ?? series.due)
  const regular = rulesOf(series).map((rule) => ruleStarts(rule, start, { limit: changed.length + 1 }))
  const others = [[start], ...regular].flatMap((dates) => dates.find((date) => !Object.hasOwn(changes, date)) ?? [])
  return [...new Set(others), ...changed]
}
