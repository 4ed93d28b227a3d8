import { useId, useRef, useState } from 'react'
import type { CalendarItem, EventActionResult } from '../../../shared/calendar.ts'
import type { TaskAction, TaskEditorView } from '../../../shared/tasks.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { OpenWrite, settledUnless } from '../../api/open-write.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Form } from '../../ui/Form.tsx'
import { LeaveQuestion } from '../../ui/LeaveQuestion.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { useTask } from '../../ui/use-task.ts'
import { TaskFields } from './TaskFields.tsx'
import { deleteAction, formOf, saveAction, type TaskForm } from './task-form.ts'
import type { ShownDay } from './task-times.ts'
import '../editor/event-editor.css'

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

const isKnown = settledUnless('TASK_UNVERIFIED')
const DISCARD = { question: 'Discard unsaved changes?', discard: 'Discard edits' }

export function TaskFormDialog(props: TaskFormDialogProps) {
  const { navigationScope, source, account, calendars, date, zone, initial, opened, onReload, onClose, onSaved } = props
  const [view, setView] = useState(opened)
  const [uid] = useState(() => `urn:uuid:${randomUuid()}`)
  const form = useForm(initial)
  const { busy, error, run } = useTask()
  const [attempt] = useState(() => new OpenWrite<TaskAction, EventActionResult>(isKnown))
  const isOpen = attempt.request !== undefined
  const [deleting, setDeleting] = useState(false)
  const formId = useId()
  const body = useRef<HTMLDivElement>(null)
  const place = view ? JSON.stringify([account, view.id, view.uid, view.occurrence ?? null]) : ''
  useScrollMemory(body, navigationScope, 'calendar-task-editor-scroll', place, { ready: !busy && !error })

  const send = async (action: TaskAction) => {
    await run(async () => {
      await attempt.send(action, (request) => source.saveTask(account, request))
      onSaved(action.kind === 'delete')
    }, 'Task could not be saved.')
    setDeleting(false)
  }
  const reload = () =>
    run(async () => {
      const next = await onReload!()
      attempt.forget()
      setView(next)
      form.show(formOf(next.fields))
    }, 'Task could not load.')
  const close = () => form.leave(onClose, DISCARD)

  const canEdit = view?.canEdit !== false
  const thing = thingOf(view)
  const incomplete = !form.values.title.trim() || form.values.calendarIds.length === 0
  const footer = () => {
    if (deleting && view)
      return (
        <Confirmation label={`Delete ${thing}`} question={deleteQuestion(view)}>
          <button type="button" disabled={busy} onClick={() => setDeleting(false)}>
            Keep editing
          </button>
          <button type="button" className="danger" disabled={busy} onClick={() => send(deleteAction(view))}>
            Delete permanently
          </button>
        </Confirmation>
      )
    if (form.leaving) return <LeaveQuestion form={form} disabled={busy} />
    if (!canEdit)
      return (
        <button type="button" disabled={busy} onClick={close}>
          Done
        </button>
      )
    return (
      <>
        {view && (
          <button type="button" className="danger aside" disabled={busy || isOpen} onClick={() => setDeleting(true)}>
            Delete {thing}
          </button>
        )}
        <button type="button" disabled={busy} onClick={close}>
          Cancel
        </button>
        <button
          type="submit"
          form={formId}
          className="primary"
          aria-busy={busy}
          disabled={busy || incomplete || (view !== undefined && !form.changed)}
        >
          {busy ? 'Saving...' : `Save ${thing}`}
        </button>
      </>
    )
  }
  return (
    <Dialog
      title={<EditorTitle>{titleOf(view)}</EditorTitle>}
      closeLabel="Close task editor"
      className="task-editor"
      bodyRef={body}
      busy={busy}
      holdsWork={form.changed}
      onClose={close}
      footer={footer()}
    >
      <Form id={formId} onSubmit={() => send(saveAction(view ?? uid, form.values, form.shown))}>
        <fieldset disabled={busy || isOpen || !canEdit} className="form">
          <TaskFields form={form} view={view} calendars={calendars} shown={{ date, zone }} />
        </fieldset>
      </Form>
      {error && (
        <Alert
          action={
            onReload && (
              <button type="button" disabled={busy} onClick={() => form.leave(reload, DISCARD)}>
                Reload task
              </button>
            )
          }
        >
          {error} {isOpen && <small>These details are kept until the previous attempt is checked.</small>}
        </Alert>
      )}
    </Dialog>
  )
}

export function EditorTitle({ children }: { children: string }) {
  return (
    <>
      <small className="dialog-area">YOUR TASKS</small>
      {children}
    </>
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
