/*
 * Renders one calendar entry from a message: its date, place, organizer and details first, then
 * the actions that fit its method and the stored event. MeetingActions picks the panels from the
 * item's match, the rights on the account and whether the user is the organizer. After a change, a
 * panel passes a note up; the card keeps it and asks its parent to reload, and the new item and
 * version come back as props. The sender warning is both shown as text and passed down, so that no
 * button is highlighted for a doubtful message.
 */
import { Fragment, type ReactNode, useState } from 'react'
import type { EventSummary } from '../../../../shared/calendar/calendar.ts'
import type { MailCalendarItem } from '../../../../shared/calendar/calendar-mail.ts'
import { canWriteAccount } from '../../../events/calendar-rights.ts'
import { InvitationResponsePanel, ResponseBadge } from '../../../events/InvitationResponsePanel.tsx'
import { emailOf } from '../../../lib/calendar-address.ts'
import { formatLongDate } from '../../../lib/calendar-dates.ts'
import { eventTiming } from '../../../lib/event-timing.ts'
import { localTimeZone } from '../../../lib/local-date-time.ts'
import { descriptionAsText } from '../../../safe-html/description-text.ts'
import { linkifyText } from '../../../safe-html/linkify-text.tsx'
import { Icon, type IconName } from '../../../ui/Icon.tsx'
import { StatusLine } from '../../../ui/StatusLine.tsx'
import { useMail } from '../../use-mail.ts'
import { AddMeetingToCalendar } from './AddMeetingToCalendar.tsx'
import { MeetingCancellationPanel } from './MeetingCancellationPanel.tsx'
import { MeetingTime } from './MeetingTime.tsx'
import { MeetingUpdateReview } from './MeetingUpdateReview.tsx'
import { useMeetingContext, useSenderWarning } from './meeting-context.ts'
import { organizerLabel } from './organizer.ts'

/**
 * Headings by method. A method that has no entry here is shown as "Calendar message".
 */
const KINDS: Record<string, string> = {
  request: 'Meeting invitation',
  cancel: 'Meeting cancelled',
  reply: 'Meeting response',
  publish: 'Calendar entry',
}

interface MeetingCardProps {
  item: MailCalendarItem
  /** Incremented when the stored event was changed elsewhere. */
  version: number
  /**
   * MeetingActions passes the stored event here, not the copy in the message, which may be older
   * or newer.
   */
  onOpen(event: EventSummary): void
  /** Called when the stored event matches the message. */
  onUpdated(): void
  /** Called when a response was sent to the organizer. */
  onResponded(): void
}

/** Shows one entry of a calendar file, and the matching actions. */
export function MeetingCard({ item, version, onOpen, onUpdated, onResponded }: MeetingCardProps) {
  const { event, method, organizer, locations, reason } = item
  // An empty string means that there is no doubt. The comparison with '' below turns it into the
  // isDoubtful flag.
  const warning = useSenderWarning(item)
  // Kept in the card and not in the panel that caused it, because MeetingUpdateReview disappears
  // once the reloaded match is current. The note is shown only while the item has a match, so the
  // note for an added entry appears after the reload has found it.
  const [note, setNote] = useState('')
  // Sets the note and then asks the parent to reload. An empty note is valid: the response panel's
  // reload passes one, which clears the old text and still loads the item again.
  const updated = (note: string) => {
    setNote(note)
    onUpdated()
  }
  /** Clears the note, because "No reply was sent" may no longer be true. */
  const clearNote = () => setNote('')
  // Only the label for screen readers. A cancellation titled "Standup" is labelled "Calendar
  // entry: Standup", while the visible heading says "Meeting cancelled".
  const kind = method === 'request' ? 'Invitation' : 'Calendar entry'
  return (
    <article className="meeting-card" data-method={method} aria-label={`${kind}: ${event.title}`}>
      <CalendarPage event={event} />
      <div className="meeting-facts">
        <p className="meeting-kind">
          {KINDS[method] ?? 'Calendar message'}
          {event.recurring && ' · Repeating'}
        </p>
        <h3 dir="auto">{event.title}</h3>
        <Fact icon="clock-3">
          <MeetingTime event={event} />
        </Fact>
        {locations.length > 0 && (
          <Fact icon="map-pin">
            {locations.map((location, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they only change together
              <Fragment key={index}>
                {index > 0 && ' · '}
                <bdi>{linkifyText({ text: location })}</bdi>
              </Fragment>
            ))}
          </Fact>
        )}
        {organizer && (
          <Fact icon="circle-user">
            Organizer <strong>{organizerLabel(item)}</strong>
          </Fact>
        )}
        {method === 'reply' && <Responses item={item} />}
      </div>
      <MeetingDetails item={item} />
      {warning && <p className="meeting-doubt">{warning}</p>}
      {reason && <p className="note">{reason}</p>}
      <StatusLine>{item.match && note}</StatusLine>
      <MeetingActions
        item={item}
        isDoubtful={warning !== ''}
        version={version}
        onOpen={(stored) => {
          // The user can respond in the dialog that opens, after which an old "No reply was sent"
          // would be wrong.
          clearNote()
          onOpen(stored)
        }}
        onUpdated={updated}
        onRespond={clearNote}
        onResponded={onResponded}
      />
    </article>
  )
}

/** The day as a calendar page. Decorative, as the date is also in the text. */
function CalendarPage({ event }: { event: EventSummary }) {
  // Without a usable time, eventTiming gives nothing; the empty object then leaves start
  // undefined, and an icon takes the place of the month and day.
  const { start } = eventTiming(event, localTimeZone()) ?? {}
  return (
    <div className="calendar-leaf" aria-hidden="true">
      {start ? (
        <>
          <span>{formatLongDate(start.toPlainDate().toString(), { month: 'short' })}</span>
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

/** The participants and their responses. */
function Responses({ item: { participants } }: { item: MailCalendarItem }) {
  // Participants without a status have not answered, so a reply card leaves them out. They still
  // appear among the guests in the details.
  const responses = participants.filter(({ status }) => status)
  return responses.map(({ name, address, status }) => (
    <Fact key={address} icon="users">
      {name || emailOf(address)} <ResponseBadge status={status} />
    </Fact>
  ))
}

function MeetingDetails({ item: { description, descriptionContentType, participants } }: { item: MailCalendarItem }) {
  const compose = useMail((mail) => mail.composeEmailLink)
  // Leaves out the whole foldable section when it would have neither a description nor guests.
  if (!description && participants.length === 0) return null
  // Prefers the name, then the email address. Participants with neither would leave empty places
  // between the commas, so they are dropped.
  const guests = participants.map(({ name, address }) => name || emailOf(address)).filter(Boolean)
  const text = descriptionAsText(description, descriptionContentType)
  return (
    <details className="meeting-details">
      <summary>Meeting details</summary>
      {text && (
        <p className="meeting-description scroller" dir="auto">
          {linkifyText({ text, compose })}
        </p>
      )}
      {guests.length > 0 && <Fact icon="users">{guests.join(', ')}</Fact>}
    </details>
  )
}

/**
 * Replaces the card's onUpdated, which has no argument, by one that takes a note. The card's own
 * function sits between the two.
 */
interface MeetingActionsProps extends Omit<MeetingCardProps, 'onUpdated'> {
  /** Whether the message may come from somebody other than the organizer. No button is highlighted then. */
  isDoubtful: boolean
  /** Called with the text to show on the card. */
  onUpdated(note: string): void
  /** Called when a response is being sent. */
  onRespond(): void
}

/**
 * The blocks are independent, so several can show at once. For a request with an outdated match
 * that allows a response, a user who may change the account gets the response panel, the button to
 * open the event and the update review. A request without a match gets only MissingEntry.
 */
function MeetingActions(props: MeetingActionsProps) {
  const { item, isDoubtful, version, onOpen, onUpdated, onRespond, onResponded } = props
  const { method, sourceRevision } = item
  const { calendar, account, onBusy } = useMeetingContext()
  // Hides the stored event as soon as the cancellation panel reports the removal, because item
  // still holds the old match until the parent loads it again.
  const [removed, setRemoved] = useState(false)
  const match = removed ? null : item.match
  // Organizers find the messages to their guests in "Sent", and have nothing to update or remove there.
  const isOrganizer = item.match?.event.isOrigin === true
  // Adding, updating and removing need all three conditions. The source revision is sent along
  // with updates and removals to name what the user has seen, so without one they aren't offered.
  // Responding depends only on the match and the right to write.
  const mayChange = sourceRevision !== '' && !isOrganizer && canWriteAccount(calendar, account)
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
            // Clears the note only when a response starts, but passes both start and end to the
            // context, which locks the account in between.
            if (busy) onRespond()
            onBusy(busy)
          }}
          onUpdated={onResponded}
          onReload={() => onUpdated('')}
        />
      )}
      <div className="meeting-actions">
        {method === 'cancel' && mayChange && (
          <MeetingCancellationPanel
            item={item}
            isNeutral={isDoubtful}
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
          <MeetingUpdateReview item={item} isNeutral={isDoubtful} version={version} onUpdated={onUpdated} />
        )}
        {!match && method !== 'cancel' && (
          <MissingEntry item={item} isDoubtful={isDoubtful} mayChange={mayChange} onOpen={onOpen} onAdded={onUpdated} />
        )}
      </div>
    </>
  )
}

interface MissingEntryProps extends Pick<MeetingActionsProps, 'item' | 'isDoubtful' | 'onOpen'> {
  mayChange: boolean
  onAdded(note: string): void
}

/** Shown for an entry that isn't in the calendar. */
function MissingEntry({ item, isDoubtful, mayChange, onOpen, onAdded }: MissingEntryProps) {
  const { account } = useMeetingContext()
  // Both are needed: canAdd describes the entry, and mayChange the user's rights and role. If
  // either is missing, only a text is shown.
  if (item.canAdd && mayChange)
    return <AddMeetingToCalendar item={item} isNeutral={isDoubtful} onOpen={onOpen} onAdded={onAdded} />
  // The card already shows the reason, such as that there is another event with the same id.
  const unexplained = item.reason || !account ? '' : 'No matching event was found in this calendar account.'
  // A task is named first. Otherwise an entry with a reason, or without a chosen account, gets
  // just the sentence about the original file, because "No matching event" would repeat the reason
  // or claim a search that had no account.
  return (
    <p className="note">
      {item.task ? 'This file contains a calendar task.' : unexplained} The original file is available below.
    </p>
  )
}
