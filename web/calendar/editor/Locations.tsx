import type { EventLocation } from '../../../shared/calendar/calendar.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { EditableRows } from '../../ui/EditableRows.tsx'
import { Field } from '../../ui/Field.tsx'

interface LocationsProps {
  locations: EventLocation[]
  onChange(locations: EventLocation[]): void
}

const MAX_LOCATIONS = 50

export function Locations({ locations, onChange }: LocationsProps) {
  const hasMoreThanName = locations.length > 1 || locations.some(({ description }) => description)
  return (
    <EditableRows<EventLocation>
      title="Locations"
      icon="map-pin"
      hint={hasMoreThanName && 'Guests and phones only see the name of the first location.'}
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
