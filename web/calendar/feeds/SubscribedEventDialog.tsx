/*
 * Shows the details of one subscribed event in a dialog that offers no editing. `factsOf` turns
 * the event into rows of label and value, and the name, description and stale notice come from the
 * `subscription` object that the event carries.
 */
import { FactList, formatEventTime } from '../../events/EventFacts.tsx'
import { eventTiming } from '../../lib/event-timing.ts'
import { timeZoneName } from '../../lib/local-date-time.ts'
import { descriptionAsText } from '../../safe-html/description-text.ts'
import { linkifyText } from '../../safe-html/linkify-text.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import type { SubscribedEvent } from '../virtual-calendars.ts'
import '../../events/event-dialog.css'

interface SubscribedEventDialogProps {
  event: SubscribedEvent
  /** The time zone in which its times are shown. */
  zone: string
  onClose(): void
}

/** Shows an event of a subscribed calendar. */
export function SubscribedEventDialog({ event, zone, onClose }: SubscribedEventDialogProps) {
  const { title, subscription } = event
  return (
    <Dialog
      className="event-dialog"
      area="SUBSCRIBED CALENDAR"
      title={title}
      closeLabel="Close subscribed event"
      onClose={onClose}
      footer={
        <button type="button" onClick={onClose}>
          Done
        </button>
      }
    >
      <p>{subscription.name} · Read-only</p>
      <FactList facts={factsOf(event, zone)} />
      {subscription.stale && <StatusLine>The last refresh failed. This is the last saved version.</StatusLine>}
      {subscription.description && (
        <p className="event-description" dir="auto">
          {linkifyText({ text: descriptionAsText(subscription.description, 'text/plain') })}
        </p>
      )}
      <p className="note">Changes come from the calendar's publisher.</p>
    </Dialog>
  )
}

/** An all-day event ends when the next day begins, so its end is shown as "Ends before". */
function factsOf(event: SubscribedEvent, zone: string): string[][] {
  // A list of no or one row, so that it can be spread into each result below without leaving an
  // empty location.
  const place = event.location ? [['Location', event.location]] : []
  const timing = eventTiming(event, zone)
  // Without usable times, the dialog still opens and shows the location, if there is one.
  if (!timing) return place
  const start = formatEventTime(timing.start, event)
  const end = formatEventTime(timing.end, event)
  // An event that starts on May 6 and lasts one day has May 7 as its end, hence the wording. There
  // is no time zone row, since whole days are shown without a time.
  if (timing.allDay) return [['Date', `${start} · All day`], ['Ends before', end], ...place]
  // Underscores are replaced for reading, so a name like "America/New_York" appears as
  // "America/New York".
  return [['Starts', start], ['Ends', end], ['Time zone', timeZoneName(zone).replaceAll('_', ' ')], ...place]
}
