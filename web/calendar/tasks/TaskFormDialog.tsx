/*
 * Renders the editor for a new or an existing task and turns its form values into save and delete
 * actions. The editor state from useEntryEditor feeds the dialog, its labels and TaskFields, and
 * the presence of a view decides which kind of save is sent: without one the target is the uid
 * made here, with one it is the view itself. If a view appears in a dialog that opened without
 * one, closing it calls onSaved(false) rather than onClose, so the caller learns that a task now
 * exists.
 */
import { useState } from 'react'
import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import type { TaskAction, TaskEditorView } from '../../../shared/calendar/tasks.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { canEditReminders } from '../../events/calendar-rights.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { EntryDialog } from '../entry/EntryDialog.tsx'
import { useEntryEditor } from '../entry/use-entry-editor.ts'
import { TaskFields } from './TaskFields.tsx'
import { createDeleteAction, createSaveAction, type TaskForm, toForm } from './task-form.ts'
import type { TimeDefaults } from './task-times.ts'

/** Props that the parts of the task editor share. */
export interface TaskEditorProps extends TimeDefaults {
  /** The scope in which the scroll position of a long form is remembered. */
  navigationScope: string
  source: CalendarSource
  account: string
  calendars: CalendarItem[]
  onClose(): void
  onSaved(deleted: boolean): void
}

interface TaskFormDialogProps extends TaskEditorProps {
  /** The initial values of the form. */
  initial: TaskForm
  /** Both undefined for a new task. */
  initialView?: TaskEditorView
  onReload?(): Promise<TaskEditorView>
}

export function TaskFormDialog(props: TaskFormDialogProps) {
  const { navigationScope, source, account, calendars, date, zone, initial, initialView, onReload, onClose, onSaved } =
    props
  // The initializer runs once per mounted dialog, so repeated attempts to save a new task carry
  // the same uid. The fallback for reading uses it too, which lets the editor look up a task it
  // tried to create.
  const [uid] = useState(() => `urn:uuid:${randomUuid()}`)
  const editor = useEntryEditor<TaskEditorView, TaskForm, TaskAction>({
    initialView,
    initialValues: initial,
    unconfirmedCode: 'TASK_UNVERIFIED',
    errorTexts: { load: 'Task could not load.', save: 'Task could not be saved.' },
    toForm,
    read: onReload ?? (() => source.taskEditor(account, '', uid)),
    write: (action) => source.saveTask(account, action),
  })
  // For a new task, view is undefined at first. The code below must allow for that even in
  // expressions that matter only for stored tasks.
  const { view, form, save, remove } = editor
  const entryName = entryNameOf(view)
  return (
    <EntryDialog
      editor={editor}
      entryName="task"
      area="YOUR TASKS"
      title={titleOf(view)}
      scrollMemory={{
        scope: navigationScope,
        area: 'calendar-task-editor-scroll',
        key: view ? JSON.stringify([account, view.id, view.uid, view.occurrence ?? null]) : '',
      }}
      labels={{
        save: `Save ${entryName}`,
        remove: `Delete ${entryName}`,
        removalQuestion: view ? deleteQuestion(view) : '',
      }}
      canEdit={view?.canEdit !== false}
      onSave={() => save(createSaveAction(view ?? uid, form.values, form.initialValues), () => onSaved(false))}
      onRemove={view && (() => remove(createDeleteAction(view), () => onSaved(true)))}
      onClose={() => (view && !initialView ? onSaved(false) : onClose())}
    >
      <TaskFields
        form={form}
        view={view}
        calendars={calendars}
        defaults={{ date, zone }}
        canChangeReminders={!view || canEditReminders(source, account)}
      />
    </EntryDialog>
  )
}

/**
 * A missing right to edit is tested before the occurrence, so a read-only occurrence is titled
 * "Task details" and not "Edit task occurrence".
 */
function titleOf(view?: TaskEditorView): string {
  if (!view) return 'New task'
  if (!view.canEdit) return 'Task details'
  if (view.occurrence) return 'Edit task occurrence'
  return view.recurring ? 'Edit task series' : 'Edit task'
}

/**
 * The occurrence takes precedence over recurring, so the save and delete buttons name the narrower
 * thing that is changed.
 */
function entryNameOf(view?: TaskEditorView): string {
  if (view?.occurrence) return 'occurrence'
  return view?.recurring ? 'series' : 'task'
}

/**
 * Tests the occurrence first for the same reason as entryNameOf: the question must match the scope
 * that createDeleteAction sends.
 */
function deleteQuestion({ occurrence, recurring }: TaskEditorView): string {
  if (occurrence) return 'Delete only this occurrence? Other dates stay unchanged.'
  return recurring ? 'Delete this task series and every occurrence permanently?' : 'Delete this task permanently?'
}
