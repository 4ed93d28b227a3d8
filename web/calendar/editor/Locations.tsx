/*
 * Edits the names and details of an event's locations as rows that can be added and removed. The
 * parent owns the list and receives each change through onChange. A hint warns about entries that
 * guests won't see, depending on how much the server passes on.
 */
import type { EventLocation } from '../../../shared/calendar/calendar.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { EditableRows } from '../../ui/EditableRows.tsx'
import { Field } from '../../ui/Field.tsx'

interface LocationsProps {
  locations: EventLocation[]
  /** Whether guests and phones get the names of all locations, as with Stalwart, instead of only the first. */
  sharesAllNames: boolean
  onChange(locations: EventLocation[]): void
}

const MAX_LOCATIONS = 50

export function Locations({ locations, sharesAllNames, onChange }: LocationsProps) {
  const hasDetails = locations.some(({ description }) => description)
  // If all names are shared, only details get lost. Otherwise everything but the first name does,
  // so Room A and Room B cause a hint even without details, while Room A alone doesn't. If nothing
  // gets lost, the value is false and no hint is passed.
  const hint = sharesAllNames
    ? hasDetails && 'Guests and phones only see the names of locations, not their details.'
    : (hasDetails || locations.length > 1) && 'Guests and phones only see the name of the first location.'
  return (
    <EditableRows<EventLocation>
      title="Locations"
      icon="map-pin"
      hint={hint}
      rows={locations}
      maxRows={MAX_LOCATIONS}
      addLabel="Add location"
      createRow={() => ({ id: randomUuid(), name: '', description: '' })}
      rowName="location"
      onChange={onChange}
    >
      {(_, { text }, number) => (
        <>
          <Field label={`Location ${number}`}>
            <input
              type="text"
              dir="auto"
              aria-label={`Event location ${number}`}
              required
              maxLength={1000}
              {...text('name')}
            />
          </Field>
          <Field label="Details">
            <input
              type="text"
              dir="auto"
              aria-label={`Location details ${number}`}
              maxLength={5000}
              {...text('description')}
            />
          </Field>
        </>
      )}
    </EditableRows>
  )
}
