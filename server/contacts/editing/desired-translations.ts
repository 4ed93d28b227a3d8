/*
 * Keeps the translations of a card in step with an edit by rewriting their paths. Moved components
 * are found by their sourceIndex and removed entries by comparing the card with the patch, and
 * updatePath then renames, keeps or drops a translation. It needs a patch that is otherwise
 * complete and structured fields that desiredContactStructures has already accepted, because their
 * types are only asserted here.
 */
import type { ContactStructure } from '../../../shared/contacts/contact-structures.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import type { EditorRow } from '../cards/card-entries.ts'
import type { StructuredFields } from './desired-structures.ts'

/**
 * The `localizations` of a card after an edit. Their paths contain the index of a component, such as
 * "name/components/1/value", so they are changed if components have moved. Translations of removed entries are removed.
 */
export function desiredTranslations(action: StructuredFields, card: JsonObject, patch: JsonObject): JsonObject {
  if (!isObject(card.localizations)) return {}
  const moved = movedParts(action)
  const removed = removedEntries(card, patch)
  const updateTranslation = (translation: JsonObject) =>
    Object.fromEntries(Object.entries(translation).flatMap((entry) => updatePath(entry, moved, removed)))
  const localizations = Object.fromEntries(
    Object.entries(card.localizations).map(([locale, value]) => [
      locale,
      isObject(value) ? updateTranslation(value) : value,
    ]),
  )
  // An empty result leaves localizations out of the patch, so an edit that moves nothing doesn't
  // touch them.
  return JSON.stringify(localizations) === JSON.stringify(card.localizations) ? {} : { localizations }
}

/** The previous index of each component of a name or address. Null if it is new. */
interface MovedParts {
  path: string
  sourceIndexes: (number | null)[]
}

function movedParts({ structuredName, addresses }: StructuredFields): MovedParts[] {
  const sourceIndexes = (edited: unknown) =>
    (edited as ContactStructure).components.map(({ sourceIndex }) => sourceIndex)
  const rows = (addresses ?? []) as EditorRow[]
  return [
    ...(structuredName === undefined
      ? []
      : [{ path: 'name/components', sourceIndexes: sourceIndexes(structuredName) }]),
    ...rows.map((row) => ({
      path: `addresses/${escapePointer(row.id)}/components`,
      sourceIndexes: sourceIndexes(row),
    })),
  ]
}

/** The paths of the entries that the patch removes. */
function removedEntries(card: JsonObject, patch: JsonObject): Set<string> {
  const paths = Object.entries(patch).flatMap(([member, after]) => {
    // A name isn't a map of entries by id, so its missing properties aren't removed entries.
    const before = member === 'name' ? undefined : card[member]
    const remaining = objectOf(after)
    const removedKeys = Object.keys(objectOf(before)).filter((key) => !Object.hasOwn(remaining, key))
    return removedKeys.map((key) => `${member}/${escapePointer(key)}`)
  })
  return new Set(paths)
}

function updatePath([path, value]: [string, unknown], moved: MovedParts[], removed: Set<string>): [string, unknown][] {
  const [member = '', key] = path.split('/')
  // A path without a slash may translate a whole property, such as notes, whose object is then
  // filtered by id.
  if (key === undefined && isObject(value)) {
    const remaining = Object.entries(value).filter(([id]) => !removed.has(`${member}/${escapePointer(id)}`))
    return [[path, Object.fromEntries(remaining)]]
  }
  // The key is still escaped: the entry a/1 appears as a~11 in both the path and the set.
  if (removed.has(`${member}/${key}`)) return []
  const parts = moved.find((each) => path.startsWith(`${each.path}/`))
  const [, index, rest = ''] = parts ? (/^(0|[1-9]\d*)(\/.*)?$/.exec(path.slice(parts.path.length + 1)) ?? []) : []
  if (!parts || index === undefined) return [[path, value]]
  // If given name and surname are swapped, sourceIndexes is [1, 0]. The path
  // name/components/0/value finds 0 at place 1 and becomes name/components/1/value. An index that
  // isn't found belongs to a removed component.
  const newIndex = parts.sourceIndexes.indexOf(Number(index))
  return newIndex < 0 ? [] : [[`${parts.path}/${newIndex}${rest}`, value]]
}
