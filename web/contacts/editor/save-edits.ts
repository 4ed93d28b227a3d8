import type { ContactActionResult } from '../../../shared/contacts/contacts.ts'
import { isObject } from '../../../shared/lib/json.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { ApiError } from '../../api/request.ts'
import { type ContactForm, type EditedCard, formOf, saveAction } from './contact-form.ts'

/** A name with its parts, and a picture among the others, make sense only together. */
const TOGETHER = [
  ['name', 'structuredName'],
  ['photos', 'photoChange'],
] as const

interface Edits {
  card: EditedCard
  shown: ContactForm
  typed: ContactForm
}

/** Saves what was typed. What a phone or a colleague has changed of the card meanwhile stays, unless it is the same. */
export async function saveEdits(
  { save, editor }: Pick<ContactsSource, 'save' | 'editor'>,
  accountId: string,
  { card, shown, typed }: Edits,
): Promise<ContactActionResult> {
  try {
    return await save(accountId, saveAction(card, typed, shown))
  } catch (error) {
    const isChanged = error instanceof ApiError && error.code === 'CONTACT_CHANGED'
    if (!isChanged || card.id === undefined) throw error
    const view = await editor(accountId, card.id)
    const now = formOf(view)
    const merged = view.revision === card.revision ? undefined : mergedForm(shown, typed, now)
    if (!merged) throw error
    return saveEdits({ save, editor }, accountId, {
      card: { id: view.id, revision: view.revision },
      shown: now,
      typed: merged,
    })
  }
}

/** The card as it is now with what was typed into an earlier one; nothing where both changed the same. */
export function mergedForm(shown: ContactForm, typed: ContactForm, now: ContactForm): ContactForm | undefined {
  const differs = (form: ContactForm) => (field: keyof ContactForm) => !isSame(form[field], shown[field])
  if (TOGETHER.some((fields) => fields.some(differs(typed)) && fields.some(differs(now)))) return undefined
  const fields = Object.keys({ ...now, ...typed }) as (keyof ContactForm)[]
  try {
    return Object.fromEntries(fields.map((field) => [field, merged(shown[field], typed[field], now[field])])) as never
  } catch (error) {
    if (error instanceof Clash) return undefined
    throw error
  }
}

class Clash extends Error {}

function merged(shown: unknown, typed: unknown, now: unknown): unknown {
  if (isSame(typed, shown) || isSame(typed, now)) return now
  if (isSame(now, shown)) return typed
  if (!Array.isArray(shown) || !Array.isArray(typed) || !Array.isArray(now)) throw new Clash()
  return mergedRows(shown, typed, now)
}

/** Does to the present rows what was done to the shown ones. Rows go by what they say: a phone numbers them anew. */
function mergedRows(shown: unknown[], typed: unknown[], now: unknown[]): unknown[] {
  const rows = [...now]
  // A phone stores companies without a name, which look like a row to be filled in.
  const known = shown.filter((row) => !isBlank(row) || isIn(now, row))
  for (const before of known) {
    const after = rowIn(typed, before)
    if (isSame(after, before)) continue
    const place = rows.findIndex((row) => saysSame(row, before))
    if (place >= 0) rows.splice(place, 1, ...(after === undefined ? [] : [withIdOf(rows[place], after)]))
    else if (after === undefined) {
      const instead = savedRowIn(now, before)
      if (instead !== undefined && !isIn(shown, instead)) throw new Clash()
    } else if (!isIn(now, after)) throw new Clash()
  }
  // Whose answer was lost finds what it has added, in the mail server's own words.
  const added = typed.filter((row) => !isBlank(row) && rowIn(known, row) === undefined)
  const isNew = (row: unknown) => savedRowIn(now, row) === undefined && !isIn(now, row)
  const typedAgain = (row: unknown) => {
    const same = savedRowIn(added, row)
    return same === undefined ? row : withIdOf(row, same)
  }
  return [...rows.map(typedAgain), ...added.filter(isNew)]
}

/** The same row before or after it was saved: the server may append "_" to the id of an address. */
function savedRowIn(rows: unknown[], wanted: unknown): unknown {
  const shortId = (row: unknown) => (isObject(row) ? String(row.id).replace(/(?<=[^_])_+$/, '') : row)
  return rowIn(rows, wanted) ?? rows.find((row) => shortId(row) === shortId(wanted))
}

function rowIn(rows: unknown[], wanted: unknown): unknown {
  return rows.find((row) => idOf(row) === idOf(wanted))
}

function isIn(rows: unknown[], wanted: unknown): boolean {
  return rows.some((row) => saysSame(row, wanted))
}

function saysSame(one: unknown, other: unknown): boolean {
  return isSame(withIdOf(undefined, one), withIdOf(undefined, other))
}

/** The row that the form adds to an empty list, to be filled in. */
function isBlank(row: unknown): boolean {
  return isObject(row) && Object.entries(row).every(([name, value]) => name === 'id' || value === '')
}

function idOf(row: unknown): unknown {
  return isObject(row) ? row.id : row
}

function withIdOf(other: unknown, row: unknown): unknown {
  return isObject(row) ? { ...row, id: idOf(other) } : row
}

function isSame(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other)
}
