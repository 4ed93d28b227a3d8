/*
 * Generates contact cards that look random but can be repeated. Each person gets a random number
 * generator seeded with their index; it first chooses the region and the name, then createPerson
 * draws the remaining details from it. The map of used names is the only thing that connects one
 * person to the next. Since every draw advances the generator, adding or moving one changes all
 * later details of each person. The given date affects only when cards were created and updated.
 */
import type { JsonObject } from '../../../shared/lib/json.ts'
import { portrait } from './portrait.ts'
import { type Region, regions } from './regions.ts'

const DAY = 86_400_000

/** Creates fictional people for a large address book, always the same ones. */
export function* manyPeople(count: number, now: Date): Generator<JsonObject> {
  // Counts the bearers of each full name, across all regions.
  const used = new Map<string, number>()
  for (let index = 0; index < count; index++) {
    const random = createRandom(index)
    // Six of ten people come from the first three regions; the others are spread over all regions,
    // including those three. So the order of the regions matters, and there must be at least
    // three.
    const region = regions[random(0, 9) < 6 ? random(0, 2) : random(0, regions.length - 1)]!
    const given = random.pick(region.given)
    const start = random(0, region.surnames.length - 1)
    // Rotates the list to begin at a random place: with five surnames and start 3, the order is 3,
    // 4, 0, 1, 2. The search then takes the first one that is still free with this given name, and
    // only when none is left does a name occur twice.
    const surnames = [...region.surnames.slice(start), ...region.surnames.slice(0, start)]
    const surname = surnames.find((free) => !used.has(`${given} ${free}`)) ?? surnames[0]!
    const name = `${given} ${surname}`
    const duplicates = used.get(name) ?? 0
    used.set(name, duplicates + 1)
    yield createPerson({
      index,
      random,
      region,
      given,
      surname,
      suffix: duplicates === 0 ? '' : String(duplicates + 1),
      now,
    })
  }
}

interface Random {
  /** Returns a whole number from `min` to `max`. */
  (min: number, max: number): number
  /**
   * The list must not be empty.
   */
  pick<Item>(items: readonly Item[]): Item
  chance(percent: number): boolean
}

/** Creates a random number generator that always returns the same numbers for a seed. */
function createRandom(seed: number): Random {
  // Multiplying by an odd number in 32 bits gives neighbouring seeds different states that are far
  // apart.
  let state = Math.imul(seed + 1, 2_654_435_761) >>> 0
  const random = (min: number, max: number) => {
    state = (Math.imul(state ^ (state >>> 15), 2_246_822_519) + 0x9e3779b9) >>> 0
    // Both ends are included: for 1 to 12 the remainder is 0 to 11. The lowest seven bits of the
    // state are not used.
    return min + ((state >>> 7) % (max - min + 1))
  }
  // Both methods draw from the same state as the function itself, one number per call.
  return Object.assign(random, {
    pick: <Item>(items: readonly Item[]) => items[random(0, items.length - 1)]!,
    chance: (percent: number) => random(1, 100) <= percent,
  })
}

interface PersonOptions {
  index: number
  random: Random
  region: Region
  given: string
  surname: string
  suffix: string
  now: Date
}

function createPerson({ index, random, region, given, surname, suffix, now }: PersonOptions): JsonObject {
  const [company, domain] = random.pick(region.companies)
  const isAtWork = random.chance(55)
  // A card is at least 40 days old and was updated at most 30 days later, so no update lies in the
  // future.
  const created = new Date(now.getTime() - random(40, 2500) * DAY)
  const updated = new Date(created.getTime() + random(0, 30) * DAY)
  const isJapanese = region.language === 'ja'
  // ascii would leave nothing of a name in Japanese script, so these addresses use the index. For
  // others, the second bearer of a name gets a 2 appended.
  const local = isJapanese ? `kaiin${index}` : `${ascii(given)}.${ascii(surname)}${suffix}`
  const nameParts = [
    { kind: 'given', value: given },
    { kind: 'surname', value: surname },
  ]
  // Everybody has an email address: whoever has no work address always gets a private one, without
  // a draw. The uid contains the index in hexadecimal, so 255 ends in 0000000000ff.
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
      ...(!isAtWork || random.chance(30)
        ? { e2: { address: `${local}@example.${random.pick(['org', 'net', 'com'])}`, contexts: { private: true } } }
        : {}),
    },
    ...(random.chance(75) ? { phones: phones(random, region) } : {}),
    ...(isAtWork
      ? { organizations: { o1: { name: company } }, titles: { t1: { name: random.pick(region.jobs) } } }
      : {}),
    ...(random.chance(45) ? { addresses: { a1: address(random, region) } } : {}),
    ...(random.chance(40) ? { anniversaries: { b1: birthday(random) } } : {}),
    ...(random.chance(30)
      ? {
          media: { m1: { kind: 'photo', mediaType: 'image/png', uri: portrait(random.pick(region.skins), index % 6) } },
        }
      : {}),
    ...(random.chance(12)
      ? { keywords: { [random.pick(['Garden', 'Choir', 'School', 'Neighbours', 'Holiday'])]: true } }
      : {}),
    ...(random.chance(10) ? { notes: { n1: { note: random.pick(notes) } } } : {}),
  }
}

const notes = [
  'Met at the lake festival.',
  'Knows a good carpenter.',
  'Vegetarian. Allergic to nuts.',
  'Two children, Ida and Max.\nBest reached in the evening.',
  'Lent us the tent in 2023; give it back!',
]

function phones(random: Random, { phone: [prefix, rest] }: Region): JsonObject {
  // Each 1 in the pattern stands for a random digit; its other characters and the prefix stay as
  // they are.
  const number = () => prefix + rest.replace(/1/g, () => String(random(0, 9)))
  return {
    p1: { number: number(), features: { mobile: true, voice: true } },
    ...(random.chance(20) ? { p2: { number: number(), contexts: { work: true } } } : {}),
  }
}

function address(random: Random, { cities, streets, country, countryCode }: Region): JsonObject {
  const [postcode, city, region] = random.pick(cities)
  // The order of these keys becomes the order of the components. A city without a region leaves
  // that component out.
  const parts = {
    name: random.pick(streets),
    number: String(random(1, 140)),
    postcode,
    locality: city,
    region,
    country,
  }
  const components = Object.entries(parts).flatMap(([kind, value]) => (value === undefined ? [] : [{ kind, value }]))
  return { components, countryCode, contexts: { private: true } }
}

/** Some people don't reveal the year. */
function birthday(random: Random): JsonObject {
  // Ends at day 28 so that the date exists in every month and year.
  const date = { '@type': 'PartialDate', month: random(1, 12), day: random(1, 28) }
  return { kind: 'birth', date: random.chance(70) ? { ...date, year: random(1938, 2008) } : date }
}

/**
 * Removes the milliseconds: 09:26:53.000Z becomes 09:26:53Z.
 */
const time = (date: Date) => date.toISOString().replace(/\.\d+/, '')

function ascii(name: string): string {
  // These two letters do not decompose, so they would be lost in the next step. There, ê becomes e
  // and an accent, of which only the e is kept: Inês gives ines and Weiß gives weiss.
  const plain = name.toLowerCase().replaceAll('ß', 'ss').replaceAll('ø', 'o')
  return plain.normalize('NFD').replace(/[^a-z]/g, '')
}
