/*
 * The fields for adding or editing a calendar subscription. All values live in the `FormState`
 * passed in, so the parent owns the data and does the saving in `onSubmit`. The interval menu is
 * built from fixed choices plus the interval that the form started with.
 */
import type { FeedSubscription } from '../../../shared/calendar/calendar-feeds.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import type { FormState } from '../../ui/use-form.ts'

interface SubscriptionFormProps {
  /**
   * The form renders no submit button of its own. A button elsewhere can submit it by naming this
   * id in its `form` attribute.
   */
  id: string
  form: FormState<FeedSubscription>
  disabled: boolean
  onSubmit(): void
}

const HOUR_MINUTES = 60
const DAY_MINUTES = 24 * HOUR_MINUTES
/**
 * All in minutes, the unit of `refreshMinutes`, from a quarter of an hour to a week.
 */
const INTERVALS = [
  15,
  30,
  HOUR_MINUTES,
  3 * HOUR_MINUTES,
  6 * HOUR_MINUTES,
  12 * HOUR_MINUTES,
  DAY_MINUTES,
  7 * DAY_MINUTES,
]

export function SubscriptionForm({ id, form, disabled, onSubmit }: SubscriptionFormProps) {
  // A revision marks a subscription that already exists, which here changes only the heading.
  const { revision, refreshMinutes } = form.values
  // A stored interval of 45 gets its own option between 30 and 60, as the menu would otherwise
  // have none to match it; the set drops a duplicate such as 60. Using the initial value keeps
  // that option after another is picked. The comparison function is needed because a plain sort
  // compares as text and puts 1440 before 15.
  const intervals = [...new Set([...INTERVALS, form.initialValues.refreshMinutes])].sort((a, b) => a - b)
  return (
    <Form id={id} className="subscription-form" onSubmit={onSubmit}>
      <h3>{revision ? 'Edit subscription' : 'Add a calendar'}</h3>
      <Field label="Name">
        <input
          data-autofocus
          type="text"
          required
          maxLength={100}
          placeholder="Holidays"
          disabled={disabled}
          {...form.text('name')}
        />
      </Field>
      <Field label="Calendar address">
        <input
          type="url"
          required
          autoComplete="off"
          spellCheck={false}
          maxLength={8192}
          placeholder="https://… or webcal://…"
          disabled={disabled}
          {...form.text('url')}
        />
      </Field>
      <div className="subscription-look">
        <Field label="Color">
          <input type="color" disabled={disabled} {...form.text('color')} />
        </Field>
        <Field label="Refresh interval">
          <select
            disabled={disabled}
            value={refreshMinutes}
            onChange={({ target }) => form.change({ refreshMinutes: Number(target.value) })}
          >
            {intervals.map((minutes) => (
              <option key={minutes} value={minutes}>
                {intervalText(minutes)}
              </option>
            ))}
          </select>
        </Field>
      </div>
      <CheckField label="Show with my calendars" disabled={disabled} {...form.checkbox('visible')} />
      <p className="note">
        The calendar host receives a request from Tavro when refreshed. Feed alarms and attachments are not activated.
        Private-network addresses are not supported.
      </p>
    </Form>
  )
}

/**
 * Picks the largest unit that the interval reaches: 30 gives "30 minutes", 60 "1 hour", 180 "3
 * hours" and 10080 "7 days". Values between whole units are not rounded, so 90 gives "1.5 hours".
 */
function intervalText(minutes: number): string {
  if (minutes < HOUR_MINUTES) return `${minutes} minutes`
  const [count, unit] = minutes < DAY_MINUTES ? [minutes / HOUR_MINUTES, 'hour'] : [minutes / DAY_MINUTES, 'day']
  return `${count} ${count === 1 ? unit : `${unit}s`}`
}
