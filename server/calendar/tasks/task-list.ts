import type { TaskSummary } from '../../../shared/calendar/calendar.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import type { TaskPage, TaskQuery } from '../../../shared/calendar/tasks.ts'
import { type JsonObject, text, whole } from '../../../shared/lib/json.ts'
import { plainText } from '../../../shared/lib/plain-text.ts'
import { foundObjects, isIdList } from '../../jmap/answers.ts'
import { fromAnswer } from '../../jmap/joint-reads.ts'
import { mostObjects } from '../../jmap/limits.ts'
import { perPerson, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { Failure } from '../../lib/failure.ts'
import { othersTurn } from '../../lib/others-turn.ts'
import { repeats, taskSummary } from '../entries/calendar-records.ts'
import { type CalendarsJmap, isCalendarId } from '../reading/calendars.ts'
import { rulesOf } from '../recurrence/frequent-dates.ts'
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
const memories = perPerson(
  () => new ShortMemory<KnownTasks>({ lifetime: LIFETIME, most: MOST_KEPT, weigh: ({ tasks }) => tasks.size + 1 }),
)

export const tasksChanged = () =>
  new Failure(409, 'TASK_CHANGED', 'This task changed elsewhere. Reload it before saving. Your edits are kept here.')

/** Tasks, dated or not, however many events there are: first what is still to do, in the order in which it is due. */
export async function listTasks(calendars: CalendarsJmap, options: TaskQuery): Promise<TaskPage> {
  const { calendarId, query, queryState: last } = options
  const position = Number(options.position || 0)
  const isFirst = position === 0 || isCalendarId(last)
  const isKnown = (!calendarId || isCalendarId(calendarId)) && (query === undefined || plainText(query, 500))
  if (!whole(position, 0, LAST_POSITION) || !isFirst || !isKnown)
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
  if (!changes || !text(changes.newState) || changes.hasMoreChanges === true) return undefined
  const [changed, gone] = [[changes.created, changes.updated].flat(), changes.destroyed]
  if (!isIdList(changed) || !isIdList(gone)) return undefined
  const current = new Map(tasks)
  for (const id of [...changed, ...gone]) current.delete(id)
  for (const task of await read(calendars, changed)) current.set(task.id, task)
  return { state: changes.newState, tasks: current }
}

async function allTasks(calendars: CalendarsJmap): Promise<KnownTasks> {
  const { state } = await calendars.call('CalendarEvent/get', { ids: [], properties: ['id'] })
  if (!text(state)) throw tasksChanged()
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
  const limit = mostObjects(calendars.connection)
  const readFrom = (place: JsonObject) => {
    const args = { filter, expandRecurrences: false, ...place, limit, calculateTotal: true }
    const query = calendars.call('CalendarEvent/query', args)
    const get = calendars.call('CalendarEvent/get', { ids: fromAnswer(query, '/ids'), properties: ['id', '@type'] })
    return Promise.all([query, get])
  }
  let last: string | undefined
  for (let position = 0; position < LAST_POSITION; ) {
    // Behind the last one: where others delete something meanwhile, a position would pass over what moves up.
    const behind = last && readFrom({ anchor: last, anchorOffset: 1 }).catch(() => undefined)
    const [found, kinds] = (await behind) || (await readFrom({ position }))
    const { ids, total } = found
    if (!isIdList(ids)) throw tasksChanged()
    yield { ids, list: foundObjects(kinds, COMPLAINT) }
    position = (whole(found.position) ? found.position : position) + ids.length
    last = ids.at(-1)
    if (ids.length === 0 || (whole(total) && position >= total)) return
  }
}

/** Those of some records that are tasks. */
async function read(calendars: CalendarsJmap, ids: string[]): Promise<TaskSummary[]> {
  const size = mostObjects(calendars.connection)
  const tasks: TaskSummary[] = []
  for (let start = 0; start < ids.length; start += size) {
    const answer = await calendars.call('CalendarEvent/get', { ids: ids.slice(start, start + size) })
    const list = foundObjects(answer, COMPLAINT).filter((each) => each['@type'] === 'Task')
    const restored = await calendars.restoreEntries({ state: String(answer.state), list })
    for (const task of restored.list) tasks.push(taskSummary(await asListed(task, calendars.isMainPeer)))
  }
  return tasks
}

/** A series stands at its first date that is still open, and is over after the last one. */
async function asListed(series: JsonObject, standsAlone: boolean): Promise<JsonObject> {
  await othersTurn()
  if (!repeats(series)) return series
  try {
    let first: JsonObject | undefined
    for (const recurrenceId of datesToTry(series)) {
      // There may be thousands.
      await othersTurn()
      const date = dateOfTask(series, { id: '', recurrenceId }, standsAlone)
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
