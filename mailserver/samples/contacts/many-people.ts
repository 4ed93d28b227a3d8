import type { JsonObject } from '../../../shared/lib/json.ts'
import { portrait } from './portrait.ts'
import { type Region, regions } from './regions.ts'

const day = 86_400_000

/** Made-up people for a filled address book, always the same ones for the same count. */
export function* manyPeople(count: number, now: Date): Generator<JsonObject> {
  const used = new Map<string, number>()
  for (let index = 0; index < count; index++) {
    const draw = drawer(index)
    const region = regions[draw(0, 9) < 6 ? draw(0, 2) : draw(0, regions.length - 1)]!
    const given = draw.of(region.given)
    const start = draw(0, region.surnames.length - 1)
    const surnames = [...region.surnames.slice(start), ...region.surnames.slice(0, start)]
    const surname = surnames.find((free) => !used.has(`${given} ${free}`)) ?? surnames[0]!
    const name = `${given} ${surname}`
    const twins = used.get(name) ?? 0
    used.set(name, twins + 1)
    yield person({ index, draw, region, given, surname, mark: twins === 0 ? '' : String(twins + 1), now })
  }
}

interface Draw {
  /** A whole number within both bounds. */
  (least: number, most: number): number
  of<Item>(items: readonly Item[]): Item
  chance(percent: number): boolean
}

/** Numbers that look drawn by lot and are the same each time. */
function drawer(seed: number): Draw {
  let state = Math.imul(seed + 1, 2_654_435_761) >>> 0
  const draw = (least: number, most: number) => {
    state = (Math.imul(state ^ (state >>> 15), 2_246_822_519) + 0x9e3779b9) >>> 0
    return least + ((state >>> 7) % (most - least + 1))
  }
  return Object.assign(draw, {
    of: <Item>(items: readonly Item[]) => items[draw(0, items.length - 1)]!,
    chance: (percent: number) => draw(1, 100) <= percent,
  })
}

interface Given {
  index: number
  draw: Draw
  region: Region
  given: string
  surname: string
  mark: string
  now: Date
}

function person({ index, draw, region, given, surname, mark, now }: Given): JsonObject {
  const [company, domain] = draw.of(region.companies)
  const isAtWork = draw.chance(55)
  const created = new Date(now.getTime() - draw(40, 2500) * day)
  const updated = new Date(created.getTime() + draw(0, 30) * day)
  const isJapanese = region.language === 'ja'
  const local = isJapanese ? `kaiin${index}` : `${ascii(given)}.${ascii(surname)}${mark}`
  const nameParts = [
    { kind: 'given', value: given },
    { kind: 'surname', value: surname },
  ]
  return {
    '@type': 'Card',
    version: '1.0',
    uid: `urn:uuid:5ea11e55-0000-4000-8000-${index.toString(16).padStart(12, '0')}`,
    kind: 'individual',
    created: time(created),
    updated: time(updated),
    name: { components: isJapanese ? nameParts.reverse() : nameParts },
    emails: {
      ...(isAtWork ? { e1: { address: `${local}@${domain}`, contexts: { work: true } } } : {}),
      ...(!isAtWork || draw.chance(30)
        ? { e2: { address: `${local}@example.${draw.of(['org', 'net', 'com'])}`, contexts: { private: true } } }
        : {}),
    },
    ...(draw.chance(75) ? { phones: phones(draw, region) } : {}),
    ...(isAtWork ? { organizations: { o1: { name: company } }, titles: { t1: { name: draw.of(region.jobs) } } } : {}),
    ...(draw.chance(45) ? { addresses: { a1: address(draw, region) } } : {}),
    ...(draw.chance(40) ? { anniversaries: { b1: birthday(draw) } } : {}),
    ...(draw.chance(30)
      ? { media: { m1: { kind: 'photo', mediaType: 'image/png', uri: portrait(draw.of(region.skins), index % 6) } } }
      : {}),
    ...(draw.chance(12)
      ? { keywords: { [draw.of(['Garden', 'Choir', 'School', 'Neighbours', 'Holiday'])]: true } }
      : {}),
    ...(draw.chance(10) ? { notes: { n1: { note: draw.of(notes) } } } : {}),
  }
}

const notes = [
  'Met at the lake festival.',
  'Knows a good carpenter.',
  'Vegetarian. Allergic to nuts.',
  'Two children, Ida and Max.\nBest reached in the evening.',
  'Lent us the tent in 2023; give it back!',
]

function phones(draw: Draw, { phone: [prefix, rest] }: Region): JsonObject {
  const number = () => prefix + rest.replace(/1/g, () => String(draw(0, 9)))
  return {
    p1: { number: number(), features: { mobile: true, voice: true } },
    ...(draw.chance(20) ? { p2: { number: number(), contexts: { work: true } } } : {}),
  }
}

function address(draw: Draw, { cities, streets, country, countryCode }: Region): JsonObject {
  const [postcode, city, region] = draw.of(cities)
  const parts = { name: draw.of(streets), number: String(draw(1, 140)), postcode, locality: city, region, country }
  const components = Object.entries(parts).flatMap(([kind, value]) => (value === undefined ? [] : [{ kind, value }]))
  return { components, countryCode, contexts: { private: true } }
}

/** Some people do not tell their year. */
function birthday(draw: Draw): JsonObject {
  const date = { '@type': 'PartialDate', month: draw(1, 12), day: draw(1, 28) }
  return { kind: 'birth', date: draw.chance(70) ? { ...date, year: draw(1938, 2008) } : date }
}

const time = (date: Date) => date.toISOString().replace(/\.\d+/, '')

function ascii(name: string): string {
  const plain = name.toLowerCase().replaceAll('ß', 'ss').replaceAll('ø', 'o')
  return plain.normalize('NFD').replace(/[^a-z]/g, '')
}
