/*
 * Renders the text parts of an event as a fragment that the caller places in its own layout.
 * Description, locations and web pages go through `linkifyText`, and the description is first
 * converted to plain text according to its content type. Sections without entries are left out,
 * whereas an empty description is replaced by a short sentence. The `Truncated` flags of the event
 * add a note where a part is incomplete.
 */
import type { ReactNode } from 'react'
import type { EventDetail } from '../../shared/calendar/calendar.ts'
import { visibleLine } from '../../shared/lib/plain-text.ts'
import { emailOf } from '../lib/calendar-address.ts'
import { descriptionAsText } from '../safe-html/description-text.ts'
import { linkifyText } from '../safe-html/linkify-text.tsx'
import { RESPONSE_LABELS } from './response-labels.ts'

interface EventContentsProps {
  detail: EventDetail
  /** Shown between the locations and the participants. */
  children: ReactNode
}

/** The description, locations and participants of an event. */
export function EventContents({ detail, children }: EventContentsProps) {
  // The list of locations has a `description` of its own, which hides this one inside its
  // callback.
  const { description, descriptionContentType, locations, webPages, participants } = detail
  return (
    <>
      <p className="event-description" dir="auto">
        {linkifyText({ text: descriptionAsText(description, descriptionContentType) || 'No description.' })}
      </p>
      {detail.descriptionTruncated && <small>This description was shortened for display.</small>}
      {locations.length > 0 && (
        <section>
          <h3>Location</h3>
          {locations.map(({ name, description }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they only change together
            <p key={index} className="event-description" dir="auto">
              {linkifyText({ text: [name, description].filter(Boolean).join('\n') })}
            </p>
          ))}
          {detail.locationsTruncated && <small>Additional locations are not shown.</small>}
        </section>
      )}
      {webPages.length > 0 && (
        <section>
          <h3>Online</h3>
          {webPages.map(({ name, url }) => (
            <p key={url} className="event-description">
              {linkifyText({ text: [name, url].filter(Boolean).join('\n') })}
            </p>
          ))}
        </section>
      )}
      {children}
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

/**
 * Shows a name in bold with the email address after it. Without a visible name the address takes
 * the bold place, and if the name equals the address it isn't repeated: `Ann` gives both, an empty
 * name just the address.
 */
function Participant({ name, address, status, organizer }: EventDetail['participants'][number]) {
  // Used both as the fallback for the name and for the comparison with it, so it is computed once
  // from the participant's calendar address.
  const email = emailOf(address)
  return (
    <li>
      <strong>{visibleLine(name) || email}</strong> {name && name !== email && email}
      <small>{[organizer && 'Organizer', RESPONSE_LABELS[status] ?? status].filter(Boolean).join(' · ')}</small>
    </li>
  )
}
