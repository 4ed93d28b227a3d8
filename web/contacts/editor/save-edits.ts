import type { ContactActionResult } from '../../../shared/contacts/contacts.ts'
import { isObject } from '../../../shared/lib/json.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { ApiError } from '../../api/request.ts'
import { type ContactForm, type EditedCard, formOf, saveAction } from './contact-form.ts'

/** Fields that belong together, so that changes by others in one of them conflict with edits in the other. */
const LINKED_FIELDS = [
  ['name', 'structuredName'],
  ['photos', 'photoChange'],
] as const

interface Edits {
  card: EditedCard
  /** What the editor showed first. */
  shown: ContactForm
  /** The same form with the user's edits. */
  typed: ContactForm
}

/**
 * Saves the edits. If the contact was changed elsewhere in the meantime, both changes are combined unless they
 * conflict.
 */
export async function saveEdits(
  { save, editor }: Pick<ContactsSource, 'save' | 'editor'>,
  accountId: string,
  { card, shown: initial, typed: edited }: Edits,
): Promise<ContactActionResult> {
  try {
    return await save(accountId, saveAction(card, edited, initial))
  } catch (error) {
    const isChanged = error instanceof ApiError && error.code === 'CONTACT_CHANGED'
    if (!isChanged || card.id === undefined) throw error
    const view = await editor(accountId, card.id)
    const current = formOf(view)
    const mergedForm = view.revision === card.revision ? undefined : mergeForms(initial, edited, current)
    if (!mergedForm) throw error
    return saveEdits({ save, editor }, accountId, {
      card: { id: view.id, revision: view.revision },
      shown: current,
      typed: mergedForm,
    })
  }
}

/** Applies the edits to the current version of the contact. Returns undefined if both have changed the same field. */
export function mergeForms(initial: ContactForm, edited: ContactForm, current: ContactForm): ContactForm | undefined {
  const differs = (form: ContactForm) => (field: keyof ContactForm) => !isEqual(form[field], initial[field])
  if (LINKED_FIELDS.some((fields) => fields.some(differs(edited)) && fields.some(differs(current)))) return undefined
  const fields = Object.keys({ ...current, ...edited }) as (keyof ContactForm)[]
  try {
    return Object.fromEntries(
      fields.map((field) => [field, mergeField(initial[field], edited[field], current[field])]),
    ) as never
  } catch (error) {
    if (error instanceof ConflictError) return undefined
    throw error
  }
}

class ConflictError extends Error {}

function mergeField(initial: unknown, edited: unknown, current: unknown): unknown {
  if (isEqual(edited, initial) || isEqual(edited, current)) return current
  if (isEqual(current, initial)) return edited
  if (!Array.isArray(initial) || !Array.isArray(edited) || !Array.isArray(current)) throw new ConflictError()
  return mergeRows(initial, edited, current)
}

/** Applies the changes of a list to the current rows. Rows are compared by content, because phones assign new ids. */
function mergeRows(initial: unknown[], edited: unknown[], current: unknown[]): unknown[] {
  const rows = [...current]
  // Phones store companies without a name, which look like the empty row of the form.
  const initialRows = initial.filter((row) => !isBlank(row) || hasEqualRow(current, row))
  for (const initialRow of initialRows) {
    const editedRow = findRow(edited, initialRow)
    if (isEqual(editedRow, initialRow)) continue
    const index = rows.findIndex((row) => isEqualRow(row, initialRow))
    if (index >= 0) rows.splice(index, 1, ...(editedRow === undefined ? [] : [withIdOf(rows[index], editedRow)]))
    else if (editedRow === undefined) {
      const replacement = findSavedRow(current, initialRow)
      if (replacement !== undefined && !hasEqualRow(initial, replacement)) throw new ConflictError()
    } else if (!hasEqualRow(current, editedRow)) throw new ConflictError()
  }
  // Rows that were already added by a request whose response was lost must not be added again. The mail server may have
  // changed them slightly.
  const addedRows = edited.filter((row) => !isBlank(row) && findRow(initialRows, row) === undefined)
  const isNew = (row: unknown) => findSavedRow(current, row) === undefined && !hasEqualRow(current, row)
  const withEdits = (row: unknown) => {
    const addedRow = findSavedRow(addedRows, row)
    return addedRow === undefined ? row : withIdOf(row, addedRow)
  }
  return [...rows.map(withEdits), ...addedRows.filter(isNew)]
}

/** Finds a row that has been saved. The server may have appended "_" to the id of an address. */
function findSavedRow(rows: unknown[], target: unknown): unknown {
  const shortId = (row: unknown) => (isObject(row) ? String(row.id).replace(/(?<=[^_])_+$/, '') : row)
  return findRow(rows, target) ?? rows.find((row) => shortId(row) === shortId(target))
}

function findRow(rows: unknown[], target: unknown): unknown {
  return rows.find((row) => idOf(row) === idOf(target))
}

function hasEqualRow(rows: unknown[], target: unknown): boolean {
  return rows.some((row) => isEqualRow(row, target))
}

function isEqualRow(one: unknown, other: unknown): boolean {
  return isEqual(withIdOf(undefined, one), withIdOf(undefined, other))
}

/** Whether a row is the empty one that the form adds to an empty list. */
function isBlank(row: unknown): boolean {
  return isObject(row) && Object.entries(row).every(([name, value]) => name === 'id' || value === '')
}

function idOf(row: unknown): unknown {
  return isObject(row) ? row.id : row
}

function withIdOf(idSource: unknown, row: unknown): unknown {
  return isObject(row) ? { ...row, id: idOf(idSource) } : row
}

function isEqual(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other)
}
