/*
 * Turns the first vCard in a buffer into a JSContact card. The lines are split by language, a
 * separate CardReader reads each version, and what differs from the main version becomes its
 * localizations. A reader first handles the lines that make entries, then those that add to
 * entries made before, then links roles to organizations and finally puts in the JSPROP values.
 * Its methods delete a parameter from the line once they have used it, so what remains can be kept
 * under `vCard`. Reading and deleting must therefore come before the call that keeps the rest.
 * Lines that find no place become rows in `vCard.properties`.
 */
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../shared/lib/json-pointer.ts'
import { components, NAME_KINDS, OWN_ADDRESS_KINDS, usedAddressParts } from './components.ts'
import { dateOf, timeOf, zoneOf } from './dates.ts'
import { firstVcard, parts, unescaped, type VcardLine } from './lines.ts'
import { differences, versions } from './translations.ts'

/** The first vCard of a file as JSContact, or undefined when it holds none. */
export function parseVcard(bytes: Buffer): JsonObject | undefined {
  const all = firstVcard(bytes)
  if (!all) return undefined
  const { language, lines, others } = versions(all)
  // Reading takes parameters out of the lines.
  const read = (version: VcardLine[]) =>
    new CardReader().read(version.map((line) => ({ ...line, parameters: new Map(line.parameters) })))
  const card = read(lines)
  // The leftovers are taken out on both sides of the comparison, so a parameter that is kept
  // beside the card doesn't count as a translated difference.
  const { vCard: _, ...original } = card
  const localizations = [...others].map(([other, version]) => {
    const { vCard: _extras, ...translated } = read(version)
    return [other, Object.fromEntries(differences(original, translated))]
  })
  // The card is spread after the language of the main version, so a LANGUAGE line in the vCard
  // wins over it.
  return {
    ...(language === undefined ? {} : { language }),
    ...card,
    ...(localizations.length > 0 ? { localizations: Object.fromEntries(localizations) } : {}),
  }
}

/** Properties with an entry of their own: the map, the member with the value, and what is always said. */
const ENTRIES: Record<string, [map: string, member: string, fixed?: JsonObject]> = {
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
const ANNIVERSARIES: Record<string, string> = { bday: 'birth', anniversary: 'wedding', deathdate: 'death' }
/**
 * The kind of anniversary to which the place is added. The kinds must match those in
 * ANNIVERSARIES, or the search in `#readLate` finds nothing.
 */
const PLACES: Record<string, string> = { birthplace: 'birth', deathplace: 'death' }
/**
 * Only the first line of each sets the member. A second one becomes a row, also when the first was
 * empty.
 */
const SINGLES = new Map(Object.entries({ uid: 'uid', kind: 'kind', prodid: 'prodId', language: 'language' }))

/**
 * TYPE values of a phone that say what it can do. Any other TYPE is a context, so a name missing
 * here would end up among the contexts.
 */
const FEATURES: Record<string, string> = {
  cell: 'mobile',
  ...Object.fromEntries(
    ['voice', 'fax', 'pager', 'video', 'text', 'textphone', 'main-number'].map((name) => [name, name]),
  ),
}
const LEVELS: Record<string, string> = { beginner: 'low', average: 'medium', expert: 'high' }
/** Parameters with a member of their own; the others are kept beside the card. */
const members: Record<string, [name: string, read?: (value: string) => unknown]> = {
  pref: ['pref', Number],
  index: ['listAs', Number],
  mediatype: ['mediaType'],
  level: ['level', (value) => LEVELS[value.toLowerCase()] ?? value.toLowerCase()],
  label: ['label'],
  'service-type': ['service'],
  username: ['user'],
  created: ['created', timeOf],
}
/**
 * Taken off an ADR line before `#members` sees it. That is why the LABEL of an address becomes
 * `full`, while elsewhere it becomes `label`.
 */
const ADDRESS_MEMBERS: Record<string, string> = { label: 'full', cc: 'countryCode', geo: 'coordinates', tz: 'timeZone' }
const IS_SAID_IN_CAPITALS = ['home', 'work', 'text', 'uri', 'date', 'date-time', 'timestamp', 'jpeg', 'png', 'gif']

/**
 * Reads one version of one card. The fields gather the result and are not reset, so each version
 * needs a new reader.
 */
class CardReader {
  readonly #card: JsonObject = {}
  /**
   * Leftover parameters by the path of the member that their line became, such as
   * `emails/k1/address`. `#linkRoles` also finds the groups of entries here.
   */
  readonly #converted: JsonObject = {}
  readonly #rows: unknown[] = []
  /** Where the entry of a group is, for the label that another line gives it. */
  readonly #grouped = new Map<string, { map: string; id: string }>()
  /**
   * Collected while reading and put in at the end, so they can reach into entries from lines that
   * come later.
   */
  readonly #pointers: [string, unknown][] = []
  #isNew = false

  read(lines: readonly VcardLine[]): JsonObject {
    // These lines add to an entry of another line, which may stand further down in the file. They
    // wait until the other lines have been read.
    const isLate = ({ name }: VcardLine) => ['x-ablabel', 'tz', 'geo', ...Object.keys(PLACES)].includes(name)
    this.#isNew = lines.some(({ name, value }) => name === 'version' && value === '4.0')
    const byName = (wanted: string) => lines.filter(({ name }) => name === wanted)
    for (const line of lines) if (!isLate(line)) this.#readLine(line)
    for (const name of [...Object.keys(PLACES), 'tz', 'geo', 'x-ablabel'])
      for (const line of byName(name)) this.#readLate(line)
    // Needs all lines to be read, as an ORG may follow the ROLE that belongs to it.
    this.#linkRoles()
    const vCard = {
      ...(Object.keys(this.#converted).length > 0 ? { convertedProperties: this.#converted } : {}),
      ...(this.#rows.length > 0 ? { properties: this.#rows } : {}),
    }
    const card = { '@type': 'Card', version: '1.0', ...this.#card, ...(Object.keys(vCard).length > 0 ? { vCard } : {}) }
    // The path is split before its steps are unescaped, so an escaped slash stays within its key.
    // These values replace what other lines have set at the same place.
    for (const [path, value] of this.#pointers) setAt(card, path.split('/').map(unescapePointer), value)
    return card
  }

  /**
   * The tables are asked first, then the readers, and a line that none of them takes becomes a
   * row. The methods in `#readers` are stored unbound, so they need the `call` with this reader.
   */
  #readLine(line: VcardLine) {
    const { name, value } = line
    const text = unescaped(value)
    const single = SINGLES.get(name)
    if (Object.hasOwn(ENTRIES, name)) this.#addNamed(line, ENTRIES[name]!)
    else if (Object.hasOwn(ANNIVERSARIES, name)) this.#addAnniversary(line)
    else if (single && this.#card[single] === undefined)
      this.#card[single] = name === 'kind' ? text.toLowerCase() : text
    else (this.#readers.get(name) ?? this.#addRow).call(this, line, text)
  }

  /** Properties that become something of their own. */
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
      member: (_, text) => this.#mark('members', text, true),
      // The first name uses up the parameters that `#add` reads. `Bob,Bobby` with the PROP-ID `n1`
      // gives the entries `n1` and `k2`, and a PREF goes to Bob alone. Unescaping comes after the
      // split, as an escaped comma would otherwise look like a separator.
      nickname: (line) => {
        for (const name of parts(line.value, ',')) this.#add(line, 'nicknames', 'name', { name: unescaped(name) })
      },
      categories: ({ value }) => {
        for (const keyword of parts(value, ',')) this.#mark('keywords', unescaped(keyword), true)
      },
      gramgender: (line, text) => {
        this.#mark('speakToAs', 'grammaticalGender', text.toLowerCase())
        this.#keepParameters(line, 'speakToAs/grammaticalGender')
      },
      jsprop: ({ parameters }, text) => {
        const [pointer] = parameters.get('jsptr') ?? []
        if (pointer !== undefined) this.#pointers.push([pointer, JSON.parse(text)])
      },
    }),
  )

  /**
   * `ACME;Sales;;East` gives the name ACME with the units Sales and East. Without a name the
   * leftovers are kept under the path of the units, as there is no `name` for them to belong to.
   */
  #addOrganization(line: VcardLine) {
    const [name = '', ...units] = parts(line.value, ';').map(unescaped)
    const named = units.filter((unit) => unit !== '').map((unit) => ({ name: unit }))
    const sortAs = line.parameters.get('sort-as')
    line.parameters.delete('sort-as')
    this.#add(line, 'organizations', name === '' ? 'units' : 'name', {
      ...(name === '' ? {} : { name }),
      ...(named.length > 0 ? { units: named } : {}),
      ...(sortAs ? { sortAs: sortAs.join(',') } : {}),
    })
  }

  #addRelated(line: VcardLine, text: string) {
    const types = line.parameters.get('type') ?? []
    line.parameters.delete('type')
    this.#mark('relatedTo', text, { relation: Object.fromEntries(types.map((type) => [type.toLowerCase(), true])) })
    // The key is usually a URI. Unescaped, its slashes would look like further steps of the path.
    this.#keepParameters(line, `relatedTo/${escapePointer(text)}`)
  }

  #addPronouns(line: VcardLine, text: string) {
    const { pronouns = {} } = (this.#card.speakToAs ?? {}) as { pronouns?: JsonObject }
    // Ids are counted among the pronouns alone, not among the other members of `speakToAs`. This
    // must run before `#keepParameters`, or the PROP-ID would also be kept as a leftover.
    const id = this.#newId(line, pronouns)
    this.#mark('speakToAs', 'pronouns', { ...pronouns, [id]: { pronouns: text, ...this.#members(line) } })
    this.#keepParameters(line, `speakToAs/pronouns/${id}/pronouns`)
  }

  #setTime(line: VcardLine) {
    // A time that can't be read keeps its line as a row, and the member stays as it was.
    const time = timeOf(line.value)
    if (time === undefined) this.#addRow(line)
    else this.#card[line.name === 'rev' ? 'updated' : 'created'] = time
  }

  /** What belongs to an entry that another line makes. */
  #readLate(line: VcardLine) {
    const { name, group, value } = line
    const text = unescaped(value)
    if (name === 'x-ablabel') {
      // The group leads to the entry that was added last with it. A label without a group, or with
      // one that no entry has, becomes a row.
      const place = this.#grouped.get(group ?? '')
      if (!place) return this.#addRow(line)
      const entry = this.#entries(place.map)[place.id]!
      // Changes the entry in place. That works because `#mark` copies the map around the entries
      // but not the entries themselves.
      entry.label = text
      return this.#keepParameters(line, `${place.map}/${place.id}/label`, 'x-ablabel')
    }
    if (Object.hasOwn(PLACES, name)) {
      const [key] = line.parameters.get('prop-id') ?? []
      line.parameters.delete('prop-id')
      // Without a PROP-ID the first anniversary of the right kind gets the place. With one, both
      // the id and the kind must match.
      const [id] =
        Object.entries(this.#entries('anniversaries')).find(
          ([each, { kind }]) => kind === PLACES[name] && (key === undefined || key === each),
        ) ?? []
      if (id === undefined) return this.#addRow(line)
      this.#entries('anniversaries')[id]!.place = { full: text }
      return this.#keepParameters(line, `anniversaries/${id}/place/full`)
    }
    const member = name === 'tz' ? 'timeZone' : 'coordinates'
    // Looks for the first address from an ADR line that still lacks this member. With two such
    // addresses, the first TZ goes to the first and the second TZ to the second.
    const own = Object.entries(this.#entries('addresses')).find(([, entry]) => entry.components && !entry[member])
    // Without a fitting address the value gets one of its own. Such an address has no components,
    // so TZ and GEO lines without any ADR make two entries, `k1` and `k2`.
    const id = own?.[0] ?? this.#newId(line, this.#entries('addresses'))
    this.#mark('addresses', id, { ...own?.[1], [member]: name === 'tz' ? zoneOf(text) : text })
    this.#keepParameters(line, `addresses/${id}/${member}`, name)
  }

  #addNamed(line: VcardLine, [map, member, fixed]: [string, string, JsonObject?]) {
    const { parameters, value } = line
    const author = { uri: parameters.get('author')?.[0], name: parameters.get('author-name')?.[0] }
    parameters.delete('author')
    parameters.delete('author-name')
    // `delete` tells whether the parameter was there. Any ENCODING means that the value is the
    // data itself, which must not be unescaped.
    const isData = parameters.delete('encoding')
    // A member that is a URI already says this, so the parameter would be a needless leftover.
    if (member === 'uri' && parameters.get('value')?.[0]?.toLowerCase() === 'uri') parameters.delete('value')
    const type = parameters.get('type')?.[0]?.toLowerCase()
    // A PHOTO with an ENCODING and TYPE=JPEG becomes `data:image/jpeg;base64,…`. A TYPE of home or
    // work is a context and says nothing about the format.
    const mediaType = type && isData && !['home', 'work'].includes(type) ? `image/${type}` : ''
    const text = isData ? `data:${mediaType};base64,${value}` : unescaped(value)
    const authored = author.uri ?? author.name
    this.#add(
      line,
      map,
      member,
      {
        [member]: text,
        ...fixed,
        ...(authored === undefined ? {} : { author: JSON.parse(JSON.stringify(author)) }),
      },
      line.name === 'impp' ? 'impp' : undefined,
    )
  }

  #addName(line: VcardLine) {
    // FN and N share one object and may come in either order, so each keeps what the other has
    // set. A second FN or N becomes a row.
    const name = (this.#card.name ?? {}) as JsonObject
    const member = line.name === 'fn' ? 'full' : 'components'
    if (name[member] !== undefined) return this.#addRow(line)
    if (member === 'full') {
      this.#card.name = { ...name, full: unescaped(line.value) }
      return this.#keepParameters(line, 'name/full')
    }
    // The sort keys may be separate values or one value with commas, and both give the same list.
    // The surname comes first, then the given name, and an empty one is left out.
    const sortAs = line.parameters.get('sort-as')?.flatMap((value) => value.split(','))
    line.parameters.delete('sort-as')
    const [surname, given] = sortAs ?? []
    const [phonetic] = line.parameters.get('phonetic') ?? []
    const [script] = line.parameters.get('script') ?? []
    for (const used of ['phonetic', 'script']) line.parameters.delete(used)
    this.#card.name = {
      ...name,
      ...components(line, NAME_KINDS),
      ...(phonetic ? { phoneticSystem: phonetic.toLowerCase() } : {}),
      ...(script ? { phoneticScript: script } : {}),
      ...(sortAs ? { sortAs: { ...(surname ? { surname } : {}), ...(given ? { given } : {}) } } : {}),
    }
    this.#keepParameters(line, 'name/components')
  }

  #addAddress(line: VcardLine) {
    const own: JsonObject = {}
    for (const [parameter, member] of Object.entries(ADDRESS_MEMBERS)) {
      const values = line.parameters.get(parameter)
      // Several values are joined again with commas, so `geo:1.5` and `2.5` become `geo:1.5,2.5`.
      if (values) own[member] = unescaped(values.join(','))
      line.parameters.delete(parameter)
    }
    this.#add(line, 'addresses', 'components', { ...components(line, OWN_ADDRESS_KINDS, usedAddressParts), ...own })
  }

  #addAnniversary(line: VcardLine) {
    const isText = line.parameters.get('value')?.[0]?.toLowerCase() === 'text'
    // Newer vCards write a day without hyphens, and only older ones may have them.
    const hyphenated = this.#isNew ? /^(\d{4}-\d\d|--\d\d)-.*/ : /^(--\d\d)-.*/
    const date = isText ? undefined : dateOf(line.value.replace(hyphenated, '$1'))
    // A date given as text or one that can't be read becomes a row, so no anniversary is made
    // without a date.
    if (!date) return this.#addRow(line)
    this.#add(line, 'anniversaries', 'date', { kind: ANNIVERSARIES[line.name], date })
  }

  /** A new entry, with what its parameters say of it. */
  #add(line: VcardLine, map: string, member: string, content: JsonObject, convertedFrom?: string): void {
    // The order matters: `#newId` and `#members` take their parameters off the line, and
    // `#keepParameters` then stores what is left.
    const id = this.#newId(line, this.#entries(map))
    this.#mark(map, id, { ...content, ...this.#members(line, map) })
    if (line.group !== undefined) this.#grouped.set(line.group, { map, id })
    this.#keepParameters(line, `${map}/${id}/${member}`, convertedFrom)
  }

  #members({ parameters }: VcardLine, map = ''): JsonObject {
    const found: JsonObject = {}
    const types = (parameters.get('type') ?? []).map((type) => type.toLowerCase())
    const isPicture = map === 'media' || map === 'cryptoKeys'
    // For pictures and keys a TYPE can also name a format. If there is one, the whole TYPE stays
    // on the line and is kept as a leftover, though home and work still become contexts.
    const told = types.filter((type) => !isPicture || type === 'home' || type === 'work')
    if (told.length === types.length) parameters.delete('type')
    const isFeature = (type: string) => map === 'phones' && Object.hasOwn(FEATURES, type)
    const set = (names: string[]) => Object.fromEntries(names.map((name) => [name, true]))
    // A phone with the types CELL, HOME and VOICE gets the context `private` and the features
    // `mobile` and `voice`.
    const contexts = told.filter((type) => !isFeature(type)).map((type) => (type === 'home' ? 'private' : type))
    if (contexts.length > 0) found.contexts = set(contexts)
    if (told.some(isFeature)) found.features = set(told.filter(isFeature).map((type) => FEATURES[type]!))
    for (const [parameter, [member, read]] of Object.entries(members)) {
      const [value] = parameters.get(parameter) ?? []
      if (value === undefined) continue
      parameters.delete(parameter)
      // An empty value is used up but sets nothing. Otherwise an empty PREF would become 0.
      if (value !== '') found[member] = read ? read(value) : value
    }
    return found
  }

  /** What JSContact has no place for stays beside the card, under the path of what the line became. */
  #keepParameters(line: VcardLine, path: string, name?: string): void {
    const parameters = parametersOf(line)
    // Nothing is recorded for a line without leftovers, unless a property name is given. The path
    // alone wouldn't tell which property such a value came from.
    if (name === undefined && Object.keys(parameters).length === 0) return
    this.#converted[path] = { ...(name ? { name } : {}), ...(Object.keys(parameters).length > 0 ? { parameters } : {}) }
  }

  #addRow(line: VcardLine): void {
    // These have several fields in one value, so they are split at semicolons. A single value is
    // stored bare, not as a list.
    const isList = ['n', 'gender', 'clientpidmap'].includes(line.name)
    const values = isList ? parts(line.value, ';').map(unescaped) : [unescaped(line.value)]
    // Moves from the parameters to a position of its own in the row, in capitals. A plain `x-foo`
    // line with the value `bar` gives `['x-foo', {}, 'unknown', 'bar']`.
    const type = line.parameters.get('value')?.[0]?.toUpperCase() ?? 'unknown'
    line.parameters.delete('value')
    this.#rows.push([line.name, parametersOf(line), type, values.length > 1 ? values : values[0]])
  }

  /** A role belongs to the company that stands in the same group, or beside it in none. */
  #linkRoles(): void {
    // Entries don't hold their group, so it is read back from the kept parameters. Two lines
    // without a group both give undefined and so count as standing together.
    const groupOf = (path: string) => {
      const kept = this.#converted[path]
      return isObject(kept) && isObject(kept.parameters) ? kept.parameters.group : undefined
    }
    for (const [id, title] of Object.entries(this.#entries('titles'))) {
      if (title.kind !== 'role') continue
      const isBeside = (organizationId: string) =>
        groupOf(`organizations/${organizationId}/name`) === groupOf(`titles/${id}/name`)
      const organizationId = Object.keys(this.#entries('organizations')).find(isBeside)
      if (organizationId !== undefined) title.organizationId = organizationId
    }
  }

  #entries(map: string): Record<string, JsonObject> {
    // For a missing map this is a new object that isn't part of the card. Entries must be added
    // with `#mark`, or they are lost.
    return (this.#card[map] ?? {}) as Record<string, JsonObject>
  }

  #mark(map: string, key: string, value: unknown): void {
    this.#card[map] = { ...this.#entries(map), [key]: value }
  }

  #newId({ parameters }: VcardLine, taken: JsonObject): string {
    // The number is one more than the count of entries, so the third gets `k3`. If the only entry
    // so far was given the id `k2`, the next would be `k2` as well and becomes `k2-2`.
    const place = Object.keys(taken).length + 1
    const [id = `k${place}`] = parameters.get('prop-id') ?? []
    parameters.delete('prop-id')
    // It never looks whether this one is taken, too: then the entry takes the place of the other.
    return Object.hasOwn(taken, id) ? `${id}-${place}` : id
  }
}

/** Puts in what a vCard could say only as JSON, also into a list, and makes what is missing around it. */
function setAt(inside: JsonObject, [step = '', ...deeper]: string[], value: unknown): void {
  if (deeper.length === 0) {
    inside[step] = value
    return
  }
  const next = inside[step]
  // A missing step, or a text or number in the way, becomes an object, even if the next step is a
  // number. A list that is already there stays one.
  if (typeof next !== 'object' || next === null) inside[step] = {}
  setAt(inside[step] as JsonObject, deeper, value)
}

/**
 * The group is told like a parameter. So each grouped line leaves something for `#keepParameters`
 * to record, which `#linkRoles` relies on.
 */
function parametersOf({ group, parameters }: VcardLine): JsonObject {
  const shown = (value: string) => (IS_SAID_IN_CAPITALS.includes(value.toLowerCase()) ? value.toUpperCase() : value)
  // One value is stored bare and several as a list. A single language is put in lower case, so
  // `en-US` becomes `en-us`.
  const told = [...parameters].map(([name, values]) => [
    name,
    values.length > 1
      ? values.map(shown)
      : ['derived', 'language'].includes(name)
        ? values[0]!.toLowerCase()
        : shown(values[0]!),
  ])
  return { ...(group === undefined ? {} : { group }), ...Object.fromEntries(told) }
}
