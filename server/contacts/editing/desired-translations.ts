import type { ContactStructure } from '../../../shared/contacts/contact-structures.ts'
import { asObject, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import type { EditorRow } from '../cards/card-entries.ts'
import type { StructuredFields } from './desired-structures.ts'

/**
 * The translations of a card after an edit. They name what they translate by paths, "name/components/1/value":
 * parts that moved take theirs along, and those of removed entries go.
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
  return JSON.stringify(localizations) === JSON.stringify(card.localizations) ? {} : { localizations }
}

/** The old places of the parts of a structure, by their new ones. */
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

/** The paths of entries that the card has and will no longer have. */
function removedEntries(card: JsonObject, patch: JsonObject): Set<string> {
  const paths = Object.entries(patch).flatMap(([member, after]) => {
    const before = member === 'name' ? undefined : card[member]
    const kept = asObject(after)
    const removedKeys = Object.keys(asObject(before)).filter((key) => !Object.hasOwn(kept, key))
    return removedKeys.map((key) => `${member}/${escapePointer(key)}`)
  })
  return new Set(paths)
}

function updatePath([path, value]: [string, unknown], moved: MovedParts[], removed: Set<string>): [string, unknown][] {
  const [member = '', key] = path.split('/')
  if (key === undefined && isObject(value)) {
    const kept = Object.entries(value).filter(([id]) => !removed.has(`${member}/${escapePointer(id)}`))
    return [[path, Object.fromEntries(kept)]]
  }
  if (removed.has(`${member}/${key}`)) return []
  const parts = moved.find((each) => path.startsWith(`${each.path}/`))
  const [, index, rest = ''] = parts ? (/^(0|[1-9]\d*)(\/.*)?$/.exec(path.slice(parts.path.length + 1)) ?? []) : []
  if (!parts || index === undefined) return [[path, value]]
  const newIndex = parts.sourceIndexes.indexOf(Number(index))
  return newIndex < 0 ? [] : [[`${parts.path}/${newIndex}${rest}`, value]]
}
