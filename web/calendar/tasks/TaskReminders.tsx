/*
 * Edits the reminders of the task form: keep the stored ones, have none, or list custom times
 * relative to the due time. Each change replaces the whole reminder value in the form, so the mode
 * and the times stay consistent. The minutes are never negative by direction; a separate flag says
 * whether they count before or after. Changing the direction raises 0 or an empty number to 1,
 * since zero minutes would mean the due time either way.
 */
import type { TaskEditorFields, TaskReminderChoice } from '../../../shared/calendar/tasks.ts'
import { EditableRows } from '../../ui/EditableRows.tsx'
import { Field } from '../../ui/Field.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { NumberInput } from '../entry/NumberInput.tsx'
import { type ReminderTime, reminderAt, type TaskForm } from './task-form.ts'

interface TaskRemindersProps {
  form: FormState<TaskForm>
  /** The stored values. Undefined for a new task. */
  fields?: TaskEditorFields
  /**
   * Disables the whole fieldset and shows a note with the reason.
   */
  disabled: boolean
}

/**
 * Used for the one reminder that a switch to custom times creates.
 */
const DEFAULT_MINUTES = 15
/**
 * Used for each row that is added afterwards, so it differs from the first one by default.
 */
const NEXT_MINUTES = 60
const MAX_REMINDERS = 10
/**
 * In minutes, this is 7 days: 7 × 24 × 60 = 10,080.
 */
const MAX_MINUTES = 10_080

export function TaskReminders({ form: { values, change }, fields, disabled }: TaskRemindersProps) {
  const { mode, times } = values.reminder
  // Custom mode starts with one row, because an empty list would mean no reminders. The other
  // modes clear the times, so leaving custom mode and returning gives a single row of 15 minutes
  // and not the earlier rows.
  const selectMode = (next: TaskReminderChoice['mode']) =>
    change({ reminder: { mode: next, times: next === 'custom' ? [reminderAt(DEFAULT_MINUTES)] : [] } })
  // Removing the last row also changes the mode to "none", which hides the rows and updates the
  // select.
  const setTimes = (next: ReminderTime[]) =>
    change({ reminder: { mode: next.length > 0 ? 'custom' : 'none', times: next } })
  return (
    <fieldset className="form" disabled={disabled}>
      {disabled && <p className="note">This calendar does not allow changing your reminders.</p>}
      <Field label="Reminders">
        <select
          aria-label="Task reminders"
          value={mode}
          onChange={({ target }) => selectMode(target.value as TaskReminderChoice['mode'])}
        >
          {fields && <option value="keep">Keep current{currentText(fields)}</option>}
          <option value="none">No reminders</option>
          <option value="custom" disabled={!values.due}>
            Choose times relative to due
          </option>
        </select>
      </Field>
      {mode === 'custom' && (
        <EditableRows
          title="Reminder times"
          icon="bell"
          rowName="reminder"
          addLabel="Add reminder"
          rows={times}
          maxRows={MAX_REMINDERS}
          createRow={() => reminderAt(NEXT_MINUTES)}
          onChange={setTimes}
        >
          {(time, { change: changeTime }, number) => (
            <>
              <Field label="Minutes">
                <NumberInput
                  label={`Reminder ${number} minutes`}
                  max={MAX_MINUTES}
                  value={time.minutes}
                  onChange={(minutes) => changeTime({ minutes })}
                />
              </Field>
              <Field label="When">
                <select
                  aria-label={`Reminder ${number} timing`}
                  value={time.after ? 'after' : 'before'}
                  onChange={({ target }) =>
                    changeTime({ after: target.value === 'after', minutes: Math.max(1, time.minutes || 0) })
                  }
                >
                  <option value="before">Before due</option>
                  <option value="after">After due</option>
                </select>
              </Field>
            </>
          )}
        </EditableRows>
      )}
      <p className="note">
        Zero minutes means at the due time. Date-only reminders count from midnight. Reminders are saved to your
        calendar server; browser notification delivery is separate.
      </p>
    </fieldset>
  )
}

/**
 * The texts start with a space because they directly follow "Keep current", as in "Keep current
 * (2)". Calendar defaults take precedence over the count, and a count of zero adds nothing.
 */
function currentText({ usesDefaultReminders, reminderCount }: TaskEditorFields): string {
  if (usesDefaultReminders) return ' calendar defaults'
  return reminderCount > 0 ? ` (${reminderCount})` : ''
}
