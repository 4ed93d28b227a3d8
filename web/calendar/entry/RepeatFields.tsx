import type { RepeatChoice, RepeatFrequency } from '../../../shared/calendar/calendar.ts'
import { Field } from '../../ui/Field.tsx'
import { NumberInput } from './NumberInput.tsx'

/** Events and tasks say it in their own words, and have limits of their own. */
export interface RepeatWords {
  label: string
  name: string
  keep: string
  every(unit: string): string
  interval: { name: string; most: number }
  ends: { label: string; name: string; never: string; after: string }
  count: { name: string; most: number }
}

interface RepeatFieldsProps {
  words: RepeatWords
  value: RepeatChoice
  /** There is a pattern already. */
  canKeep: boolean
  disabled?: boolean
  onChange(value: RepeatChoice): void
}

const FREQUENCIES: [RepeatFrequency, name: string, unit: string][] = [
  ['daily', 'Daily', 'days'],
  ['weekly', 'Weekly', 'weeks'],
  ['monthly', 'Monthly', 'months'],
  ['yearly', 'Yearly', 'years'],
]
const USUAL_COUNT = 10

export function RepeatFields({ words, value, canKeep, disabled = false, onChange }: RepeatFieldsProps) {
  const choose = (mode: string) =>
    onChange(
      mode === 'keep' || mode === 'none' ? { mode } : { mode: mode as RepeatFrequency, interval: 1, count: null },
    )
  return (
    <>
      <Field label={words.label}>
        <select
          aria-label={words.name}
          disabled={disabled}
          value={value.mode}
          onChange={({ target }) => choose(target.value)}
        >
          {canKeep && <option value="keep">{words.keep}</option>}
          <option value="none">Does not repeat</option>
          {FREQUENCIES.map(([mode, name]) => (
            <option key={mode} value={mode}>
              {name}
            </option>
          ))}
        </select>
      </Field>
      {'interval' in value && <PatternFields words={words} value={value} onChange={onChange} />}
    </>
  )
}

interface PatternFieldsProps {
  words: RepeatWords
  value: Extract<RepeatChoice, { interval: number }>
  onChange(value: RepeatChoice): void
}

function PatternFields({ words: { every, ...words }, value, onChange }: PatternFieldsProps) {
  const { mode, interval, count } = value
  return (
    <div className="field-pair">
      <Field label={every(FREQUENCIES.find(([one]) => one === mode)![2])}>
        <NumberInput
          label={words.interval.name}
          min={1}
          max={words.interval.most}
          value={interval}
          onChange={(next) => onChange({ ...value, interval: next })}
        />
      </Field>
      <Field label={words.ends.label}>
        <select
          aria-label={words.ends.name}
          value={count === null ? 'never' : 'count'}
          onChange={({ target }) => onChange({ ...value, count: target.value === 'count' ? USUAL_COUNT : null })}
        >
          <option value="never">{words.ends.never}</option>
          <option value="count">{words.ends.after}</option>
        </select>
      </Field>
      {count !== null && (
        <Field label="Occurrences">
          <NumberInput
            label={words.count.name}
            min={1}
            max={words.count.most}
            value={count}
            onChange={(next) => onChange({ ...value, count: next })}
          />
        </Field>
      )}
    </div>
  )
}
