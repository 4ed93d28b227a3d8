import { useState } from 'react'
import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import type { TaskAction, TaskEditorView } from '../../../shared/calendar/tasks.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { hasOwnReminders } from '../../events/calendar-rights.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { EntryDialog } from '../entry/EntryDialog.tsx'
import { useEntryEditor } from '../entry/use-entry-editor.ts'
import { TaskFields } from './TaskFields.tsx'
import { deleteAction, formOf, saveAction, type TaskForm } from './task-form.ts'
import type { ShownDay } from './task-times.ts'

/** Where a task is edited, and what follows. */
export interface TaskEditingPlace extends ShownDay {
  /** Under which the place in a long form is remembered. */
  navigationScope: string
  source: CalendarSource
  account: string
  calendars: CalendarItem[]
  onClose(): void
  onSaved(deleted: boolean): void
}

interface TaskFormDialogProps extends TaskEditingPlace {
  /** What the form is filled with. */
  initial: TaskForm
  /** Both absent for a new task. */
  opened?: TaskEditorView
  onReload?(): Promise<TaskEditorView>
}

export function TaskFormDialog(props: TaskFormDialogProps) {
  const { navigationScope, source, account, calendars, date, zone, initial, opened, onReload, onClose, onSaved } = props
  const [uid] = useState(() => `urn:uuid:${randomUuid()}`)
  const editor = useEntryEditor<TaskEditorView, TaskForm, TaskAction>({
    ...{ opened, initial, read: onReload ?? (() => source.taskEditor(account, '', uid)) },
    uncertain: 'TASK_UNVERIFIED',
    failures: { load: 'Task could not load.', save: 'Task could not be saved.' },
    formOf,
    write: (action) => source.saveTask(account, action),
  })
  const { view, form, save, remove } = editor
  const thing = thingOf(view)
  return (
    <EntryDialog
      editor={editor}
      thing="task"
      area="YOUR TASKS"
      title={titleOf(view)}
      memory={{
        scope: navigationScope,
        area: 'calendar-task-editor-scroll',
        key: view ? JSON.stringify([account, view.id, view.uid, view.occurrence ?? null]) : '',
      }}
      words={{ save: `Save ${thing}`, remove: `Delete ${thing}`, removeQuestion: view ? deleteQuestion(view) : '' }}
      canEdit={view?.canEdit !== false}
      onSave={() => save(saveAction(view ?? uid, form.values, form.initialValues), () => onSaved(false))}
      onRemove={view && (() => remove(deleteAction(view), () => onSaved(true)))}
      onClose={() => (view && !opened ? onSaved(false) : onClose())}
    >
      <TaskFields {...{ form, view, calendars }} shown={{ date, zone }} canRemind={hasOwnReminders(source, account)} />
    </EntryDialog>
  )
}

function titleOf(view?: TaskEditorView): string {
  if (!view) return 'New task'
  if (!view.canEdit) return 'Task details'
  if (view.occurrence) return 'Edit task occurrence'
  return view.recurring ? 'Edit task series' : 'Edit task'
}

function thingOf(view?: TaskEditorView): string {
  if (view?.occurrence) return 'occurrence'
  return view?.recurring ? 'series' : 'task'
}

function deleteQuestion({ occurrence, recurring }: TaskEditorView): string {
  if (occurrence) return 'Delete only this occurrence? Other dates stay unchanged.'
  return recurring ? 'Delete this task series and every occurrence permanently?' : 'Delete this task permanently?'
}
