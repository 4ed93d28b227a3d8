import { hash } from 'node:crypto'
import { type JsonObject, object, objectOf } from '../../../shared/lib/json.ts'
import { pointer } from '../../../shared/lib/json-pointer.ts'
import { textOf } from './card-rows.ts'

/**
 * The main peer calls an entry without an id "k3", or "k3-3" where that is taken, but never looks whether "k3-3" is, too.
 * Then nobody sees the first of the two any more, and the next change loses it. So no entry keeps such an id.
 */
const withoutHyphen = (id: string) => (/^k\d+-\d+$/.test(id) ? id.replace('-', '_') : id)

/**
 * Behind the id of an address the main peer writes the places of its parts. Other programs break that line after 75 signs,
 * and the part whose place stands at the break is lost. So ids are short, or long where the text of the address, which
 * comes before, would bring the break there.
 */
function unbroken(id: string, { full }: JsonObject): string {
  const rest = textOf(full).length % 75
  if (rest > 1 && rest < 38) return id.padEnd(44, '_')
  return id.length > 12 ? `a${hash('sha256', id).slice(0, 7)}` : id
}

/** A card whose entries have ids with which other programs lose nothing. */
export function withLastingIds<Card extends JsonObject>(card: Card): Card {
  const lasting = new Map<string, string>()
  // Translations name the addresses that they translate.
  const addresses = card.localizations ? {} : { addresses: unbroken }
  const rules = Object.entries({ phones: withoutHyphen, emails: withoutHyphen, ...addresses })
  const maps = rules
    .filter(([map]) => object(card[map]))
    .map(([map, lastingId]) => {
      const entries = Object.entries(objectOf(card[map]))
      const taken = new Set(entries.map(([id]) => id))
      const renamed = entries.map(([id, entry]) => {
        let name = lastingId(id, objectOf(entry))
        if (name === id) return [id, entry]
        while (taken.has(name)) name += '_'
        taken.add(name)
        lasting.set(`${map}/${pointer(id)}`, `${map}/${name}`)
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
