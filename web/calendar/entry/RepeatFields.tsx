/*
 * Edits how an entry repeats, as a controlled pair of components around one `RepeatChoice`. The
 * mode menu replaces the whole value, while the pattern fields, shown only if the value has an
 * `interval`, copy it and change one property. Wording and upper limits come from the caller
 * through `RepeatLabels`.
 */
import type { RepeatChoice, RepeatFrequency } from '../../../shared/calendar/calendar.ts'
import { Field } from '../../ui/Field.tsx'
import { NumberInput } from './NumberInput.tsx'

/** The labels and limits, which differ between events and tasks. */
export interface RepeatLabels {
  label: string
  ariaLabel: string
  keep: string
  /**
   * Gets the plural unit from `FREQUENCIES`, such as "weeks", even if the interval is 1.
   */
  every(unit: string): string
  interval: { ariaLabel: string; max: number }
  ends: { label: string; ariaLabel: string; never: string; after: string }
  count: { ariaLabel: string; max: number }
}

interface RepeatFieldsProps {
  labels: RepeatLabels
  value: RepeatChoice
  /** Whether the entry already repeats. */
  canKeep: boolean
  disabled?: boolean
  onChange(value: RepeatChoice): void
}

/**
 * Supplies both the menu, in this order, and the unit in the interval label. `PatternFields` looks
 * its mode up here without a fallback, so a new frequency needs a row or rendering throws.
 */
const FREQUENCIES: [RepeatFrequency, name: string, unit: string][] = [
  ['daily', 'Daily', 'days'],
  ['weekly', 'Weekly', 'weeks'],
  ['monthly', 'Monthly', 'months'],
  ['yearly', 'Yearly', 'years'],
]
const DEFAULT_COUNT = 10

export function RepeatFields({ labels, value, canKeep, disabled = false, onChange }: RepeatFieldsProps) {
  // Changing the mode starts a fresh pattern: going from every 2 weeks, 5 times, to "monthly"
  // gives interval 1 and count null, which means no end. "keep" and "none" carry no interval,
  // which hides the pattern fields. The cast holds because the other options come from
  // `FREQUENCIES`.
  const selectMode = (mode: string) =>
    onChange(
      mode === 'keep' || mode === 'none' ? { mode } : { mode: mode as RepeatFrequency, interval: 1, count: null },
    )
  return (
    <>
      <Field label={labels.label}>
        <select
          aria-label={labels.ariaLabel}
          disabled={disabled}
          value={value.mode}
          onChange={({ target }) => selectMode(target.value)}
        >
          {canKeep && <option value="keep">{labels.keep}</option>}
          <option value="none">Does not repeat</option>
          {FREQUENCIES.map(([mode, name]) => (
            <option key={mode} value={mode}>
              {name}
            </option>
          ))}
        </select>
      </Field>
      {'interval' in value && <PatternFields labels={labels} value={value} onChange={onChange} />}
    </>
  )
}

interface PatternFieldsProps {
  labels: RepeatLabels
  /**
   * Just the variants with an interval, so spreading the value below keeps its mode and the result
   * is still a valid choice.
   */
  value: Extract<RepeatChoice, { interval: number }>
  onChange(value: RepeatChoice): void
}

function PatternFields({ labels: { every, ...words }, value, onChange }: PatternFieldsProps) {
  // A null count means that the entry repeats without end. An emptied number field reports NaN
  // instead, which is not null, so the occurrences field stays in place while somebody retypes the
  // number.
  const { mode, interval, count } = value
  return (
    <div className="field-pair">
      <Field label={every(FREQUENCIES.find(([one]) => one === mode)![2])}>
        <NumberInput
          label={words.interval.ariaLabel}
          min={1}
          max={words.interval.max}
          value={interval}
          onChange={(next) => onChange({ ...value, interval: next })}
        />
      </Field>
      <Field label={words.ends.label}>
        <select
          aria-label={words.ends.ariaLabel}
          value={count === null ? 'never' : 'count'}
          onChange={({ target }) => onChange({ ...value, count: target.value === 'count' ? DEFAULT_COUNT : null })}
        >
          <option value="never">{words.ends.never}</option>
          <option value="count">{words.ends.after}</option>
        </select>
      </Field>
      {count !== null && (
        <Field label="Occurrences">
          <NumberInput
            label={words.count.ariaLabel}
            min={1}
            max={words.count.max}
            value={count}
            onChange={(next) => onChange({ ...value, count: next })}
          />
        </Field>
      )}
    </div>
  )
}
