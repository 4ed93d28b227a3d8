import { type ReactNode, useRef, useState } from 'react'
import type { EventSummary } from '../../../../shared/calendar/calendar.ts'
import type { MailCalendarItem } from '../../../../shared/calendar/calendar-mail.ts'
import { canWriteAccount } from '../../../events/calendar-rights.ts'
import { InvitationResponsePanel, ResponseBadge } from '../../../events/InvitationResponsePanel.tsx'
import { emailOf } from '../../../lib/calendar-address.ts'
import { eventTiming } from '../../../lib/event-timing.ts'
import { localTimeZone } from '../../../lib/local-date-time.ts'
import { descriptionAsText } from '../../../safe-html/description-text.ts'
import { linkifyText } from '../../../safe-html/linkify-text.tsx'
import { Icon, type IconName } from '../../../ui/Icon.tsx'
import { StatusLine } from '../../../ui/StatusLine.tsx'
import { useFocusNeighbor } from '../../../ui/use-focus-neighbor.ts'
import { useMail } from '../../use-mail.ts'
import { AddMeetingToCalendar } from './AddMeetingToCalendar.tsx'
import { MeetingCancellationPanel } from './MeetingCancellationPanel.tsx'
import { MeetingTime } from './MeetingTime.tsx'
import { MeetingUpdateReview } from './MeetingUpdateReview.tsx'
import { useMeetingPlace, useSenderDoubt } from './meeting-place.ts'

const KINDS: Record<string, string> = {
  request: 'Meeting invitation',
  cancel: 'Meeting cancelled',
  reply: 'Meeting response',
  publish: 'Calendar entry',
}

interface MeetingCardProps {
  item: MailCalendarItem
  /** Rises when the stored event was changed outside this card. */
  version: number
  onOpen(event: EventSummary): void
  /** The stored event says now what the message does. */
  onUpdated(): void
  /** The organizer was told whether the user comes. */
  onAnswered(): void
}

/** One entry of a calendar file: what it says, and what the calendar can do with it. */
export function MeetingCard({ item, version, onOpen, onUpdated, onAnswered }: MeetingCardProps) {
  const { event, method, organizer, locations, reason } = item
  const doubt = useSenderDoubt(item)
  const [note, setNote] = useState('')
  const card = useRef<HTMLElement>(null)
  useFocusNeighbor(card)
  const updated = (note: string) => {
    setNote(note)
    onUpdated()
  }
  /** "No reply was sent" may soon be wrong. */
  const forget = () => setNote('')
  const kind = method === 'request' ? 'Invitation' : 'Calendar entry'
  return (
    <article ref={card} className="meeting-card" data-method={method} aria-label={`${kind}: ${event.title}`}>
      <CalendarLeaf event={event} />
      <div className="meeting-facts">
        <p className="meeting-kind">
          {KINDS[method] ?? 'Calendar message'}
          {event.recurring && ' · Repeating'}
        </p>
        <h3>{event.title}</h3>
        <Fact icon="clock-3">
          <MeetingTime event={event} />
        </Fact>
        {locations.length > 0 && <Fact icon="map-pin">{linkifyText({ text: locations.join(' · ') })}</Fact>}
        {organizer && (
          <Fact icon="circle-user">
            Organizer <strong>{emailOf(organizer)}</strong>
          </Fact>
        )}
        {method === 'reply' && <Answers item={item} />}
      </div>
      <MeetingDetails item={item} />
      {doubt && <p className="meeting-doubt">{doubt}</p>}
      {reason && <p className="note">{reason}</p>}
      <StatusLine>{item.match && note}</StatusLine>
      <MeetingActions
        item={item}
        isDoubtful={doubt !== ''}
        version={version}
        onOpen={(stored) => {
          forget()
          onOpen(stored)
        }}
        onUpdated={updated}
        onAnswer={forget}
        onAnswered={onAnswered}
      />
    </article>
  )
}

/** The day as a leaf of a calendar, for the eye alone. */
function CalendarLeaf({ event }: { event: EventSummary }) {
  const { start } = eventTiming(event, localTimeZone()) ?? {}
  return (
    <div className="calendar-leaf" aria-hidden="true">
      {start ? (
        <>
          <span>{start.toLocaleString(undefined, { month: 'short' })}</span>
          <strong>{start.day}</strong>
        </>
      ) : (
        <Icon name="calendar-days" />
      )}
    </div>
  )
}

function Fact({ icon, children }: { icon: IconName; children: ReactNode }) {
  return (
    <p className="meeting-fact">
      <Icon name={icon} />
      <span>{children}</span>
    </p>
  )
}

/** Who has answered what: all that a response is about. */
function Answers({ item: { participants } }: { item: MailCalendarItem }) {
  const answered = participants.filter(({ status }) => status)
  return answered.map(({ name, address, status }) => (
    <Fact key={address} icon="users">
      {name || emailOf(address)} <ResponseBadge status={status} />
    </Fact>
  ))
}

function MeetingDetails({ item: { description, descriptionContentType, participants } }: { item: MailCalendarItem }) {
  const compose = useMail((mail) => mail.composeEmailLink)
  if (!description && participants.length === 0) return null
  const guests = participants.map(({ name, address }) => name || emailOf(address)).filter(Boolean)
  const text = descriptionAsText(description, descriptionContentType)
  return (
    <details className="meeting-details">
      <summary>Meeting details</summary>
      {text && <p className="meeting-description scroller">{linkifyText({ text, compose })}</p>}
      {guests.length > 0 && <Fact icon="users">{guests.join(', ')}</Fact>}
    </details>
  )
}

interface MeetingActionsProps extends Omit<MeetingCardProps, 'onUpdated'> {
  /** Nothing is suggested then. */
  isDoubtful: boolean
  /** Takes what the card says of it. */
  onUpdated(note: string): void
  /** An answer is on its way. */
  onAnswer(): void
}

function MeetingActions(props: MeetingActionsProps) {
  const { item, isDoubtful, version, onOpen, onUpdated, onAnswer, onAnswered } = props
  const { method, sourceRevision } = item
  const { calendar, account, onBusy } = useMeetingPlace()
  const [removed, setRemoved] = useState(false)
  const match = removed ? null : item.match
  const mayChange = sourceRevision !== '' && canWriteAccount(calendar, account)
  return (
    <>
      {match?.canRespond && canWriteAccount(calendar, account) && (
        <InvitationResponsePanel
          source={calendar}
          account={account}
          event={match.event}
          version={version}
          isNeutral={isDoubtful}
          onBusy={(busy) => {
            if (busy) onAnswer()
            onBusy(busy)
          }}
          onUpdated={onAnswered}
        />
      )}
      <div className="meeting-actions">
        {method === 'cancel' && mayChange && (
          <MeetingCancellationPanel
            item={item}
            isPlain={isDoubtful}
            version={version}
            onRemoved={() => setRemoved(true)}
          />
        )}
        {match && (
          <button type="button" onClick={() => onOpen(match.event)}>
            Open current calendar event
          </button>
        )}
        {match && !match.isCurrent && method === 'request' && mayChange && (
          <MeetingUpdateReview item={item} isPlain={isDoubtful} version={version} onUpdated={onUpdated} />
        )}
        {!match && method !== 'cancel' && (
          <Unknown item={item} isDoubtful={isDoubtful} mayChange={mayChange} onOpen={onOpen} onAdded={onUpdated} />
        )}
      </div>
    </>
  )
}

interface UnknownProps extends Pick<MeetingActionsProps, 'item' | 'isDoubtful' | 'onOpen'> {
  mayChange: boolean
  onAdded(note: string): void
}

/** For an entry that the calendar does not have. */
function Unknown({ item, isDoubtful, mayChange, onOpen, onAdded }: UnknownProps) {
  if (item.canAdd && mayChange)
    return <AddMeetingToCalendar item={item} isPlain={isDoubtful} onOpen={onOpen} onAdded={onAdded} />
  return (
    <p className="note">
      {item.task ? 'This file contains a calendar task.' : 'No matching event was found in this calendar account.'} The
      original file is available below.
    </p>
  )
}
