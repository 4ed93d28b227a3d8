import { type JsonObject, isObject, asObject, trueKeys } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { type ContentLine, contentLine, escapeText, escapeUri } from '../../lib/content-line.ts'
import { entriesOf, textOf } from '../cards/card-rows.ts'
import { originGroup } from '../cards/entry-groups.ts'
import { isPreservedRow, MARKER } from './preserved-rows.ts'
import { addressLine, nameLine } from './vcard-structures.ts'

/** How the entries of a map become properties (RFC 9555): the member that is the value, and the name by kind. */
interface EntryRule {
  value: string
  isUri?: boolean
  name: string
  kinds?: Record<string, string>
}

const ENTRIES: Record<string, EntryRule> = {
  nicknames: { value: 'name', name: 'nickname' },
  emails: { value: 'address', name: 'email' },
  phones: { value: 'number', name: 'tel' },
  onlineServices: { value: 'uri', isUri: true, name: 'socialprofile' },
  preferredLanguages: { value: 'language', name: 'lang' },
  titles: { value: 'name', name: 'title', kinds: { title: 'title', role: 'role' } },
  notes: { value: 'note', name: 'note' },
  links: { value: 'uri', isUri: true, name: 'url', kinds: { contact: 'contact-uri' } },
  media: { value: 'uri', isUri: true, name: '', kinds: { photo: 'photo', logo: 'logo', sound: 'sound' } },
  cryptoKeys: { value: 'uri', isUri: true, name: 'key' },
  calendars: { value: 'uri', isUri: true, name: '', kinds: { calendar: 'caluri', freeBusy: 'fburl' } },
  schedulingAddresses: { value: 'uri', isUri: true, name: 'caladruri' },
  directories: { value: 'uri', isUri: true, name: '', kinds: { entry: 'source', directory: 'org-directory' } },
  personalInfo: {
    value: 'value',
    name: '',
    kinds: { expertise: 'expertise', hobby: 'hobby', interest: 'interest' },
  },
}
const SINGLES: Record<string, string> = { uid: 'uid', kind: 'kind', prodId: 'prodid', language: 'language' }
const TIMES: Record<string, string> = { created: 'created', updated: 'rev' }
const ANNIVERSARIES: Record<string, string> = { birth: 'bday', wedding: 'anniversary', death: 'deathdate' }
const PLACES: Record<string, string> = { birth: 'birthplace', death: 'deathplace' }
/** Members of an entry that a parameter says. */
const PARAMETERS: Record<string, string> = {
  pref: 'pref',
  listAs: 'index',
  mediaType: 'mediatype',
  service: 'service-type',
  user: 'username',
}
const EXPERTISE: Record<string, string> = { low: 'beginner', medium: 'average', high: 'expert' }
const FEATURES: Record<string, string> = { mobile: 'cell' }
const CONTEXTS: Record<string, string> = { private: 'home' }
const GROUP = /^[A-Za-z0-9-]+$/
/** Steps to an entry: pronouns lie deeper than all others. */
const LONGEST_PATH = 3

/** A stored card as a file that other address books read. What vCard has no word for goes along as JSON. */
export function contactVCard({ id: _, addressBookIds: _books, ...card }: JsonObject): string {
  const lines = new CardWriter(card).lines()
  return ['BEGIN:VCARD\r\n', 'VERSION:4.0\r\n', ...lines.map(contentLine), 'END:VCARD\r\n'].join('')
}

class CardWriter {
  readonly #card: JsonObject
  readonly #rows: [string, JsonObject, unknown, ...unknown[]][]
  readonly #lines: ContentLine[] = []
  /** The groups that join a label to its entry. */
  #groups: number
  readonly #joinedGroups: ReadonlyMap<string, string>

  constructor({ vCard, ...card }: JsonObject) {
    this.#card = card
    const { properties, convertedProperties } = asObject(vCard)
    this.#rows = Array.isArray(properties) ? properties.filter(isPreservedRow) : []
    this.#converted = asObject(convertedProperties)
    const given = [...this.#rows.map(([, { group }]) => group), ...Object.values(this.#converted).map(groupOf)]
    const taken = given.map((group) => Number(/^item(\d+)$/i.exec(textOf(group))?.[1] ?? 0))
    this.#groups = Math.max(0, ...taken)
    this.#joinedGroups = joinedGroups(this.#converted, new Set(this.#rows.map(([, { group }]) => group)))
  }

  readonly #converted: JsonObject

  lines(): ContentLine[] {
    this.#addName()
    for (const [member, value] of Object.entries(this.#card)) this.#addMember(member, value)
    for (const [name, { group, ...parameters }, , value] of this.#rows) {
      if (['version', MARKER].includes(name.toLowerCase())) continue
      const values = [value].flat().map((part) => escapeText(String(part ?? '')))
      const told = Object.entries(parameters).map(([key, given]) => [key, [given].flat().map(String)])
      this.#lines.push({
        name,
        group: GROUP.test(textOf(group)) ? textOf(group) : undefined,
        parameters: Object.fromEntries(told),
        value: values.join(';'),
      })
    }
    return this.#lines
  }

  #addMember(member: string, value: unknown): void {
    if (value === null || ['@type', 'version', 'name'].includes(member)) return
    const rule = Object.hasOwn(ENTRIES, member) ? ENTRIES[member] : undefined
    const single = Object.hasOwn(SINGLES, member) ? SINGLES[member] : undefined
    const time = Object.hasOwn(TIMES, member) ? TIMES[member] : undefined
    if (single && typeof value === 'string') this.#lines.push({ name: single, value: escapeText(value) })
    else if (time && typeof value === 'string') this.#lines.push({ name: time, value: basicTime(value) })
    else if (rule) this.#each(member, value, (id, entry) => this.#addEntry(member, id, entry, rule))
    else if (member === 'organizations') this.#each(member, value, (id, entry) => this.#addOrganization(id, entry))
    else if (member === 'addresses') this.#each(member, value, (id, entry) => this.#addAddress(id, entry))
    else if (member === 'anniversaries') this.#each(member, value, (id, entry) => this.#addAnniversary(id, entry))
    else if (member === 'relatedTo') this.#each(member, value, (uri, entry) => this.#addRelated(uri, entry))
    else if (member === 'speakToAs' && isObject(value)) this.#addSpeakToAs(value)
    else if (member === 'members' && trueKeys(value).length > 0)
      for (const uid of trueKeys(value).sort())
        this.#lines.push({ name: 'member', value: isUri(uid) ? escapeUri(uid) : escapeText(uid) })
    else if (member === 'keywords' && trueKeys(value).length > 0)
      this.#lines.push({ name: 'categories', value: trueKeys(value).sort().map(escapeText).join() })
    else this.#addJson([member], value)
  }

  #each(member: string, map: unknown, add: (id: string, entry: JsonObject) => void): void {
    const entries = entriesOf(map)
    if (entries.length === 0) this.#addJson([member], map)
    for (const [id, entry] of entries) add(id, entry)
  }

  #addName(): void {
    const name = asObject(this.#card.name)
    const { full, components, isOrdered: _, defaultSeparator: _separator, sortAs: _sort, ...others } = name
    const { phoneticSystem, phoneticScript, ...rest } = others
    const parts = Array.isArray(components) ? components.filter(isObject) : []
    const shown = textOf(full) || parts.map(({ value }) => textOf(value)).join(' ')
    this.#lines.push({ name: 'fn', value: escapeText(shown) })
    const line = nameLine(name)
    const phonetic = { phonetic: textOf(phoneticSystem) || undefined, script: textOf(phoneticScript) || undefined }
    if (line) this.#lines.push({ name: 'n', ...line, parameters: { ...phonetic, ...line.parameters } })
    else if (parts.length > 0) this.#addJson(['name', 'components'], components)
    this.#addRest(['name'], line ? rest : others, line ? components : undefined)
  }

  #addEntry(member: string, id: string, entry: JsonObject, rule: EntryRule): void {
    const { [rule.value]: value, kind, level, ...others } = entry
    const byKind =
      (rule.kinds && typeof kind === 'string' && Object.hasOwn(rule.kinds, kind) && rule.kinds[kind]) || rule.name
    if (typeof value !== 'string' || !byKind) {
      this.#addJson([member, id], entry)
      return
    }
    // Phones know where to write to somebody by a line of its own, and by the service that it names.
    const origin = asObject(this.#converted[`${member}/${escapePointer(id)}/${rule.value}`])
    const isMessenger = member === 'onlineServices' && origin.name === 'impp'
    const service = isMessenger ? textOf(asObject(origin.parameters)['x-service-type']) : ''
    const isExpertise = kind === 'expertise'
    const told = isExpertise && typeof level === 'string' ? (EXPERTISE[level] ?? level) : textOf(level)
    // A name on a service stands where its address would.
    const isText = rule.isUri && !isUri(value)
    const isNumberUri = member === 'phones' && isUri(value)
    const parameters = {
      level: told || undefined,
      value: isText ? 'text' : isNumberUri ? 'uri' : undefined,
      'x-service-type': service || undefined,
    }
    const isTold = !rule.kinds || typeof kind !== 'string' || Object.hasOwn(rule.kinds, kind)
    this.#add(
      [member, id],
      isMessenger ? 'impp' : byKind,
      (rule.isUri && !isText) || isNumberUri ? escapeUri(value) : escapeText(value),
      {
        parameters,
        rest: isTold ? others : { ...others, kind },
      },
    )
  }

  #addOrganization(id: string, { name, units, sortAs, ...rest }: JsonObject): void {
    const names = (Array.isArray(units) ? units.filter(isObject) : []).map((unit) => textOf(unit.name))
    const parameters = { 'sort-as': textOf(sortAs) || undefined }
    this.#add(['organizations', id], 'org', [textOf(name), ...names].map(escapeText).join(';'), { parameters, rest })
  }

  #addAddress(id: string, address: JsonObject): void {
    const line = addressLine(address)
    if (!line) {
      this.#addJson(['addresses', id], address)
      return
    }
    const {
      components,
      isOrdered: _,
      defaultSeparator: _separator,
      full,
      countryCode,
      coordinates,
      timeZone,
      ...rest
    } = address
    const parameters = {
      ...line.parameters,
      label: textOf(full) || undefined,
      cc: textOf(countryCode) || undefined,
      geo: textOf(coordinates) || undefined,
      tz: textOf(timeZone) || undefined,
    }
    this.#add(['addresses', id], 'adr', line.value, { parameters, rest, components })
  }

  #addAnniversary(id: string, anniversary: JsonObject): void {
    const { kind, date, place, ...rest } = anniversary
    const name = typeof kind === 'string' && Object.hasOwn(ANNIVERSARIES, kind) ? ANNIVERSARIES[kind] : undefined
    const value = dateValue(date)
    if (!name || value === undefined) {
      this.#addJson(['anniversaries', id], anniversary)
      return
    }
    // Phones write the year 1604 for none, and say so beside it.
    const converted = this.#converted[`anniversaries/${escapePointer(id)}/date`]
    const { 'x-apple-omit-year': omitted } = asObject(asObject(converted).parameters)
    const parameters = { 'x-apple-omit-year': textOf(omitted) || undefined }
    const { full, ...placeRest } = asObject(place)
    const placeName = Object.hasOwn(PLACES, String(kind)) ? PLACES[String(kind)] : undefined
    const hasPlace = placeName !== undefined && typeof full === 'string' && Object.keys(placeRest).length === 0
    this.#add(['anniversaries', id], name, value, { parameters, rest: hasPlace || !place ? rest : { ...rest, place } })
    if (hasPlace) this.#lines.push({ name: placeName, value: escapeText(full), parameters: { 'prop-id': id } })
  }

  #addRelated(uri: string, { relation, ...rest }: JsonObject): void {
    const parameters = { type: trueKeys(relation), value: isUri(uri) ? undefined : 'text' }
    const group = this.#joinedGroups.get(`relatedTo/${escapePointer(uri)}`)
    this.#lines.push({ name: 'related', group, value: isUri(uri) ? escapeUri(uri) : escapeText(uri), parameters })
    this.#addRest(['relatedTo', uri], rest)
  }

  #addSpeakToAs({ grammaticalGender, pronouns, ...rest }: JsonObject): void {
    if (typeof grammaticalGender === 'string')
      this.#lines.push({ name: 'gramgender', value: escapeText(grammaticalGender) })
    for (const [id, { pronouns: value, ...others }] of entriesOf(pronouns))
      this.#add(['speakToAs', 'pronouns', id], 'pronouns', escapeText(textOf(value)), { rest: others })
    this.#addRest(['speakToAs'], rest)
  }

  /** An entry under its own id, with what parameters can say of it; the rest of it follows as JSON. */
  #add(
    path: string[],
    name: string,
    value: string,
    more: { parameters?: ContentLine['parameters']; rest: JsonObject; components?: unknown },
  ): void {
    const { contexts, features, label, author, created, ...rest } = more.rest
    const { uri, name: authorName } = asObject(author)
    const types = [
      ...trueKeys(contexts).map((context) => CONTEXTS[context] ?? context),
      ...trueKeys(features).map((feature) => FEATURES[feature] ?? feature),
    ]
    const told = Object.keys(PARAMETERS).filter((member) => ['string', 'number'].includes(typeof rest[member]))
    const parameters = {
      ...more.parameters,
      ...Object.fromEntries(told.map((member) => [PARAMETERS[member]!, String(rest[member])])),
      type: types,
      author: textOf(uri) || undefined,
      'author-name': textOf(authorName) || undefined,
      created: typeof created === 'string' ? basicTime(created) : undefined,
      'prop-id': path.at(-1),
    }
    const isLabelled = typeof label === 'string' && label !== ''
    const group =
      this.#joinedGroups.get(path.map(escapePointer).join('/')) ?? (isLabelled ? `item${++this.#groups}` : undefined)
    this.#lines.push({ name, group, value, parameters })
    if (isLabelled) this.#lines.push({ name: 'x-ablabel', group, value: escapeText(textOf(label)) })
    const left = Object.entries(rest).filter(([member]) => !told.includes(member))
    this.#addRest(path, Object.fromEntries(left), more.components)
  }

  /** What no property or parameter says: unknown members, and those of the parts of a name or an address. */
  #addRest(path: string[], rest: JsonObject, components?: unknown): void {
    for (const [member, value] of Object.entries(rest)) if (member !== '@type') this.#addJson([...path, member], value)
    for (const [index, component] of (Array.isArray(components) ? components : []).entries()) {
      const { '@type': _, kind: _kind, value: _value, ...others } = asObject(component)
      this.#addRest([...path, 'components', String(index)], others)
    }
  }

  #addJson(path: string[], value: unknown): void {
    if (value === undefined) return
    const parameters = { jsptr: path.map(escapePointer).join('/') }
    this.#lines.push({ name: 'jsprop', parameters, value: escapeText(JSON.stringify(value)) })
  }
}

/**
 * The groups that join entries to further lines of their vCard, such as the country by which a phone writes an address, by
 * the paths of the entries.
 */
function joinedGroups(converted: JsonObject, ofRows: ReadonlySet<unknown>): Map<string, string> {
  const groups = new Map<string, string>()
  for (const [path, origin] of Object.entries(converted)) {
    const group = groupOf(origin)
    if (!group || !ofRows.has(group)) continue
    const steps = path.split('/', LONGEST_PATH)
    for (let length = 2; length <= steps.length; length++) groups.getOrInsert(steps.slice(0, length).join('/'), group)
  }
  return groups
}

function groupOf(origin: unknown): string | undefined {
  const group = originGroup(origin)
  return GROUP.test(group) ? group : undefined
}

function isUri(value: string): boolean {
  return /^[a-z][a-z0-9+.-]*:\S*$/i.test(value)
}

/** "2010-06-01T00:00:00Z" without what vCards leave out. */
function basicTime(time: string): string {
  return escapeText(time.replace(/\.\d+/, '').replace(/[-:]/g, ''))
}

function dateValue(date: unknown): string | undefined {
  const { '@type': given, utc, year, month, day, ...others } = asObject(date)
  if (Object.keys(others).length > 0) return undefined
  const type = given ?? (utc === undefined ? 'PartialDate' : 'Timestamp')
  if (type === 'Timestamp') return typeof utc === 'string' ? basicTime(utc) : undefined
  if (type !== 'PartialDate') return undefined
  const digits = (value: unknown, length: number) => String(value).padStart(length, '0')
  if (year !== undefined && month !== undefined && day !== undefined)
    return digits(year, 4) + digits(month, 2) + digits(day, 2)
  if (year !== undefined) return month === undefined ? digits(year, 4) : `${digits(year, 4)}-${digits(month, 2)}`
  return month === undefined || day === undefined ? undefined : `--${digits(month, 2)}${digits(day, 2)}`
}
