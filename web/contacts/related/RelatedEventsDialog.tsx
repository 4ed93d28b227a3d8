/*
 * Finds the upcoming events of a contact in a chosen calendar account and shows them in the shared
 * related dialog. The range is fixed on opening, and the paged list calls the page function below
 * for the first and each later batch. The states returned with one page are kept in a ref and sent
 * along with the next request. Opening an event goes through the workspace command, together with
 * the chosen calendar account.
 */
import { useRef, useState } from 'react'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import type { ContactSummary, RelatedEventsPage } from '../../../shared/contacts/contacts.ts'
import { calendarForDates } from '../../lib/calendar-dates.ts'
import { timeZoneName } from '../../lib/local-date-time.ts'
import { useStore } from '../../lib/use-store.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { usePagedList } from '../../workspace/use-paged-list.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { useContactAccount } from '../use-contacts.ts'
import { RelatedDialog } from './RelatedDialog.tsx'

interface RelatedEventsDialogProps {
  contact: ContactSummary
  onClose(): void
}

const ERROR_MESSAGES = { first: 'Related events could not load.', more: 'Related events could not load.' }
const TEXTS = {
  loading: 'Loading related events...',
  none: 'No related events found in the next 30 days.',
  noneYet: 'No matches in this batch. Continue checking events.',
  more: 'Check more events',
}
/**
 * The text for an empty result spells out the 30 separately, so both must change together.
 */
const DAYS = 30

/** Lists the events of the next 30 days in which a contact participates. */
export function RelatedEventsDialog({ contact, onClose }: RelatedEventsDialogProps) {
  const { source, accountId } = useContactAccount()
  const { relatedEvents } = source
  const openEvent = useStore(useWorkspace().commands, (commands) => commands.openEvent)
  const [calendarAccountId, setCalendarAccountId] = useState(relatedEvents?.accounts[0]?.id ?? '')
  // The function itself is passed, so it runs once on opening. Pages and refreshes keep the same
  // range even if midnight UTC passes meanwhile.
  const [range] = useState(nextDays)
  // A ref, because its value matters to the next request and not to rendering.
  const lastPage = useRef<RelatedEventsPage>(null)
  // The name combines contact account, contact and calendar account, so another calendar account
  // gives the list another name.
  const list = usePagedList<EventSummary, RelatedEventsPage>(
    {
      name: JSON.stringify([accountId, contact.id, calendarAccountId]),
      async page({ position }, signal) {
        // A source without related events ends up as an ordinary loading error of the list.
        if (!relatedEvents) throw new Error(ERROR_MESSAGES.first)
        // Later pages are only valid for the same calendars and email addresses.
        const { queryState, contactState } = (position ? lastPage.current : undefined) ?? {}
        // On the first page both states are undefined, which starts a new query.
        const query = { ...range, position, queryState, contactState }
        // Assigned only after the request succeeds, so a retry after a failed page sends the same
        // states as before.
        lastPage.current = await relatedEvents.page(accountId, contact.id, calendarAccountId, query, signal)
        return lastPage.current
      },
    },
    ERROR_MESSAGES,
  )
  const introduction = (
    <>
      <AccountSelect
        label="Calendar account"
        accounts={relatedEvents?.accounts ?? []}
        value={calendarAccountId}
        onChange={setCalendarAccountId}
      />
      <p>
        Next {DAYS} days (UTC date range). Event times use the listed time zone. Includes events already in progress.
      </p>
    </>
  )
  return (
    <RelatedDialog
      title="Related events"
      contact={contact}
      introduction={introduction}
      list={list}
      texts={TEXTS}
      onOpen={(event) => openEvent?.(calendarAccountId, event)}
      onClose={onClose}
    >
      {(event) => (
        <>
          <strong dir="auto">{event.title}</strong>
          <small>{formatEventTime(event)}</small>
          <small dir="auto">{event.location || (event.recurring ? 'Repeating event' : 'Open event details')}</small>
        </>
      )}
    </RelatedDialog>
  )
}

/**
 * Counts from the start of the current UTC day, so events from earlier today are covered. At 15:30
 * UTC on 10 May, the range runs from 10 May 00:00:00 to 9 June 00:00:00. The cut to 19 characters
 * removes the milliseconds and the "Z", since the zone is given separately.
 */
function nextDays(): { after: string; before: string; timeZone: string } {
  const today = new Date().setUTCHours(0, 0, 0, 0)
  const text = (time: number) => new Date(time).toISOString().slice(0, 19)
  return { after: text(today), before: text(today + DAYS * 86_400_000), timeZone: 'UTC' }
}

/** The time in the event's own time zone, not that of the user. */
function formatEventTime({ start, showWithoutTime, timeZone }: EventSummary): string {
  // Reading the local time as UTC and formatting it as UTC leaves the clock time unchanged: a
  // start at 09:00 shows as 9 o'clock wherever the user is. The zone is only named next to it.
  const time = new Date(`${start}Z`)
  const timeStyle = showWithoutTime ? undefined : 'short'
  // A start that cannot be parsed is shown as it came.
  const date = Number.isNaN(time.valueOf())
    ? start
    : time.toLocaleString(undefined, { dateStyle: 'medium', timeStyle, timeZone: 'UTC', calendar: calendarForDates() })
  return `${date} · ${showWithoutTime ? 'All day' : timeZone ? timeZoneName(timeZone) : 'Floating time'}`
}
