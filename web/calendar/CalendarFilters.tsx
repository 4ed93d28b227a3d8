import { useStore } from '../lib/use-store.ts'
import { AccountSelect } from '../ui/AccountSelect.tsx'
import { CheckField, Field } from '../ui/Field.tsx'
import { NamedOptions } from '../ui/NamedOptions.tsx'
import { NavigationEntry } from '../ui/NavigationEntry.tsx'
import { SearchField } from '../ui/SearchField.tsx'
import { useShellSlots } from '../ui/ShellSlot.tsx'
import { BirthdayFilters } from './birthdays/BirthdayFilters.tsx'
import { calendarTools } from './calendar-actions.ts'
import { useCalendar } from './use-calendar.ts'
import { CalendarWeatherSettings } from './weather/CalendarWeatherSettings.tsx'
import { ZoneSelect } from './ZoneSelect.tsx'
import '../ui/navigation.css'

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
          {chosen ?? 'Visible calendars'} · {zone.replaceAll('_', ' ')}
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
  const forTasks = view === 'tasks'
  return (
    <>
      <AccountSelect
        label="Calendar account"
        accounts={accounts}
        value={accountId}
        onChange={(id) => calendar.showAccount(id)}
      />
      <Field label="Calendar">
        <select
          aria-label="Calendar filter"
          value={calendarId}
          onChange={(event) => calendar.show({ calendarId: event.target.value })}
        >
          <option value="">Visible calendars</option>
          <NamedOptions items={readable} />
        </select>
      </Field>
      <Field label="Time zone">
        <ZoneSelect
          label="Calendar time zone"
          value={zone}
          none={null}
          onChange={(wanted) => wanted && calendar.show({ zone: wanted })}
        />
      </Field>
      {!forTasks && (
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
      <Field label={forTasks ? 'Find a task' : 'Find an event'}>
        <SearchField
          label={forTasks ? 'Search tasks' : 'Search events'}
          placeholder={forTasks ? 'Search all tasks' : 'Search this view'}
          value={query}
          onChange={(words) => calendar.show({ query: words })}
        />
      </Field>
      <Tools />
      <p className="nav-note">Choose a specific calendar above to view it even when hidden.</p>
      <CheckField
        label="Show completed and cancelled tasks"
        checked={showCompleted}
        onChange={({ target }) => calendar.show({ showCompleted: target.checked })}
      />
      <BirthdayFilters />
      <CalendarWeatherSettings />
    </>
  )
}

function Tools() {
  const calendar = useCalendar()
  const slots = useShellSlots()
  // What is allowed depends on everything that the calendar knows.
  useStore(calendar, (state) => state)
  const act = (run: () => void) => {
    slots?.closeNavigation()
    run()
  }
  return (
    <div className="calendar-tools">
      {calendarTools(calendar)
        .filter(({ allowed }) => allowed)
        .map(({ id, icon, label, run }) => (
          <NavigationEntry key={id} icon={icon} name={label} onOpen={() => act(run)} />
        ))}
    </div>
  )
}
