import { useStore } from '../../lib/use-store.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { CheckField } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useCalendar } from '../use-calendar.ts'
import { incompleteText } from './birthday-texts.ts'

/** Whether birthdays are shown among the events, and whose. */
export function BirthdayFilters() {
  const { birthdays } = useCalendar()
  const contacts = useStore(birthdays, () => birthdays.contacts)
  const enabled = useStore(birthdays, (state) => state.enabled)
  const accountId = useStore(birthdays, () => birthdays.accountId)
  if (!contacts) return null
  return (
    <>
      <CheckField
        label="Show contact birthdays"
        checked={enabled}
        onChange={({ target }) => birthdays.show({ enabled: target.checked })}
      />
      {enabled && (
        <>
          <AccountSelect
            label="Birthday contacts"
            ariaLabel="Birthday contacts account"
            accounts={contacts.accounts}
            value={accountId}
            onChange={(chosen) => birthdays.show({ chosen })}
          />
          <Progress />
        </>
      )}
    </>
  )
}

function Progress() {
  const { list } = useCalendar().birthdays
  const { load, busy, error } = useStore(list, (state) => state)
  const hasMore = load !== null && load.nextPosition !== null
  return (
    <>
      {busy && !load && <StatusLine busy>Loading birthdays...</StatusLine>}
      <StatusLine error={error} />
      {hasMore && (
        <>
          <StatusLine>Birthdays are incomplete. {load.scanned} contacts checked.</StatusLine>
          <button type="button" className="button" disabled={busy} aria-busy={busy} onClick={list.more}>
            Load more birthday contacts
          </button>
        </>
      )}
      {load && load.incomplete > 0 && <StatusLine>{incompleteText(load.incomplete)}.</StatusLine>}
    </>
  )
}
