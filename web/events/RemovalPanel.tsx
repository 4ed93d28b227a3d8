/*
 * Reads the stored series and the invitation as soon as the panel appears, and keeps the remove
 * button disabled until that read succeeds. The id, uid and revision from the read go into the
 * later delete command, so a removal can't start without them. Two helpers at the end decide from
 * the event's timing and the invitation whether an answer is still expected, which controls the
 * decline checkbox. After a successful delete, the calendar is notified before the parent; after a
 * failure, an alert offers to read the event again.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { EventScope, EventSummary, ReminderView } from '../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { eventTiming } from '../lib/event-timing.ts'
import { Alert } from '../ui/Alert.tsx'
import { Confirmation } from '../ui/Confirmation.tsx'
import { CheckField, Field } from '../ui/Field.tsx'
import { useLatestRequest } from '../ui/use-latest-request.ts'
import { useAwaitedTask } from '../ui/use-task.ts'
import { notifyCalendarChanged } from './calendar-changed.ts'

interface RemovalPanelProps {
  source: CalendarSource
  account: string
  event: EventSummary
  /** The time zone that determines whether the event is over. */
  zone: string
  /** The label of the button that opened this panel. */
  label: string
  onBusy(busy: boolean): void
  onCancel(): void
  onRemoved(): void
}

/** The stored event, which is needed to remove it. */
interface StoredEvent {
  /**
   * Read for the whole series, even when only one occurrence will be removed.
   */
  view: ReminderView
  /** Whether the organizer expects the user to attend. */
  isExpected: boolean
}

/**
 * Removes an event by another organizer from the user's calendar. The organizer is only notified if the user wants
 * that.
 */
export function RemovalPanel({ source, account, event, zone, label, onBusy, onCancel, onRemoved }: RemovalPanelProps) {
  const {
    data: storedEvent,
    error: loadError,
    run: read,
    retry,
  } = useLatestRequest<StoredEvent>('The event could not be read.')
  const removalTask = useAwaitedTask(onBusy)
  // A recurring event without a recurrence ID stands for its series, so the scope isn't asked.
  const isOccurrence = event.recurring && event.recurrenceId !== null
  const [scope, setScope] = useState<EventScope>(isOccurrence ? 'occurrence' : 'series')
  const [isDeclining, setIsDeclining] = useState(false)
  // As an effect event, this sees the current props without being a dependency of the effect
  // below. A new `event` object from the parent therefore doesn't cause another read.
  const load = useEffectEvent(async (signal: AbortSignal) => {
    // Both requests start before either is awaited, so they overlap.
    const view = source.reminders(account, event, 'series', signal)
    const invitation = source.invitation(account, event, 'series', signal)
    return { view: await view, isExpected: !isOver(event, zone) && isAccepted(await invitation) }
  })
  useEffect(() => {
    read((signal) => load(signal))
  }, [read])

  // Only the occurrence is known to be cancelled. If the user switches to the series, declining is
  // possible again.
  const isCanceled = scope === 'occurrence' && event.status === 'cancelled'
  const canDecline = storedEvent?.isExpected === true && !isCanceled
  const remove = () => {
    if (!storedEvent) return
    const { id, uid, revision } = storedEvent.view
    // For a series this is false, and spreading false adds no properties to the command.
    const occurrence = scope === 'occurrence' && {
      selectionId: event.id,
      recurrenceId: event.recurrenceId ?? undefined,
    }
    removalTask.run(async () => {
      // `isDeclining` stays true when the checkbox disappears, so `canDecline` is tested again. If
      // the user ticks it for the series and then switches to a cancelled occurrence, this is
      // false and nobody is notified.
      const notifyParticipants = canDecline && isDeclining
      await source.save(account, { kind: 'delete', id, uid, revision, scope, ...occurrence, notifyParticipants })
      notifyCalendarChanged()
      onRemoved()
    }, 'The event could not be removed.')
  }
  // The removal error is cleared first, because it would otherwise hide the result of the new read
  // and keep the remove button disabled.
  const reload = () => {
    removalTask.setError('')
    retry()
  }
  const error = removalTask.error || loadError
  return (
    <>
      <Confirmation label={label} question="Remove this event? The organizer still has it, and may send it again.">
        {isOccurrence && (
          <Field label="Remove">
            <select
              aria-label="Removal scope"
              value={scope}
              disabled={removalTask.busy}
              onChange={({ target }) => setScope(target.value as EventScope)}
            >
              <option value="occurrence">Only this occurrence</option>
              <option value="series">Entire series</option>
            </select>
          </Field>
        )}
        {canDecline && (
          <CheckField
            label="Tell the organizer that you decline"
            disabled={removalTask.busy}
            checked={isDeclining}
            onChange={({ target }) => setIsDeclining(target.checked)}
          />
        )}
        <button type="button" disabled={removalTask.busy} onClick={onCancel}>
          Keep in calendar
        </button>
        <button
          type="button"
          className="danger"
          aria-busy={removalTask.busy}
          disabled={!storedEvent || error !== '' || removalTask.busy}
          onClick={remove}
        >
          {removalTask.busy
            ? 'Removing...'
            : canDecline && isDeclining
              ? 'Decline and remove'
              : 'Remove without replying'}
        </button>
      </Confirmation>
      {error && (
        <Alert retryLabel="Reload event" disabled={removalTask.busy} onRetry={reload}>
          {error}
        </Alert>
      )}
    </>
  )
}

type Invitation = Awaited<ReturnType<CalendarSource['invitation']>>

/**
 * One accepted participant is enough; an empty list gives false.
 */
function isAccepted(invitation: Invitation): boolean {
  return (
    invitation.available && invitation.canRespond && invitation.participants.some(({ status }) => status === 'accepted')
  )
}

function isOver(event: EventSummary, zone: string): boolean {
  // Without a timing, the end is undefined and the event doesn't count as over.
  const end = eventTiming(event, zone)?.end
  const now = Temporal.Now.plainDateTimeISO(zone)
  // A recurring event is never over here, even if this occurrence has passed. The end itself
  // counts as over: an event until 15:00 is over at 15:00, but not at 14:59.
  return !event.recurring && end !== undefined && Temporal.PlainDateTime.compare(end, now) <= 0
}
