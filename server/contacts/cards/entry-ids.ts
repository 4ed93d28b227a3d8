import { hash } from 'node:crypto'
import { type JsonObject, isObject, asObject, trueKeys } from '../../../shared/lib/json.ts'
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
function unbroken(id: string, address: JsonObject): string {
  const { full, countryCode, timeZone, coordinates, contexts, components } = address
  const own = id.replace(/(?<=[^_])_+$/, '')
  // Addresses are shown in the order of their ids, which stays.
  const short = own.length > 12 ? `a${own.slice(0, 3)}${hash('sha256', own).slice(0, 4)}` : own
  const parts = Array.isArray(components) ? components.map(asObject) : []
  const places = parts.map(({ kind, value }) => (kind === 'separator' ? `;s,${value}` : ';00')).join('')
  const uses = trueKeys(contexts).join().replace('private', 'home')
  const members = { LABEL: full, CC: countryCode, TZ: timeZone, GEO: coordinates, TYPE: uses, 'PROP-ID': short }
  const quoted = (value: unknown) => (/[\s:;="]/.test(`${value}`) ? JSON.stringify(value) : value)
  const written = Object.entries({ ...members, JSCOMPS: places }).map(
    ([name, value]) => value && `;${name}=${quoted(value)}`,
  )
  // The group of a label may stand before it.
  const line = `label1.ADR${written.join('')}`
  const [signs, bytes, end] = [[...line].length, byteLength(line), places.length + 12]
  const isWhole = (more: number) => (signs + more) % 74 >= end && (bytes + more + 1) % 75 >= end
  return short.padEnd(short.length + Math.max(0, [...Array(75).keys()].findIndex(isWhole)), '_')
}

/** A card whose entries have ids with which other programs lose nothing. */
export function withLastingIds<Card extends JsonObject>(card: Card): Card {
  const lasting = new Map<string, string>()
  // Translations name the addresses that they translate.
  const addresses = card.localizations ? {} : { addresses: unbroken }
  const rules = Object.entries({ phones: withoutHyphen, emails: withoutHyphen, ...addresses })
  const maps = rules
    .filter(([map]) => isObject(card[map]))
    .map(([map, lastingId]) => {
      const entries = Object.entries(asObject(card[map]))
      const taken = new Set(entries.map(([id]) => id))
      const renamed = entries.map(([id, entry]) => {
        let name = lastingId(id, asObject(entry))
        while (name !== id && taken.has(name)) name += '_'
        if (name === id) return [id, entry]
        taken.add(name)
        lasting.set(`${map}/${escapePointer(id)}`, `${map}/${name}`)
        return [name, entry]
      })
      return [map, Object.fromEntries(renamed)]
    })
  if (lasting.size === 0) return card
  const { convertedProperties, ...others } = asObject(card.vCard)
  const origins = Object.entries(asObject(convertedProperties)).map(([path, origin]) => {
    const [map, id, ...deeper] = path.split('/')
    return [[lasting.get(`${map}/${id}`) ?? `${map}/${id}`, ...deeper].join('/'), origin]
  })
  return {
    ...card,
    ...Object.fromEntries(maps),
    ...(card.vCard !== undefined && { vCard: { ...others, convertedProperties: Object.fromEntries(origins) } }),
  }
}
