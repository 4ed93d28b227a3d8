/*
 * Turns a select box and an optional number field into a reminder choice. The parent holds the
 * value and gets each change through onChange, and the selected option is derived from that value
 * on every render. Only the selection of a custom time is kept locally, since the value can't
 * express it. The notes below the fields tell what a new choice replaces and where reminders
 * appear.
 */
import { useState } from 'react'
import type { ReminderChoice, ReminderSummary } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { canEditReminders } from '../../events/calendar-rights.ts'
import { Field } from '../../ui/Field.tsx'
import { useNotificationsEntry } from '../../ui/notifications-entry.ts'
import { NumberInput } from '../entry/NumberInput.tsx'

interface ReminderPickerProps {
  source: CalendarSource
  account: string
  value: ReminderChoice
  /** The saved reminders. */
  current?: ReminderSummary
  /**
   * The calendar defaults are offered unless this is explicitly false. If it's left out, they
   * count as available.
   */
  defaultsAvailable?: boolean
  onChange(value: ReminderChoice): void
}

/** In minutes before the start. */
const EVENT_REMINDER_PRESETS = [0, 5, 10, 15, 30, 60, 120, 1440]
const DEFAULT_MINUTES = 15
/**
 * The same as 7 days: 7 × 24 × 60 minutes.
 */
const MAX_MINUTES = 10_080

/**
 * Selects when to be reminded of an event. The component itself remembers that "Custom time" was selected, so give it a
 * new key to reset it.
 */
export function ReminderPicker(props: ReminderPickerProps) {
  const { source, account, value, current, defaultsAvailable = true, onChange } = props
  const notifications = useNotificationsEntry()
  // A custom time of 15 minutes has the same value as the preset. Without this flag, the number
  // field would disappear while someone types 150, as soon as it reads 15.
  const [isCustom, setIsCustom] = useState(false)
  const { mode, minutes } = value
  const isPreset = !isCustom && minutes !== undefined && EVENT_REMINDER_PRESETS.includes(minutes)
  // Minutes that match no preset, such as 45, appear as a custom time even if the user hasn't
  // selected that option here.
  const selectedOption = mode !== 'before' ? mode : isPreset ? String(minutes) : 'custom'

  const selectOption = (option: string) => {
    // Selecting any other option clears the flag, so the number field closes again when a preset
    // is chosen.
    setIsCustom(option === 'custom')
    // Option values are strings, so the preset "30" is turned into the number 30. Changing to a
    // custom time keeps the minutes there are: after the preset of 30 the field starts with 30,
    // after "none", which is reported without minutes, with 15.
    if (option === 'keep' || option === 'default' || option === 'none') onChange({ mode: option })
    else onChange({ mode: 'before', minutes: option === 'custom' ? (minutes ?? DEFAULT_MINUTES) : Number(option) })
  }
  return (
    <section className="form">
      <Field label="Reminder">
        <select
          aria-label="Event reminder"
          value={selectedOption}
          onChange={({ target }) => selectOption(target.value)}
        >
          {(current || mode === 'keep') && (
            <option value="keep">{current ? `Keep current: ${current.label}` : 'Keep current reminders'}</option>
          )}
          {defaultsAvailable && <option value="default">Calendar defaults</option>}
          <option value="none">No reminder</option>
          {EVENT_REMINDER_PRESETS.map((preset) => (
            <option key={preset} value={preset}>
              {presetReminderLabel(preset)}
            </option>
          ))}
          <option value="custom">Custom time before start</option>
        </select>
      </Field>
      {selectedOption === 'custom' && (
        <Field label="Minutes before the start">
          <NumberInput
            label="Reminder minutes before start"
            max={MAX_MINUTES}
            value={minutes ?? DEFAULT_MINUTES}
            onChange={(next) => onChange({ mode: 'before', minutes: next })}
          />
        </Field>
      )}
      {current && current.count > 0 && mode !== 'keep' && <p className="note">{replacementHint(current)}</p>}
      <p className="note">
        Saved to your calendar for apps that deliver reminders.
        {notifications?.showsReminders(source.connectionId, account) === false &&
          ` Tavro itself shows them only ${canEditReminders(source, account) ? 'while it is open' : 'if you turn on notifications for this calendar'}.`}
      </p>
    </section>
  )
}

/**
 * Zero has to be handled first, because it's also divisible by 60 and would read "0 hours before".
 * Only full hours are converted: 120 becomes "2 hours before", but 90 would stay "90 minutes
 * before".
 */
function presetReminderLabel(minutes: number): string {
  if (minutes === 0) return 'At the start'
  if (minutes === 1440) return '24 hours before'
  if (minutes % 60 !== 0) return `${minutes} minutes before`
  return minutes === 60 ? '1 hour before' : `${minutes / 60} hours before`
}

/**
 * Used only if there is at least one saved reminder and the user has chosen something other than
 * keeping it. Three reminders with the mode "default" read "3 current reminders, including any
 * snoozed reminders", and a single one is mentioned without its number.
 */
function replacementHint({ count, mode }: ReminderSummary): string {
  const reminders = count === 1 ? 'current reminder' : `${count} current reminders`
  const snoozed = mode === 'default' ? ', including any snoozed reminders' : ''
  return `This replaces the event's ${reminders}${snoozed} for the selected scope.`
}
