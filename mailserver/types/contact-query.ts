import { type JsonObject, isObject, trueKeys } from '../../shared/lib/json.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { type Comparison, sorted } from '../protocol/sort.ts'
import type { Account } from '../store/account.ts'
import type { ContactCard } from '../store/contacts.ts'
import { KeptResults } from '../store/kept-results.ts'

/** Whole words in any case; accents count. */
const wordsOf = (text: string) => new Set(text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])

/** Where each text filter looks: the member, and what it reads of an entry (all text unless said). */
const fields: Record<string, (content: JsonObject) => string> = {
  name: ({ name }) => (isObject(name) ? `${String(name.full ?? '')} ${valuesOf(name.components)}` : ''),
  nickname: inEntries('nicknames', ['name']),
  organization: inEntries('organizations', ['name', 'units']),
  email: inEntries('emails', ['address']),
  phone: inEntries('phones', ['number']),
  onlineService: inEntries('onlineServices', ['service', 'uri', 'user']),
  address: inEntries('addresses', ['components']),
  note: inEntries('notes', ['note']),
}

function inEntries(member: string, names: string[]) {
  return ({ [member]: entries }: JsonObject) =>
    isObject(entries)
      ? Object.values(entries)
          .filter(isObject)
          .flatMap((entry) => names.map((name) => valuesOf(entry[name])))
          .join(' ')
      : ''
}

function valuesOf(value: unknown): string {
  if (typeof value === 'string') return value
  return Array.isArray(value)
    ? value
        .filter(isObject)
        .map((part) => String(part.value ?? part.name ?? ''))
        .join(' ')
    : ''
}

const inField = (field: (content: JsonObject) => string) => (value: string) => {
  const wanted = wordsOf(value)
  return ({ content }: ContactCard) => wanted.isSubsetOf(wordsOf(field(content)))
}
const before = (member: string) => (value: string) => (card: ContactCard) => timeOf(card, member) < value
const after = (member: string) => (value: string) => (card: ContactCard) => timeOf(card, member) >= value

const conditions: Conditions<ContactCard> = {
  ...Object.fromEntries(Object.entries(fields).map(([name, field]) => [name, inField(field)])),
  'name/given': inField(fields.name!),
  'name/surname': inField(fields.name!),
  'name/surname2': inField(fields.name!),
  text: (value: string) => {
    const tests = Object.values(fields).map((field) => inField(field)(value))
    return (card) => tests.some((test) => test(card))
  },
  inAddressBook: (value: string) => (card) => card.addressBookIds.has(value),
  uid: (value: string) => (card) => card.content.uid === value,
  hasMember: (value: string) => (card) => trueKeys(card.content.members).includes(value),
  // The index holds kinds in capitals, and looks for them as they are asked for.
  kind: (value: string) => (card) => String(card.content.kind ?? '').toUpperCase() === value && value !== '',
  createdBefore: before('created'),
  createdAfter: after('created'),
  updatedBefore: before('updated'),
  updatedAfter: after('updated'),
}

const timeOf = ({ content }: ContactCard, member: string) => String(content[member] ?? '')

const kept = new KeptResults('ContactCard')

export function queryCards(account: Account, user: Account, { filter, sort }: JsonObject): string[] {
  return kept.ids(account, user, [filter, sort], () => {
    const fits = compileFilter(filter as JsonObject | null, conditions)
    const cards = account.contacts.cardsFor(user).filter(fits)
    const places = new Map(cards.map((card, place) => [card, place]))
    const byTime =
      (member: string): Comparison<ContactCard> =>
      (a, b) =>
        compare(timeOf(a, member), timeOf(b, member)) || places.get(a)! - places.get(b)!
    return sorted(cards, sort, { created: byTime('created'), updated: byTime('updated') }).map(({ id }) => id)
  })
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
