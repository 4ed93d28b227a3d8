/*
 * Combines two to ten duplicate contact cards into one desired card and lists the conflicts that
 * need a decision. The input is checked and cloned first, and the contact to keep is moved to
 * index 0, on which every later step relies. The planner then merges collections, which records
 * the new id of each entry. Names, translations and vCard data follow, because their paths are
 * rewritten with those ids. Differing values end up in one shared conflict list, and the given
 * choices are matched against it by key. Invalid or oversized input throws a Failure instead of
 * giving a partial plan.
 */
import { NO_YEAR } from '../../../shared/contacts/contact-dates.ts'
import type { MergeChoices, MergeConflict } from '../../../shared/contacts/contact-merges.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../../shared/lib/json-pointer.ts'
import { byteLength } from '../../../shared/lib/plain-text.ts'
import { Failure } from '../../lib/failure.ts'
import { ALL_COLLECTIONS, COLLECTIONS, SETS } from '../cards/card-properties.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'
import { withStandardUse } from '../cards/entry-label.ts'
import {
  importMarker,
  propertyContent,
  withImportMarker,
  withoutImportMarker,
} from '../transfer/preserved-properties.ts'
import { combinedVcard } from './combined-vcard.ts'
import { type EntryMeaning, meaningOf } from './entry-meaning.ts'
import {
  isNamePath,
  type NameCandidate,
  nameTranslations,
  withoutContainedNames,
  withoutRedundantNames,
} from './merge-names.ts'

/**
 * The uid is copied from the kept contact, while the other three are left out of the desired card.
 */
const IDENTITY = ['id', 'uid', 'created', 'updated']
/**
 * The generic loop in plan skips these, because they have their own steps. A collection that is
 * only in ALL_COLLECTIONS isn't listed here, so version 1 merges it property by property.
 */
const SPECIAL_PROPERTIES = new Set([...IDENTITY, ...COLLECTIONS, ...SETS, 'name', 'localizations'])
const MAX_CONTACTS = 10
const MAX_CONFLICTS = 200
/**
 * 8 MiB, measured on the JSON text of all contacts together.
 */
const MAX_INPUT_BYTES = 8_388_608
const NAME_LABEL = 'Name and its translations'

export type Card = JsonObject & { id: string; uid: string }

export interface MergePlan {
  keeperId: string
  /** The contacts that will be removed. */
  sourceIds: string[]
  /**
   * Undecided conflicts are filled with the value of the first candidate, so this is final only if
   * the plan is complete.
   */
  desired: JsonObject
  /**
   * Decided conflicts stay in the list, with the chosen contact in `selected`.
   */
  conflicts: MergeConflict[]
  /** Whether the user has decided all conflicts. */
  complete: boolean
  /** The new ids of entries in the combined card, by contact, collection and previous id. */
  renames: Renames[]
  /**
   * Clones of the input with the kept contact first, in the same order as `renames`.
   */
  originals: Card[]
}

/**
 * Ids that didn't change are recorded too. If entry b was merged into a, emails has { a: 'a', b:
 * 'a' }.
 */
type Renames = Record<string, Record<string, string>>
/**
 * The card is kept next to its value because a choice names the contact, not the value.
 */
type Candidate = { card: Card; value: unknown }

/**
 * The version of the rules. Increase it whenever the same contacts are merged differently. Stored merges keep the
 * version with which they were planned.
 */
export const MERGE_RULES_VERSION = 8

/** Plans how to merge duplicates into one contact. Conflicts between them have to be decided by the user. */
export function contactMergePlan(
  input: unknown,
  keeperId: unknown,
  choices: unknown = {},
  rulesVersion = MERGE_RULES_VERSION,
): MergePlan {
  const { cards, validChoices } = validateInput(input, keeperId, choices)
  return new MergePlanner(cards, validChoices, rulesVersion).plan()
}

/**
 * Returns clones, so the plan shares no objects with the caller's input. Each failed check throws.
 */
function validateInput(
  input: unknown,
  keeperId: unknown,
  choices: unknown,
): { cards: Card[]; validChoices: MergeChoices } {
  // The checks build on each other: ids are compared only once every card is known to have one.
  // They must be distinct because choices and conflict options refer to contacts by id.
  const isCards =
    Array.isArray(input) &&
    input.length >= 2 &&
    input.length <= MAX_CONTACTS &&
    // Uids may be equal, because other programs copy contacts to other address books.
    input.every((card) => isObject(card) && isNonEmptyString(card.id) && isNonEmptyString(card.uid)) &&
    new Set(input.map(({ id }) => id)).size === input.length
  // Only the type of the choices is checked here. Their keys and contact ids can be checked only
  // when the conflicts are known, in plan and #choose.
  if (!isCards || !isObject(choices))
    throw invalidMerge('Choose between 2 and 10 distinct contacts with unique identities.')
  // Measured before cloning, so that input over the limit isn't copied.
  if (byteLength(toJson(input)) > MAX_INPUT_BYTES) throw mergeTooLarge()
  const cards = structuredClone(input) as Card[]
  const keeper = cards.find(({ id }) => id === keeperId)
  if (!keeper) throw invalidMerge('Choose which contact identity to keep.')
  const kind = kindOf(keeper)
  // A card without a kind counts as an individual, so it can be merged with one that says so
  // explicitly.
  if (!['individual', 'org'].includes(kind) || cards.some((card) => kindOf(card) !== kind))
    throw invalidMerge('Merge contacts of the same type. Contact groups need a separate workflow.')
  // The others keep their order. Keeping b of a, b and c gives b, a, c.
  return { cards: [keeper, ...cards.filter((card) => card !== keeper)], validChoices: choices as MergeChoices }
}

/**
 * JSON.stringify throws for circular references and BigInt values, which becomes a 400 here.
 */
function toJson(value: unknown): string {
  try {
    return JSON.stringify(value)
  } catch {
    throw invalidMerge('The selected contacts contain invalid data.')
  }
}

function kindOf({ kind }: Card): string {
  return String(kind ?? 'individual')
}

/**
 * Meant for a single call of plan, because the conflicts, used choices and renames accumulate in
 * its fields.
 */
class MergePlanner {
  readonly #cards: Card[]
  readonly #choices: MergeChoices
  readonly #rulesVersion: number
  /**
   * Keys of choices that matched a conflict. Those left over at the end make plan fail.
   */
  readonly #usedChoices = new Set<string>()
  readonly #conflicts: MergeConflict[] = []
  /**
   * One object per card, at the same index as in #cards. Paths stay as they are until
   * #mergeCollection has filled it.
   */
  readonly #renames: Renames[]

  constructor(cards: Card[], choices: MergeChoices, rulesVersion: number) {
    this.#cards = cards
    this.#choices = choices
    this.#rulesVersion = rulesVersion
    this.#renames = cards.map(() => ({}))
  }

  plan(): MergePlan {
    const [keeper, ...sources] = this.#cards
    const desired: JsonObject = { uid: keeper!.uid }
    // The order matters: links to organizations are renamed only in collections that are merged
    // after the organizations.
    const collections = this.#rulesVersion > 1 ? ALL_COLLECTIONS : COLLECTIONS
    for (const name of collections) {
      const entries = this.#mergeCollection(name)
      if (Object.keys(entries).length > 0) desired[name] = entries
    }
    // Name translations are held back and added to the others at the end, so that they stay with
    // the chosen name.
    const nameTranslations = this.#mergeName(desired)
    // Has to come after the collections, because the paths of translations contain entry ids.
    const translations = this.#cards.map((card, index) => ({ card, value: this.#otherTranslations(card, index) }))
    for (const name of new Set(this.#cards.flatMap((card) => Object.keys(card)))) {
      // Version 1 has no special rule for vCard, so it falls through to the property-wise merge
      // below.
      if (name === 'vCard' && this.#rulesVersion > 2) desired.vCard = this.#combineVcards()
      else if (name === 'vCard' && this.#rulesVersion > 1) desired.vCard = this.#mergeVcards()
      else if (!SPECIAL_PROPERTIES.has(name) && !collections.includes(name))
        desired[name] = this.#merge([name], this.#candidates(name))
    }
    // Sets can't conflict: the result has each key that is true in at least one card.
    for (const name of SETS) {
      const keys = new Set(this.#cards.flatMap((card) => trueKeys(card[name])))
      if (keys.size > 0) desired[name] = Object.fromEntries([...keys].map((key) => [key, true]))
    }
    const localizations = this.#mergeLocalizations(translations, nameTranslations)
    if (Object.keys(localizations).length > 0) desired.localizations = localizations
    // Checked last, when all conflicts are known. A leftover choice means that the contacts have
    // changed since the user decided, so it isn't silently ignored.
    if (Object.keys(this.#choices).some((key) => !this.#usedChoices.has(key)))
      throw invalidMerge('A merge choice no longer matches a conflict. Review the contacts again.')
    // Only the import id of the kept contact survives. Those of the others are removed before
    // their vCards are merged.
    const operationId = importMarker(keeper!)
    return {
      keeperId: keeper!.id,
      sourceIds: sources.map(({ id }) => id),
      desired: operationId === undefined ? desired : withImportMarker(desired, operationId),
      conflicts: this.#conflicts,
      complete: this.#conflicts.every(({ selected }) => selected !== null),
      renames: this.#renames,
      originals: this.#cards,
    }
  }

  /**
   * Combines all distinct entries of a collection. Entries get a new id if theirs is already used. Email addresses and
   * phone numbers also do if they would come before those of the contact that is kept, because people write to the first
   * address. For the same reason, only that contact says which of them are preferred.
   */
  #mergeCollection(name: string): JsonObject {
    const combined = new Map<string, unknown>()
    // Entries with equal content can still differ in detail, so each content has a list.
    const entriesByContent = new Map<string, { id: string; detail: string }[]>()
    const keepsOrder = this.#rulesVersion > 7 && (name === 'emails' || name === 'phones')
    const ownEntries = objectOf(this.#cards[0]![name])
    // The greatest id of the kept contact in sort order. It is empty for other collections, older
    // rules or if that contact has no entries, and then no id counts as too early.
    const lastOwnId = keepsOrder ? (Object.keys(ownEntries).sort().at(-1) ?? '') : ''
    // A longer string sorts after its own prefix, so ids built from the last own id come after it.
    const prefix = lastOwnId || 'merge'
    let counter = 0
    for (const [index, card] of this.#cards.entries()) {
      const renames: Record<string, string> = {}
      const entries = card[name] ?? {}
      if (!isObject(entries)) throw invalidMerge(`The ${name} field is not a contact collection.`)
      // Sorted because mail servers return the entries in a different order each time.
      for (const id of Object.keys(entries).sort()) {
        // A null entry counts as absent and gets no rename.
        if (entries[id] === null) continue
        if (!isObject(entries[id])) throw invalidMerge(`An entry in ${name} is not supported by the merge planner.`)
        // Done before comparing, so that entries linked to organizations that became one can be
        // recognized as equal.
        const entry = objectOf(this.#withRenamedOrganizations(entries[id], index))
        const { content, detail } = this.#meaningOf(name, entry)
        const similarEntries = entriesByContent.get(content) ?? []
        entriesByContent.set(content, similarEntries)
        // A missing detail matches any other, but two different details don't match. Up to version
        // 6 the detail is empty, so equal content is enough.
        let equalEntry = similarEntries.find((other) => !detail || !other.detail || other.detail === detail)
        if (!equalEntry) {
          const nextId = () => `${prefix}_${index}_${++counter}`
          // If the kept contact has e1 and e2, an entry e1 of the second card sorts before e2 and
          // becomes e2_1_1, while e3 keeps its id.
          let newId = index > 0 && id < lastOwnId ? nextId() : id
          // A generated id can also be taken already, so the counter goes on until one is free.
          while (combined.has(newId)) newId = nextId()
          equalEntry = { id: newId, detail }
          similarEntries.push(equalEntry)
        }
        // The more detailed entry replaces the one without detail. Setting an existing key of a
        // Map keeps its position, so the order doesn't change.
        if (!combined.has(equalEntry.id) || (detail && !equalEntry.detail)) combined.set(equalEntry.id, entry)
        // Remembered so that a later entry with another detail no longer matches. Of the details
        // none, x and y, the first two share an entry and y gets its own.
        equalEntry.detail ||= detail
        renames[id] = equalEntry.id
      }
      if (Object.keys(renames).length > 0) this.#renames[index]![name] = renames
    }
    if (lastOwnId === '') return Object.fromEntries(combined)
    // Looking up the combined id works because the kept contact is merged first, when no id is
    // taken. Entries that came only from other contacts lose their preference.
    return Object.fromEntries([...combined].map(([id, entry]) => [id, withPreferenceOf(ownEntries[id], entry)]))
  }

  #meaningOf(collection: string, entry: JsonObject): EntryMeaning {
    // Without `pref`, a preferred and an ordinary copy of the same entry aren't kept apart by it.
    if (this.#rulesVersion > 7) return meaningOf(collection, withPreferenceOf(undefined, entry))
    if (this.#rulesVersion > 6) return meaningOf(collection, entry)
    const content = this.#rulesVersion > 5 ? comparableEntry(collection, entry) : entry
    return { content: contactFingerprint(content), detail: '' }
  }

  /** Replaces ids of organizations by those in the combined card. */
  #withRenamedOrganizations(value: unknown, index: number): unknown {
    if (Array.isArray(value)) return value.map((item) => this.#withRenamedOrganizations(item, index))
    if (!isObject(value)) return value
    const organizations = this.#renames[index]!.organizations ?? {}
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => {
        // The own-property check keeps ids such as "constructor" from matching inherited members.
        // Links to unknown organizations stay unchanged.
        const isLink = name === 'organizationId' && typeof member === 'string' && Object.hasOwn(organizations, member)
        return [name, isLink ? organizations[member] : this.#withRenamedOrganizations(member, index)]
      }),
    )
  }

  /** Sets the name and returns its translations. Both always come from the same contact. */
  #mergeName(desired: JsonObject): JsonObject {
    const allNames = this.#cards
      .filter(({ name }) => isObject(name))
      .map((card) => ({ card, value: { name: objectOf(card.name), translations: nameTranslations(card) } }))
    const candidates = this.#distinctNames(allNames)
    const [first] = candidates
    // Without any name, translations of a name are dropped as well.
    if (!first) return {}
    // If the remaining names are equal, only their translations can conflict, each on its own.
    // Otherwise name and translations are offered as one choice, so that they can't be mixed.
    if (new Set(candidates.map(({ value }) => contactFingerprint(value.name))).size === 1) {
      desired.name = first.value.name
      const translationCandidates = candidates.map(({ card, value }) => ({ card, value: value.translations }))
      return objectOf(this.#merge(['name', 'translations'], translationCandidates))
    }
    const { name, translations } = objectOf(this.#choose(['name'], candidates, NAME_LABEL))
    desired.name = name
    return objectOf(translations)
  }

  #distinctNames(candidates: NameCandidate[]): NameCandidate[] {
    if (this.#rulesVersion > 6) return withoutContainedNames(candidates)
    return this.#rulesVersion > 1 ? withoutRedundantNames(candidates) : candidates
  }

  /** The translations of everything except the name, with the paths in the combined card. */
  #otherTranslations(card: Card, index: number): JsonObject {
    const languages: JsonObject = {}
    for (const [language, patch] of Object.entries(objectOf(card.localizations))) {
      if (!isObject(patch)) throw invalidMerge('A contact translation is invalid.')
      // A language that translates nothing but the name is left out here and comes back in
      // #mergeLocalizations.
      const paths = Object.entries(patch)
        .filter(([path]) => !isNamePath(path))
        .map(([path, value]) => [this.#renamedPath(path, index), this.#withRenamedOrganizations(value, index)])
      if (paths.length > 0) languages[language] = Object.fromEntries(paths)
    }
    return languages
  }

  #renamedPath(path: string, index: number): string {
    // With e1 renamed to e2_1_1, emails/e1/label becomes emails/e2_1_1/label. Paths without an id
    // or with an unknown one are returned as they are.
    const [name = '', id, ...rest] = path.split('/')
    const renames = this.#renames[index]![unescapePointer(name)]
    // Renames have plain ids but paths have escaped ones, so ids are unescaped for the lookup and
    // escaped again afterwards.
    if (id === undefined || !renames || !Object.hasOwn(renames, unescapePointer(id))) return path
    return [name, escapePointer(renames[unescapePointer(id)]!), ...rest].join('/')
  }

  #mergeLocalizations(candidates: Candidate[], names: JsonObject): JsonObject {
    const localizations = objectOf(this.#merge(['localizations'], candidates))
    // Nothing is overwritten, because the paths of names were left out of the other translations.
    for (const [language, patch] of Object.entries(names))
      localizations[language] = { ...objectOf(localizations[language]), ...objectOf(patch) }
    return localizations
  }

  /** Combines everything in the vCards without conflicts, which users couldn't decide. */
  #combineVcards(): JsonObject {
    const vCards = this.#cards.map((card, index) => {
      const { properties, convertedProperties } = objectOf(withoutImportMarker(card).vCard)
      // Sorted by path, so that the result doesn't depend on the order in which the properties
      // were stored.
      const conversions = Object.entries(objectOf(convertedProperties))
        .filter(
          ([path]) =>
            ALL_COLLECTIONS.includes(path.split('/')[0]!) || (this.#rulesVersion > 4 && path.startsWith('relatedTo/')),
        )
        .sort(([a], [b]) => (a < b ? -1 : 1))
      // Groups by collection and previous id, so emails/e1/label belongs to emails/e1. This
      // happens before renaming, because two entries of a card may have got the same new id and
      // would otherwise be in one group.
      const byEntry = Map.groupBy(conversions, ([path]) => path.split('/', 2).join('/'))
      const entries = [...byEntry].map(([path, entryConversions]) => ({
        path: this.#renamedPath(path, index),
        conversions: entryConversions.map(([each, conversion]): [string, unknown] => [
          this.#renamedPath(each, index),
          conversion,
        ]),
      }))
      return { properties: Array.isArray(properties) ? properties : [], entries }
    })
    return combinedVcard(vCards)
  }

  /** Combines the vCards by version 2 of the rules. */
  #mergeVcards(): JsonObject {
    const vCards = this.#candidates('vCard').map(({ card, value }) => ({ card, value: objectOf(value) }))
    const allProperties = vCards.flatMap(({ value: { properties } }) => (Array.isArray(properties) ? properties : []))
    // Of properties with the same content, the last one is kept, at the position of the first.
    const distinctProperties = new Map(
      allProperties.map((property) => [
        contactFingerprint(Array.isArray(property) ? propertyContent(property) : property),
        property,
      ]),
    )
    // The property lists are already combined, so they are taken out to keep them from becoming a
    // conflict.
    const others = vCards.map(({ card, value: { properties: _, ...value } }) => ({ card, value }))
    const merged = objectOf(this.#merge(['vCard'], others))
    return distinctProperties.size > 0 ? { ...merged, properties: [...distinctProperties.values()] } : merged
  }

  #candidates(name: string): Candidate[] {
    return this.#cards.flatMap((card, index) => {
      // A card without the property is no candidate, so a missing value doesn't conflict with an
      // existing one.
      if (!Object.hasOwn(card, name)) return []
      // Without the import's id, about which the user would otherwise have to decide.
      return {
        card,
        value: name === 'vCard' ? this.#withDateConversions(withoutImportMarker(card).vCard, index) : card[name],
      }
    })
  }

  /**
   * Removes `convertedProperties`, which would assign labels to the wrong entries of the combined card. Only those of
   * dates are kept. Without them, phones show the year 1604 for birthdays without a year.
   */
  #withDateConversions(vCard: unknown, index: number): unknown {
    if (!isObject(vCard) || !isObject(vCard.convertedProperties)) return vCard
    const { convertedProperties, ...others } = vCard
    const conversions = Object.entries(convertedProperties)
      .filter(([path]) => path.startsWith('anniversaries/'))
      .map(([path, value]) => [this.#renamedPath(path, index), value])
    return conversions.length > 0 ? { ...others, convertedProperties: Object.fromEntries(conversions) } : others
  }

  /** Merges objects property by property. If other values differ, the user has to choose one. */
  #merge(path: string[], candidates: Candidate[]): unknown {
    // Null counts as missing, so any other value wins without a conflict.
    const present = candidates.filter(({ value }) => value !== undefined && value !== null)
    if (present.length === 0) return null
    // As soon as one value isn't an object, the values are compared as a whole.
    if (!present.every(({ value }) => isObject(value))) return this.#choose(path, present)
    const names = new Set(present.flatMap(({ value }) => Object.keys(objectOf(value))))
    // { a: 1 } and { a: 2, b: 3 } give a conflict only for a, while b becomes 3.
    return Object.fromEntries(
      [...names].map((name) => {
        const members = present
          .filter(({ value }) => Object.hasOwn(objectOf(value), name))
          .map(({ card, value }) => ({ card, value: objectOf(value)[name] }))
        return [name, this.#merge([...path, name], members)]
      }),
    )
  }

  #choose(path: string[], candidates: Candidate[], label = path.join(' / ')): unknown {
    const [first] = candidates
    // Equal values need no decision and use up no choice, so a choice for them makes plan fail.
    if (new Set(candidates.map(({ value }) => contactFingerprint(value))).size === 1)
      return structuredClone(first!.value)
    // Parts are escaped so that a slash in a property name can't make two paths share a key.
    const key = path.map(escapePointer).join('/')
    const selected = Object.hasOwn(this.#choices, key) ? this.#choices[key] : undefined
    const choice = candidates.find(({ card }) => card.id === selected)
    // Only a contact that has a value here can be chosen, not just any of the merged ones.
    if (selected !== undefined && !choice)
      throw invalidMerge('A merge conflict choice does not belong to these contacts.')
    if (selected !== undefined) this.#usedChoices.add(key)
    const options = candidates.map(({ card, value }) => ({ contactId: card.id, value: structuredClone(value) }))
    // Recorded even if it is decided, so that the user can still see and change the choice.
    this.#conflicts.push({ key, label, selected: selected ?? null, options })
    if (this.#conflicts.length > MAX_CONFLICTS)
      throw new Failure(413, 'CONTACT_MERGE_LIMIT', 'Too many conflicting fields. Review fewer contacts at once.')
    // Without a choice, the first candidate is used for now. That is the kept contact if it has a
    // value.
    return structuredClone((choice ?? first!).value)
  }
}

/** Makes entries comparable by version 6 of the rules. */
function comparableEntry(collection: string, entry: JsonObject): JsonObject {
  // Only for comparing: the combined card gets the entry itself, not this form.
  if (collection === 'phones' || collection === 'emails') return withStandardUse(entry, collection === 'phones')
  const { year, ...day } = objectOf(entry.date)
  // A date with the placeholder year becomes equal to one that has no year.
  return collection === 'anniversaries' && year === NO_YEAR ? { ...entry, date: day } : entry
}

export function invalidMerge(message: string): Failure {
  return new Failure(400, 'INVALID_CONTACT_MERGE', message)
}

export function mergeTooLarge(): Failure {
  return new Failure(413, 'CONTACT_MERGE_LIMIT', 'The selected contact data exceeds the merge review limit.')
}

/** Thunderbird prefers one address of each contact, and most other programs none. */
function withPreferenceOf(other: unknown, entry: unknown): JsonObject {
  // The entry's own preference is dropped in any case, so passing undefined as the other one just
  // removes it. The entry itself isn't changed.
  const { pref: _, ...rest } = objectOf(entry)
  const { pref } = objectOf(other)
  return pref === undefined ? rest : { ...rest, pref }
}
