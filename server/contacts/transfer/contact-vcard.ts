/*
 * Turns a contact card in JSON into the text of a vCard 4.0. A writer collects content lines in
 * one array: first the name, then the other members in the order of the card, then the properties
 * preserved from an earlier vCard. Tables choose the property for a member, and whatever doesn't
 * fit them goes to #addJson together with its path. The card's own vCard member is not written as
 * such, but supplies the preserved properties, earlier conversions and groups. Since lines()
 * appends to the shared array, a writer serves for one call.
 */
import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { type ContentLine, contentLine, escapeText, escapeUri } from '../../lib/content-line.ts'
import { asString, entriesOf } from '../cards/card-entries.ts'
import { vcardGroup } from '../cards/entry-groups.ts'
import { IMPORT_MARKER, isPreservedProperty } from './preserved-properties.ts'
import { addressLine, nameLine } from './vcard-structures.ts'

/** How the entries of a collection are converted to vCard properties (RFC 9555). */
interface EntryRule {
  /**
   * The member that holds the value of the property. If it isn't a string, the whole entry is kept
   * as JSON.
   */
  value: string
  isUri?: boolean
  /**
   * The property for entries without a listed kind. If it is empty, such entries are kept as JSON.
   */
  name: string
  /**
   * Properties by kind, which take precedence over the name. A title of an unlisted kind still
   * becomes TITLE, with its kind added as JSON.
   */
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
/**
 * A wedding has no property for its place, so that place is kept as JSON next to the anniversary.
 */
const PLACES: Record<string, string> = { birth: 'birthplace', death: 'deathplace' }
/** The vCard parameters for properties of an entry. */
const PARAMETERS: Record<string, string> = {
  pref: 'pref',
  listAs: 'index',
  mediaType: 'mediatype',
  service: 'service-type',
  user: 'username',
}
/**
 * Only used for expertise: "high" becomes "expert" there, while the level of a hobby stays "high".
 */
const EXPERTISE: Record<string, string> = { low: 'beginner', medium: 'average', high: 'expert' }
const FEATURES: Record<string, string> = { mobile: 'cell' }
const CONTEXTS: Record<string, string> = { private: 'home' }
/**
 * vCard writes the group before the property name, followed by a dot. Groups with other characters
 * are left out.
 */
const GROUP = /^[A-Za-z0-9-]+$/
/** The path of a pronoun has one more part than those of other entries: "speakToAs/pronouns/k1". */
const MAX_PATH_LENGTH = 3

/**
 * Converts a card to a vCard that other address books can read. Whatever vCard has no property for is included as JSON
 * (JSPROP, RFC 9555).
 */
export function contactVCard({ id: _, addressBookIds: _books, ...card }: JsonObject): string {
  // The parts are joined without a separator, so each line must bring its own line break. The id
  // and address books were removed above, or they would end up as JSON.
  const lines = new CardWriter(card).lines()
  return ['BEGIN:VCARD\r\n', 'VERSION:4.0\r\n', ...lines.map(contentLine), 'END:VCARD\r\n'].join('')
}

class CardWriter {
  readonly #card: JsonObject
  /**
   * Name, parameters, type and value of each property, in this order. The type is not used here.
   */
  readonly #properties: [string, JsonObject, unknown, ...unknown[]][]
  readonly #lines: ContentLine[] = []
  /** New groups, which connect an entry with its label, continue from this number. */
  #lastGroupNumber: number
  /**
   * The keys are escaped paths without a leading slash, such as "phones/k1", so ids must be
   * escaped before a lookup.
   */
  readonly #groupsByEntry: ReadonlyMap<string, string>

  constructor({ vCard, ...card }: JsonObject) {
    this.#card = card
    const { properties, convertedProperties } = objectOf(vCard)
    this.#properties = Array.isArray(properties) ? properties.filter(isPreservedProperty) : []
    this.#conversions = objectOf(convertedProperties)
    // Groups of both sources count, so that a new label can't be tied to an unrelated property by
    // a number already in use.
    const groups = [...this.#properties.map(([, { group }]) => group), ...Object.values(this.#conversions).map(groupOf)]
    const groupNumbers = groups.map((group) => Number(/^item(\d+)$/i.exec(asString(group))?.[1] ?? 0))
    // If "item2" and "ITEM5" exist, the next new group is "item6". Other names count as 0, and the
    // extra 0 covers a card without groups.
    this.#lastGroupNumber = Math.max(0, ...groupNumbers)
    this.#groupsByEntry = sharedGroups(this.#conversions, new Set(this.#properties.map(([, { group }]) => group)))
  }

  /**
   * Details of the original properties, such as name, parameters and group, by the path of the
   * value they became, such as "onlineServices/k1/uri".
   */
  readonly #conversions: JsonObject

  lines(): ContentLine[] {
    this.#addName()
    for (const [member, value] of Object.entries(this.#card)) this.#addMember(member, value)
    // The group is separated from the parameters because it is written before the name.
    for (const [name, { group, ...parameters }, , value] of this.#properties) {
      // contactVCard already writes the version, and a vCard must have only one.
      if (['version', IMPORT_MARKER].includes(name.toLowerCase())) continue
      // The parts of a structured value are escaped one by one, so that the semicolons between
      // them remain separators. A missing part becomes an empty field.
      const values = [value].flat().map((part) => escapeText(String(part ?? '')))
      const parameterValues = Object.entries(parameters).map(([key, parameter]) => [
        key,
        [parameter].flat().map(String),
      ])
      this.#lines.push({
        name,
        group: GROUP.test(asString(group)) ? asString(group) : undefined,
        parameters: Object.fromEntries(parameterValues),
        value: values.join(';'),
      })
    }
    return this.#lines
  }

  #addMember(member: string, value: unknown): void {
    // The name is already written by #addName at this point, and the version is that of the new
    // vCard.
    if (value === null || ['@type', 'version', 'name'].includes(member)) return
    // Members come from the data. Without hasOwn, one called "constructor" would find an inherited
    // function in the table.
    const rule = Object.hasOwn(ENTRIES, member) ? ENTRIES[member] : undefined
    const single = Object.hasOwn(SINGLES, member) ? SINGLES[member] : undefined
    const time = Object.hasOwn(TIMES, member) ? TIMES[member] : undefined
    // The first matching branch wins. A value of the wrong type falls through to the JSON at the
    // end, for example a uid that is a number or an empty list of keywords. Members and keywords
    // are sorted, so that their order doesn't depend on that of the keys.
    if (single && typeof value === 'string') this.#lines.push({ name: single, value: escapeText(value) })
    else if (time && typeof value === 'string') this.#lines.push({ name: time, value: toBasicTime(value) })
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

  /**
   * If there are no entries, the value is kept as a whole, so an empty collection is not lost.
   */
  #each(member: string, map: unknown, add: (id: string, entry: JsonObject) => void): void {
    const entries = entriesOf(map)
    if (entries.length === 0) this.#addJson([member], map)
    for (const [id, entry] of entries) add(id, entry)
  }

  #addName(): void {
    const name = objectOf(this.#card.name)
    const { full, components, isOrdered: _, defaultSeparator: _separator, sortAs: _sort, ...others } = name
    const { phoneticSystem, phoneticScript, ...rest } = others
    const parts = Array.isArray(components) ? components.filter(isObject) : []
    // Without a full name, the components "Ada" and "Lovelace" give "Ada Lovelace".
    const displayName = asString(full) || parts.map(({ value }) => asString(value)).join(' ')
    // FN is mandatory in vCard 4.0, so it is added even if the name is empty.
    this.#lines.push({ name: 'fn', value: escapeText(displayName) })
    const line = nameLine(name)
    const phonetic = { phonetic: asString(phoneticSystem) || undefined, script: asString(phoneticScript) || undefined }
    if (line) this.#lines.push({ name: 'n', ...line, parameters: { ...phonetic, ...line.parameters } })
    else if (parts.length > 0) this.#addJson(['name', 'components'], components)
    // With a line N, the phonetic members are already in its parameters and only extra members of
    // the components are left to add. Without it, the components were added as JSON as a whole, so
    // they are not passed on again.
    this.#addRest(['name'], line ? rest : others, line ? components : undefined)
  }

  #addEntry(member: string, id: string, entry: JsonObject, rule: EntryRule): void {
    const { [rule.value]: value, kind, level, ...others } = entry
    // For titles, "role" gives ROLE and a missing kind gives TITLE. For media, an unlisted kind
    // gives an empty name and thus JSON.
    const propertyName =
      (rule.kinds && typeof kind === 'string' && Object.hasOwn(rule.kinds, kind) && rule.kinds[kind]) || rule.name
    if (typeof value !== 'string' || !propertyName) {
      this.#addJson([member, id], entry)
      return
    }
    // Phones read the addresses of messengers from the property IMPP, with the service in a parameter.
    const conversion = objectOf(this.#conversions[`${member}/${escapePointer(id)}/${rule.value}`])
    // Only entries that were IMPP before are written as IMPP again. The others become
    // SOCIALPROFILE.
    const isMessenger = member === 'onlineServices' && conversion.name === 'impp'
    const service = isMessenger ? asString(objectOf(conversion.parameters)['x-service-type']) : ''
    const isExpertise = kind === 'expertise'
    const levelText = isExpertise && typeof level === 'string' ? (EXPERTISE[level] ?? level) : asString(level)
    // If there is no URI, the value is the name of the user.
    const isText = rule.isUri && !isUri(value)
    // A number such as "tel:+1555" must be marked as a URI, while "+1 555" is plain text, the
    // default for phones.
    const isNumberUri = member === 'phones' && isUri(value)
    const parameters = {
      level: levelText || undefined,
      value: isText ? 'text' : isNumberUri ? 'uri' : undefined,
      'x-service-type': service || undefined,
    }
    // A kind that the property name doesn't express must be kept separately.
    const isKnownKind = !rule.kinds || typeof kind !== 'string' || Object.hasOwn(rule.kinds, kind)
    this.#add(
      [member, id],
      isMessenger ? 'impp' : propertyName,
      (rule.isUri && !isText) || isNumberUri ? escapeUri(value) : escapeText(value),
      {
        parameters,
        rest: isKnownKind ? others : { ...others, kind },
      },
    )
  }

  /**
   * The units follow the name: "Acme" with the unit "Sales" gives "Acme;Sales". A missing name
   * leaves an empty first field, so that no unit is taken for the name.
   */
  #addOrganization(id: string, { name, units, sortAs, ...rest }: JsonObject): void {
    const names = (Array.isArray(units) ? units.filter(isObject) : []).map((unit) => asString(unit.name))
    const parameters = { 'sort-as': asString(sortAs) || undefined }
    this.#add(['organizations', id], 'org', [asString(name), ...names].map(escapeText).join(';'), { parameters, rest })
  }

  #addAddress(id: string, address: JsonObject): void {
    const line = addressLine(address)
    if (!line) {
      this.#addJson(['addresses', id], address)
      return
    }
    // The members named here are covered by the line or its parameters. Whatever remains in the
    // rest is added as JSON.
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
      label: asString(full) || undefined,
      cc: asString(countryCode) || undefined,
      geo: asString(coordinates) || undefined,
      tz: asString(timeZone) || undefined,
    }
    this.#add(['addresses', id], 'adr', line.value, { parameters, rest, components })
  }

  #addAnniversary(id: string, anniversary: JsonObject): void {
    const { kind, date, place, ...rest } = anniversary
    const name = typeof kind === 'string' && Object.hasOwn(ANNIVERSARIES, kind) ? ANNIVERSARIES[kind] : undefined
    const value = toDateValue(date)
    // Without a matching property or a date that vCard can express, the entry is kept whole
    // instead of being split.
    if (!name || value === undefined) {
      this.#addJson(['anniversaries', id], anniversary)
      return
    }
    // Phones store birthdays without a year with the year 1604 and this parameter.
    const conversion = this.#conversions[`anniversaries/${escapePointer(id)}/date`]
    const { 'x-apple-omit-year': omitted } = objectOf(objectOf(conversion).parameters)
    const parameters = { 'x-apple-omit-year': asString(omitted) || undefined }
    const { full, ...placeRest } = objectOf(place)
    const placeName = Object.hasOwn(PLACES, String(kind)) ? PLACES[String(kind)] : undefined
    const hasPlace = placeName !== undefined && typeof full === 'string' && Object.keys(placeRest).length === 0
    this.#add(['anniversaries', id], name, value, { parameters, rest: hasPlace || !place ? rest : { ...rest, place } })
    // The id shows which anniversary the place belongs to.
    if (hasPlace) this.#lines.push({ name: placeName, value: escapeText(full), parameters: { 'prop-id': id } })
  }

  /**
   * The key of the entry is itself the value, so this bypasses #add, which would repeat it as the
   * id, and looks up the group itself.
   */
  #addRelated(uri: string, { relation, ...rest }: JsonObject): void {
    const parameters = { type: trueKeys(relation), value: isUri(uri) ? undefined : 'text' }
    const group = this.#groupsByEntry.get(`relatedTo/${escapePointer(uri)}`)
    this.#lines.push({ name: 'related', group, value: isUri(uri) ? escapeUri(uri) : escapeText(uri), parameters })
    this.#addRest(['relatedTo', uri], rest)
  }

  #addSpeakToAs({ grammaticalGender, pronouns, ...rest }: JsonObject): void {
    if (typeof grammaticalGender === 'string')
      this.#lines.push({ name: 'gramgender', value: escapeText(grammaticalGender) })
    for (const [id, { pronouns: value, ...others }] of entriesOf(pronouns))
      this.#add(['speakToAs', 'pronouns', id], 'pronouns', escapeText(asString(value)), { rest: others })
    this.#addRest(['speakToAs'], rest)
  }

  /** Adds an entry with its id and all parameters. Its other properties are added as JSON. */
  #add(
    path: string[],
    name: string,
    value: string,
    options: { parameters?: ContentLine['parameters']; rest: JsonObject; components?: unknown },
  ): void {
    const { contexts, features, label, author, created, ...rest } = options.rest
    const { uri, name: authorName } = objectOf(author)
    // A private mobile number gets the types "home" and "cell". Names without a translation are
    // used unchanged.
    const types = [
      ...trueKeys(contexts).map((context) => CONTEXTS[context] ?? context),
      ...trueKeys(features).map((feature) => FEATURES[feature] ?? feature),
    ]
    // Members of another type can't be written as a parameter. They stay in the rest and become
    // JSON.
    const parameterMembers = Object.keys(PARAMETERS).filter((member) =>
      ['string', 'number'].includes(typeof rest[member]),
    )
    const parameters = {
      ...options.parameters,
      ...Object.fromEntries(parameterMembers.map((member) => [PARAMETERS[member]!, String(rest[member])])),
      type: types,
      author: asString(uri) || undefined,
      'author-name': asString(authorName) || undefined,
      created: typeof created === 'string' ? toBasicTime(created) : undefined,
      'prop-id': path.at(-1),
    }
    const isLabeled = typeof label === 'string' && label !== ''
    // An existing group is kept, since other properties refer to it. The number only increases if
    // a label needs a new group.
    const group =
      this.#groupsByEntry.get(path.map(escapePointer).join('/')) ??
      (isLabeled ? `item${++this.#lastGroupNumber}` : undefined)
    this.#lines.push({ name, group, value, parameters })
    // The label belongs to the entry only through the common group, so both lines must use the
    // same one.
    if (isLabeled) this.#lines.push({ name: 'x-ablabel', group, value: escapeText(asString(label)) })
    const otherMembers = Object.entries(rest).filter(([member]) => !parameterMembers.includes(member))
    this.#addRest(path, Object.fromEntries(otherMembers), options.components)
  }

  /** Adds the properties that vCard has no equivalent for, including those of the components of a name or address. */
  #addRest(path: string[], rest: JsonObject, components?: unknown): void {
    for (const [member, value] of Object.entries(rest)) if (member !== '@type') this.#addJson([...path, member], value)
    // An additional member of the third component of a name gets the path "name/components/2/…".
    // The index refers to the stored order.
    for (const [index, component] of (Array.isArray(components) ? components : []).entries()) {
      const { '@type': _, kind: _kind, value: _value, ...others } = objectOf(component)
      this.#addRest([...path, 'components', String(index)], others)
    }
  }

  #addJson(path: string[], value: unknown): void {
    // JSON.stringify returns undefined for undefined, which is not a text that can be escaped.
    if (value === undefined) return
    const parameters = { jsptr: path.map(escapePointer).join('/') }
    this.#lines.push({ name: 'jsprop', parameters, value: escapeText(JSON.stringify(value)) })
  }
}

/**
 * The groups that an entry shares with other properties of the vCard, by the path of the entry. For example, phones
 * store the country code of an address in a property of the same group.
 */
function sharedGroups(conversions: JsonObject, usedGroups: ReadonlySet<unknown>): Map<string, string> {
  const groups = new Map<string, string>()
  for (const [path, conversion] of Object.entries(conversions)) {
    const group = groupOf(conversion)
    // A group that no preserved property uses connects nothing any more, so it is not kept.
    if (!group || !usedGroups.has(group)) continue
    const steps = path.split('/', MAX_PATH_LENGTH)
    // Both "phones/k1" and "phones/k1/number" are stored, because the length of an entry's path
    // depends on the member. If conversions of an entry have different groups, the first one
    // stays.
    for (let length = 2; length <= steps.length; length++) groups.getOrInsert(steps.slice(0, length).join('/'), group)
  }
  return groups
}

function groupOf(conversion: unknown): string | undefined {
  const group = vcardGroup(conversion)
  return GROUP.test(group) ? group : undefined
}

function isUri(value: string): boolean {
  // Needs a scheme and no spaces: "mailto:a@b" matches, but "Bob" and "Call: home" don't.
  return /^[a-z][a-z0-9+.-]*:\S*$/i.test(value)
}

/** Converts a time to the basic format of ISO 8601: "20100601T000000Z". */
function toBasicTime(time: string): string {
  return escapeText(time.replace(/\.\d+/, '').replace(/[-:]/g, ''))
}

/**
 * Returns undefined for a date that vCard can't express, which makes the caller keep the entry as
 * JSON.
 */
function toDateValue(date: unknown): string | undefined {
  const { '@type': storedType, utc, year, month, day, ...others } = objectOf(date)
  // Further members, such as a calendar system, would be lost in the short form.
  if (Object.keys(others).length > 0) return undefined
  // A date without a type is a timestamp if it has a UTC time, otherwise a partial date.
  const type = storedType ?? (utc === undefined ? 'PartialDate' : 'Timestamp')
  if (type === 'Timestamp') return typeof utc === 'string' ? toBasicTime(utc) : undefined
  if (type !== 'PartialDate') return undefined
  const digits = (value: unknown, length: number) => String(value).padStart(length, '0')
  if (year !== undefined && month !== undefined && day !== undefined)
    return digits(year, 4) + digits(month, 2) + digits(day, 2)
  // A year and month keep their hyphen, as in "1984-01". A full date has none: "19840102".
  if (year !== undefined) return month === undefined ? digits(year, 4) : `${digits(year, 4)}-${digits(month, 2)}`
  // Month and day without a year give "--0102". One of them alone is not enough.
  return month === undefined || day === undefined ? undefined : `--${digits(month, 2)}${digits(day, 2)}`
}
