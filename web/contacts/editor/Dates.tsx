/*
 * Renders the list of a contact's dates as editable rows and sends each edit to the form through
 * the row bindings. The format of a row decides its inputs: a partial date has month, day and
 * year, a timestamp has one text input, and an unknown format shows just a note. Selects and the
 * timestamp use the ready-made text binding, while day and year go through a digit conversion
 * first. Below the inputs, a row shows what the shared validation says about it.
 */
import type { ChangeEvent } from 'react'
import { anniversaryError, anniversaryKinds, type ContactAnniversary } from '../../../shared/contacts/contact-dates.ts'
import { toWesternDigits } from '../../lib/western-digits.ts'
import { EditableRows } from '../../ui/EditableRows.tsx'
import { Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import type { FieldBinding } from '../../ui/use-form.ts'
import { blankDate, MAX_ROWS } from './contact-form.ts'
import type { SectionProps } from './section-props.ts'

/**
 * Both the creation and the formatting use UTC. With local formatting, midnight UTC on January 1
 * would be December 31 in zones west of it, and all names would shift by one month. Index 0 holds
 * January, which the month select stores as '1'.
 */
const MONTHS = Array.from({ length: 12 }, (_, month) =>
  new Date(Date.UTC(2000, month)).toLocaleDateString('en-US', { month: 'long', timeZone: 'UTC' }),
)

export function Dates({ form: { values, change } }: SectionProps) {
  return (
    <EditableRows<ContactAnniversary>
      title="Birthdays & anniversaries"
      icon="gift"
      rows={values.anniversaries}
      maxRows={MAX_ROWS}
      addLabel="Add date"
      hint="Leave the year blank if you only know the month and day."
      createRow={blankDate}
      rowName="date"
      onChange={(anniversaries) => change({ anniversaries })}
    >
      {(date, fields, number) => <DateFields date={date} number={number} fields={fields} />}
    </EditableRows>
  )
}

interface DateFieldsProps {
  date: ContactAnniversary
  number: number
  fields: FieldBinding<ContactAnniversary>
}

function DateFields({ date, number, fields: { text, change } }: DateFieldsProps) {
  const { kind, dateType, year, month, day } = date
  // Replaces the text binding for day and year, because the typed value has to be converted before
  // it reaches the form. The input is controlled by the converted value, so '٢٠' turns into '20'
  // while the user types.
  const digitField = (field: 'day' | 'year') => ({
    value: date[field],
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => change({ [field]: toWesternDigits(target.value) }),
  })
  // A row without any input shows no error yet, so adding a date doesn't greet the user with one.
  // As soon as one of the three fields is filled, for example just the year, the row is validated.
  // A timestamp never counts as empty here.
  const isEmpty = dateType === 'partial' && !year && !month && !day
  return (
    <>
      <Field label="Occasion">
        <select aria-label={`Date occasion ${number}`} {...text('kind')}>
          {anniversaryKinds.map((option) => (
            <option key={option.kind} value={option.kind}>
              {option.label}
            </option>
          ))}
          {!anniversaryKinds.some((option) => option.kind === kind) && (
            <option value={kind}>{kind || 'Unspecified'}</option>
          )}
        </select>
      </Field>
      <Field label="Format">
        <select aria-label={`Date format ${number}`} {...text('dateType')}>
          <option value="partial">Calendar date</option>
          <option value="timestamp">Exact UTC time</option>
          {dateType === 'unknown' && <option value="unknown">Stored format</option>}
        </select>
      </Field>
      {dateType === 'partial' && (
        <>
          <Field label="Month">
            <select aria-label={`Date month ${number}`} {...text('month')}>
              <option value="">Unknown</option>
              {MONTHS.map((name, index) => (
                <option key={name} value={String(index + 1)}>
                  {name}
                </option>
              ))}
            </select>
          </Field>
          <Field label="Day">
            <input
              type="text"
              inputMode="numeric"
              aria-label={`Date day ${number}`}
              maxLength={2}
              {...digitField('day')}
            />
          </Field>
          <Field label="Year (optional)">
            <input
              type="text"
              inputMode="numeric"
              aria-label={`Date year ${number}`}
              maxLength={4}
              {...digitField('year')}
            />
          </Field>
        </>
      )}
      {dateType === 'timestamp' && (
        <Field label="UTC date and time">
          <input
            type="text"
            aria-label={`Date UTC time ${number}`}
            placeholder="2020-06-15T14:30:00Z"
            maxLength={40}
            {...text('utc')}
          />
        </Field>
      )}
      {dateType === 'unknown' ? (
        <p className="note">This stored date is preserved unless you choose a new format or remove it.</p>
      ) : (
        !isEmpty && <StatusLine>{anniversaryError(date)}</StatusLine>
      )}
    </>
  )
}
