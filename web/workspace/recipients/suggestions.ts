import { matchRank } from '../../../shared/contacts/contact-search.ts'
import type { ContactSummary, GroupRecipients } from '../../../shared/contacts/contacts.ts'
import { toSearchWords } from '../../../shared/lib/search-form.ts'
import { ADDRESS_SEPARATOR, isEmailAddress, isUsableAddress } from '../../../shared/mail/mail-address.ts'

/** The address that is being typed at the end of a field. */
interface RecipientQuery {
  /** Everything before it, including the comma. */
  prefix: string
  query: string
}

export type RecipientSuggestion =
  { kind: 'email'; key: string; name: string; email: string } | { kind: 'group'; key: string; name: string; id: string }

type SearchableContact = Pick<ContactSummary, 'id' | 'kind' | 'name' | 'emails'>

const MAX_SUGGESTIONS = 8

/** Returns undefined unless the caret is at the end and at least two characters were typed. */
export function trailingRecipientQuery(text: string, caret: number): RecipientQuery | undefined {
  if (caret !== text.length) return undefined
  const { separators, open } = findSeparators(text)
  const start = (separators.at(-1) ?? -1) + 1
  const query = text.slice(start).trim()
  if (open || query.length < 2 || query.length > 120 || /[<>"\r\n]/.test(query)) return undefined
  return { prefix: text.slice(0, start), query }
}

/** Sorts the best match to the top, because the Enter and Tab keys select it. */
export function sortByMatch(suggestions: RecipientSuggestion[], query: string): RecipientSuggestion[] {
  const normalize = (text: string) => toSearchWords(text).join(' ')
  const normalizedQuery = normalize(query)
  const rankOf = (text: string) => matchRank(normalizedQuery, normalize(text))
  const rank = (suggestion: RecipientSuggestion) =>
    suggestion.kind === 'email' ? Math.min(rankOf(suggestion.name), rankOf(suggestion.email)) : rankOf(suggestion.name)
  return suggestions.toSorted((one, other) => rank(one) - rank(other))
}

/**
 * Leaves out the other addresses of a contact when one was typed completely. They would cover the fields below, and a
 * click there would replace the typed one.
 */
export function withoutOtherAddresses(suggestions: RecipientSuggestion[], query: string): RecipientSuggestion[] {
  if (!isEmailAddress(query)) return suggestions
  return suggestions.filter(({ key }) => key.startsWith(`email:${query.toLowerCase()}`))
}

/** Returns the addresses in lower case, without names. */
export function addressesInField(text: string): Set<string> {
  const { separators } = findSeparators(text)
  const parts = [...separators, text.length].map((end, index) => text.slice((separators[index - 1] ?? -1) + 1, end))
  const addresses = parts.map((part) => /<([^<>]*)>\s*$/.exec(part)?.[1] ?? part.trim())
  return new Set(addresses.filter(isUsableAddress).map((address) => address.toLowerCase()))
}

/**
 * Returns the suggestions for a field. Addresses that it already has are left out, and a group comes before its own
 * address.
 */
export function recipientSuggestions(
  contacts: SearchableContact[],
  existing: string,
  withGroups: boolean,
): RecipientSuggestion[] {
  const existingAddresses = addressesInField(existing)
  const suggestions = new Map<string, RecipientSuggestion>()
  for (const { id, kind, name, emails } of contacts) {
    if (suggestions.size >= MAX_SUGGESTIONS) break
    const group = `group:${id}`
    if (withGroups && kind === 'group' && !suggestions.has(group))
      suggestions.set(group, { kind: 'group', key: group, id, name })
    if (/[\r\n]/.test(name)) continue
    for (const { address } of emails) {
      const key = `email:${address.toLowerCase()}`
      if (isUsableAddress(address) && !suggestions.has(key) && !existingAddresses.has(address.toLowerCase()))
        suggestions.set(key, { kind: 'email', key, name, email: address })
    }
  }
  return [...suggestions.values()].slice(0, MAX_SUGGESTIONS)
}

/** Returns the group members that aren't recipients yet, without duplicate addresses. */
export function newGroupRecipients(recipients: GroupRecipients['recipients'], existing: string) {
  const existingAddresses = addressesInField(existing)
  return recipients.filter(({ email }) => {
    const address = email.toLowerCase()
    if (!isUsableAddress(email) || existingAddresses.has(address)) return false
    existingAddresses.add(address)
    return true
  })
}

/** Replaces the typed text with the selected addresses and a comma. */
export function withRecipients(prefix: string, addresses: string): string {
  return `${prefix}${prefix && ' '}${addresses}, `
}

/** Finds the separators between addresses, and whether the text ends inside a quoted name or angle brackets. */
function findSeparators(text: string): { separators: number[]; open: boolean } {
  const separators: number[] = []
  let quoted = false
  let bracketed = false
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!
    if (quoted && character === '\\') index++
    else if (character === '"') quoted = !quoted
    else if (quoted) continue
    else if (character === '<') bracketed = true
    else if (character === '>') bracketed = false
    else if (!bracketed && ADDRESS_SEPARATOR.test(character)) separators.push(index)
  }
  return { separators, open: quoted || bracketed }
}
