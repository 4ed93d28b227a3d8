/*
 * Renders the inputs for one calendar's settings and a preview of the result. The form state
 * belongs to the caller: text and checkbox inputs bind to it directly, while the color and the
 * time zone go through `change`. Nothing is saved here. The subscription checkbox isn't among
 * these inputs, but its value decides whether they can be edited.
 */
import type { CSSProperties } from 'react'
import type { CalendarItem, CalendarSettings } from '../../../shared/calendar/calendar.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Icon } from '../../ui/Icon.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { TimeZoneSelect } from '../TimeZoneSelect.tsx'
import { CALENDAR_COLOR_PRESETS, NEW_CALENDAR_COLOR } from './calendar-colors.ts'

interface CalendarFieldsProps {
  form: FormState<Required<CalendarSettings>>
  /** Undefined when creating a calendar. */
  calendar?: CalendarItem
}

/** The name, color and other settings of a calendar. */
export function CalendarFields({ form, calendar }: CalendarFieldsProps) {
  const { values, change } = form
  // The mail server accepts these settings only from subscribers.
  const isNotSubscribed = !values.isSubscribed && calendar?.isSubscribed === false
  // A disabled fieldset disables every input and button inside it. A calendar stored as
  // unsubscribed unlocks as soon as `values.isSubscribed` becomes true, even before saving. One
  // stored as subscribed stays editable when the box is cleared, and a new one is never locked
  // because `calendar` is undefined.
  return (
    <fieldset className="form" disabled={isNotSubscribed}>
      <Field label="Name">
        <input data-autofocus type="text" required aria-label="Calendar name" maxLength={255} {...form.text('name')} />
      </Field>
      <ColorPicker color={values.color} onChange={(color) => change({ color })} />
      <Field label="Time zone">
        <TimeZoneSelect
          label="Calendar default time zone"
          value={values.timeZone}
          emptyLabel="Use account time zone"
          onChange={(timeZone) => change({ timeZone })}
        />
      </Field>
      <p className="note">
        Used for reminders and availability of events without their own time zone. Existing event times stay as saved.
      </p>
      <CheckField label="Show in the calendar overview" {...form.checkbox('isVisible')} />
      <p className="calendar-preview" style={colorStyle(values.color)}>
        <strong>{values.name || 'Your calendar'}</strong>
        <small>
          {visibilityText(values)}
          {calendar?.isDefault && ' · Default for new events'}
        </small>
      </p>
    </fieldset>
  )
}

/** With null, no color is stored, and each program shows the calendar in its default color. */
function ColorPicker({ color, onChange }: { color: string | null; onChange(color: string | null): void }) {
  // The presets and the pattern for the color input are lowercase, so a stored '#9CCCF1' has to be
  // lowercased to mark Sky as pressed. The color input can show only six-digit hex values. For
  // null or a name such as 'red' it displays the color for new calendars, without changing the
  // form.
  const current = color?.toLowerCase()
  return (
    <div className="calendar-colors">
      <span>
        Event color <small>{color ?? 'Automatic color'}</small>
      </span>
      <div role="group" aria-label="Calendar color">
        {CALENDAR_COLOR_PRESETS.map(([name, preset]) => (
          <button
            key={preset}
            type="button"
            className="calendar-swatch"
            title={name}
            aria-label={`Use ${name} calendar color`}
            aria-pressed={preset === current}
            style={colorStyle(preset)}
            onClick={() => onChange(preset)}
          >
            {preset === current && <Icon name="check" />}
          </button>
        ))}
        <label>
          Custom
          <input
            type="color"
            aria-label="Calendar custom color"
            value={current && /^#[\da-f]{6}$/.test(current) ? current : NEW_CALENDAR_COLOR}
            onChange={({ target }) => onChange(target.value)}
          />
        </label>
        <button type="button" className="button" aria-pressed={color === null} onClick={() => onChange(null)}>
          Automatic
        </button>
      </div>
    </div>
  )
}

/**
 * The cast is needed because `CSSProperties` has no custom properties. Null gets a concrete color
 * here only for display.
 */
function colorStyle(color: string | null): CSSProperties {
  return { '--calendar-color': color ?? NEW_CALENDAR_COLOR } as CSSProperties
}

/**
 * A missing subscription takes precedence, so an unsubscribed calendar is never described as
 * visible, even if `isVisible` is true.
 */
function visibilityText({ isSubscribed, isVisible }: Required<CalendarSettings>): string {
  if (!isSubscribed) return 'Not subscribed'
  return isVisible ? 'Visible in overview' : 'Hidden from overview'
}
