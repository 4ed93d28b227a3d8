import { useEffect, useState } from 'react'
import type { CancellationPreview, MailCalendarItem } from '../../../../shared/calendar/calendar-mail.ts'
import { Alert } from '../../../ui/Alert.tsx'
import { Confirmation } from '../../../ui/Confirmation.tsx'
import { StatusLine } from '../../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../../ui/use-latest-request.ts'
import { MeetingTime } from './MeetingTime.tsx'
import { useCalendarChange, useMeetingPlace } from './meeting-place.ts'

const WORDS: Record<CancellationPreview['scope'], { ask: string; question: string; confirm: string; done: string }> = {
  future: {
    ask: 'Remove future occurrences',
    question: 'Remove this and future occurrences? Earlier dates and their changes will stay.',
    confirm: 'Remove this and future occurrences',
    done: 'This and future occurrences were removed. Earlier dates are unchanged. No reply was sent.',
  },
  occurrence: {
    ask: 'Remove cancelled occurrence',
    question: 'Remove only this occurrence? Other dates in the series will stay.',
    confirm: 'Remove this occurrence',
    done: 'This occurrence was removed. Other dates are unchanged. No reply was sent.',
  },
  series: {
    ask: 'Remove cancelled event',
    question: 'Remove this cancelled event from all its calendars in this account?',
    confirm: 'Remove cancelled event',
    done: 'The cancelled event was removed from this account’s calendars. No reply was sent.',
  },
}

interface MeetingCancellationPanelProps {
  item: MailCalendarItem
  /** No button is suggested. */
  isPlain: boolean
  /** Another one when the stored event was changed outside this panel. */
  version: number
  /** Nothing of what was cancelled is left. */
  onRemoved(): void
}

/** Removes what an organizer has cancelled, after showing what that is. */
export function MeetingCancellationPanel({ item, isPlain, version, onRemoved }: MeetingCancellationPanelProps) {
  const { sourceRevision } = item
  const { messageId, meetings, account } = useMeetingPlace()
  const reading = useLatestRequest<CancellationPreview>('The cancellation could not be checked.')
  const removing = useCalendarChange()
  const [asking, setAsking] = useState(false)
  const [done, setDone] = useState('')

  const { run: read } = reading
  const { setError } = removing
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the event is a reason to read again
  useEffect(() => {
    const selection = { messageId, partId: '', sourceRevision }
    setAsking(false)
    setError('')
    read((signal) => meetings.calendarMailCancellation(account, selection, signal))
  }, [setError, read, meetings, account, messageId, sourceRevision, version])

  // What was read before may have changed since.
  const preview = reading.busy || reading.error ? undefined : reading.data
  const gone = preview?.alreadyRemoved === true
  useEffect(() => {
    if (gone) onRemoved()
  }, [gone, onRemoved])

  if (done || gone) {
    return (
      <p role="status" className="meeting-step">
        {done || 'This cancelled event or occurrence is no longer in this calendar account.'}
      </p>
    )
  }
  const error = removing.error || reading.error
  const remove = () => {
    if (!preview) return
    const selection = { messageId, partId: '', sourceRevision }
    const targets = preview.targets.map(({ event: _, ...target }) => target)
    removing.run(async () => {
      const { unchanged } = await meetings.cancelCalendarMail(account, selection, targets)
      setDone(unchanged ? 'The cancelled entries are already removed. No reply was sent.' : WORDS[preview.scope].done)
      onRemoved()
    }, 'Removal could not be verified. Retry to check the remaining entries.')
  }
  const reload = () => {
    setAsking(false)
    setError('')
    reading.retry()
  }
  return (
    <>
      {!preview && !error && <StatusLine busy>Checking cancelled entries...</StatusLine>}
      {preview && !asking && (
        <button type="button" className={isPlain ? 'button' : 'danger'} onClick={() => setAsking(true)}>
          {WORDS[preview.scope].ask}
        </button>
      )}
      {preview && asking && (
        <Confirmation
          label={WORDS[preview.scope].ask}
          question={`${WORDS[preview.scope].question} No reply will be sent.`}
        >
          <Targets preview={preview} />
          <button type="button" disabled={removing.busy} onClick={() => setAsking(false)}>
            Keep in calendar
          </button>
          <button
            type="button"
            className={isPlain ? 'button' : 'danger'}
            aria-busy={removing.busy}
            disabled={removing.busy}
            onClick={remove}
          >
            {removing.busy ? 'Removing...' : error ? 'Retry removal' : WORDS[preview.scope].confirm}
          </button>
        </Confirmation>
      )}
      {error && (
        <Alert retryLabel="Reload cancellation" disabled={removing.busy} onRetry={reload}>
          {error}
        </Alert>
      )}
    </>
  )
}

function Targets({ preview: { scope, targets } }: { preview: CancellationPreview }) {
  return (
    <ul>
      {targets.map(({ id, event }) => (
        <li key={id}>
          <strong>{event.title}</strong> {scope === 'future' && 'From '}
          <MeetingTime event={event} />
        </li>
      ))}
    </ul>
  )
}
