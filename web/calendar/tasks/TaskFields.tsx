import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import type { TaskEditorView } from '../../../shared/calendar/tasks.ts'
import { isFormatted } from '../../safe-html/description-text.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { CalendarChoice } from '../entry/CalendarChoice.tsx'
import { RepeatFields, type RepeatWords } from '../entry/RepeatFields.tsx'
import { TimeInput } from '../entry/TimeInput.tsx'
import { ZoneSelect } from '../ZoneSelect.tsx'
import { TaskReminders } from './TaskReminders.tsx'
import type { TaskForm } from './task-form.ts'
import { modeOf, type ShownDay, switchTaskTimeMode, type TaskSide, type TimeMode, withStart } from './task-times.ts'

interface TaskFieldsProps {
  form: FormState<TaskForm>
  /** Absent for a new task. */
  view?: TaskEditorView
  calendars: CalendarItem[]
  shown: ShownDay
  /** The user's reminders are the user's own. */
  canRemind: boolean
}

const PRIORITIES = ['No priority', '1 (highest)', '2', '3', '4', '5', '6', '7', '8', '9 (lowest)']

export function TaskFields({ form, view, calendars, shown, canRemind }: TaskFieldsProps) {
  const { values, change } = form
  const ofDate = view?.occurrence !== undefined
  const ofSeries = view?.recurring === true && !ofDate
  const progress = view?.fields.progress
  const isShared = view?.isShared === true
  return (
    <>
      {view?.reason && <p className="note">{view.reason}</p>}
      {ofSeries && (
        <p className="note">
          Editing the entire task series. Individual exceptions keep their own values. Complete or reopen a single
          occurrence from the calendar.
        </p>
      )}
      {ofDate && (
        <p className="note">Editing only this occurrence. Other dates and the repeat schedule stay unchanged.</p>
      )}
      <Field label="Title">
        <input
          data-autofocus
          type="text"
          aria-label="Task title"
          className="entry-title"
          required
          maxLength={1000}
          disabled={isShared}
          {...form.text('title')}
        />
      </Field>
      {!ofSeries && <CheckField label="Completed" {...form.checkbox('done')} />}
      {progress && progress !== 'needs-action' && progress !== 'completed' && (
        <p className="note">Current status: {progress}. This stays unchanged unless you change Completed.</p>
      )}
      <fieldset className="entry-columns" disabled={isShared}>
        <div className="form">
          <Schedule form={form} view={view} shown={shown} />
          <TaskReminders form={form} fields={view?.fields} disabled={!canRemind} />
        </div>
        <div className="form">
          <CalendarChoice
            legend="Calendars"
            calendars={calendars}
            chosen={values.calendarIds}
            disabled={ofDate}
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
          <Words form={form} view={view} />
        </div>
      </fieldset>
    </>
  )
}

const REPEAT_WORDS: RepeatWords = {
  label: 'Repeats',
  name: 'Task repeat schedule',
  keep: 'Keep current schedule',
  every: (unit) => `Repeat every (${unit})`,
  interval: { name: 'Task repeat interval', most: 999 },
  ends: { label: 'Ends', name: 'Task repeat end', never: 'No end', after: 'After a number of occurrences' },
  count: { name: 'Task occurrence count', most: 10_000 },
}

function Schedule({ form, view, shown }: Omit<TaskFieldsProps, 'calendars' | 'canRemind'>) {
  const { values, change } = form
  const { start, due, allDay, timeZone, repeat } = values
  const keepsRule = view?.recurring && repeat.mode === 'keep'
  return (
    <>
      <TimeField form={form} shown={shown} side="start" label="Start" />
      <TimeField form={form} shown={shown} side="due" label="Due" />
      {(start || due) && !allDay && (
        <Field label="Time zone">
          <ZoneSelect
            label="Task time zone"
            value={timeZone}
            zone={shown.zone}
            onChange={(zone) => change({ timeZone: zone })}
          />
        </Field>
      )}
      {!view?.occurrence && (
        <>
          <RepeatFields
            words={REPEAT_WORDS}
            value={repeat}
            canKeep={view?.recurring === true}
            onChange={(next) => change({ ...('interval' in next && withStart(values, shown)), repeat: next })}
          />
          {keepsRule && <p className="note">The existing repeat rule is preserved, including any custom dates.</p>}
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
  shown: ShownDay
  side: TaskSide
  label: 'Start' | 'Due'
}

function TimeField({ form: { values, change }, shown, side, label }: TimeFieldProps) {
  const mode = modeOf(values, side)
  const time = values[side]
  return (
    <div className="field-pair">
      <Field label={label}>
        <select
          aria-label={`Task ${side} setting`}
          value={mode}
          onChange={({ target }) => change(switchTaskTimeMode(values, side, target.value as TimeMode, shown))}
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
            onChange={(next) => change({ [side]: next })}
          />
        </Field>
      )}
    </div>
  )
}

function Words({ form, view }: Pick<TaskFieldsProps, 'form' | 'view'>) {
  const { description = '', descriptionContentType = '', descriptionTruncated = false } = view?.fields ?? {}
  return (
    <>
      <Field label="Notes">
        <textarea aria-label="Task notes" rows={5} maxLength={50_000} {...form.text('description')} />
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
