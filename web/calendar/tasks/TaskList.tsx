/*
 * Loads tasks page by page, filters them in the browser and shows them in groups by urgency.
 * TaskList restarts the inner list whenever the account, calendar or query changes. Tasks reads
 * the single window of the loader, passes the tasks that the filter lets through to groupTasks,
 * and offers to load more until the loader is complete. Since filtering comes after loading, an
 * empty list doesn't prove that there are no matches, and the texts for the empty list and the
 * footer take this into account.
 */
import { type CSSProperties, memo, useRef } from 'react'
import type { TaskSummary } from '../../../shared/calendar/calendar.ts'
import { formatLongDate } from '../../lib/calendar-dates.ts'
import { eventTimeLabel, eventTiming } from '../../lib/event-timing.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { Outage } from '../../workspace/Outage.tsx'
import { useCalendar, useLoadedEvents, useNow } from '../use-calendar.ts'
import { groupTasks } from './task-groups.ts'
import { ALL_TASKS, taskPages } from './task-pages.ts'
import '../../ui/list-footer.css'
import './task-list.css'

/** All tasks, with and without a due date. */
export function TaskList() {
  const calendar = useCalendar()
  // Serialized to a string so that equal selections give equal keys. The date and zone are left
  // out, so changing them keeps the loaded tasks and the list mounted.
  const key = useStore(calendar, ({ selection }) =>
    JSON.stringify([selection.accountId, selection.calendarId, selection.query]),
  )
  // A new key makes React discard the old list with its refs and state, and mount a fresh one.
  return <Tasks key={key} />
}

function Tasks() {
  const calendar = useCalendar()
  // The list of windows has just one entry, which is why the tasks are read from windows[0] below.
  const events = useLoadedEvents(() => [ALL_TASKS], 'Tasks could not load.', 1, taskPages)
  const { windows, loading, error } = useStore(events, (state) => state)
  const isSilent = useStore(events, () => events.isAutoRefreshed)
  const zone = useStore(calendar, ({ selection }) => selection.zone)
  const filter = useStore(calendar, () => calendar.filter)
  // An error while loading the calendars counts as not ready, which holds back the scroll memory.
  const calendarsReady = useStore(calendar, (state) => state.calendarsReady && !state.calendarsError)
  const positionKey = useStore(calendar, () => calendar.positionKey)
  const now = useNow()

  // Empty until the first page arrives, so the rest of the component needs no special case for it.
  const loadedTasks = windows[0]?.page?.tasks ?? []
  const visibleTasks = loadedTasks.filter(filter.task)
  // The loose comparison covers both a missing window and a page that is still null. Before the
  // first page there is nothing to continue from, so the button to load more stays hidden.
  const hasMore = windows[0]?.page != null && !events.isComplete
  const scroller = useRef<HTMLDivElement>(null)
  // The count is that of the loaded tasks and not of the visible ones, so it doesn't shrink when
  // the filter hides some. With 40 loaded and 3 visible tasks it is 40.
  useScrollMemory(scroller, calendar.scope, 'calendar-task-list-scroll', positionKey, {
    ready: calendarsReady && windows[0]?.page != null && !loading && !error,
    count: loadedTasks.length,
    hasMore,
    loadingMore: loading,
    loadMore: events.loadMore,
  })
  return (
    <section className="task-list" aria-label="Task list" aria-busy={loading}>
      {error && (
        <Alert retryLabel="Reload tasks" onRetry={events.refresh}>
          {error}
        </Alert>
      )}
      <div ref={scroller} className="task-groups scroller">
        <p className="note">
          Everything to do, including tasks without a due date. Repeating tasks appear once as a series.
        </p>
        {groupTasks(visibleTasks, zone, now).map(({ name, tasks }) => (
          <section key={name} aria-label={name} data-group={name}>
            <h2>
              {name} <span className="count">{tasks.length}</span>
            </h2>
            <ul>
              {tasks.map((task) => (
                <li key={task.id} data-scroll-id={task.id}>
                  <TaskRow task={task} />
                </li>
              ))}
            </ul>
          </section>
        ))}
        {visibleTasks.length === 0 && <p className="task-list-empty">{emptyText()}</p>}
      </div>
      <footer className="list-footer">
        <StatusLine isSilent={isSilent}>
          {loading ? 'Loading tasks...' : `${pluralize(visibleTasks.length, 'task')} shown`}
          {hasMore && !loading && ' · More records have not loaded yet'}
        </StatusLine>
        {hasMore && !error && (
          <button type="button" className="link" disabled={loading} onClick={events.loadMore}>
            Load more tasks
          </button>
        )}
        <Outage />
      </footer>
    </section>
  )

  // Used only if no task is visible. The order matters: loading, a failure and further pages each
  // mean that the result isn't final, so they are ruled out before the text says that there are no
  // tasks. The query can be read without subscribing, because a new query remounts the list.
  function emptyText(): string {
    if (loading) return 'Loading tasks...'
    if (error) return 'Tasks could not be fully loaded.'
    if (hasMore) return 'No matching tasks in the loaded records yet.'
    return calendar.state.selection.query ? 'No tasks match this search.' : 'No tasks to show.'
  }
}

/**
 * Memoized so that a new render of the list, for instance for a new current time, skips rows whose
 * task object is the same. Changes of the zone, name or color still arrive through the row's own
 * subscriptions.
 */
const TaskRow = memo(function TaskRow({ task }: { task: TaskSummary }) {
  const calendar = useCalendar()
  const zone = useStore(calendar, ({ selection }) => selection.zone)
  // Shows just the first name if there are several. If there is none, the value is undefined and
  // is dropped with the other empty facts.
  const calendarName = useStore(calendar, () => calendar.calendarNamesOf(task)[0])
  const color = useStore(calendar, () => calendar.colorOf(task))
  const isDone = task.progress === 'completed'
  // Facts that don't apply are false and are filtered out before the separators are added. A
  // repeating task with priority 1 adds " · Priority 1 · Repeating" after the calendar name, and
  // priority 0 adds nothing.
  const facts = [
    calendarName,
    task.priority > 0 && `Priority ${task.priority}`,
    task.recurring && 'Repeating',
    task.progress === 'cancelled' && 'Cancelled',
  ]
  return (
    <button
      type="button"
      className={isDone ? 'task-row done' : 'task-row'}
      style={{ '--calendar-color': color } as CSSProperties}
      onClick={() => calendar.openDialog({ kind: 'edit-task', task })}
    >
      <Icon name="check" />
      <strong dir="auto">{task.title}</strong>
      <small>
        <bdi>{dateText(task, zone)}</bdi>
        {facts.filter(Boolean).map((fact) => ` · ${fact}`)}
      </small>
    </button>
  )
})

function dateText(task: TaskSummary, zone: string): string {
  const timing = eventTiming(task, zone)
  // Without a timing, the due value tells a date that can't be placed from one that was never set.
  // These are the same two texts that groupOf uses as group names.
  if (!timing) return task.due ? 'Date unavailable' : 'No due date'
  const date = formatLongDate(timing.firstDay, {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
  })
  // The time is left out for tasks that are shown without one. A task that has just a start gets
  // the prefix "Starts ", so its date isn't mistaken for a due date.
  const time = task.showWithoutTime ? '' : ` · ${eventTimeLabel(task, zone)}`
  return `${task.due ? '' : 'Starts '}${date}${time}`
}
