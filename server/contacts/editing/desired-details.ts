/*
 * Checks the submitted dates, titles, notes and categories and builds the matching part of a
 * card's patch. A list that was sent replaces the stored property as a whole, but its rows are
 * merged with the stored entries of the same ids, which keeps properties that the editor doesn't
 * show. Titles also read the organizations of the same request, since a title may belong to one
 * that is only now being added.
 */
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { isPlainText } from '../../../shared/lib/plain-text.ts'
import {
  asString,
  type EditorRow,
  entryOf,
  invalidDetails,
  isRowList,
  isSingleLine,
  mapOrNull,
} from '../cards/card-entries.ts'
import { desiredAnniversaries } from './desired-dates.ts'

const MAX_CATEGORIES = 100
const MAX_CATEGORY_BYTES = 200
const MAX_NOTE_BYTES = 65_536

interface DetailFields {
  anniversaries?: unknown
  titles?: unknown
  notes?: unknown
  categories?: unknown
  organizations?: unknown
}

/** The dates, titles, notes and categories that an edit changes. Fields that the request leaves out are kept. */
export function desiredContactDetails(action: DetailFields, card: JsonObject): JsonObject {
  const { anniversaries, titles, notes, categories } = action
  const patch: JsonObject = {}
  if (anniversaries !== undefined) patch.anniversaries = desiredAnniversaries(anniversaries, card.anniversaries)
  if (titles !== undefined)
    patch.titles = mapOrNull(validateRows(titles).map((row) => [row.id, desiredTitle(row, action, card)]))
  if (notes !== undefined)
    patch.notes = mapOrNull(validateRows(notes).map((row) => [row.id, desiredNote(row, entryOf(card.notes, row.id))]))
  // Keywords have no ids to merge by, so the list alone decides them. The categories 'a' and 'A'
  // are two different ones.
  if (categories !== undefined) patch.keywords = desiredKeywords(categories)
  return patch
}

/** The `keywords` of a card, which are its categories. */
export function desiredKeywords(categories: unknown): JsonObject | null {
  const isValid =
    Array.isArray(categories) &&
    categories.length <= MAX_CATEGORIES &&
    new Set(categories).size === categories.length &&
    categories.every((category) => isSingleLine(category, MAX_CATEGORY_BYTES) && category.trim() !== '')
  if (!isValid) throw invalidDetails('Use up to 100 distinct categories of at most 200 bytes each.')
  return mapOrNull(categories.map((category) => [category, true]))
}

function validateRows(rows: unknown): EditorRow[] {
  if (!isRowList(rows)) throw invalidDetails('Choose up to 50 distinct entries for each contact field.')
  return rows
}

function desiredNote({ note }: EditorRow, stored: JsonObject): JsonObject {
  const isFilled = isPlainText(note, MAX_NOTE_BYTES) && note.trim() !== ''
  // A note equal to the stored one passes even if it is blank or over the limit. New text is
  // stored as typed, without trimming.
  if (typeof note !== 'string' || (note !== stored.note && !isFilled))
    throw invalidDetails('Enter a note of up to 64 KB, or remove the empty note.')
  return { ...stored, note }
}

function desiredTitle(
  { id, name, kind, organizationId }: EditorRow,
  action: DetailFields,
  card: JsonObject,
): JsonObject {
  const stored = entryOf(card.titles, id)
  // Taken out so that choosing no organization removes the stored one.
  const { organizationId: storedOrganizationId, ...others } = stored
  const isSameName = name === stored.name
  if (typeof name !== 'string' || !(isSameName || (isSingleLine(name, 1000) && name.trim() !== '')))
    throw invalidDetails('Enter a job title or role.')
  // A title without a stored kind counts as 'title', and the kind is written below only if it
  // differs, so saving doesn't add one.
  const isSameKind = kind === (asString(stored.kind) || 'title')
  if (!isSameKind && kind !== 'title' && kind !== 'role') throw invalidDetails('Choose job title or role.')
  if (typeof organizationId !== 'string') throw invalidDetails('Choose an organization for this title.')

  const organizations = Array.isArray(action.organizations) ? action.organizations.filter(isObject) : []
  const isInForm = organizations.some((organization) => organization.id === organizationId)
  // A stored title may already point to an organization that the card doesn't have, and may keep
  // doing so. If the card has k1 but the form has removed it, a title at k1 is refused.
  const isDangling =
    organizationId === storedOrganizationId &&
    !(isObject(card.organizations) && Object.hasOwn(card.organizations, organizationId))
  if (organizationId !== '' && !isInForm && !isDangling)
    throw invalidDetails('Choose an existing organization for each job title, or leave it unassigned.')
  return {
    ...others,
    name: isSameName ? name : name.trim(),
    ...(isSameKind ? {} : { kind }),
    ...(organizationId === '' ? {} : { organizationId }),
  }
}
