import { useEffect, useState } from 'react'
import type { AlertAction, AlertActionResult, AlertOptions } from '../../shared/calendar/reminders.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { UnconfirmedWrite, hasErrorCode } from '../api/unconfirmed-write.ts'
import { type CalendarReminderNotice, closeCalendarReminderNotification } from '../api/reminder-notices.ts'
import { randomUuid } from '../lib/random-id.ts'
import { Alert } from '../ui/Alert.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useLatestRequest } from '../ui/use-latest-request.ts'
import { useAwaitedTask } from '../ui/use-task.ts'
import './reminder-alert-panel.css'

interface ReminderAlertPanelProps {
  source: CalendarSource
  /** The reminder that led here. */
  target: CalendarReminderNotice
  /** For an event without a zone of its own. */
  timeZone: string
  /** Another one when something else has changed the event: an action on what was read before would be refused. */
  version?: number
  disabled?: boolean
  onBusy(busy: boolean): void
  /** The reminder was dismissed or snoozed. */
  onUpdated?(): void
}

const SNOOZE_MINUTES = [1, 5, 10, 15, 30, 60]
const REFUSALS = ['ALERT_CHANGED', 'ALERT_PERMISSION', 'ALERT_REJECTED', 'EVENT_CHANGED', 'CALENDAR_READ_ONLY']

/** Dismisses or snoozes the reminder that somebody has followed to its event or task. */
export function ReminderAlertPanel(props: ReminderAlertPanelProps) {
  const { source, target, timeZone, version, disabled = false, onBusy, onUpdated } = props
  const { accountId, id, uid, recurrenceId, alertId } = target
  const reading = useLatestRequest<AlertOptions>('Reminder controls could not load.')
  const sending = useAwaitedTask(onBusy)
  const [attempt] = useState(() => new UnconfirmedWrite<AlertAction, AlertActionResult>(hasErrorCode(REFUSALS)))
  const [minutes, setMinutes] = useState(5)
  const [done, setDone] = useState('')

  const { run: read, data: options } = reading
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change by others is a reason to read again
  useEffect(() => {
    read((signal) => source.alertOptions(accountId, { id, uid, recurrenceId, alertId, timeZone }, signal))
  }, [read, source, accountId, id, uid, recurrenceId, alertId, timeZone, version])

  const isOpen = attempt.request !== undefined
  const error = sending.error || reading.error
  const blocked = disabled || sending.busy

  const act = (action: AlertAction) =>
    sending.run(async () => {
      await attempt.send(action, (request) => source.alertAction(accountId, request))
      await closeCalendarReminderNotification(target)
      setDone(doneText(action))
      onUpdated?.()
    }, 'The reminder change could not be confirmed.')
  const begin = (choice: { kind: 'dismiss' } | { kind: 'snooze'; minutes: number }) => {
    const { revision } = options!
    act({ id, uid, recurrenceId, alertId, timeZone, revision, operationId: randomUuid(), ...choice })
  }
  const reload = () => {
    sending.setError('')
    reading.retry()
  }
  const content = () => {
    if (done) return <StatusLine>{done}</StatusLine>
    if (!options) return !error && <StatusLine busy>Checking reminder...</StatusLine>
    if (!options.active) return <p>This reminder was dismissed, removed, or is no longer due.</p>
    if (error && !isOpen) return null
    if (!options.canChange) return <p>This calendar does not allow changing your reminders.</p>
    return (
      <>
        <p>Dismiss or snooze this reminder without changing the event or task.</p>
        <fieldset disabled={blocked || isOpen}>
          <button type="button" className="button" onClick={() => begin({ kind: 'dismiss' })}>
            Dismiss reminder
          </button>
          <label>
            Snooze for
            <select
              aria-label="Snooze duration"
              value={minutes}
              onChange={({ target }) => setMinutes(Number(target.value))}
            >
              {SNOOZE_MINUTES.map((length) => (
                <option key={length} value={length}>
                  {minutesText(length)}
                </option>
              ))}
            </select>
          </label>
          <button type="button" className="primary" onClick={() => begin({ kind: 'snooze', minutes })}>
            Snooze reminder
          </button>
        </fieldset>
      </>
    )
  }
  return (
    <section className="card reminder-alert" aria-label="This reminder">
      <h3>This reminder</h3>
      {content()}
      {sending.busy && <StatusLine busy>Saving reminder...</StatusLine>}
      {error && !done && (
        <Alert
          retryLabel={isOpen ? 'Retry reminder action' : 'Reload reminder'}
          disabled={blocked}
          onRetry={() => (attempt.request ? act(attempt.request) : reload())}
        >
          {error}
        </Alert>
      )}
    </section>
  )
}

function doneText(action: AlertAction): string {
  return action.kind === 'snooze'
    ? `Reminder snoozed for ${minutesText(action.minutes)}.`
    : 'Reminder dismissed for this account.'
}

function minutesText(minutes: number): string {
  return minutes === 1 ? '1 minute' : `${minutes} minutes`
}
