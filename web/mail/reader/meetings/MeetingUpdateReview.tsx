/*
 * Lets the user compare a stored event with an organizer's newer request, and apply the request
 * without sending a reply. The review starts folded and loads its preview only when opened. The
 * preview lists targets with a before and an after version, which Changes, Target and Version
 * render from the outside in. Applying sends back the id and revision of each target, so the
 * change refers to the state that was reviewed. On success the review folds and passes a note up
 * to the card, whose reload brings a new item and version.
 */
import { useEffect } from 'react'
import type { EventSummary } from '../../../../shared/calendar/calendar.ts'
import type { MailCalendarItem, MeetingUpdatePreview } from '../../../../shared/calendar/calendar-mail.ts'
import { dateOf, formatLongDate } from '../../../lib/calendar-dates.ts'
import { Alert } from '../../../ui/Alert.tsx'
import { StatusLine } from '../../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../../ui/use-latest-request.ts'
import { MeetingTime } from './MeetingTime.tsx'
import { useCalendarChange, useMeetingContext } from './meeting-context.ts'
import { useDisclosure } from './use-disclosure.ts'

/**
 * Labels for the property names in a target's changes. Names that are missing here share the label
 * "Other meeting details", so a new property still shows up as a change.
 */
const JSCALENDAR_CHANGE_LABELS: Record<string, string> = {
  title: 'Title',
  start: 'Start',
  duration: 'Duration',
  timeZone: 'Time zone',
  showWithoutTime: 'All-day timing',
  description: 'Description',
  descriptionContentType: 'Description formatting',
  locations: 'Location',
  virtualLocations: 'Online meeting',
  links: 'Links and attachments',
  recurrenceRule: 'Repeat pattern',
  recurrenceOverrides: 'Changed occurrences',
  excludedRecurrenceRules: 'Excluded dates',
  status: 'Meeting status',
  participants: 'Participants and responses',
  locale: 'Language',
  priority: 'Priority',
  relatedTo: 'Related entries',
}

interface MeetingUpdateReviewProps {
  item: MailCalendarItem
  /** Whether no button is highlighted, because the message may be forged. */
  isNeutral: boolean
  /** Changes when the stored event was changed elsewhere. */
  version: number
  /** Called with the text to show on the card. */
  onUpdated(note: string): void
}

/** Shows what an organizer has changed, and updates the event. */
export function MeetingUpdateReview({ item, isNeutral, version, onUpdated }: MeetingUpdateReviewProps) {
  const { sourceRevision, match } = item
  const { messageId, meetings, account } = useMeetingContext()
  // The root ref is set on both the folded and the open element, so that the hook has an element
  // in either state.
  const { root, open, setOpen } = useDisclosure<HTMLDivElement>()
  const request = useLatestRequest<MeetingUpdatePreview>('The meeting update could not load.')
  const update = useCalendarChange()

  const { run: load } = request
  const { setError } = update
  // biome-ignore lint/correctness/useExhaustiveDependencies: the preview is loaded again when the event changes
  useEffect(() => {
    // Saves a request for each card whose review stays folded. As open is a dependency, opening
    // the review again loads a fresh preview.
    if (!open) return
    const selection = { messageId, partId: '', sourceRevision }
    // An error from an earlier attempt to update says nothing about the preview that loads now.
    setError('')
    load((signal) => meetings.calendarMailUpdatePreview(account, selection, signal))
  }, [open, setError, load, meetings, account, messageId, sourceRevision, version])

  // The button is also plain when the user can still respond, since the card then shows the
  // response panel above it.
  if (!open) {
    return (
      <div ref={root} className="meeting-folded">
        <button
          type="button"
          className={isNeutral || match?.canRespond ? 'button' : 'primary'}
          onClick={() => setOpen(true)}
        >
          Review calendar update
        </button>
      </div>
    )
  }
  // A failed update keeps the preview, so the same targets can be sent again with "Retry update".
  // A failed preview hides the update button and leaves the reload.
  const error = update.error || request.error
  // Don't show an old preview, as the event may have changed since.
  const preview = request.busy || request.error ? undefined : request.data
  const applyUpdate = async () => {
    if (!preview) return
    const selection = { messageId, partId: '', sourceRevision }
    // The revision ties each target to the version on screen. Sending only the id would lose which
    // state the user agreed to.
    const targets = preview.targets.map(({ id, revision }) => ({ id, revision }))
    const updated = await update.run(
      () => meetings.updateCalendarMail(account, selection, targets),
      'The update could not be verified. Retry to check what was saved.',
    )
    // After a failure the review stays open, so that the error and the retry button remain
    // visible.
    if (!updated) return
    // Folds the review as well as reporting the update, because onUpdated increments the version,
    // and an open review would load another preview for it.
    setOpen(false)
    onUpdated('Calendar updated. Your reminders were kept. No reply was sent.')
  }
  // The update error takes precedence over the request error, so it has to be cleared for the
  // outcome of the new request to show.
  const reload = () => {
    setError('')
    request.retry()
  }
  // When the preview says that nothing differs, the update button is left out and the last button
  // reads "Close review" instead of "Keep current event".
  return (
    <div ref={root} className="meeting-step">
      {!preview && !error && <StatusLine busy>Checking the current meeting...</StatusLine>}
      {preview && <Changes preview={preview} />}
      {error && <Alert>{error}</Alert>}
      <div className="button-row">
        {preview && !preview.unchanged && (
          <button
            type="button"
            className={isNeutral ? 'button' : 'primary'}
            aria-busy={update.busy}
            disabled={update.busy}
            onClick={applyUpdate}
          >
            {update.busy ? 'Updating...' : error ? 'Retry update' : 'Update without replying'}
          </button>
        )}
        {error && (
          <button type="button" disabled={update.busy} onClick={reload}>
            Reload update
          </button>
        )}
        <button type="button" disabled={update.busy} onClick={() => setOpen(false)}>
          {preview?.unchanged ? 'Close review' : 'Keep current event'}
        </button>
      </div>
    </div>
  )
}

/**
 * The wording follows the number of targets: one gives "your calendar", two or more give "these
 * calendar entries".
 */
function Changes({ preview: { unchanged, targets } }: { preview: MeetingUpdatePreview }) {
  if (unchanged) return <p role="status">Your calendar already matches this request.</p>
  return (
    <>
      <p>
        Review the organizer’s changes before updating {targets.length > 1 ? 'these calendar entries' : 'your calendar'}
        . Your calendars and personal reminders will stay. No reply will be sent.
      </p>
      {targets.map((target) => (
        <Target key={target.id} target={target} />
      ))}
    </>
  )
}

/**
 * A recurrence id marks a target that is a single date of a series, which is stated above the
 * comparison so that the user doesn't expect the whole series to change.
 */
function Target({ target }: { target: MeetingUpdatePreview['targets'][number] }) {
  const { recurrenceId, before, after, unchanged, changes, responseRequested } = target
  // Several changes can get the same label, so the Set below removes repeats: title, color and
  // keywords become "Title, Other meeting details". An empty list on a target that isn't unchanged
  // reads "Meeting revision".
  const names = changes.map((change) => JSCALENDAR_CHANGE_LABELS[change] ?? 'Other meeting details')
  return (
    <div className="meeting-change">
      {recurrenceId && <p className="meeting-kind">THIS OCCURRENCE ONLY, {formatLongDate(dateOf(recurrenceId))}</p>}
      <Version label="Current calendar entry" badge="CURRENT" event={before} />
      <Version label="Updated calendar entry" badge="UPDATED" event={after} />
      <p>{unchanged ? 'Already updated' : `Changes: ${[...new Set(names)].join(', ') || 'Meeting revision'}`}</p>
      {responseRequested && (
        <p className="note">This request asks participants to respond. You can respond separately after updating.</p>
      )}
    </div>
  )
}

/**
 * Both versions use the same layout so that they can be compared line by line. The label is for
 * screen readers, the badge for the eye.
 */
function Version({ label, badge, event }: { label: string; badge: string; event: EventSummary }) {
  return (
    <section aria-label={label}>
      <small>{badge}</small>
      <strong dir="auto">{event.title}</strong>
      <span>
        <MeetingTime event={event} />
      </span>
      <span dir="auto">{event.location || 'No location'}</span>
    </section>
  )
}
