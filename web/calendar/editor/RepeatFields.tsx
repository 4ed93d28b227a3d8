/*
 * Edits how an event repeats. One select box offers keeping the pattern, no repetition or a
 * frequency, and a frequency brings up the fields for its interval and end. The parent holds the
 * value, and each change reports a complete new choice.
 */
import type { RepeatChoice, RepeatFrequency } from '../../../shared/calendar.ts'
import { Field } from '../../ui/Field.tsx'

interface RepeatFieldsProps {
  value: RepeatChoice
  /** There is no pattern yet that could be kept. */
  isNew: boolean
  disabled: boolean
  onChange(value: RepeatChoice): void
}

/**
 * The name is an option of the select box, while the unit appears in the label of the interval, as
 * in "Every (weeks)".
 */
const FREQUENCIES: [RepeatFrequency, name: string, unit: string][] = [
  ['daily', 'Daily', 'days'],
  ['weekly', 'Weekly', 'weeks'],
  ['monthly', 'Monthly', 'months'],
  ['yearly', 'Yearly', 'years'],
]
/**
 * Filled in when the end changes from "Never" to a number of events. A count entered earlier isn't
 * restored.
 */
const USUAL_COUNT = 10

export function RepeatFields({ value, isNew, disabled, onChange }: RepeatFieldsProps) {
  // A frequency always starts a fresh pattern with an interval of 1 and no end. Changing from
  // every 3 weeks with 10 events to "monthly" therefore gives every month without an end. "keep"
  // and "none" carry no further data.
  const choose = (mode: string) =>
    onChange(
      mode === 'keep' || mode === 'none' ? { mode } : { mode: mode as RepeatFrequency, interval: 1, count: null },
    )
  return (
    <>
      <Field label="Repeat">
        <select
          aria-label="Event repeat"
          disabled={disabled}
          value={value.mode}
          onChange={({ target }) => choose(target.value)}
        >
          {!isNew && <option value="keep">Keep existing pattern</option>}
          <option value="none">Does not repeat</option>
          {FREQUENCIES.map(([mode, name]) => (
            <option key={mode} value={mode}>
              {name}
            </option>
          ))}
        </select>
      </Field>
      {'interval' in value && <PatternFields value={value} onChange={onChange} />}
    </>
  )
}

interface PatternFieldsProps {
  /**
   * Only the choices that have an interval, which excludes "keep" and "none". RepeatFields tests
   * for that property before it renders these fields.
   */
  value: Extract<RepeatChoice, { interval: number }>
  onChange(value: RepeatChoice): void
}

function PatternFields({ value, onChange }: PatternFieldsProps) {
  // A count of null means that the event repeats without an end, whereas NaN means that its number
  // field is empty. An empty number input yields NaN, which is turned back into an empty text for
  // display, so the user can clear the field and type a new number. The interval works the same
  // way but is never null.
  const { mode, interval, count } = value
  return (
    <div className="field-pair event-pattern">
      <Field label={`Every (${FREQUENCIES.find(([one]) => one === mode)![2]})`}>
        <input
          type="number"
          aria-label="Repeat interval"
          required
          min={1}
          max={365}
          value={Number.isNaN(interval) ? '' : interval}
          onChange={({ target }) => onChange({ ...value, interval: target.valueAsNumber })}
        />
      </Field>
      <Field label="Repeat ends">
        <select
          aria-label="Repeat ends"
          value={count === null ? 'never' : 'count'}
          onChange={({ target }) => onChange({ ...value, count: target.value === 'count' ? USUAL_COUNT : null })}
        >
          <option value="never">Never</option>
          <option value="count">After a number of events</option>
        </select>
      </Field>
      {count !== null && (
        <Field label="Occurrences">
          <input
            type="number"
            aria-label="Repeat occurrences"
            required
            min={1}
            max={1000}
            value={Number.isNaN(count) ? '' : count}
            onChange={({ target }) => onChange({ ...value, count: target.valueAsNumber })}
          />
        </Field>
      )}
    </div>
  )
}
