import { hash } from 'node:crypto'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { byteLength } from '../../../shared/lib/plain-text.ts'

/**
 * Stalwart gives an entry without an id one such as "k3", or "k3-3" if that exists. But it doesn't check whether "k3-3"
 * exists as well. If so, the first of the two entries is no longer visible, and the next change deletes it. So no entry
 * keeps an id with a hyphen.
 */
const withoutHyphen = (id: string) => (/^k\d+-\d+$/.test(id) ? id.replace('-', '_') : id)

/**
 * Stalwart writes the positions of an address's components (JSCOMPS) after its text and id. Other programs fold that
 * line, Thunderbird after 75 bytes and GNOME after 75 characters. If the fold is within the positions, a component is
 * lost. So the id is shortened, then padded until no fold comes there.
 */
function toUnbreakableId(id: string, address: JsonObject): string {
  const { full, countryCode, timeZone, coordinates, contexts, components } = address
  const baseId = id.replace(/(?<=[^_])_+$/, '')
  // The id still starts the same, because addresses are sorted by id.
  const shortId = baseId.length > 12 ? `a${baseId.slice(0, 3)}${hash('sha256', baseId).slice(0, 4)}` : baseId
  const componentList = Array.isArray(components) ? components.map(objectOf) : []
  const positions = componentList.map(({ kind, value }) => (kind === 'separator' ? `;s,${value}` : ';00')).join('')
  const types = trueKeys(contexts).join().replace('private', 'home')
  const parameters = { LABEL: full, CC: countryCode, TZ: timeZone, GEO: coordinates, TYPE: types, 'PROP-ID': shortId }
  const quoted = (value: unknown) => (/[\s:;="]/.test(`${value}`) ? JSON.stringify(value) : value)
  const parameterTexts = Object.entries({ ...parameters, JSCOMPS: positions }).map(
    ([name, value]) => value && `;${name}=${quoted(value)}`,
  )
  // The property may be in the group of a label.
  const line = `label1.ADR${parameterTexts.join('')}`
  const [characters, bytes, positionsEnd] = [[...line].length, byteLength(line), positions.length + 12]
  const isUnbroken = (padding: number) =>
    (characters + padding) % 74 >= positionsEnd && (bytes + padding + 1) % 75 >= positionsEnd
  return shortId.padEnd(shortId.length + Math.max(0, [...Array(75).keys()].findIndex(isUnbroken)), '_')
}

/** Changes the ids of entries with which data would be lost. */
export function withSafeIds<Card extends JsonObject>(card: Card): Card {
  const newPaths = new Map<string, string>()
  // Translations refer to addresses by id.
  const addresses = card.localizations ? {} : { addresses: toUnbreakableId }
  const rules = Object.entries({ phones: withoutHyphen, emails: withoutHyphen, ...addresses })
  const maps = rules
    .filter(([map]) => isObject(card[map]))
    .map(([map, toSafeId]) => {
      const entries = Object.entries(objectOf(card[map]))
      const usedIds = new Set(entries.map(([id]) => id))
      const newEntries = entries.map(([id, entry]) => {
        let newId = toSafeId(id, objectOf(entry))
        while (newId !== id && usedIds.has(newId)) newId += '_'
        if (newId === id) return [id, entry]
        usedIds.add(newId)
        newPaths.set(`${map}/${escapePointer(id)}`, `${map}/${newId}`)
        return [newId, entry]
      })
      return [map, Object.fromEntries(newEntries)]
    })
  if (newPaths.size === 0) return card
  const { convertedProperties, ...others } = objectOf(card.vCard)
  const conversions = Object.entries(objectOf(convertedProperties)).map(([path, conversion]) => {
    const [map, id, ...rest] = path.split('/')
    return [[newPaths.get(`${map}/${id}`) ?? `${map}/${id}`, ...rest].join('/'), conversion]
  })
  return {
    ...card,
    ...Object.fromEntries(maps),
    ...(card.vCard !== undefined && { vCard: { ...others, convertedProperties: Object.fromEntries(conversions) } }),
  }
}
