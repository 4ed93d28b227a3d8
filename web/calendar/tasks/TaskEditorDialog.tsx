import { useEffect, useEffectEvent, useState } from 'react'
import type { TaskEditorView } from '../../../shared/calendar/tasks.ts'
import { defaultCalendarId } from '../../events/calendar-rights.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import type { TaskReference } from '../calendar-dialog.ts'
import { type TaskEditingPlace, TaskFormDialog } from './TaskFormDialog.tsx'
import { formOf, newTask } from './task-form.ts'

interface TaskEditorDialogProps extends TaskEditingPlace {
  /** Absent for a new task. */
  task?: TaskReference
  /** The calendar that is shown, if it is only one. */
  initialCalendar: string
}

/** Creates, changes and deletes a task, a series of them, or one date of it. */
export function TaskEditorDialog({ task, initialCalendar, ...place }: TaskEditorDialogProps) {
  const [blank] = useState(() => newTask(defaultCalendarId(place.calendars, initialCalendar)))
  if (!task) return <TaskFormDialog {...place} initial={blank} />
  return <StoredTask {...place} task={task} />
}

function StoredTask({ task, ...place }: TaskEditingPlace & { task: TaskReference }) {
  const { source, account, onClose } = place
  const { data: view, error, run, retry } = useLatestRequest<TaskEditorView>('Task could not load.')
  // A source that was made anew leads to the same task: what is typed stays.
  const read = useEffectEvent((signal?: AbortSignal) =>
    source.taskEditor(account, task.id, task.uid, signal, task.occurrence),
  )
  useEffect(() => {
    run((signal) => read(signal))
  }, [run])

  if (view) {
    const reload = () => source.taskEditor(account, task.id, task.uid, undefined, task.occurrence)
    return <TaskFormDialog {...place} opened={view} initial={formOf(view)} onReload={reload} />
  }
  return (
    <Dialog area="YOUR TASKS" title="Edit task" closeLabel="Close task editor" onClose={onClose}>
      {error ? <Alert onRetry={retry}>{error}</Alert> : <StatusLine busy>Loading task...</StatusLine>}
    </Dialog>
  )
}
