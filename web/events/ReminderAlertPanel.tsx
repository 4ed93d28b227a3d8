/*
 * Shows whether an opened reminder is still active and lets the user dismiss or snooze it. The
 * current options are loaded first, and their revision goes into each new action. If the outcome
 * of an action stays unknown, its request is kept, the controls are locked and only the same
 * request can be repeated; after other errors the reminder has to be loaded again. Success closes
 * the notification, replaces the controls with a message and informs the parent.
 */
import { useEffect, useState } from 'react'
import type { AlertAction, AlertActionResult, AlertOptions } from '../../shared/calendar/reminders.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { type CalendarReminderNotice, closeCalendarReminderNotification } from '../api/reminder-notices.ts'
import { hasErrorCode, UnconfirmedWrite } from '../api/unconfirmed-write.ts'
import { randomUuid } from '../lib/random-id.ts'
import { Alert } from '../ui/Alert.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useLatestRequest } from '../ui/use-latest-request.ts'
import { useAwaitedTask } from '../ui/use-task.ts'
import './reminder-alert-panel.css'

interface ReminderAlertPanelProps {
  source: CalendarSource
  /** The reminder that the user has opened. */
  target: CalendarReminderNotice
  /** For events that have no time zone. */
  zone: string
  /**
   * Changes when the event was changed elsewhere. The reminder is loaded again, because a change of the old version
   * would be rejected.
   */
  version?: number | object
  /**
   * Set by the parent while another change is running. It blocks the buttons, including the one
   * for retrying.
   */
  disabled?: boolean
  onBusy(busy: boolean): void
  /** Called after the reminder was dismissed or snoozed. */
  onUpdated?(): void
}

/**
 * Has to contain the initial value of `minutes`, which is 5, so that the selection has a matching
 * option.
 */
const SNOOZE_MINUTES = [1, 5, 10, 15, 30, 60]
/**
 * With these codes the action was refused, so its outcome is known and repeating the same request
 * wouldn't help.
 */
const REJECTIONS = ['ALERT_CHANGED', 'ALERT_PERMISSION', 'ALERT_REJECTED', 'EVENT_CHANGED', 'CALENDAR_READ_ONLY']

/** Lets the user dismiss or snooze a reminder after opening its event or task. */
export function ReminderAlertPanel(props: ReminderAlertPanelProps) {
  const { source, target, zone, version, disabled = false, onBusy, onUpdated } = props
  const { accountId, id, uid, recurrenceId, alertId } = target
  const reading = useLatestRequest<AlertOptions>('Reminder controls could not load.')
  const sending = useAwaitedTask(onBusy)
  // Created once and kept for as long as the panel is mounted, because it holds the pending
  // request between renders. It isn't React state itself; the state changes of `sending` cause the
  // renders that read it again.
  const [write] = useState(() => new UnconfirmedWrite<AlertAction, AlertActionResult>(hasErrorCode(REJECTIONS)))
  const [minutes, setMinutes] = useState(5)
  const [doneMessage, setDoneMessage] = useState('')

  const { run: read, data: options } = reading
  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads after changes elsewhere
  useEffect(() => {
    read((signal) => source.alertOptions(accountId, { id, uid, recurrenceId, alertId, timeZone: zone }, signal))
  }, [read, source, accountId, id, uid, recurrenceId, alertId, zone, version])

  // As long as this is true, no new action can be started, because the previous one may have taken
  // effect.
  const isUnconfirmed = write.request !== undefined
  const error = sending.error || reading.error
  const isBlocked = disabled || sending.busy

  // Used for new actions and for retries. The notification is closed and the message set only
  // after the write has succeeded.
  const sendAction = (action: AlertAction) =>
    sending.run(async () => {
      await write.send(action, (request) => source.alertAction(accountId, request))
      await closeCalendarReminderNotification(target)
      setDoneMessage(doneText(action))
      onUpdated?.()
    }, 'The reminder change could not be confirmed.')
  // Starts a new action with a new `operationId`. A retry doesn't come through here: it sends the
  // stored request, which still has its old id.
  const startAction = (choice: { kind: 'dismiss' } | { kind: 'snooze'; minutes: number }) => {
    // The buttons that call this are rendered only when the options are loaded, so they can't be
    // undefined here.
    const { revision } = options!
    sendAction({ id, uid, recurrenceId, alertId, timeZone: zone, revision, operationId: randomUuid(), ...choice })
  }
  // Both errors are shown in the same place, so the one of sending has to be cleared separately.
  const reload = () => {
    sending.setError('')
    reading.retry()
  }
  // The order of the checks matters. The message comes first, because after a dismissal the
  // reloaded options may say that the reminder is inactive. An error hides the controls and leaves
  // only the button for reloading, but with an unconfirmed action they stay visible, locked.
  const content = () => {
    if (doneMessage) return <StatusLine>{doneMessage}</StatusLine>
    if (!options) return !error && <StatusLine busy>Checking reminder...</StatusLine>
    if (!options.active) return <p>This reminder was dismissed, removed, or is no longer due.</p>
    if (error && !isUnconfirmed) return null
    if (!options.canChange) return <p>This calendar does not allow changing your reminders.</p>
    return (
      <>
        <p>Dismiss or snooze this reminder without changing the event or task.</p>
        <fieldset disabled={isBlocked || isUnconfirmed}>
          <button type="button" className="button" onClick={() => startAction({ kind: 'dismiss' })}>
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
          <button type="button" className="primary" onClick={() => startAction({ kind: 'snooze', minutes })}>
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
      {error && !doneMessage && (
        <Alert
          retryLabel={isUnconfirmed ? 'Retry reminder action' : 'Reload reminder'}
          disabled={isBlocked}
          onRetry={() => (write.request ? sendAction(write.request) : reload())}
        >
          {error}
        </Alert>
      )}
    </section>
  )
}

/**
 * Uses the action that was sent, not the current selection, so the message states the duration
 * that was saved.
 */
function doneText(action: AlertAction): string {
  return action.kind === 'snooze'
    ? `Reminder snoozed for ${minutesText(action.minutes)}.`
    : 'Reminder dismissed for this account.'
}

/**
 * Shared by the options and the message: 1 gives "1 minute", 5 gives "5 minutes".
 */
function minutesText(minutes: number): string {
  return minutes === 1 ? '1 minute' : `${minutes} minutes`
}
