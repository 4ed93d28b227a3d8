import { useEffect, useEffectEvent, useState } from 'react'
import type { TaskEditorView } from '../../../shared/calendar/tasks.ts'
import { defaultCalendarId } from '../../events/calendar-rights.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import type { TaskReference } from '../calendar-dialog.ts'
import { type TaskEditorProps, TaskFormDialog } from './TaskFormDialog.tsx'
import { newTask, toForm } from './task-form.ts'

interface TaskEditorDialogProps extends TaskEditorProps {
  /** Undefined for a new task. */
  task?: TaskReference
  /** The selected calendar. Empty if all calendars are shown. */
  initialCalendar: string
}

/** Creates, changes and deletes a task, a series of tasks or an occurrence. */
export function TaskEditorDialog({ task, initialCalendar, ...context }: TaskEditorDialogProps) {
  const [newForm] = useState(() => newTask(defaultCalendarId(context.calendars, initialCalendar)))
  if (!task) return <TaskFormDialog {...context} initial={newForm} />
  return <StoredTask {...context} task={task} />
}

function StoredTask({ task, ...context }: TaskEditorProps & { task: TaskReference }) {
  const { source, account, onClose } = context
  const { data: view, error, run, retry } = useLatestRequest<TaskEditorView>('Task could not load.')
  // An effect event, so that a new `source` object doesn't reload the task and discard the user's changes.
  const read = useEffectEvent((signal?: AbortSignal) =>
    source.taskEditor(account, task.id, task.uid, signal, task.occurrence),
  )
  useEffect(() => {
    run((signal) => read(signal))
  }, [run])

  if (view) {
    const reload = () => source.taskEditor(account, task.id, task.uid, undefined, task.occurrence)
    return <TaskFormDialog {...context} initialView={view} initial={toForm(view)} onReload={reload} />
  }
  return (
    <Dialog area="YOUR TASKS" title="Edit task" closeLabel="Close task editor" onClose={onClose}>
      {error ? <Alert onRetry={retry}>{error}</Alert> : <StatusLine busy>Loading task...</StatusLine>}
    </Dialog>
  )
}
