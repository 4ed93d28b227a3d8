/*
 * Sorts tasks into named groups by comparing their due day and time with the current moment in the
 * displayed zone. Each task goes into exactly one group, and each group is sorted by due time,
 * priority and title.
 */
import type { TaskSummary } from '../../../shared/calendar/calendar.ts'
import { eventTiming } from '../../lib/event-timing.ts'

/**
 * The order here is the order on the screen, and the type of the names is derived from it.
 */
const GROUPS = ['Overdue', 'Today', 'Upcoming', 'No due date', 'Date unavailable', 'Completed and cancelled'] as const

type TaskGroupName = (typeof GROUPS)[number]

interface TaskGroup {
  name: TaskGroupName
  tasks: TaskSummary[]
}

/** Groups tasks by urgency. `now` is in milliseconds since the epoch. */
export function groupTasks(tasks: TaskSummary[], zone: string, now: number): TaskGroup[] {
  // An ISO date such as "2031-03-05", so that days can be compared as text.
  const today = Temporal.Instant.fromEpochMilliseconds(now).toZonedDateTimeISO(zone).toPlainDate().toString()
  const groups = Map.groupBy(tasks, (task) => groupOf(task, zone, now, today))
  // Goes through the fixed names and not the map, whose order depends on the tasks. Groups without
  // tasks are omitted.
  return GROUPS.flatMap((name) => {
    const tasksOfGroup = groups.get(name)
    return tasksOfGroup ? [{ name, tasks: tasksOfGroup.toSorted(byDue) }] : []
  })
}

function groupOf(task: TaskSummary, zone: string, now: number, today: string): TaskGroupName {
  // Comes first, so a finished task is never called overdue, whatever its due date.
  if (task.progress === 'completed' || task.progress === 'cancelled') return 'Completed and cancelled'
  if (!task.due) return 'No due date'
  const due = eventTiming(task, zone)
  if (!due) return 'Date unavailable'
  const day = due.firstDay
  // A due date without an instant is never past during its own day, so it becomes overdue only on
  // the next one.
  const isPast = due.startInstant !== undefined && due.startInstant < now
  if (day < today || (day === today && isPast)) return 'Overdue'
  return day === today ? 'Today' : 'Upcoming'
}

function byDue(one: TaskSummary, other: TaskSummary): number {
  if (one.due !== other.due) return one.due < other.due ? -1 : 1
  return rank(one) - rank(other) || one.title.localeCompare(other.title)
}

/** Tasks without a priority come last. */
function rank({ priority }: TaskSummary): number {
  // Priority 0 is ranked as 10 and so comes after 9.
  return priority || 10
}
