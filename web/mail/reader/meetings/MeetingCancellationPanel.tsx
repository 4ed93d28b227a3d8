/*
 * Lets the user remove calendar entries that an organizer has cancelled, in two steps. An effect
 * loads a preview of the affected entries, and its scope selects the wording of the button, the
 * question and the result. The first click only opens a confirmation that lists the targets; the
 * second sends those same targets back with the message's source revision. A change of message,
 * account, revision or version loads a new preview and closes the confirmation. Once the entries
 * are gone, the panel shows only a status text and tells its parent through onRemoved.
 */
import { useEffect, useState } from 'react'
import type { CancellationPreview, MailCalendarItem } from '../../../../shared/calendar/calendar-mail.ts'
import { Alert } from '../../../ui/Alert.tsx'
import { Confirmation } from '../../../ui/Confirmation.tsx'
import { StatusLine } from '../../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../../ui/use-latest-request.ts'
import { MeetingTime } from './MeetingTime.tsx'
import { useCalendarChange, useMeetingContext } from './meeting-context.ts'

/**
 * Each scope needs a full set of texts, so a new scope doesn't compile until it is described here.
 * The confirmation appends "No reply will be sent." to the question, so the questions leave that
 * out.
 */
const TEXTS: Record<CancellationPreview['scope'], { label: string; question: string; confirm: string; done: string }> =
  {
    future: {
      label: 'Remove future occurrences',
      question: 'Remove this and future occurrences? Earlier dates and their changes will stay.',
      confirm: 'Remove this and future occurrences',
      done: 'This and future occurrences were removed. Earlier dates are unchanged. No reply was sent.',
    },
    occurrence: {
      label: 'Remove cancelled occurrence',
      question: 'Remove only this occurrence? Other dates in the series will stay.',
      confirm: 'Remove this occurrence',
      done: 'This occurrence was removed. Other dates are unchanged. No reply was sent.',
    },
    series: {
      label: 'Remove cancelled event',
      question: 'Remove this cancelled event from all its calendars in this account?',
      confirm: 'Remove cancelled event',
      done: 'The cancelled event was removed from this account’s calendars. No reply was sent.',
    },
  }

interface MeetingCancellationPanelProps {
  item: MailCalendarItem
  /** Whether no button is highlighted, because the message may be forged. */
  isNeutral: boolean
  /** Changes when the stored event was changed elsewhere. */
  version: number
  /** Called when all canceled entries are gone. */
  onRemoved(): void
}

/** Shows which entries an organizer has canceled, and removes them. */
export function MeetingCancellationPanel({ item, isNeutral, version, onRemoved }: MeetingCancellationPanelProps) {
  const { sourceRevision } = item
  const { messageId, meetings, account } = useMeetingContext()
  const request = useLatestRequest<CancellationPreview>('The cancellation could not be checked.')
  const removal = useCalendarChange()
  const [asking, setAsking] = useState(false)
  // The result text of a removal made here. It is never cleared, so it stays while the panel is
  // mounted, even if a later version loads another preview.
  const [done, setDone] = useState('')

  const { run: load } = request
  const { setError } = removal
  // biome-ignore lint/correctness/useExhaustiveDependencies: the preview is loaded again when the event changes
  useEffect(() => {
    // The effect and remove() build the selection from the same props, so the removal names the
    // message and revision that the preview was made for.
    const selection = { messageId, partId: '', sourceRevision }
    // Agreement to the old list must not carry over to a new one, so the user has to ask and
    // confirm again.
    setAsking(false)
    setError('')
    load((signal) => meetings.calendarMailCancellation(account, selection, signal))
  }, [setError, load, meetings, account, messageId, sourceRevision, version])

  // Don't show an old preview, as the entries may have changed since.
  const preview = request.busy || request.error ? undefined : request.data
  // False while a preview is loading or has failed, because preview is undefined then.
  const isRemoved = preview?.alreadyRemoved === true
  // Covers entries that were already gone when the preview came. MeetingActions passes a new
  // onRemoved with each render, so this may run repeatedly, and the callback has to tolerate that.
  // Setting its flag to true again changes nothing.
  useEffect(() => {
    if (isRemoved) onRemoved()
  }, [isRemoved, onRemoved])

  // The text of a removal made here comes first, because a preview loaded afterwards may report
  // the entries as already removed and would replace it with the general text.
  if (done || isRemoved) {
    return (
      <p role="status" className="meeting-step">
        {done || 'This cancelled event or occurrence is no longer in this calendar account.'}
      </p>
    )
  }
  // A failed removal keeps the preview, so the confirmation stays and its button becomes "Retry
  // removal". A failed preview leaves only the alert.
  const error = removal.error || request.error
  const remove = () => {
    if (!preview) return
    const selection = { messageId, partId: '', sourceRevision }
    // Drops the event, which is needed only for the list on screen, and sends the remaining fields
    // of each target as the preview gave them.
    const targets = preview.targets.map(({ event: _, ...target }) => target)
    removal.run(async () => {
      // If this call fails, neither the result text nor onRemoved is reached, and the confirmation
      // stays open for a retry.
      const { unchanged } = await meetings.cancelCalendarMail(account, selection, targets)
      setDone(unchanged ? 'The cancelled entries are already removed. No reply was sent.' : TEXTS[preview.scope].done)
      onRemoved()
    }, 'Removal could not be verified. Retry to check the remaining entries.')
  }
  const reload = () => {
    // Closes the confirmation first, as the reloaded preview may have other targets or another
    // scope.
    setAsking(false)
    setError('')
    request.retry()
  }
  return (
    <>
      {!preview && !error && <StatusLine busy>Checking cancelled entries...</StatusLine>}
      {preview && !asking && (
        <button type="button" className={isNeutral ? 'button' : 'danger'} onClick={() => setAsking(true)}>
          {TEXTS[preview.scope].label}
        </button>
      )}
      {preview && asking && (
        <Confirmation
          label={TEXTS[preview.scope].label}
          question={`${TEXTS[preview.scope].question} No reply will be sent.`}
        >
          <Targets preview={preview} />
          <button type="button" disabled={removal.busy} onClick={() => setAsking(false)}>
            Keep in calendar
          </button>
          <button
            type="button"
            className={isNeutral ? 'button' : 'danger'}
            aria-busy={removal.busy}
            disabled={removal.busy}
            onClick={remove}
          >
            {removal.busy ? 'Removing...' : error ? 'Retry removal' : TEXTS[preview.scope].confirm}
          </button>
        </Confirmation>
      )}
      {error && (
        <Alert retryLabel="Reload cancellation" disabled={removal.busy} onRetry={reload}>
          {error}
        </Alert>
      )}
    </>
  )
}

/**
 * The "future" scope adds "From" before the time, because the event shown is where the removal
 * begins. The other scopes show the time alone.
 */
function Targets({ preview: { scope, targets } }: { preview: CancellationPreview }) {
  return (
    <ul>
      {targets.map(({ id, event }) => (
        <li key={id}>
          <strong dir="auto">{event.title}</strong> {scope === 'future' && 'From '}
          <MeetingTime event={event} />
        </li>
      ))}
    </ul>
  )
}
