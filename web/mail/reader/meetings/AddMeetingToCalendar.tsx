/*
 * Offers to put a meeting from a message into a calendar and renders one step at a time: response
 * buttons or a plain offer, a calendar picker, and a confirmation. Responding adds the meeting to
 * the default calendar straight away, while the picker adds it to the chosen calendar without a
 * reply. Both ways share one change task, and so its busy state and error. The picker's calendars
 * load in a separate request each time it opens. The parent receives the text for its card once a
 * way has succeeded.
 */
import { useEffect, useState } from 'react'
import type { CalendarItem, EventSummary } from '../../../../shared/calendar/calendar.ts'
import type {
  InvitationStatus,
  MailCalendarItem,
  MailEventAddResult,
} from '../../../../shared/calendar/calendar-mail.ts'
import { defaultCalendarId, isCalendarWritable } from '../../../events/calendar-rights.ts'
import { ResponseButtons } from '../../../events/InvitationResponsePanel.tsx'
import { Alert } from '../../../ui/Alert.tsx'
import { Field } from '../../../ui/Field.tsx'
import { NamedOptions } from '../../../ui/NamedOptions.tsx'
import { StatusLine } from '../../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../../ui/use-latest-request.ts'
import { useCalendarChange, useMeetingContext } from './meeting-context.ts'
import { respondToAdded } from './respond-to-added.ts'
import { useDisclosure } from './use-disclosure.ts'

interface AddMeetingToCalendarProps {
  item: MailCalendarItem
  /** Whether no button is highlighted, because the message may be forged. */
  isNeutral: boolean
  onOpen(event: EventSummary): void
  /** Called with the text to show on the card. */
  onAdded(note: string): void
}

/** Adds a meeting from a message to a calendar, with or without a response to the organizer. */
export function AddMeetingToCalendar({ item, isNeutral, onOpen, onAdded }: AddMeetingToCalendarProps) {
  const { messageId, meetings, calendar, account } = useMeetingContext()
  // `root` is attached to the wrapper of each step before the confirmation, so the hook has the
  // element that is currently rendered.
  const { root, open, setOpen } = useDisclosure<HTMLDivElement>()
  const { data, busy: loading, error: loadError, run, retry } = useLatestRequest<CalendarItem[]>(NOT_LOADED)
  const [selectedId, setSelectedId] = useState('')
  const adding = useCalendarChange()
  // Set just by the picker. A response reports its outcome through `onAdded` alone.
  const [result, setResult] = useState<MailEventAddResult>()

  // Taken out of `adding` so that the effect depends on this function and not on the whole task
  // object.
  const { setError } = adding
  useEffect(() => {
    if (!open) return
    // An error from a failed response would otherwise appear in the picker, as both use the same
    // task.
    setError('')
    // Filtering within the request means that an empty result stands for "no writable calendar",
    // which the message below relies on.
    run(async (signal) => (await calendar.calendars(account, signal)).filter(isCalendarWritable))
  }, [open, setError, run, calendar, account])

  const calendars = data ?? []
  // Derived on each render instead of being stored, so it follows the loaded list. `selectedId`
  // stays empty until the user picks a calendar.
  const calendarId = defaultCalendarId(calendars, selectedId)
  const add = () => {
    if (!calendarId) return
    // The revision goes along with the request, so the server is told which state of the message's
    // meeting is meant.
    const { sourceRevision } = item
    const action = { messageId, partId: '', sourceRevision, calendarId }
    adding.run(async () => {
      const added = await meetings.addCalendarMail(account, action)
      setResult(added)
      onAdded(outcome(added))
    }, 'The event could not be added.')
  }

  /**
   * Adds the meeting to the default calendar and sends the response. To use another calendar, the user adds it first
   * and responds afterwards.
   */
  const respond = (status: InvitationStatus) =>
    adding.run(async () => {
      // The calendars are requested here because the picker, which loads them otherwise, may never
      // have been opened. The empty ID leaves out any earlier choice in the picker. This
      // `calendarId` hides the outer one.
      const calendarId = defaultCalendarId(await calendar.calendars(account), '')
      if (!calendarId) throw new Error(NO_CALENDAR)
      const action = { messageId, partId: '', sourceRevision: item.sourceRevision, calendarId }
      // Adding has to come first, as the response is given to the event that it returns. If adding
      // fails, no response is sent.
      const { event } = await meetings.addCalendarMail(account, action)
      onAdded(await respondToAdded(calendar, account, event, status))
    }, 'The event could not be added.')

  // Must be checked before `open`, which is still true after adding from the picker.
  if (result) {
    return (
      <div className="meeting-step">
        <p role="status">{outcome(result)}</p>
        <div className="button-row">
          <button type="button" onClick={() => onOpen(result.event)}>
            Open current calendar event
          </button>
        </div>
      </div>
    )
  }
  // Meetings that can be answered start with the response buttons; the rest fall through to the
  // plain offer below. Opening the picker skips both.
  if (!open && item.canAnswer) {
    return (
      <div ref={root} className="meeting-response">
        <ResponseButtons
          currentStatus="needs-action"
          isNeutral={isNeutral}
          disabled={adding.busy}
          onRespond={respond}
        />
        <button type="button" className="link" disabled={adding.busy} onClick={() => setOpen(true)}>
          Add without replying
        </button>
        <StatusLine busy={adding.busy}>{adding.busy && 'Sending your response...'}</StatusLine>
        {adding.error && <Alert>{adding.error}</Alert>}
      </div>
    )
  }
  if (!open) {
    return (
      <div ref={root} className="meeting-offer">
        <p className="note">This event is not in this calendar account.</p>
        <button type="button" className={isNeutral ? 'button' : 'primary'} onClick={() => setOpen(true)}>
          Add to calendar
        </button>
      </div>
    )
  }
  // While the calendars load, or after loading has failed, an empty list proves nothing. Before
  // the first result `data` is undefined, which doesn't count as empty either.
  const isMissing = data?.length === 0 && !loading && !loadError
  // The first one present is shown: a failed add hides a failed load, and both hide the missing
  // calendar.
  const error = adding.error || loadError || (isMissing && NO_CALENDAR)
  return (
    <div ref={root} className="meeting-step">
      <p>
        Save {item.event.recurring ? 'the repeating event' : 'this event'} without replying. Reminders start off; you
        can set them in Calendar.
      </p>
      <Field label="Destination calendar">
        <select
          value={calendarId ?? ''}
          disabled={loading || adding.busy || !calendarId}
          onChange={(event) => setSelectedId(event.target.value)}
        >
          <option value="" disabled>
            {loading ? 'Loading calendars...' : 'Choose calendar'}
          </option>
          <NamedOptions items={calendars} />
        </select>
      </Field>
      {error && <Alert>{error}</Alert>}
      <div className="button-row">
        <button
          type="button"
          className={isNeutral ? 'button' : 'primary'}
          aria-busy={adding.busy}
          disabled={loading || adding.busy || !calendarId}
          onClick={add}
        >
          {adding.busy ? 'Adding...' : 'Add without replying'}
        </button>
        {!loading && !calendarId && (
          <button type="button" onClick={retry}>
            Retry calendars
          </button>
        )}
        <button type="button" disabled={adding.busy} onClick={() => setOpen(false)}>
          Cancel
        </button>
      </div>
    </div>
  )
}

/**
 * The confirmation and the parent's card use the same text. It fits just the picker's way, since
 * it says that no reply was sent; a new event gives "Added to your calendar. No reply was sent."
 */
function outcome({ alreadyPresent }: MailEventAddResult): string {
  const text = alreadyPresent
    ? 'This event is already in your calendar. Existing details were kept.'
    : 'Added to your calendar.'
  return `${text} No reply was sent.`
}

/**
 * Declared below the component that uses them, which works because they are read when it renders,
 * after the module has been evaluated.
 */
const NOT_LOADED = 'Calendars could not load.'
const NO_CALENDAR = 'No writable calendars are available in this account.'
