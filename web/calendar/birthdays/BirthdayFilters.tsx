/*
 * Lets the user turn on contact birthdays in the calendar, choose the contacts account and follow
 * the loading. Both fields write through `birthdays.update`, which saves the settings and reloads
 * the calendar. The status below them reads the separate store `birthdays.list`, which is filled
 * only while birthdays are enabled.
 */
import { useStore } from '../../lib/use-store.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { CheckField } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useCalendar } from '../use-calendar.ts'
import { incompleteText } from './birthday-texts.ts'

/** Settings for contact birthdays in the calendar. */
export function BirthdayFilters() {
  const { birthdays } = useCalendar()
  // `contacts` and `accountId` are getters derived from the account, not fields of the settings
  // state, so these selectors ignore their argument and read the store itself.
  const contacts = useStore(birthdays, () => birthdays.contacts)
  const enabled = useStore(birthdays, (state) => state.enabled)
  const accountId = useStore(birthdays, () => birthdays.accountId)
  if (!contacts) return null
  return (
    <>
      <CheckField
        label="Show contact birthdays"
        checked={enabled}
        onChange={({ target }) => birthdays.update({ enabled: target.checked })}
      />
      {enabled && (
        <>
          <AccountSelect
            label="Birthday contacts"
            ariaLabel="Birthday contacts account"
            accounts={contacts.accounts}
            value={accountId}
            onChange={(chosen) => birthdays.update({ chosen })}
          />
          <LoadStatus />
        </>
      )}
    </>
  )
}

/**
 * Reports the loading of the list. The busy line appears only before the first page, since later
 * pages add to birthdays that are already visible.
 */
function LoadStatus() {
  const { list } = useCalendar().birthdays
  const { pages, busy, error } = useStore(list, (state) => state)
  const hasMore = pages !== null && pages.nextPosition !== null
  return (
    <>
      {busy && !pages && <StatusLine busy>Loading birthdays...</StatusLine>}
      <StatusLine error={error} />
      {hasMore && (
        <>
          <StatusLine>Birthdays are incomplete. {pages.scanned} contacts checked.</StatusLine>
          <button type="button" className="button" disabled={busy} aria-busy={busy} onClick={list.loadMore}>
            Load more birthday contacts
          </button>
        </>
      )}
      {pages && pages.incomplete > 0 && <StatusLine>{incompleteText(pages.incomplete)}.</StatusLine>}
    </>
  )
}
