/*
 * Shows one task in a dialog, first from the summary that the caller already has, then from the
 * details that the source returns. The request goes out on opening and when the time zone changes;
 * `retry` repeats it after an error or a reminder update. Loaded details unlock download, editing
 * and completion, as far as the task's rights allow. Completing sends the revision of those
 * details and then calls `onChanged`; the dialog doesn't reload the task by itself.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { CalendarItem, TaskSummary } from '../../../shared/calendar/calendar.ts'
import type { TaskView } from '../../../shared/calendar/tasks.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import type { CalendarReminderNotice } from '../../api/reminder-notices.ts'
import { CalendarExportDialog } from '../../events/CalendarExportDialog.tsx'
import { calendarNames, FactList, startText } from '../../events/EventFacts.tsx'
import { ReminderAlertPanel } from '../../events/ReminderAlertPanel.tsx'
import { eventTiming } from '../../lib/event-timing.ts'
import { timeZoneName } from '../../lib/local-date-time.ts'
import { descriptionAsText } from '../../safe-html/description-text.ts'
import { linkifyText } from '../../safe-html/linkify-text.tsx'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { useTask } from '../../ui/use-task.ts'
import type { TaskReference } from '../calendar-dialog.ts'
import '../../events/event-dialog.css'

interface TaskDetailDialogProps {
  /** The scope in which the scroll position is remembered. */
  navigationScope: string
  source: CalendarSource
  account: string
  /**
   * The summary from the calendar. It fills the dialog until the details arrive, and its
   * identifiers and dates select what is loaded.
   */
  task: TaskSummary
  /** Used to show the names of the task's calendars. */
  calendars: CalendarItem[]
  /** The time zone in which its times are shown. */
  zone: string
  /** The clicked reminder that opened this dialog. */
  reminderTarget?: CalendarReminderNotice
  onClose(): void
  /** Called when the task was completed or reopened. */
  onChanged(): void
  /** Opens the editor, which replaces this dialog. */
  onEdit(task: TaskReference): void
}

/** Shows a task or an occurrence of it, which can be completed here or opened in the editor. */
export function TaskDetailDialog(props: TaskDetailDialogProps) {
  const { navigationScope, source, account, task, calendars, zone, reminderTarget, onClose, onChanged, onEdit } = props
  const { data: detail, busy: isLoading, error: readError, run: read, retry } = useLatestRequest<TaskView>(LOAD_ERROR)
  const { busy: isSaving, error: saveError, run, setError } = useTask()
  const [isReminderBusy, setIsReminderBusy] = useState(false)
  const [isExporting, setIsExporting] = useState(false)
  // Saving and reminder changes lock the dialog together, so that they don't run at the same time.
  // Loading isn't included: the user can close the dialog meanwhile, and only the completion
  // button waits for it.
  const busy = isSaving || isReminderBusy
  // A failed save takes precedence over a failed load, as there is room for one message.
  const error = saveError || readError

  // An effect event, so that a new `source` or `task` object doesn't reload the task.
  const load = useEffectEvent((signal: AbortSignal) => {
    const { id, uid, due, start } = task
    // The dates and `recurrenceId` go along with the id so that the source can tell which
    // occurrence is meant.
    return source.task(account, id, { uid, due, start, recurrenceId: task.recurrenceId ?? '', timeZone: zone }, signal)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the request depends on the time zone
  useEffect(() => {
    // The effect event reads the latest props when it is called, so a new zone is already in the
    // request that it triggers.
    read((signal) => load(signal))
  }, [read, zone])
  const reload = () => {
    // The save error has to go first. It would otherwise still be shown after a successful reload,
    // and `ready` would stay false.
    setError('')
    retry()
  }

  const body = useRef<HTMLDivElement>(null)
  // Identifies the occurrence and not just the task, so two dates of a series don't share a scroll
  // position. In an array, `JSON.stringify` turns undefined into null, so a missing value can't
  // shift the ones after it.
  const scrollKey = JSON.stringify([account, task.id, task.uid, task.recurrenceId, task.due, task.start])
  // Until the notes are rendered, the body is too short for a remembered position.
  const ready = detail !== undefined && !error
  useScrollMemory(body, navigationScope, 'calendar-task-detail-scroll', scrollKey, { ready })

  // Title, status and facts can be shown at once from the summary, and switch to the loaded values
  // later.
  const current = detail ?? task
  const isDone = current.progress === 'completed'
  // Toggles the completion. It takes the loaded view and not the summary, because it needs
  // `baseId` and `revision`. If the request fails, the `await` throws and `onChanged` isn't
  // called.
  const complete = ({ id, baseId, uid, due, start, recurrenceId, revision, recurring }: TaskView) =>
    run(async () => {
      // `id` is the stored task and `selectionId` the entry being shown. For a repeating task, the
      // scope limits the change to this occurrence; otherwise `recurring` is false, and spreading
      // false adds no property.
      await source.completeTask(account, {
        ...{ id: baseId, selectionId: id, uid, due, start, revision, timeZone: zone },
        recurrenceId: recurrenceId ?? '',
        ...(recurring && { scope: 'occurrence' }),
        done: !isDone,
      })
      onChanged()
    }, 'Task status could not be changed.')

  return (
    <Dialog
      className={task.recurring ? 'event-dialog task-occurrence-dialog' : 'event-dialog'}
      area="TASK DETAILS"
      title={current.title}
      closeLabel="Close task"
      bodyRef={body}
      busy={busy}
      onClose={onClose}
      footer={
        <>
          {detail && (
            <>
              <button type="button" className="button aside" disabled={busy} onClick={() => setIsExporting(true)}>
                Download
              </button>
              <EditButtons detail={detail} zone={zone} disabled={busy} onEdit={onEdit} />
            </>
          )}
          <button type="button" disabled={busy} onClick={onClose}>
            Close
          </button>
          {detail?.canComplete && (
            <button
              type="button"
              className="primary"
              aria-busy={isSaving}
              disabled={busy || isLoading}
              onClick={() => complete(detail)}
            >
              {isSaving ? 'Saving...' : completionLabel(detail)}
            </button>
          )}
        </>
      }
    >
      <p>{statusText(current)}</p>
      <FactList facts={factsOf(current, calendars, zone)} />
      {reminderTarget && (
        <ReminderAlertPanel
          source={source}
          target={reminderTarget}
          zone={zone}
          disabled={isSaving}
          onBusy={setIsReminderBusy}
          // Changing the reminder has changed the task's revision.
          onUpdated={retry}
        />
      )}
      {detail && <Notes detail={detail} />}
      {!detail && !error && <StatusLine busy>Loading task details...</StatusLine>}
      {error && (
        <Alert retryLabel="Reload task" disabled={busy} onRetry={reload}>
          {error}
        </Alert>
      )}
      {isExporting && (
        <CalendarExportDialog
          source={source}
          account={account}
          calendars={calendars}
          event={task}
          onClose={() => setIsExporting(false)}
        />
      )}
    </Dialog>
  )
}

/**
 * The component above can use these constants because its body runs only after the whole module
 * has been evaluated.
 */
const LOAD_ERROR = 'Task details could not load.'
const NOT_EDITABLE = 'This occurrence cannot be changed here. Refresh the calendar or open the original task.'

/**
 * Any progress other than completed or cancelled reads "To do". Parts that don't apply are
 * dropped, and priority 0 means none: a completed repeating task with priority 1 gives "Completed
 * · Repeating task · Priority 1", an open single one with priority 0 just "To do".
 */
function statusText({ progress, recurring, priority }: TaskSummary): string {
  const status = progress === 'completed' ? 'Completed' : progress === 'cancelled' ? 'Cancelled' : 'To do'
  return [status, recurring && 'Repeating task', priority !== 0 && `Priority ${priority}`].filter(Boolean).join(' · ')
}

/**
 * Returns pairs of a label and a value. A due date wins over a start in the first label, and a
 * date that can't be interpreted gets a placeholder text. The time zone is left out for tasks
 * without a time, where it would mean nothing. If the task has no zone of its own, the zone of the
 * display is named and marked as floating.
 */
function factsOf(task: TaskSummary, calendars: CalendarItem[], zone: string): string[][] {
  return [
    [task.due ? 'Due' : 'Starts', eventTiming(task, zone) ? startText(task, zone) : 'Date unavailable'],
    ['Calendar', calendarNames(task, calendars)],
    ...(task.showWithoutTime
      ? []
      : [['Time zone', task.timeZone ? timeZoneName(zone) : `${timeZoneName(zone)} · Floating local time`]]),
  ]
}

/**
 * Converts the notes to plain text before links are made from it, so markup in the description
 * isn't rendered. Notes without any text show "No description."
 */
function Notes({ detail }: { detail: TaskView }) {
  const { description, descriptionContentType, descriptionTruncated, recurring, canComplete } = detail
  return (
    <>
      <p className="event-description" dir="auto">
        {linkifyText({ text: descriptionAsText(description, descriptionContentType) || 'No description.' })}
      </p>
      {descriptionTruncated && <small>Description shortened for display.</small>}
      {recurring && (
        <p className="note">
          {canComplete ? 'Completion applies only to this occurrence. Other dates stay unchanged.' : NOT_EDITABLE}
        </p>
      )}
    </>
  )
}

interface EditButtonsProps {
  detail: TaskView
  zone: string
  disabled: boolean
  onEdit(task: TaskReference): void
}

/**
 * For a task that doesn't repeat, the right to complete it is enough to edit it. A repeating one
 * needs `canEditSeries` or `canEditOccurrence`, and with both rights both buttons appear. The
 * series is opened by `baseId`, an occurrence by its own `id` together with its dates and the zone
 * in which they were requested.
 */
function EditButtons({ detail, zone, disabled, onEdit }: EditButtonsProps) {
  const { id, baseId, uid, due, start, recurrenceId, recurring, canComplete, canEditOccurrence, canEditSeries } = detail
  return (
    <>
      {((!recurring && canComplete) || canEditSeries) && (
        <button type="button" disabled={disabled} onClick={() => onEdit({ id: baseId, uid })}>
          {recurring ? 'Edit series' : 'Edit task'}
        </button>
      )}
      {canEditOccurrence && recurrenceId && (
        <button
          type="button"
          disabled={disabled}
          onClick={() => onEdit({ id, uid, occurrence: { due, start, recurrenceId, timeZone: zone } })}
        >
          Edit occurrence
        </button>
      )}
    </>
  )
}

/**
 * Names what the click will do, not the current state: a completed single task offers "Mark
 * incomplete".
 */
function completionLabel({ progress, recurring }: TaskView): string {
  const isDone = progress === 'completed'
  if (recurring) return isDone ? 'Reopen this occurrence' : 'Complete this occurrence'
  return isDone ? 'Mark incomplete' : 'Mark complete'
}
