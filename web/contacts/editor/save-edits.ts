import type { ContactActionResult } from '../../../shared/contacts/contacts.ts'
import { object } from '../../../shared/lib/json.ts'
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
  // Whose answer was lost finds what it has added.
  const added = typed.filter((row) => !now.some((other) => isSame(withoutId(row), withoutId(other))))
  const rows = new Set([...now, ...added].map(idOf))
  const rowIn = (list: unknown[], id: unknown) => list.find((row) => idOf(row) === id)
  return [...rows].flatMap((id) => merged(rowIn(shown, id), rowIn(typed, id), rowIn(now, id)) ?? [])
}

function idOf(row: unknown): unknown {
  return object(row) ? row.id : row
}

function withoutId(row: unknown): unknown {
  return object(row) ? { ...row, id: undefined } : row
}

function isSame(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other)
}
