import { distanceFrom } from '../../../shared/contacts/contact-search.ts'
import type { ContactSummary, GroupRecipients } from '../../../shared/contacts/contacts.ts'
import { usableAddress } from '../../../shared/mail/mail-address.ts'

/** The address that is being typed at the end of a field. */
interface RecipientQuery {
  /** All before it, with the comma. */
  prefix: string
  query: string
}

export type RecipientSuggestion =
  { kind: 'email'; key: string; name: string; email: string } | { kind: 'group'; key: string; name: string; id: string }

type Named = Pick<ContactSummary, 'id' | 'kind' | 'name' | 'emails'>

const MOST_SHOWN = 8

/** Nothing unless the caret is at the end, behind two letters or more. */
export function trailingRecipientQuery(text: string, caret: number): RecipientQuery | undefined {
  if (caret !== text.length) return undefined
  const { separators, open } = scan(text)
  const start = (separators.at(-1) ?? -1) + 1
  const query = text.slice(start).trim()
  if (open || query.length < 2 || query.length > 120 || /[<>"\r\n]/.test(query)) return undefined
  return { prefix: text.slice(0, start), query }
}

/** The likeliest first: it is what the Enter key takes. */
export function sortByMatch(suggestions: RecipientSuggestion[], query: string): RecipientSuggestion[] {
  const typed = query.toLowerCase()
  const distance = (suggestion: RecipientSuggestion) => {
    const name = distanceFrom(typed, suggestion.name.toLowerCase())
    return suggestion.kind === 'email' ? Math.min(name, distanceFrom(typed, suggestion.email.toLowerCase())) : name
  }
  return suggestions.toSorted((one, other) => distance(one) - distance(other))
}

/** In lower case, without names. */
export function addressesInField(text: string): Set<string> {
  const { separators } = scan(text)
  const pieces = [...separators, text.length].map((end, index) => text.slice((separators[index - 1] ?? -1) + 1, end))
  const addresses = pieces.map((piece) => /<([^<>]*)>\s*$/.exec(piece)?.[1] ?? piece.trim())
  return new Set(addresses.filter(usableAddress).map((address) => address.toLowerCase()))
}

/** What the contacts offer for a field that has these addresses. A group stands before its own address. */
export function recipientSuggestions(contacts: Named[], present: string, withGroups: boolean): RecipientSuggestion[] {
  const taken = addressesInField(present)
  const found = new Map<string, RecipientSuggestion>()
  for (const { id, kind, name, emails } of contacts) {
    if (found.size >= MOST_SHOWN) break
    const group = `group:${id}`
    if (withGroups && kind === 'group' && !found.has(group)) found.set(group, { kind: 'group', key: group, id, name })
    if (/[\r\n]/.test(name)) continue
    for (const { address } of emails) {
      const key = `email:${address.toLowerCase()}`
      if (usableAddress(address) && !found.has(key) && !taken.has(address.toLowerCase()))
        found.set(key, { kind: 'email', key, name, email: address })
    }
  }
  return [...found.values()].slice(0, MOST_SHOWN)
}

/** The members of a group that the message does not go to yet, each address once. */
export function newGroupRecipients(recipients: GroupRecipients['recipients'], present: string) {
  const taken = addressesInField(present)
  return recipients.filter(({ email }) => {
    const address = email.toLowerCase()
    if (!usableAddress(email) || taken.has(address)) return false
    taken.add(address)
    return true
  })
}

/** The field with what was chosen in place of what was being typed, ready for the next address. */
export function withRecipients(prefix: string, addresses: string): string {
  return `${prefix}${prefix && ' '}${addresses}, `
}

/** Where one address ends and the next begins, and whether a name or an address is still open at the end. */
function scan(text: string): { separators: number[]; open: boolean } {
  const separators: number[] = []
  let quoted = false
  let bracketed = false
  for (let index = 0; index < text.length; index++) {
    const character = text[index]
    if (quoted && character === '\\') index++
    else if (character === '"') quoted = !quoted
    else if (quoted) continue
    else if (character === '<') bracketed = true
    else if (character === '>') bracketed = false
    else if (!bracketed && (character === ',' || character === ';')) separators.push(index)
  }
  return { separators, open: quoted || bracketed }
}
