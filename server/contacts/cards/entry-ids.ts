import { hash } from 'node:crypto'
import { asObject, isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { byteLength } from '../../../shared/lib/plain-text.ts'

/**
 * Stalwart calls an entry without an id "k3", or "k3-3" where that is taken, but never looks whether "k3-3" is, too.
 * Then nobody sees the first of the two any more, and the next change loses it. So no entry keeps such an id.
 */
const withoutHyphen = (id: string) => (/^k\d+-\d+$/.test(id) ? id.replace('-', '_') : id)

/**
 * Behind the text and the id of an address Stalwart writes the places of its parts. Other programs break that line,
 * Thunderbird after 75 bytes and GNOME after as many signs, and the part whose place stands at the break is lost. So ids are
 * short, and just so much longer that no break comes there.
 */
function toUnbreakableId(id: string, address: JsonObject): string {
  const { full, countryCode, timeZone, coordinates, contexts, components } = address
  const baseId = id.replace(/(?<=[^_])_+$/, '')
  // Addresses are shown in the order of their ids, which stays.
  const shortId = baseId.length > 12 ? `a${baseId.slice(0, 3)}${hash('sha256', baseId).slice(0, 4)}` : baseId
  const componentList = Array.isArray(components) ? components.map(asObject) : []
  const positions = componentList.map(({ kind, value }) => (kind === 'separator' ? `;s,${value}` : ';00')).join('')
  const types = trueKeys(contexts).join().replace('private', 'home')
  const parameters = { LABEL: full, CC: countryCode, TZ: timeZone, GEO: coordinates, TYPE: types, 'PROP-ID': shortId }
  const quoted = (value: unknown) => (/[\s:;="]/.test(`${value}`) ? JSON.stringify(value) : value)
  const parameterTexts = Object.entries({ ...parameters, JSCOMPS: positions }).map(
    ([name, value]) => value && `;${name}=${quoted(value)}`,
  )
  // The group of a label may stand before it.
  const line = `label1.ADR${parameterTexts.join('')}`
  const [characters, bytes, positionsEnd] = [[...line].length, byteLength(line), positions.length + 12]
  const isUnbroken = (padding: number) =>
    (characters + padding) % 74 >= positionsEnd && (bytes + padding + 1) % 75 >= positionsEnd
  return shortId.padEnd(shortId.length + Math.max(0, [...Array(75).keys()].findIndex(isUnbroken)), '_')
}

/** A card whose entries have ids with which other programs lose nothing. */
export function withSafeIds<Card extends JsonObject>(card: Card): Card {
  const newPaths = new Map<string, string>()
  // Translations name the addresses that they translate.
  const addresses = card.localizations ? {} : { addresses: toUnbreakableId }
  const rules = Object.entries({ phones: withoutHyphen, emails: withoutHyphen, ...addresses })
  const maps = rules
    .filter(([map]) => isObject(card[map]))
    .map(([map, toSafeId]) => {
      const entries = Object.entries(asObject(card[map]))
      const usedIds = new Set(entries.map(([id]) => id))
      const newEntries = entries.map(([id, entry]) => {
        let newId = toSafeId(id, asObject(entry))
        while (newId !== id && usedIds.has(newId)) newId += '_'
        if (newId === id) return [id, entry]
        usedIds.add(newId)
        newPaths.set(`${map}/${escapePointer(id)}`, `${map}/${newId}`)
        return [newId, entry]
      })
      return [map, Object.fromEntries(newEntries)]
    })
  if (newPaths.size === 0) return card
  const { convertedProperties, ...others } = asObject(card.vCard)
  const conversions = Object.entries(asObject(convertedProperties)).map(([path, conversion]) => {
    const [map, id, ...rest] = path.split('/')
    return [[newPaths.get(`${map}/${id}`) ?? `${map}/${id}`, ...rest].join('/'), conversion]
  })
  return {
    ...card,
    ...Object.fromEntries(maps),
    ...(card.vCard !== undefined && { vCard: { ...others, convertedProperties: Object.fromEntries(conversions) } }),
  }
}
