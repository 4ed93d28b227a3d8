/*
 * Renders the controls that decide what the calendar shows, either as a plain block or inside a
 * collapsible element whose summary names the current choice. `Filters` reads the selection from
 * the calendar store and writes changes straight back to it, so the controls and the views can't
 * disagree. `Tools` adds the actions that the store allows at the moment. Only `CalendarDate` has
 * state of its own, because the text being typed can differ from the date that is selected.
 */
import { useState } from 'react'
import { timeZoneName } from '../lib/local-date-time.ts'
import { useStore } from '../lib/use-store.ts'
import { AccountSelect } from '../ui/AccountSelect.tsx'
import { DateInput } from '../ui/DateInput.tsx'
import { CheckField, Field } from '../ui/Field.tsx'
import { NamedOptions } from '../ui/NamedOptions.tsx'
import { NavigationEntry } from '../ui/NavigationEntry.tsx'
import { SearchField } from '../ui/SearchField.tsx'
import { useShellSlots } from '../ui/ShellSlot.tsx'
import { BirthdayFilters } from './birthdays/BirthdayFilters.tsx'
import { calendarTools } from './calendar-actions.ts'
import { TimeZoneSelect } from './TimeZoneSelect.tsx'
import { useCalendar } from './use-calendar.ts'
import { CalendarWeatherSettings } from './weather/CalendarWeatherSettings.tsx'
import '../ui/navigation.css'

/** Selects the displayed calendars, date and time zone. */
export function CalendarFilters({ isCollapsible }: { isCollapsible: boolean }) {
  const calendar = useCalendar()
  const { calendarId, zone } = useStore(calendar, ({ selection }) => selection)
  // Undefined if no calendar is chosen or the list lacks its ID. The summary then says "Visible
  // calendars".
  const selectedName = useStore(calendar, ({ calendars }) => calendars.find(({ id }) => id === calendarId)?.name)
  if (!isCollapsible) {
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
          {selectedName ?? 'Visible calendars'} · {timeZoneName(zone).replaceAll('_', ' ')}
        </small>
      </summary>
      <Filters />
    </details>
  )
}

function Filters() {
  const calendar = useCalendar()
  const { accountId, calendarId, zone, date, view, query, showCompleted } = useStore(
    calendar,
    ({ selection }) => selection,
  )
  // The filter runs outside the selector, so that the selector returns the stored array itself and
  // not a new one on each call. Calendars whose items the user may not read can't be chosen.
  const readable = useStore(calendar, (state) => state.calendars).filter(({ myRights }) => myRights.mayReadItems)
  const accounts = calendar.source?.accounts ?? []
  const isTaskView = view === 'tasks'
  // An empty `calendarId` stands for all visible calendars. An empty time zone is ignored instead,
  // so the selection keeps the zone it had.
  return (
    <>
      <AccountSelect
        label="Calendar account"
        accounts={accounts}
        value={accountId}
        onChange={(id) => calendar.selectAccount(id)}
      />
      <Field label="Calendar">
        <select
          aria-label="Calendar filter"
          value={calendarId}
          onChange={(event) => calendar.select({ calendarId: event.target.value })}
        >
          <option value="">Visible calendars</option>
          <NamedOptions items={readable} />
        </select>
      </Field>
      <Field label="Time zone">
        <TimeZoneSelect
          label="Calendar time zone"
          value={zone}
          emptyLabel={null}
          onChange={(next) => next && calendar.select({ zone: next })}
        />
      </Field>
      {!isTaskView && (
        <Field label="Date">
          <CalendarDate value={date} onChange={(next) => calendar.select({ date: next })} />
        </Field>
      )}
      <Field label={isTaskView ? 'Find a task' : 'Find an event'}>
        <SearchField
          label={isTaskView ? 'Search tasks' : 'Search events'}
          placeholder={isTaskView ? 'Search all tasks' : 'Search this view'}
          value={query}
          onChange={(text) => calendar.select({ query: text })}
        />
      </Field>
      <Tools />
      <p className="nav-note">Choose a specific calendar above to view it even when hidden.</p>
      <CheckField
        label="Show completed and cancelled tasks"
        checked={showCompleted}
        onChange={({ target }) => calendar.select({ showCompleted: target.checked })}
      />
      <BirthdayFilters />
      <CalendarWeatherSettings />
    </>
  )
}

function Tools() {
  const calendar = useCalendar()
  const slots = useShellSlots()
  // Any part of the state can affect which tools are allowed.
  useStore(calendar, (state) => state)
  // The navigation is closed before the tool runs. Without shell slots there is nothing to close,
  // and the tool just runs.
  const runTool = (run: () => void) => {
    slots?.closeNavigation()
    run()
  }
  return (
    <div className="calendar-tools">
      {calendarTools(calendar)
        .filter(({ allowed }) => allowed)
        .map(({ id, icon, label, run }) => (
          <NavigationEntry key={id} icon={icon} name={label} onOpen={() => runTool(run)} />
        ))}
    </div>
  )
}

/** People type "27" for 2027, but browsers take that for a year of the first century, which has no events. */
function CalendarDate({ value, onChange }: { value: string; onChange(date: string): void }) {
  // The date as the field last reported it, possibly with a short year. It is empty if there is no
  // typed text to keep.
  const [typed, setTyped] = useState('')
  // If somebody enters the year 27, the field reports "0027-03-05" and the store gets
  // "2027-03-05". Both match after the correction, so the field keeps "0027-03-05" and two more
  // digits can follow. If the date changes elsewhere, they no longer match and the new date is
  // shown. Leaving the field clears the typed text, and "2027-03-05" appears.
  return (
    <DateInput
      type="date"
      aria-label="Calendar date"
      min="0001-01-01"
      max="9998-12-31"
      // Keep the typed year while somebody types, since two more digits may follow. Scrolling also changes the date.
      value={withCentury(typed) === value ? typed : value}
      onBlurCapture={() => setTyped('')}
      onChange={({ target }) => {
        // Dates outside the limits, or ones the browser reports as bad input, don't reach the
        // store, which keeps its previous date.
        if (!target.validity.valid) return
        // Firefox reports a year of two digits only when the field loses the focus.
        if (target.matches(':focus')) setTyped(target.value)
        onChange(withCentury(target.value))
      }}
    />
  )
}

/**
 * Only the years 0010 to 0099 are changed, as the digit after "00" must not be zero. While
 * somebody types 2027, the years 0002 and 0202 stay as they are, and 0020 is 2020 for a moment.
 */
const withCentury = (date: string) => date.replace(/^00(?=[1-9])/, '20')
