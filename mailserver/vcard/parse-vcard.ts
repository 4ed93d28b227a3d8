/*
 * Converts the first vCard of a file to a JSContact card. `parseVcard` splits the lines by
 * language, reads each version with a `CardReader` of its own and adds the other languages as
 * localizations of the main card. The reader deletes the parameters it has used from a line, so
 * whatever remains at the end is what `vCard` has to keep, along with the properties that have no
 * counterpart. Lines that add to the entry of another line are read after the rest, and values
 * with an explicit path are set last.
 */
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../shared/lib/json-pointer.ts'
import { ADDRESS_KINDS, NAME_KINDS, readComponents, withoutRepeatedStreet } from './components.ts'
import { parseDate, parseTime, parseZone } from './dates.ts'
import { compareMembers, splitByLanguage } from './split-by-language.ts'
import { readFirstVcard, splitParts, unescapeText, type VcardLine } from './vcard-lines.ts'

/** Reads the first vCard in a file as a JSContact card. Returns undefined if there is none. */
export function parseVcard(bytes: Buffer): JsonObject | undefined {
  const all = readFirstVcard(bytes)
  if (!all) return undefined
  const { language, lines, others } = splitByLanguage(all)
  // The reader removes parameters from the lines, so it gets copies.
  const read = (version: VcardLine[]) =>
    new CardReader().read(version.map((line) => ({ ...line, parameters: new Map(line.parameters) })))
  const card = read(lines)
  // `vCard` is left out on both sides of the comparison, so leftover properties and parameters
  // never become part of a localization.
  const { vCard: _, ...original } = card
  const localizations = [...others].map(([other, version]) => {
    const { vCard: _extras, ...translated } = read(version)
    return [other, Object.fromEntries(compareMembers(original, translated))]
  })
  // The card's own members come second, so a LANGUAGE property in the vCard wins over the language
  // found by the split.
  return {
    ...(language === undefined ? {} : { language }),
    ...card,
    ...(localizations.length > 0 ? { localizations: Object.fromEntries(localizations) } : {}),
  }
}

/** Properties that become entries: the map, the member for the value, and members that are always the same. */
const ENTRY_MEMBERS: Record<string, [map: string, member: string, fixed?: JsonObject]> = {
  email: ['emails', 'address'],
  tel: ['phones', 'number'],
  impp: ['onlineServices', 'uri'],
  socialprofile: ['onlineServices', 'uri'],
  lang: ['preferredLanguages', 'language'],
  url: ['links', 'uri'],
  'contact-uri': ['links', 'uri', { kind: 'contact' }],
  photo: ['media', 'uri', { kind: 'photo' }],
  logo: ['media', 'uri', { kind: 'logo' }],
  sound: ['media', 'uri', { kind: 'sound' }],
  key: ['cryptoKeys', 'uri'],
  fburl: ['calendars', 'uri', { kind: 'freeBusy' }],
  caluri: ['calendars', 'uri', { kind: 'calendar' }],
  caladruri: ['schedulingAddresses', 'uri'],
  source: ['directories', 'uri', { kind: 'entry' }],
  'org-directory': ['directories', 'uri', { kind: 'directory' }],
  title: ['titles', 'name', { kind: 'title' }],
  role: ['titles', 'name', { kind: 'role' }],
  note: ['notes', 'note'],
  expertise: ['personalInfo', 'value', { kind: 'expertise' }],
  hobby: ['personalInfo', 'value', { kind: 'hobby' }],
  interest: ['personalInfo', 'value', { kind: 'interest' }],
}
const ANNIVERSARY_KINDS: Record<string, string> = { bday: 'birth', anniversary: 'wedding', deathdate: 'death' }
/**
 * The values match those of the anniversaries above, because a place finds its date by this kind.
 */
const PLACE_KINDS: Record<string, string> = { birthplace: 'birth', deathplace: 'death' }
/**
 * The first line sets the member, and a repeated one is kept as a row. A `Map` has no inherited
 * names, so it can be asked for any name in the file.
 */
const SINGLE_MEMBERS = new Map(Object.entries({ uid: 'uid', kind: 'kind', prodid: 'prodId', language: 'language' }))

/**
 * The types of a phone that become features. Those not listed become contexts.
 */
const PHONE_FEATURES: Record<string, string> = {
  cell: 'mobile',
  ...Object.fromEntries(
    ['voice', 'fax', 'pager', 'video', 'text', 'textphone', 'main-number'].map((name) => [name, name]),
  ),
}
/**
 * Levels that aren't listed are taken over in lower case.
 */
const LEVELS: Record<string, string> = { beginner: 'low', average: 'medium', expert: 'high' }
/** Parameters that become members. The others are stored in `vCard`. */
const PARAMETER_MEMBERS: Record<string, [name: string, read?: (value: string) => unknown]> = {
  pref: ['pref', Number],
  index: ['listAs', Number],
  mediatype: ['mediaType'],
  level: ['level', (value) => LEVELS[value.toLowerCase()] ?? value.toLowerCase()],
  label: ['label'],
  'service-type': ['service'],
  username: ['user'],
  created: ['created', parseTime],
}
const ADDRESS_MEMBERS: Record<string, string> = { label: 'full', cc: 'countryCode', geo: 'coordinates', tz: 'timeZone' }
/**
 * `parametersOf` writes these in upper case, however the vCard has them. Other values keep their
 * case, apart from two parameters that it always writes in lower case.
 */
const UPPERCASE_VALUES = ['home', 'work', 'text', 'uri', 'date', 'date-time', 'timestamp', 'jpeg', 'png', 'gif']

/** Whether Stalwart changes the order of the lines. It does so in long vCards with labels between other properties. */
function isReordered(lines: readonly VcardLine[]): boolean {
  const isLabel = ({ name }: VcardLine) => name === 'x-ablabel'
  // With a label in the middle and another property at the end, 21 lines count as reordered, but
  // 20 don't.
  return lines.length > 20 && lines.some(isLabel) && !isLabel(lines.at(-1)!)
}

/**
 * Holds the state of one conversion, so each card needs a new reader. `#card` collects the
 * members, `#converted` the unused parameters by the path of their member, and `#rows` the
 * properties without a counterpart.
 */
class CardReader {
  readonly #card: JsonObject = {}
  readonly #converted: JsonObject = {}
  readonly #rows: unknown[] = []
  /** The entries by group, for the labels that other properties give them. */
  readonly #entriesByGroup = new Map<string, { map: string; id: string }>()
  /**
   * Paths and values from JSPROP, held back until the rest of the card is complete.
   */
  readonly #pointers: [string, unknown][] = []
  #isVersion4 = false

  read(lines: readonly VcardLine[]): JsonObject {
    // These lines look for an entry that another line creates, possibly further down, so they have
    // to wait.
    const isDependent = ({ name }: VcardLine) => ['x-ablabel', 'tz', 'geo', ...Object.keys(PLACE_KINDS)].includes(name)
    // Has to be known before the first line is read, because `#addAnniversary` treats dates in
    // version 4.0 differently.
    this.#isVersion4 = lines.some(({ name, value }) => name === 'version' && value === '4.0')
    const byName = (propertyName: string) => lines.filter(({ name }) => name === propertyName)
    // The order has visible effects: it decides which entry becomes `k1`, and which of several
    // lines for a single member is used.
    for (const line of isReordered(lines) ? lines.toReversed() : lines) if (!isDependent(line)) this.#readLine(line)
    for (const name of [...Object.keys(PLACE_KINDS), 'tz', 'geo', 'x-ablabel'])
      for (const line of byName(name)) this.#readDependentLine(line)
    // Needs all titles and organizations, since a role may come before its organization in the
    // file.
    this.#linkRoles()
    const vCard = {
      ...(Object.keys(this.#converted).length > 0 ? { convertedProperties: this.#converted } : {}),
      ...(this.#rows.length > 0 ? { properties: this.#rows } : {}),
    }
    const card = { '@type': 'Card', version: '1.0', ...this.#card, ...(Object.keys(vCard).length > 0 ? { vCard } : {}) }
    // Comes last, so these values replace what other properties have put at the same path.
    for (const [path, value] of this.#pointers) setAtPath(card, path.split('/').map(unescapePointer), value)
    return card
  }

  #readLine(line: VcardLine) {
    const { name, value } = line
    const text = unescapeText(value)
    const single = SINGLE_MEMBERS.get(name)
    // The names come from the file, so `Object.hasOwn` is needed: a property called "constructor"
    // would otherwise find an inherited member.
    if (Object.hasOwn(ENTRY_MEMBERS, name)) this.#addMapped(line, ENTRY_MEMBERS[name]!)
    else if (Object.hasOwn(ANNIVERSARY_KINDS, name)) this.#addAnniversary(line)
    else if (single && this.#card[single] === undefined)
      this.#card[single] = name === 'kind' ? text.toLowerCase() : text
    else (this.#readers.get(name) ?? this.#addRow).call(this, line, text)
  }

  /** Properties that need their own conversion. */
  readonly #readers = new Map<string, (line: VcardLine, text: string) => void>(
    Object.entries({
      fn: this.#addName,
      n: this.#addName,
      adr: this.#addAddress,
      org: this.#addOrganization,
      rev: this.#setTime,
      created: this.#setTime,
      related: this.#addRelated,
      pronouns: this.#addPronouns,
      // Members and keywords are sets whose keys are the values, so duplicates merge into one.
      member: (_, text) => this.#setEntry('members', text, true),
      // One line can give several entries. Parameters that become members are used up by the first
      // name, while the others are kept for each name.
      nickname: (line) => {
        for (const name of splitParts(line.value, ','))
          this.#add(line, 'nicknames', 'name', { name: unescapeText(name) })
      },
      categories: ({ value }) => {
        for (const keyword of splitParts(value, ',')) this.#setEntry('keywords', unescapeText(keyword), true)
      },
      gramgender: (line, text) => {
        this.#setEntry('speakToAs', 'grammaticalGender', text.toLowerCase())
        this.#keepParameters(line, 'speakToAs/grammaticalGender')
      },
      // The value is JSON, and the JSPTR parameter says where in the card it belongs.
      jsprop: ({ parameters }, text) => {
        const [pointer] = parameters.get('jsptr') ?? []
        if (pointer !== undefined) this.#pointers.push([pointer, JSON.parse(text)])
      },
    }),
  )

  #addOrganization(line: VcardLine) {
    // The first component is the organization itself and the others are its units.
    // "Example;;Sales" gives the name "Example" and one unit, as the empty one is skipped.
    const [name = '', ...units] = splitParts(line.value, ';').map(unescapeText)
    const namedUnits = units.filter((unit) => unit !== '').map((unit) => ({ name: unit }))
    const sortAs = line.parameters.get('sort-as')
    line.parameters.delete('sort-as')
    // Leftover parameters are stored under the path of a member, so without a name the units have
    // to serve as that member.
    this.#add(line, 'organizations', name === '' ? 'units' : 'name', {
      ...(name === '' ? {} : { name }),
      ...(namedUnits.length > 0 ? { units: namedUnits } : {}),
      ...(sortAs ? { sortAs: sortAs.join(',') } : {}),
    })
  }

  #addRelated(line: VcardLine, text: string) {
    const types = line.parameters.get('type') ?? []
    line.parameters.delete('type')
    // The value is the key, so a later line with the same value replaces the relation.
    // `TYPE=friend` gives `{ friend: true }`, and no type gives an empty relation.
    this.#setEntry('relatedTo', text, { relation: Object.fromEntries(types.map((type) => [type.toLowerCase(), true])) })
    // The key is often a URI with slashes. Unescaped, it would look like several steps of the
    // path.
    this.#keepParameters(line, `relatedTo/${escapePointer(text)}`)
  }

  #addPronouns(line: VcardLine, text: string) {
    // `#setEntry` replaces the whole `pronouns` member, so the existing ones have to be copied
    // into the new value.
    const { pronouns = {} } = (this.#card.speakToAs ?? {}) as { pronouns?: JsonObject }
    const id = this.#newId(line, pronouns)
    this.#setEntry('speakToAs', 'pronouns', { ...pronouns, [id]: { pronouns: text, ...this.#readParameters(line) } })
    this.#keepParameters(line, `speakToAs/pronouns/${id}/pronouns`)
  }

  #setTime(line: VcardLine) {
    const time = parseTime(line.value)
    // A time that can't be parsed is kept as a row. Of several valid lines, the last one counts.
    if (time === undefined) this.#addRow(line)
    else this.#card[line.name === 'rev' ? 'updated' : 'created'] = time
  }

  /** Reads a property that belongs to the entry of another one. */
  #readDependentLine(line: VcardLine) {
    const { name, group, value } = line
    const text = unescapeText(value)
    if (name === 'x-ablabel') {
      // `item1.X-ABLABEL` gives its text to the entry of `item1.TEL`. If several entries share a
      // group, the label goes to the one added last.
      const target = this.#entriesByGroup.get(group ?? '')
      if (!target) return this.#addRow(line)
      const entry = this.#entries(target.map)[target.id]!
      // This is the entry inside the card, not a copy, so the label takes effect at once and
      // replaces one from a LABEL parameter.
      entry.label = text
      return this.#keepParameters(line, `${target.map}/${target.id}/label`, 'x-ablabel')
    }
    if (Object.hasOwn(PLACE_KINDS, name)) {
      // With PROP-ID, the place belongs to the anniversary with that id, if the kind fits as well.
      // Without it, the first anniversary of the kind is used.
      const [key] = line.parameters.get('prop-id') ?? []
      line.parameters.delete('prop-id')
      const [id] =
        Object.entries(this.#entries('anniversaries')).find(
          ([each, { kind }]) => kind === PLACE_KINDS[name] && (key === undefined || key === each),
        ) ?? []
      if (id === undefined) return this.#addRow(line)
      this.#entries('anniversaries')[id]!.place = { full: text }
      return this.#keepParameters(line, `anniversaries/${id}/place/full`)
    }
    const member = name === 'tz' ? 'timeZone' : 'coordinates'
    // Spreads the lines over the addresses: the first TZ goes to the first address that has
    // components but no time zone yet, the second to the next such address. If none is left, a new
    // address is created with just this member.
    const existing = Object.entries(this.#entries('addresses')).find(([, entry]) => entry.components && !entry[member])
    const id = existing?.[0] ?? this.#newId(line, this.#entries('addresses'))
    this.#setEntry('addresses', id, { ...existing?.[1], [member]: name === 'tz' ? parseZone(text) : text })
    this.#keepParameters(line, `addresses/${id}/${member}`, name)
  }

  #addMapped(line: VcardLine, [map, member, fixed]: [string, string, JsonObject?]) {
    const { parameters, value } = line
    // Both parameters are taken off the line even if only one is there, so they aren't stored
    // again as leftovers.
    const author = { uri: parameters.get('author')?.[0], name: parameters.get('author-name')?.[0] }
    parameters.delete('author')
    parameters.delete('author-name')
    // `delete` returns whether the parameter was there, so the mere presence of ENCODING marks the
    // value as inline data.
    const isData = parameters.delete('encoding')
    if (member === 'uri' && parameters.get('value')?.[0]?.toLowerCase() === 'uri') parameters.delete('value')
    const type = parameters.get('type')?.[0]?.toLowerCase()
    // The type is the image format here: `TYPE=JPEG` with an encoding gives
    // "data:image/jpeg;base64,". "home" and "work" are contexts, so they leave the media type
    // empty.
    const mediaType = type && isData && !['home', 'work'].includes(type) ? `image/${type}` : ''
    const text = isData ? `data:${mediaType};base64,${value}` : unescapeText(value)
    const authorText = author.uri ?? author.name
    // The way through JSON removes the member of the author that is undefined.
    this.#add(
      line,
      map,
      member,
      {
        [member]: text,
        ...fixed,
        ...(authorText === undefined ? {} : { author: JSON.parse(JSON.stringify(author)) }),
      },
      line.name === 'impp' ? 'impp' : undefined,
    )
  }

  /**
   * FN and N fill the same `name` object in either order, so each copies what the other has set.
   * Once its member is there, a further line of the same kind becomes a row.
   */
  #addName(line: VcardLine) {
    const name = (this.#card.name ?? {}) as JsonObject
    const member = line.name === 'fn' ? 'full' : 'components'
    if (name[member] !== undefined) return this.#addRow(line)
    if (member === 'full') {
      this.#card.name = { ...name, full: unescapeText(line.value) }
      return this.#keepParameters(line, 'name/full')
    }
    // The two sort keys can be one value or two. Both "A,B" and the separate values "A" and "B"
    // give the surname "A" and the given name "B".
    const sortAs = line.parameters.get('sort-as')?.flatMap((value) => value.split(','))
    line.parameters.delete('sort-as')
    const [surname, given] = sortAs ?? []
    const [phonetic] = line.parameters.get('phonetic') ?? []
    const [script] = line.parameters.get('script') ?? []
    for (const parameter of ['phonetic', 'script']) line.parameters.delete(parameter)
    this.#card.name = {
      ...name,
      ...readComponents(line, NAME_KINDS),
      ...(phonetic ? { phoneticSystem: phonetic.toLowerCase() } : {}),
      ...(script ? { phoneticScript: script } : {}),
      ...(sortAs ? { sortAs: { ...(surname ? { surname } : {}), ...(given ? { given } : {}) } } : {}),
    }
    // Must come after `readComponents`, which takes JSCOMPS off the line. Otherwise that parameter
    // would be kept as a leftover too.
    this.#keepParameters(line, 'name/components')
  }

  #addAddress(line: VcardLine) {
    const extraMembers: JsonObject = {}
    // Must happen before `#add`, which would otherwise turn LABEL into the member `label` instead
    // of `full`.
    for (const [parameter, member] of Object.entries(ADDRESS_MEMBERS)) {
      const values = line.parameters.get(parameter)
      if (values) extraMembers[member] = unescapeText(values.join(','))
      line.parameters.delete(parameter)
    }
    this.#add(line, 'addresses', 'components', {
      ...readComponents(line, ADDRESS_KINDS, withoutRepeatedStreet),
      ...extraMembers,
    })
  }

  #addAnniversary(line: VcardLine) {
    const isText = line.parameters.get('value')?.[0]?.toLowerCase() === 'text'
    // In vCard 4.0, the day after a hyphen is ignored, because hyphens are only valid in older versions.
    const hyphenated = this.#isVersion4 ? /^(\d{4}-\d\d|--\d\d)-.*/ : /^(--\d\d)-.*/
    // In version 4.0, "1985-04-12" is cut to "1985-04", which leaves the year and the month. In
    // older versions only dates without a year are cut, such as "--04-12" to "--04".
    const date = isText ? undefined : parseDate(line.value.replace(hyphenated, '$1'))
    // Dates given as text end up here as well and are kept as rows.
    if (!date) return this.#addRow(line)
    this.#add(line, 'anniversaries', 'date', { kind: ANNIVERSARY_KINDS[line.name], date })
  }

  /** Adds an entry with the members that its parameters result in. */
  #add(line: VcardLine, map: string, member: string, content: JsonObject, convertedFrom?: string): void {
    // The order counts: the id uses up PROP-ID, `#readParameters` then takes the parameters that
    // become members, and `#keepParameters` stores what is left.
    const id = this.#newId(line, this.#entries(map))
    this.#setEntry(map, id, { ...content, ...this.#readParameters(line, map) })
    if (line.group !== undefined) this.#entriesByGroup.set(line.group, { map, id })
    this.#keepParameters(line, `${map}/${id}/${member}`, convertedFrom)
  }

  #readParameters({ parameters }: VcardLine, map = ''): JsonObject {
    const members: JsonObject = {}
    const types = (parameters.get('type') ?? []).map((type) => type.toLowerCase())
    const isPicture = map === 'media' || map === 'cryptoKeys'
    const relevantTypes = types.filter((type) => !isPicture || type === 'home' || type === 'work')
    // In media and keys, a type can be a format instead of a context. One such type keeps the
    // whole parameter on the line: for a photo with the types "home" and "jpeg", "home" becomes a
    // context, and both stay among the leftovers.
    if (relevantTypes.length === types.length) parameters.delete('type')
    const isFeature = (type: string) => map === 'phones' && Object.hasOwn(PHONE_FEATURES, type)
    const toSet = (names: string[]) => Object.fromEntries(names.map((name) => [name, true]))
    // A phone with the types "home" and "cell" gets the context "private" here and the feature
    // "mobile" below.
    const contexts = relevantTypes
      .filter((type) => !isFeature(type))
      .map((type) => (type === 'home' ? 'private' : type))
    if (contexts.length > 0) members.contexts = toSet(contexts)
    if (relevantTypes.some(isFeature))
      members.features = toSet(relevantTypes.filter(isFeature).map((type) => PHONE_FEATURES[type]!))
    for (const [parameter, [member, read]] of Object.entries(PARAMETER_MEMBERS)) {
      const [value] = parameters.get(parameter) ?? []
      if (value === undefined) continue
      parameters.delete(parameter)
      // An empty parameter has already been deleted, so it leaves neither a member nor a leftover.
      if (value !== '') members[member] = read ? read(value) : value
    }
    return members
  }

  /** Stores the remaining parameters in `vCard`, with the path of the member that the property has become. */
  #keepParameters(line: VcardLine, path: string, name?: string): void {
    const parameters = parametersOf(line)
    // With a name, there is an entry even without parameters, because the path alone can be
    // ambiguous: IMPP and SOCIALPROFILE both end up in `onlineServices`.
    if (name === undefined && Object.keys(parameters).length === 0) return
    this.#converted[path] = { ...(name ? { name } : {}), ...(Object.keys(parameters).length > 0 ? { parameters } : {}) }
  }

  /**
   * Keeps a property in the form that jCard uses: name, parameters, type and value. VALUE supplies
   * the type and is then deleted, so it isn't repeated among the parameters.
   */
  #addRow(line: VcardLine): void {
    // Only in these properties does a semicolon separate components. In others it's a part of the
    // text.
    const isList = ['n', 'gender', 'clientpidmap'].includes(line.name)
    const values = isList ? splitParts(line.value, ';').map(unescapeText) : [unescapeText(line.value)]
    const type = line.parameters.get('value')?.[0]?.toUpperCase() ?? 'unknown'
    line.parameters.delete('value')
    this.#rows.push([line.name, parametersOf(line), type, values.length > 1 ? values : values[0]])
  }

  /** A role belongs to the organization in the same group. Without a group, it belongs to one without a group. */
  #linkRoles(): void {
    // Entries don't record their group themselves. `parametersOf` adds it to the leftover
    // parameters, so it's looked up there by the path of the name.
    const groupOf = (path: string) => {
      const conversion = this.#converted[path]
      return isObject(conversion) && isObject(conversion.parameters) ? conversion.parameters.group : undefined
    }
    for (const [id, title] of Object.entries(this.#entries('titles'))) {
      if (title.kind !== 'role') continue
      const isInSameGroup = (organizationId: string) =>
        groupOf(`organizations/${organizationId}/name`) === groupOf(`titles/${id}/name`)
      const organizationId = Object.keys(this.#entries('organizations')).find(isInSameGroup)
      if (organizationId !== undefined) title.organizationId = organizationId
    }
  }

  /**
   * If the map doesn't exist yet, the result is a new object outside the card. Existing entries
   * can be changed through it, but new ones have to go through `#setEntry`.
   */
  #entries(map: string): Record<string, JsonObject> {
    return (this.#card[map] ?? {}) as Record<string, JsonObject>
  }

  /**
   * Puts a new map in the card, so objects returned by `#entries` before don't show the added
   * entry. An existing key gets the new value.
   */
  #setEntry(map: string, key: string, value: unknown): void {
    this.#card[map] = { ...this.#entries(map), [key]: value }
  }

  /**
   * Without PROP-ID, the third entry of a map is `k3`. If the first entry has claimed `k2`, the
   * second one gets `k2-2`. The parameter is used up here, so a line can ask for an id only once.
   */
  #newId({ parameters }: VcardLine, existingEntries: JsonObject): string {
    const position = Object.keys(existingEntries).length + 1
    const [id = `k${position}`] = parameters.get('prop-id') ?? []
    parameters.delete('prop-id')
    // Stalwart doesn't check whether this id is taken as well. Then the entry replaces the other one.
    return Object.hasOwn(existingEntries, id) ? `${id}-${position}` : id
  }
}

/** Sets a value that the vCard has as JSON, even in a list. Missing objects are created. */
function setAtPath(inside: JsonObject, [step = '', ...deeper]: string[], value: unknown): void {
  if (deeper.length === 0) {
    inside[step] = value
    return
  }
  const next = inside[step]
  // Lists are objects too, so a step such as "0" leads into an existing list. A simple value in
  // the way is replaced with an object.
  if (typeof next !== 'object' || next === null) inside[step] = {}
  setAtPath(inside[step] as JsonObject, deeper, value)
}

/**
 * One value stands by itself, and several form a list. The group is added as if it were a
 * parameter, which is where `#linkRoles` finds it.
 */
function parametersOf({ group, parameters }: VcardLine): JsonObject {
  const normalizeCase = (value: string) =>
    UPPERCASE_VALUES.includes(value.toLowerCase()) ? value.toUpperCase() : value
  const entries = [...parameters].map(([name, values]) => [
    name,
    values.length > 1
      ? values.map(normalizeCase)
      : ['derived', 'language'].includes(name)
        ? values[0]!.toLowerCase()
        : normalizeCase(values[0]!),
  ])
  return { ...(group === undefined ? {} : { group }), ...Object.fromEntries(entries) }
}
