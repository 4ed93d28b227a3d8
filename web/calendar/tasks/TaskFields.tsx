/*
 * Renders the fields of the task editor for a new task, a single task, a whole series or one
 * occurrence. The values live in the `form` that the caller passes in; the fields report edits
 * through `change` or the props from `form.text` and `form.checkbox`. `view` holds the task as it
 * was loaded and decides which fields appear, which are locked and which notes explain them. Start
 * and due depend on each other, so their changes go through the functions of `task-times.ts`,
 * which work on both sides together.
 */
import { useRef } from 'react'
import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import type { TaskEditorView } from '../../../shared/calendar/tasks.ts'
import { isFormatted } from '../../safe-html/description-text.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { CalendarPicker } from '../entry/CalendarPicker.tsx'
import { RepeatFields, type RepeatLabels } from '../entry/RepeatFields.tsx'
import { TimeInput } from '../entry/TimeInput.tsx'
import { TimeZoneSelect } from '../TimeZoneSelect.tsx'
import { TaskReminders } from './TaskReminders.tsx'
import type { TaskForm } from './task-form.ts'
import {
  modeOf,
  moveTaskTime,
  switchTaskTimeMode,
  type TaskSide,
  type TaskTimes,
  type TimeDefaults,
  type TimeMode,
  withStart,
} from './task-times.ts'

interface TaskFieldsProps {
  form: FormState<TaskForm>
  /** Undefined for a new task. */
  view?: TaskEditorView
  calendars: CalendarItem[]
  defaults: TimeDefaults
  /** Whether the user can have reminders of their own in this account. */
  canChangeReminders: boolean
}

/**
 * The position in this array is the value of the option, from 0 for none to 9 for the lowest.
 * Reordering or inserting names would change the priorities that get saved.
 */
const PRIORITIES = ['No priority', '1 (highest)', '2', '3', '4', '5', '6', '7', '8', '9 (lowest)']

export function TaskFields({ form, view, calendars, defaults, canChangeReminders }: TaskFieldsProps) {
  const { values, change } = form
  // An occurrence can't change its calendars or repeat schedule, which belong to the series.
  const isOccurrence = view?.occurrence !== undefined
  // False for an occurrence, even though its task repeats, and for a new task, which has no
  // `view`. A series has no "Completed" field, since completion belongs to its single dates.
  const isSeries = view?.recurring === true && !isOccurrence
  // A checkbox can only express done or not done. For another status, such as cancelled, a note
  // tells the user that it is kept.
  const progress = view?.fields.progress
  // Locks the title and everything in the fieldset. The title needs its own `disabled` because it
  // is outside the fieldset, and "Completed" is outside too, so this flag doesn't lock it.
  const isShared = view?.isShared === true
  return (
    <>
      {view?.reason && <p className="note">{view.reason}</p>}
      {isSeries && (
        <p className="note">
          Editing the entire task series. Individual exceptions keep their own values. Complete or reopen a single
          occurrence from the calendar.
        </p>
      )}
      {isOccurrence && (
        <p className="note">Editing only this occurrence. Other dates and the repeat schedule stay unchanged.</p>
      )}
      <Field label="Title">
        <input
          data-autofocus
          type="text"
          dir="auto"
          aria-label="Task title"
          className="entry-title"
          required
          maxLength={1000}
          disabled={isShared}
          {...form.text('title')}
        />
      </Field>
      {!isSeries && <CheckField label="Completed" {...form.checkbox('done')} />}
      {progress && progress !== 'needs-action' && progress !== 'completed' && (
        <p className="note">Current status: {progress}. This stays unchanged unless you change Completed.</p>
      )}
      <fieldset className="entry-columns" disabled={isShared}>
        <div className="form">
          <Schedule form={form} view={view} defaults={defaults} />
          <TaskReminders form={form} fields={view?.fields} disabled={!canChangeReminders} />
        </div>
        <div className="form">
          <CalendarPicker
            legend="Calendars"
            calendars={calendars}
            selected={values.calendarIds}
            disabled={isOccurrence}
            onChange={(calendarIds) => change({ calendarIds })}
          />
          <Field label="Priority">
            <select aria-label="Task priority" {...form.text('priority')}>
              {PRIORITIES.map((name, priority) => (
                <option key={name} value={priority}>
                  {name}
                </option>
              ))}
            </select>
          </Field>
          <TextFields form={form} view={view} />
        </div>
      </fieldset>
    </>
  )
}

const REPEAT_LABELS: RepeatLabels = {
  label: 'Repeats',
  ariaLabel: 'Task repeat schedule',
  keep: 'Keep current schedule',
  every: (unit) => `Repeat every (${unit})`,
  interval: { ariaLabel: 'Task repeat interval', max: 999 },
  ends: { label: 'Ends', ariaLabel: 'Task repeat end', never: 'No end', after: 'After a number of occurrences' },
  count: { ariaLabel: 'Task occurrence count', max: 10_000 },
}

/**
 * The time zone matters only if there is a start or due date with a time. Choosing a schedule that
 * has an `interval` also merges in the result of `withStart`, in the same change, so the form
 * never holds the new schedule without it. For other choices the condition is false, and spreading
 * that adds nothing.
 */
function Schedule({ form, view, defaults }: Omit<TaskFieldsProps, 'calendars' | 'canChangeReminders'>) {
  const { values, change } = form
  const { start, due, allDay, timeZone, repeat } = values
  // Only a stored repeating task has a rule to keep, so the note needs both conditions.
  const keepsRepeatRule = view?.recurring && repeat.mode === 'keep'
  return (
    <>
      <TimeField form={form} defaults={defaults} side="start" label="Start" />
      <TimeField form={form} defaults={defaults} side="due" label="Due" />
      {(start || due) && !allDay && (
        <Field label="Time zone">
          <TimeZoneSelect
            label="Task time zone"
            value={timeZone}
            displayZone={defaults.zone}
            onChange={(zone) => change({ timeZone: zone })}
          />
        </Field>
      )}
      {!view?.occurrence && (
        <>
          <RepeatFields
            labels={REPEAT_LABELS}
            value={repeat}
            canKeep={view?.recurring === true}
            onChange={(next) => change({ ...('interval' in next && withStart(values, defaults)), repeat: next })}
          />
          {keepsRepeatRule && (
            <p className="note">The existing repeat rule is preserved, including any custom dates.</p>
          )}
          {view?.fields.hasOverrides && (
            <CheckField
              label="If changing the repeat schedule, remove individual occurrence changes, including completion and reminders."
              {...form.checkbox('clearOverrides')}
            />
          )}
        </>
      )}
    </>
  )
}

interface TimeFieldProps {
  form: FormState<TaskForm>
  defaults: TimeDefaults
  side: TaskSide
  label: 'Start' | 'Due'
}

/**
 * Edits one side of the schedule. `allDay` is shared by start and due, so switching one side
 * between a day and a time also changes which input the other one shows. The date input appears
 * only once this side has a value, which choosing a mode other than "none" provides.
 */
function TimeField({ form: { values, change }, defaults, side, label }: TimeFieldProps) {
  const mode = modeOf(values, side)
  const time = values[side]
  // While the user types a due time, the field passes through others. One of them may be the start.
  const timesOnFocus = useRef<TaskTimes>(values)
  return (
    <div className="field-pair">
      <Field label={label}>
        <select
          aria-label={`Task ${side} setting`}
          value={mode}
          onChange={({ target }) => change(switchTaskTimeMode(values, side, target.value as TimeMode, defaults))}
        >
          <option value="none">No {side} date</option>
          <option value="day">On a day</option>
          <option value="time">At a specific time</option>
        </select>
      </Field>
      {time && (
        <Field label={`${label} date${values.allDay ? '' : ' and time'}`}>
          <TimeInput
            label={`Task ${side}`}
            value={time}
            allDay={values.allDay}
            onFocus={() => {
              // Takes a new snapshot whenever the field gets the focus. The ref is initialized
              // only on the first render, so without this, a move would start from times that have
              // since been changed elsewhere. While typing, each change is calculated from the
              // snapshot and not from the previous keystroke, so a half-typed time leaves no trace
              // in the result.
              timesOnFocus.current = values
            }}
            onChange={(next) => change(moveTaskTime(timesOnFocus.current, side, next))}
          />
        </Field>
      )}
    </div>
  )
}

function TextFields({ form, view }: Pick<TaskFieldsProps, 'form' | 'view'>) {
  // These are the loaded notes, not the edited ones, so the hint about formatting stays visible
  // while the user types. A new task has no loaded fields and falls back to the defaults, which
  // show no hint.
  const { description = '', descriptionContentType = '', descriptionTruncated = false } = view?.fields ?? {}
  return (
    <>
      <Field label="Notes">
        <textarea dir="auto" aria-label="Task notes" rows={5} maxLength={50_000} {...form.text('description')} />
      </Field>
      {(isFormatted(description, descriptionContentType) || descriptionTruncated) && (
        <p className="note">
          Original formatting is preserved unless you edit these notes.
          {descriptionTruncated && ' This preview is shortened; editing replaces the full notes.'}
        </p>
      )}
      <Field label="Labels, one per line">
        <textarea aria-label="Task labels" rows={2} {...form.text('labels')} />
      </Field>
    </>
  )
}
