/*
 * Asks the calendar source, guest by guest, whether each address is free in the event's time
 * window, and lists the answers. A check fills a map from address to result, and every list row
 * reads its status and details from that map. Failures become results with the status "unknown",
 * so one guest's error doesn't end the check for the others.
 */
import { useState } from 'react'
import type { AvailabilityResult, BusyPeriod } from '../../../shared/calendar/calendar.ts'
import { isUsableAddress } from '../../../shared/mail/mail-address.ts'
import { calendarForDates } from '../../lib/calendar-dates.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { timeZoneName } from '../../lib/local-date-time.ts'
import { useTask } from '../../ui/use-task.ts'
import { availabilityWindow } from './availability-window.ts'
import type { EditorProps } from './editor-props.ts'
import { type EventForm, guestAddresses } from './event-form.ts'
import './availability-panel.css'

interface AvailabilityPanelProps extends Pick<EditorProps, 'source' | 'account' | 'zone'> {
  fields: EventForm
}

/**
 * `error` carries the panel's own message, while `reason` comes with the answer of the source.
 */
type Result = AvailabilityResult & { error?: string }

/**
 * The `Record` type makes the compiler demand a label for every possible reason.
 */
const AVAILABILITY_REASON_LABELS: Record<NonNullable<AvailabilityResult['reason']>, string> = {
  notShared: 'Not shared with you',
  permissionUnknown: 'Sharing permission unavailable',
  notFound: 'Not found in this directory',
  rateLimited: 'Server limit reached. Try later.',
  rangeTooLarge: 'This range exceeds the server limit',
}
const STATUS_TEXTS = {
  free: 'Free for this time',
  busy: 'Busy during this time',
  unknown: 'Availability unknown',
}

/** Checks whether the guests are free. The results apply only to this time and these guests, so use both as the key. */
export function AvailabilityPanel({ source, account, fields, zone }: AvailabilityPanelProps) {
  // Keyed by address. An address without an entry has not been checked yet.
  const [results, setResults] = useState<Record<string, Result>>({})
  const { busy, run, cancel } = useTask()
  const window = availabilityWindow(fields, zone)
  const addresses = guestAddresses(fields)

  // Doesn't throw for a failed request but returns an unknown result, so the loop in `check` can
  // go on to the next guest.
  const checkGuest = async (email: string, signal: AbortSignal): Promise<Result> => {
    // The button is disabled in this case too. Past this line, the window has a start and an end.
    if (window.error !== undefined) return unknownResult(window.error)
    if (!isUsableAddress(email)) return unknownResult('Enter a valid email address')
    const { utcStart, utcEnd } = window
    try {
      return await source.availability(account, { email, utcStart, utcEnd }, signal)
    } catch (error) {
      return unknownResult(errorMessage(error, 'Could not check. Try again.'))
    }
  }
  const check = () =>
    run(async (signal) => {
      setResults({})
      // The guests are checked one after the other, and each answer shows as soon as it arrives.
      for (const email of addresses) {
        const result = await checkGuest(email, signal)
        // `checkGuest` also turns the error of an aborted request into a result. Without this
        // line, stopping a check could show that as a failure for the guest.
        if (signal.aborted) return
        setResults((previous) => ({ ...previous, [email]: result }))
        // Further requests would meet the same limit. If the second of three guests gets this
        // answer, the first two keep their results and the third goes back to "Not checked".
        if (result.reason === 'rateLimited') return
      }
    }, '')
  return (
    <section className="card availability-panel" aria-label="Attendee availability">
      <header>
        <h3>Availability</h3>
        {busy && (
          <button type="button" className="link" onClick={cancel}>
            Stop checking
          </button>
        )}
        <button
          type="button"
          disabled={busy || window.error !== undefined || addresses.length === 0}
          aria-busy={busy}
          // As in EditableRows.
          onMouseDown={(event) => event.preventDefault()}
          onClick={check}
        >
          {Object.keys(results).length > 0 ? 'Check again' : 'Check availability'}
        </button>
      </header>
      <p className="note">
        {window.error ??
          `Checks this time only, in ${timeZoneName(window.zone)}. Recurring dates are not checked. Existing appointments, including this event, may count as busy.`}
      </p>
      <ul>
        {addresses.map((address) => (
          <li key={address}>
            <span>{address}</span>
            <Status result={results[address]} busy={busy} />
            {window.error === undefined && <Details result={results[address]} zone={window.zone} />}
          </li>
        ))}
      </ul>
    </section>
  )
}

const unknownResult = (error: string): Result => ({ status: 'unknown', periods: [], error })

/**
 * Without a result, the text depends on `busy`: guests still in the queue are waiting, and outside
 * a check they are simply not checked.
 */
function Status({ result, busy }: { result?: Result; busy: boolean }) {
  // Otherwise, screen readers would say "Not checked" after each letter of an address.
  const live = result || busy ? undefined : 'off'
  return (
    <span role="status" aria-live={live} data-status={result?.status}>
      {result ? STATUS_TEXTS[result.status] : busy ? 'Waiting to check' : 'Not checked'}
    </span>
  )
}

function Details({ result, zone }: { result?: Result; zone: string }) {
  if (!result) return null
  const { status, error, reason, periods } = result
  if (status === 'unknown') {
    // The panel's own message comes first, then the label for the reason, then the general text
    // below.
    const reasonText = error ?? (reason && AVAILABILITY_REASON_LABELS[reason])
    return <small>{reasonText ?? 'Availability is not available.'}</small>
  }
  // A free guest usually has no periods, so an empty list shows no details at all.
  if (periods.length === 0) return null
  return (
    <details>
      <summary>{`${periods.length} busy ${periods.length === 1 ? 'period' : 'periods'}`}</summary>
      {periods.map((period) => (
        <small key={period.utcStart + period.utcEnd}>{periodText(period, zone)}</small>
      ))}
    </details>
  )
}

function periodText({ utcStart, utcEnd, status }: BusyPeriod, timeZone: string): string {
  const format: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' }
  // The explicit time zone keeps the periods in the zone named in the panel's note, whatever zone
  // the browser uses. For example, 05:00 UTC reads as 14:00 in Asia/Tokyo, written in the
  // browser's own locale.
  const [from, until] = [utcStart, utcEnd].map((time) =>
    new Date(time).toLocaleString(undefined, { ...format, calendar: calendarForDates(), timeZone }),
  )
  return `${from} to ${until}${status === 'tentative' ? ' (tentative)' : ''}`
}
