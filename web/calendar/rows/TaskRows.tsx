/*
 * Renders tasks as a list of buttons, each of which opens the task's dialog through the shared
 * calendar object. The small text on each button comes from `taskNote`, which needs the selected
 * time zone.
 */
import type { CSSProperties } from 'react'
import type { TaskSummary } from '../../../shared/calendar/calendar.ts'
import { eventTimeLabel } from '../../lib/event-timing.ts'
import { useStore } from '../../lib/use-store.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useCalendar } from '../use-calendar.ts'
import './event-row.css'

/** The tasks of a day. */
export function TaskRows({ tasks }: { tasks: TaskSummary[] }) {
  const calendar = useCalendar()
  const zone = useStore(calendar, ({ selection }) => selection.zone)
  // This return has to stay below the hooks, which React requires in the same order on each
  // render.
  if (!tasks.length) return null
  return (
    <ul className="task-rows" aria-label="Tasks">
      {tasks.map((task) => (
        <li key={task.id} style={{ '--calendar-color': calendar.colorOf(task) } as CSSProperties}>
          <button
            type="button"
            className={task.progress === 'completed' ? 'done' : ''}
            title={task.title}
            onClick={() => calendar.openDialog({ kind: 'task', task })}
          >
            <Icon name="check" />
            <span dir="auto">{task.title}</span>
            <small>{taskNote(task, zone)}</small>
          </button>
        </li>
      ))}
    </ul>
  )
}

/** Returns the status of a task, or when it is due. */
function taskNote(task: TaskSummary, zone: string): string {
  // The order matters: a completed or cancelled task shows its status even if it has a due time. A
  // task without a time gets just "Due" or "Starts".
  if (task.progress === 'completed') return 'Completed'
  if (task.progress === 'cancelled') return 'Cancelled'
  if (task.showWithoutTime) return task.due ? 'Due' : 'Starts'
  return `${task.due ? 'By' : 'Starts'} ${eventTimeLabel(task, zone)}`
}
