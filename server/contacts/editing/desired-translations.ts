import type { ContactStructure } from '../../../shared/contacts/contact-structures.ts'
import { type JsonObject, isObject, asObject } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import type { CardRow } from '../cards/card-rows.ts'
import type { StructuredFields } from './desired-structures.ts'

/**
 * The translations of a card after an edit. They name what they translate by paths, "name/components/1/value":
 * parts that moved take theirs along, and those of removed entries go.
 */
export function desiredTranslations(action: StructuredFields, card: JsonObject, patch: JsonObject): JsonObject {
  if (!isObject(card.localizations)) return {}
  const moved = movedParts(action)
  const removed = removedEntries(card, patch)
  const translated = (translation: JsonObject) =>
    Object.fromEntries(Object.entries(translation).flatMap((entry) => followed(entry, moved, removed)))
  const localizations = Object.fromEntries(
    Object.entries(card.localizations).map(([locale, value]) => [locale, isObject(value) ? translated(value) : value]),
  )
  return JSON.stringify(localizations) === JSON.stringify(card.localizations) ? {} : { localizations }
}

/** The old places of the parts of a structure, by their new ones. */
interface MovedParts {
  path: string
  from: (number | null)[]
}

function movedParts({ structuredName, addresses }: StructuredFields): MovedParts[] {
  const from = (edited: unknown) => (edited as ContactStructure).components.map(({ sourceIndex }) => sourceIndex)
  const rows = (addresses ?? []) as CardRow[]
  return [
    ...(structuredName === undefined ? [] : [{ path: 'name/components', from: from(structuredName) }]),
    ...rows.map((row) => ({ path: `addresses/${escapePointer(row.id)}/components`, from: from(row) })),
  ]
}

/** The paths of entries that the card has and will no longer have. */
function removedEntries(card: JsonObject, patch: JsonObject): Set<string> {
  const paths = Object.entries(patch).flatMap(([member, after]) => {
    const before = member === 'name' ? undefined : card[member]
    const kept = asObject(after)
    const gone = Object.keys(asObject(before)).filter((key) => !Object.hasOwn(kept, key))
    return gone.map((key) => `${member}/${escapePointer(key)}`)
  })
  return new Set(paths)
}

function followed([path, value]: [string, unknown], moved: MovedParts[], removed: Set<string>): [string, unknown][] {
  const [member = '', key] = path.split('/')
  if (key === undefined && isObject(value)) {
    const kept = Object.entries(value).filter(([id]) => !removed.has(`${member}/${escapePointer(id)}`))
    return [[path, Object.fromEntries(kept)]]
  }
  if (removed.has(`${member}/${key}`)) return []
  const parts = moved.find((each) => path.startsWith(`${each.path}/`))
  const [, index, rest = ''] = parts ? (/^(0|[1-9]\d*)(\/.*)?$/.exec(path.slice(parts.path.length + 1)) ?? []) : []
  if (!parts || index === undefined) return [[path, value]]
  const place = parts.from.indexOf(Number(index))
  return place < 0 ? [] : [[`${parts.path}/${place}${rest}`, value]]
}
