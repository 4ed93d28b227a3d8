import type { TaskEditorFields, TaskReminderChoice } from '../../../shared/calendar/tasks.ts'
import { EditableRows } from '../../ui/EditableRows.tsx'
import { Field } from '../../ui/Field.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { NumberInput } from '../entry/NumberInput.tsx'
import { type ReminderTime, reminderAt, type TaskForm } from './task-form.ts'

interface TaskRemindersProps {
  form: FormState<TaskForm>
  /** As they are stored; absent for a new task. */
  fields?: TaskEditorFields
  disabled: boolean
}

const FIRST = 15
const NEXT = 60
const MOST = 10
const WEEK = 10_080

export function TaskReminders({ form: { values, change }, fields, disabled }: TaskRemindersProps) {
  const { mode, times } = values.reminder
  const choose = (next: TaskReminderChoice['mode']) =>
    change({ reminder: { mode: next, times: next === 'custom' ? [reminderAt(FIRST)] : [] } })
  const setTimes = (next: ReminderTime[]) =>
    change({ reminder: { mode: next.length > 0 ? 'custom' : 'none', times: next } })
  return (
    <fieldset className="form" disabled={disabled}>
      {disabled && <p className="note">This calendar does not allow changing your reminders.</p>}
      <Field label="Reminders">
        <select
          aria-label="Task reminders"
          value={mode}
          onChange={({ target }) => choose(target.value as TaskReminderChoice['mode'])}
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
          maxRows={MOST}
          createRow={() => reminderAt(NEXT)}
          onChange={setTimes}
        >
          {(time, { change: set }, number) => (
            <>
              <Field label="Minutes">
                <NumberInput
                  label={`Reminder ${number} minutes`}
                  max={WEEK}
                  value={time.minutes}
                  onChange={(minutes) => set({ minutes })}
                />
              </Field>
              <Field label="When">
                <select
                  aria-label={`Reminder ${number} timing`}
                  value={time.after ? 'after' : 'before'}
                  onChange={({ target }) =>
                    set({ after: target.value === 'after', minutes: Math.max(1, time.minutes || 0) })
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

function currentText({ usesDefaultReminders, reminderCount }: TaskEditorFields): string {
  if (usesDefaultReminders) return ' calendar defaults'
  return reminderCount > 0 ? ` (${reminderCount})` : ''
}
