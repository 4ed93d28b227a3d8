import { useStore } from '../lib/use-store.ts'
import { AccountSelect } from '../ui/AccountSelect.tsx'
import { CheckField, Field } from '../ui/Field.tsx'
import { SearchField } from '../ui/SearchField.tsx'
import { useCalendar } from './use-calendar.ts'

/** Which calendars are shown, from when, and on whose clock. */
export function CalendarFilters({ folded }: { folded: boolean }) {
  const calendar = useCalendar()
  const { calendarId, zone } = useStore(calendar, ({ place }) => place)
  const chosen = useStore(calendar, ({ calendars }) => calendars.find(({ id }) => id === calendarId)?.name)
  if (!folded) {
    return (
      <div className="calendar-filters">
        <h2>CALENDARS & FILTERS</h2>
        <Filters />
      </div>
    )
  }
  return (
    <details className="calendar-filters">
      <summary>
        Calendars & filters{' '}
        <small>
          {chosen ?? 'Visible calendars'} · {spaced(zone)}
        </small>
      </summary>
      <Filters />
    </details>
  )
}

function Filters() {
  const calendar = useCalendar()
  const { accountId, calendarId, zone, date, view, query, showCompleted } = useStore(calendar, ({ place }) => place)
  const readable = useStore(calendar, (state) => state.calendars).filter(({ myRights }) => myRights.mayReadItems)
  const accounts = calendar.source?.accounts ?? []
  return (
    <>
      <AccountSelect
        label="Calendar account"
        accounts={accounts}
        value={accountId}
        onChange={(id) => calendar.showAccount(id)}
      />
      <SearchField
        label={view === 'tasks' ? 'Search tasks' : 'Search events'}
        value={query}
        onChange={(words) => calendar.show({ query: words })}
      />
      <Field label="Calendar">
        <select
          aria-label="Calendar filter"
          value={calendarId}
          onChange={(event) => calendar.show({ calendarId: event.target.value })}
        >
          <option value="">Visible calendars</option>
          {readable.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
      </Field>
      <p className="nav-note">Choose a specific calendar above to view it even when hidden.</p>
      {view !== 'tasks' && (
        <Field label="Date">
          <input
            type="date"
            aria-label="Calendar date"
            min="0001-01-01"
            max="9998-12-31"
            value={date}
            onChange={({ target }) => target.value && target.validity.valid && calendar.show({ date: target.value })}
          />
        </Field>
      )}
      <Field label="Time zone">
        <select
          aria-label="Calendar time zone"
          value={zone}
          onChange={(event) => calendar.show({ zone: event.target.value })}
        >
          {zonesWith(zone).map((name) => (
            <option key={name} value={name}>
              {spaced(name)}
            </option>
          ))}
        </select>
      </Field>
      <CheckField
        label="Show completed and cancelled tasks"
        checked={showCompleted}
        onChange={({ target }) => calendar.show({ showCompleted: target.checked })}
      />
    </>
  )
}

function zonesWith(zone: string): string[] {
  return [...new Set(['UTC', zone, ...Intl.supportedValuesOf('timeZone')])].sort()
}

function spaced(zone: string): string {
  return zone.replaceAll('_', ' ')
}
