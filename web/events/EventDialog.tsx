import { useEffect, useState } from 'react'
import type { CalendarItem, EventDetail, EventSummary } from '../../shared/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { emailOf } from '../lib/calendar-address.ts'
import { formatLongDate } from '../lib/calendar-dates.ts'
import { eventTiming } from '../lib/event-timing.ts'
import { descriptionAsText } from '../safe-html/description-text.ts'
import { Alert } from '../ui/Alert.tsx'
import { Dialog } from '../ui/Dialog.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useLatestRequest } from '../ui/use-latest-request.ts'
import { InvitationResponsePanel } from './InvitationResponsePanel.tsx'
import './event-dialog.css'

interface EventDialogProps {
  source: CalendarSource
  account: string
  event: EventSummary
  /** For their names. */
  calendars: CalendarItem[]
  /** On whose clock its times are told. */
  zone: string
  onClose(): void
}

/** Everything about one event, to read. */
export function EventDialog({ source, account, event, calendars, zone, onClose }: EventDialogProps) {
  const { answer: detail, error, run, retry } = useLatestRequest<EventDetail>('Event details could not load.')
  const { id, uid, recurrenceId } = event
  useEffect(() => {
    run((signal) => source.event(account, { id, uid, recurrenceId }, signal))
  }, [source, account, id, uid, recurrenceId, run])
  const [responding, setResponding] = useState(false)
  const shown = detail ?? event
  const writable = source.writable && !source.accounts.some(({ id, readOnly }) => id === account && readOnly)
  return (
    <Dialog
      className="event-dialog"
      title={
        <>
          <small className="dialog-area">EVENT DETAILS</small>
          {shown.title}
        </>
      }
      closeLabel="Close event"
      busy={responding}
      onClose={onClose}
      footer={
        <button type="button" disabled={responding} onClick={onClose}>
          Done
        </button>
      }
    >
      <Badges event={shown} />
      <Facts event={shown} calendars={calendars} zone={zone} reminder={detail?.reminderSummary.label} />
      {writable && (
        <InvitationResponsePanel
          source={source}
          account={account}
          event={event}
          onBusy={setResponding}
          onUpdated={retry}
        />
      )}
      {error && <Alert onRetry={retry}>{error}</Alert>}
      {detail && <Details detail={detail} />}
      {!detail && !error && <StatusLine busy>Loading event details...</StatusLine>}
    </Dialog>
  )
}

function Badges({ event }: { event: EventSummary }) {
  const badges = [
    event.showWithoutTime && 'All day',
    event.recurring && 'Repeating event',
    event.status === 'cancelled' && 'Cancelled',
    event.isDraft && 'Draft',
    event.privacy === 'private' && 'Private',
  ].filter(Boolean)
  return badges.length > 0 && <p className="event-badges">{badges.join(' · ')}</p>
}

interface FactsProps extends Pick<EventDialogProps, 'event' | 'calendars' | 'zone'> {
  reminder?: string
}

function Facts({ event, calendars, zone, reminder }: FactsProps) {
  const timing = eventTiming(event, zone)
  const facts = [
    ['Starts', timeText(timing?.start, event)],
    [event.showWithoutTime ? 'Ends before' : 'Ends', timeText(timing?.end, event)],
    ['Time zone', zoneText(event, zone)],
    ['Calendar', event.calendarIds.map((id) => calendars.find((one) => one.id === id)?.name ?? 'Calendar').join(', ')],
    ...(reminder ? [['Reminder', reminder]] : []),
  ]
  return (
    <dl className="event-facts">
      {facts.map(([name, value]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  )
}

function timeText(time: Temporal.PlainDateTime | undefined, { showWithoutTime }: EventSummary): string {
  if (!time) return 'Time unavailable'
  const date = formatLongDate(time.toPlainDate().toString())
  return showWithoutTime ? date : `${date} · ${time.toLocaleString(undefined, { hour: 'numeric', minute: '2-digit' })}`
}

function zoneText({ showWithoutTime, timeZone }: EventSummary, zone: string): string {
  if (showWithoutTime) return 'All-day dates stay fixed'
  if (!timeZone) return `${zone} · Floating local time`
  return timeZone === zone ? zone : `${zone} · Original: ${timeZone}`
}

function Details({ detail }: { detail: EventDetail }) {
  const { locations, participants } = detail
  return (
    <>
      <p className="event-description">
        {descriptionAsText(detail.description, detail.descriptionContentType) || 'No description.'}
      </p>
      {detail.descriptionTruncated && <small>This description was shortened for display.</small>}
      {locations.length > 0 && (
        <section>
          <h3>Location</h3>
          {locations.map(({ name, description }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they only change all together
            <p key={index} className="event-description">
              {[name, description].filter(Boolean).join('\n')}
            </p>
          ))}
          {detail.locationsTruncated && <small>Additional locations are not shown.</small>}
        </section>
      )}
      {participants.length > 0 && (
        <section>
          <h3>People</h3>
          <ul className="event-people">
            {participants.map((participant) => (
              <Participant key={`${participant.address}:${participant.name}`} {...participant} />
            ))}
          </ul>
          {detail.participantsTruncated && <small>Additional participants are not shown.</small>}
        </section>
      )}
    </>
  )
}

function Participant({ name, address, status, organizer }: EventDetail['participants'][number]) {
  const email = emailOf(address)
  return (
    <li>
      <strong>{name || email}</strong> {name && email}
      <small>{[organizer && 'Organizer', status].filter(Boolean).join(' · ')}</small>
    </li>
  )
}
