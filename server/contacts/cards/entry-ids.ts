import { type JsonObject, object, objectOf } from '../../../shared/lib/json.ts'

/** What other programs add without an id of its own. */
const MAPS = ['phones', 'emails']
const MADE_UP = /^k\d+-\d+$/

/**
 * The main peer calls an entry without an id "k3", or "k3-3" where that is taken, but never looks whether "k3-3" is, too.
 * Then nobody sees the first of the two any more, and the next change loses it. So no entry keeps such an id.
 */
export function withLastingIds<Card extends JsonObject>(card: Card): Card {
  const lasting = new Map<string, string>()
  const maps = MAPS.filter((map) => object(card[map])).map((map) => {
    const entries = Object.entries(objectOf(card[map]))
    const taken = new Set(entries.map(([id]) => id))
    const renamed = entries.map(([id, entry]) => {
      if (!MADE_UP.test(id)) return [id, entry]
      let name = id.replace('-', '_')
      while (taken.has(name)) name += '_'
      taken.add(name)
      lasting.set(`${map}/${id}`, `${map}/${name}`)
      return [name, entry]
    })
    return [map, Object.fromEntries(renamed)]
  })
  if (lasting.size === 0) return card
  const { convertedProperties, ...others } = objectOf(card.vCard)
  const origins = Object.entries(objectOf(convertedProperties)).map(([path, origin]) => {
    const [map, id, ...deeper] = path.split('/')
    return [[lasting.get(`${map}/${id}`) ?? `${map}/${id}`, ...deeper].join('/'), origin]
  })
  return {
    ...card,
    ...Object.fromEntries(maps),
    ...(card.vCard !== undefined && { vCard: { ...others, convertedProperties: Object.fromEntries(origins) } }),
  }
}
