/*
 * Rebuilds the anniversaries of a card from the editor's rows, each on top of the stored entry
 * with the same id. A row that shows the same date as before changes only the kind, and other rows
 * go through anniversaryError before a Timestamp or PartialDate is built from their text.
 */
import {
  anniversaryError,
  anniversaryInput,
  anniversaryKinds,
  type ContactAnniversary,
} from '../../../shared/contacts/contact-dates.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { isString, record } from '../../../shared/lib/record.ts'
import { type EditorRow, entryOf, invalidDetails, isRowList, mapOrNull } from '../cards/card-entries.ts'

const EDITABLE_FIELDS = ['dateType', 'year', 'month', 'day', 'utc'] as const

const isDateRow = record<ContactAnniversary>({
  id: isString,
  kind: isString,
  dateType: (value): value is ContactAnniversary['dateType'] => isString(value),
  year: isString,
  month: isString,
  day: isString,
  utc: isString,
})

/** The `anniversaries` of a card after an edit. Whatever the editor doesn't show is kept. */
export function desiredAnniversaries(rows: unknown, stored: unknown): JsonObject | null {
  if (!isRowList(rows)) throw invalidDetails('Choose up to 50 distinct contact dates.')
  return mapOrNull(rows.map((row) => [row.id, desiredAnniversary(row, entryOf(stored, row.id))]))
}

function desiredAnniversary(row: EditorRow, base: JsonObject): JsonObject {
  const { kind } = row
  // A kind that the editor doesn't offer is accepted if the stored entry already has it.
  const isKnownKind = kind === base.kind || anniversaryKinds.some((each) => each.kind === kind)
  if (typeof kind !== 'string' || !isKnownKind) throw invalidDetails('Choose a kind for this date.')
  const previousRow = anniversaryInput(row.id, base)
  // The comparison uses the displayed text, so an untouched date isn't rewritten from it and skips
  // the checks of desiredDate.
  if (isObject(base.date) && EDITABLE_FIELDS.every((field) => row[field] === previousRow[field]))
    return { ...base, kind }
  return { ...base, kind, date: desiredDate(row, objectOf(base.date)) }
}

function desiredDate(date: EditorRow, stored: JsonObject): JsonObject {
  if (!isDateRow(date)) throw invalidDetails('Use whole numbers for the year, month and day.')
  const error = anniversaryError(date)
  if (error) throw invalidDetails(error)
  // Both forms of a date are cleared first, so that no utc is left in a PartialDate and no year in
  // a Timestamp.
  const { '@type': _, year: _year, month: _month, day: _day, utc: _utc, ...others } = stored
  if (date.dateType === 'timestamp') {
    const { calendarScale: _scale, ...rest } = others
    return { ...rest, '@type': 'Timestamp', utc: date.utc }
  }
  // Empty parts are left out: year '', month '4' and day '1' give only month 4 and day 1.
  const parts = (['year', 'month', 'day'] as const).filter((part) => date[part] !== '')
  return { ...others, '@type': 'PartialDate', ...Object.fromEntries(parts.map((part) => [part, Number(date[part])])) }
}
