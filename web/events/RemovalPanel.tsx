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
  /** On whose clock it is told whether the event is over. */
  timeZone: string
  /** What the button said that led here. */
  label: string
  onBusy(busy: boolean): void
  onCancel(): void
  onRemoved(): void
}

/** What a removal has to know of the event as it is stored. */
interface Stored {
  view: ReminderView
  /** The organizer counts on the user. */
  isExpected: boolean
}

/** Takes what somebody else organizes out of the user's own calendar. The organizer hears of it only when asked to. */
export function RemovalPanel({ source, account, event, timeZone, label, onBusy, onCancel, onRemoved }: RemovalPanelProps) {
  const { data: stored, error: unread, run: read, retry } = useLatestRequest<Stored>('The event could not be read.')
  const removing = useAwaitedTask(onBusy)
  const isDate = event.recurring && event.recurrenceId !== null
  const [scope, setScope] = useState<EventScope>(isDate && event.status !== 'cancelled' ? 'occurrence' : 'series')
  const [declines, setDeclines] = useState(false)
  const ask = useEffectEvent(async (signal: AbortSignal) => {
    const view = source.reminders(account, event, 'series', signal)
    const invitation = source.invitation(account, event, 'series', signal)
    return { view: await view, isExpected: !isOver(event, timeZone) && isAccepted(await invitation) }
  })
  useEffect(() => {
    read((signal) => ask(signal))
  }, [read])

  const mayDecline = stored?.isExpected === true
  const remove = () => {
    if (!stored) return
    const { id, uid, revision } = stored.view
    const date = scope === 'occurrence' && { selectionId: event.id, recurrenceId: event.recurrenceId ?? undefined }
    removing.run(async () => {
      const notifyParticipants = mayDecline && declines
      await source.save(account, { kind: 'delete', id, uid, revision, scope, ...date, notifyParticipants })
      notifyCalendarChanged()
      onRemoved()
    }, 'The event could not be removed.')
  }
  const reload = () => {
    removing.setError('')
    retry()
  }
  const error = removing.error || unread
  return (
    <>
      <Confirmation label={label} question="Remove this event? Its organizer keeps it, and may send it again.">
        {isDate && (
          <Field label="Remove">
            <select
              aria-label="Removal scope"
              value={scope}
              disabled={removing.busy}
              onChange={({ target }) => setScope(target.value as EventScope)}
            >
              <option value="occurrence">Only this occurrence</option>
              <option value="series">Entire series</option>
            </select>
          </Field>
        )}
        {mayDecline && (
          <CheckField
            label="Tell the organizer that you decline"
            disabled={removing.busy}
            checked={declines}
            onChange={({ target }) => setDeclines(target.checked)}
          />
        )}
        <button type="button" disabled={removing.busy} onClick={onCancel}>
          Keep in calendar
        </button>
        <button
          type="button"
          className="danger"
          aria-busy={removing.busy}
          disabled={!stored || error !== '' || removing.busy}
          onClick={remove}
        >
          {removing.busy ? 'Removing...' : mayDecline && declines ? 'Decline and remove' : 'Remove without replying'}
        </button>
      </Confirmation>
      {error && (
        <Alert retryLabel="Reload event" disabled={removing.busy} onRetry={reload}>
          {error}
        </Alert>
      )}
    </>
  )
}

type Invitation = Awaited<ReturnType<CalendarSource['invitation']>>

function isAccepted(invitation: Invitation): boolean {
  return (
    invitation.available && invitation.canRespond && invitation.participants.some(({ status }) => status === 'accepted')
  )
}

function isOver(event: EventSummary, zone: string): boolean {
  const end = eventTiming(event, zone)?.end
  const now = Temporal.Now.plainDateTimeISO(zone)
  return !event.recurring && end !== undefined && Temporal.PlainDateTime.compare(end, now) <= 0
}
