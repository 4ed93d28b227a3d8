/*
 * Lists the birthdays of one year in a dialog, with its own account selection. It owns a
 * `BirthdayList` that is separate from the calendar's, so it works while birthdays are disabled
 * there, and changing the account here doesn't affect the saved settings. Opening an account fills
 * the list page by page. The year only decides which occurrences are computed from the contacts
 * loaded so far, so stepping through years sends no requests.
 */
import { useEffect, useState } from 'react'
import {
  type BirthdayOccurrence,
  birthdayOccurrences,
  type ContactBirthday,
} from '../../../shared/contacts/birthdays.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { initialAccount } from '../../api/initial-account.ts'
import { formatLongDate } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { BirthdayList } from './birthday-list.ts'
import { ageText, incompleteText } from './birthday-texts.ts'
import './birthdays.css'

interface BirthdaysDialogProps {
  contacts: ContactsSource
  initialYear: number
  onClose(): void
}

/**
 * The range of a year ends at January 1 of the next one. For 9998 that is 9999-01-01, the last
 * that fits a four-digit year.
 */
const LAST_YEAR = 9998

/** Lists the birthdays of a year, even if the calendar doesn't show them. */
export function BirthdaysDialog({ contacts, initialYear, onClose }: BirthdaysDialogProps) {
  // Empty if there is no contacts account. Then nothing is loaded and an alert is shown instead.
  const [accountId, setAccountId] = useState(initialAccount(contacts)?.id ?? '')
  const [year, setYear] = useState(initialYear)
  // Created in an initializer so that the same list, with its loaded pages, is kept across
  // renders.
  const [list] = useState(() => new BirthdayList('Refresh birthdays.'))
  const { pages, busy, error } = useStore(list, (state) => state)
  // `open` returns the function that cancels loading and clears the list. React calls it when the
  // account changes or the dialog closes, so birthdays of the previous account don't remain under
  // the new one.
  useEffect(() => (accountId ? list.open(contacts, accountId) : undefined), [list, contacts, accountId])

  // False before the first page too, because `pages?.nextPosition` is then undefined, not null.
  const isComplete = pages?.nextPosition === null
  const occurrences = occurrencesIn(year, pages?.items ?? [])
  return (
    <Dialog
      area="FROM YOUR CONTACTS"
      title="Birthdays"
      closeLabel="Close birthdays"
      onClose={onClose}
      footer={
        <>
          <small className="aside">{pages && checkedText(pages)}</small>
          <button type="button" onClick={onClose}>
            Done
          </button>
        </>
      }
    >
      <p>Dates from subscribed address books. Edit a contact to change their birthday.</p>
      <AccountSelect label="Contacts account" accounts={contacts.accounts} value={accountId} onChange={setAccountId} />
      <div role="group" aria-label="Birthday year" className="birthday-year">
        <IconButton
          name="chevron-left"
          label="Previous birthday year"
          disabled={year <= 1}
          onClick={() => setYear(year - 1)}
        />
        <strong aria-live="polite">{year}</strong>
        <IconButton
          name="chevron-right"
          label="Next birthday year"
          disabled={year >= LAST_YEAR}
          onClick={() => setYear(year + 1)}
        />
      </div>
      {!accountId && <Alert>Birthdays are unavailable for this account.</Alert>}
      {error && (
        <Alert retryLabel="Refresh birthdays" onRetry={list.refresh}>
          {error}
        </Alert>
      )}
      {pages && pages.incomplete > 0 && <StatusLine>{incompleteText(pages.incomplete)} to appear here.</StatusLine>}
      <ul className="birthdays">
        {occurrences.map((occurrence) => (
          <Birthday key={occurrence.id} accountId={accountId} occurrence={occurrence} onClose={onClose} />
        ))}
      </ul>
      {pages && !busy && !error && occurrences.length === 0 && (
        <p>{isComplete ? 'No birthdays for this year.' : 'No birthdays in the contacts loaded so far.'}</p>
      )}
      {busy && <StatusLine busy>Loading contact birthdays...</StatusLine>}
      {pages && !isComplete && !error && (
        <button type="button" disabled={busy} onClick={list.loadMore}>
          Load more contacts
        </button>
      )}
      <p className="note">
        February 29 appears in leap years only. Birth years are shown only when saved in the contact.
      </p>
    </Dialog>
  )
}

interface BirthdayProps {
  accountId: string
  occurrence: BirthdayOccurrence
  onClose(): void
}

/**
 * One row of the list. The name is a button only while the workspace offers `openContact`,
 * otherwise plain text.
 */
function Birthday({ accountId, occurrence, onClose }: BirthdayProps) {
  const openContact = useStore(useWorkspace().commands, (offered) => offered.openContact)
  const { date, name, contactId, uid, dateType } = occurrence
  // Closes the dialog first, so that this `onClose` can't dismiss what `openContact` shows.
  const open = () => {
    onClose()
    openContact?.(accountId, contactId, uid)
  }
  return (
    <li>
      <time dateTime={date}>{formatLongDate(date, { month: 'short', day: 'numeric' })}</time>
      {openContact ? (
        <button type="button" className="link" onClick={open}>
          {name}
        </button>
      ) : (
        <span>{name}</span>
      )}
      <small>
        {ageText(occurrence) || 'Birthday'}
        {dateType === 'timestamp' && ' · Stored UTC date'}
      </small>
    </li>
  )
}

/**
 * Computes the occurrences between January 1 of the year and January 1 of the next. Years are
 * padded to four digits, as ISO dates need: 33 gives 0033-01-01 and 0034-01-01.
 */
function occurrencesIn(year: number, items: ContactBirthday[]): BirthdayOccurrence[] {
  const [first, next] = [year, year + 1].map((value) => `${String(value).padStart(4, '0')}-01-01`) as [string, string]
  return birthdayOccurrences(items, first, next)
}

/**
 * `total` is null if the number of contacts is unknown. Then only the checked ones are counted.
 */
function checkedText({ scanned, total }: { scanned: number; total: number | null }): string {
  return total === null ? `${scanned} contacts checked` : `${scanned} of ${total} contacts checked`
}
