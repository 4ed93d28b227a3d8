/*
 * Finds the ids of the contact cards that match a filter, in the requested order. On a request,
 * queryCards passes the cache a callback that compiles the filter from the conditions table,
 * applies it to the user's cards and sorts the rest. Each condition takes the filter's value first
 * and returns a test for a card, so the value can be prepared once for many cards.
 */
import { isObject, type JsonObject, trueKeys } from '../../shared/lib/json.ts'
import type { Context } from '../protocol/context.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { type Comparison, sortItems } from '../protocol/sort.ts'
import type { Account } from '../store/account.ts'
import type { ContactCard } from '../store/contacts.ts'
import { QueryCache } from '../store/query-cache.ts'

/** Returns the words of a text in lower case. Unlike in mail, accents matter. */
const wordsOf = (text: string) => new Set(text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])

/** The text that each filter condition searches. */
const textFields: Record<string, (content: JsonObject) => string> = {
  name: ({ name }) => (isObject(name) ? `${String(name.full ?? '')} ${valuesOf(name.components)}` : ''),
  nickname: readEntries('nicknames', ['name']),
  organization: readEntries('organizations', ['name', 'units']),
  email: readEntries('emails', ['address']),
  phone: readEntries('phones', ['number']),
  onlineService: readEntries('onlineServices', ['service', 'uri', 'user']),
  address: readEntries('addresses', ['components']),
  note: readEntries('notes', ['note']),
}

function readEntries(member: string, names: string[]) {
  return ({ [member]: entries }: JsonObject) =>
    isObject(entries)
      ? Object.values(entries)
          .filter(isObject)
          .flatMap((entry) => names.map((name) => valuesOf(entry[name])))
          .join(' ')
      : ''
}

/**
 * Reads a plain string, or a list of objects that hold their text in value or else in name.
 * Strings directly within a list are skipped.
 */
function valuesOf(value: unknown): string {
  if (typeof value === 'string') return value
  return Array.isArray(value)
    ? value
        .filter(isObject)
        .map((part) => String(part.value ?? part.name ?? ''))
        .join(' ')
    : ''
}

const fieldCondition = (field: (content: JsonObject) => string) => (value: string) => {
  const words = wordsOf(value)
  // Whole words must match, in any order: "lee ann" finds "Ann Marie Lee", but "an" doesn't. A
  // value without letters or digits gives an empty set, which is a subset of any other and so
  // matches every card.
  return ({ content }: ContactCard) => words.isSubsetOf(wordsOf(field(content)))
}
/**
 * Times are compared as text, which follows time order only while both have the same format. A
 * card without the time counts as '', so it is before any value that isn't empty.
 */
const before = (member: string) => (value: string) => (card: ContactCard) => timeOf(card, member) < value
const after = (member: string) => (value: string) => (card: ContactCard) => timeOf(card, member) >= value

const conditions: Conditions<ContactCard> = {
  ...Object.fromEntries(Object.entries(textFields).map(([name, field]) => [name, fieldCondition(field)])),
  'name/given': fieldCondition(textFields.name!),
  'name/surname': fieldCondition(textFields.name!),
  'name/surname2': fieldCondition(textFields.name!),
  // All words must be in the same field: a name with one word and an email with the other don't
  // match together.
  text: (value: string) => {
    const tests = Object.values(textFields).map((field) => fieldCondition(field)(value))
    return (card) => tests.some((test) => test(card))
  },
  inAddressBook: (value: string) => (card) => card.addressBookIds.has(value),
  uid: (value: string) => (card) => card.content.uid === value,
  hasMember: (value: string) => (card) => trueKeys(card.content.members).includes(value),
  // Stalwart indexes kinds in capitals, but searches for them as they are in the request.
  kind: (value: string) => (card) => String(card.content.kind ?? '').toUpperCase() === value && value !== '',
  createdBefore: before('created'),
  createdAfter: after('created'),
  updatedBefore: before('updated'),
  updatedAfter: after('updated'),
}

const timeOf = ({ content }: ContactCard, member: string) => String(content[member] ?? '')

/**
 * One cache serves all accounts, so getIds is given the account and user along with the query.
 */
const cache = new QueryCache('ContactCard')

export function queryCards(account: Account, { filter, sort }: JsonObject, { user }: Context): string[] {
  return cache.getIds(account, user, [filter, sort], () => {
    const isMatch = compileFilter(filter as JsonObject | null, conditions)
    const cards = account.contacts.cardsFor(user).filter(isMatch)
    // Equal times are decided by the place in this list, so two different cards never compare as
    // equal.
    const positions = new Map(cards.map((card, position) => [card, position]))
    const byTime =
      (member: string): Comparison<ContactCard> =>
      (a, b) =>
        compare(timeOf(a, member), timeOf(b, member)) || positions.get(a)! - positions.get(b)!
    return sortItems(cards, sort, { created: byTime('created'), updated: byTime('updated') }).map(({ id }) => id)
  })
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
