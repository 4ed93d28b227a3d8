/*
 * Finds contacts that share an email address, a phone number or a name. `matchKeys` turns a
 * contact into normalized keys, and `groupDuplicates` collects the contacts under each key, drops
 * keys with a single contact, sorts the rest and removes groups that list the same contacts again.
 */
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { isUsableAddress } from '../../../shared/mail/mail-address.ts'

/**
 * The order is also the rank used for sorting: email groups come first, then phone, then name.
 */
const REASONS = ['email', 'phone', 'name'] as const

/** Contacts that may be the same person, and why. */
export interface DuplicateGroup {
  key: string
  reason: (typeof REASONS)[number]
  value: string
  items: ContactSummary[]
}

/**
 * Digits, whitespace and the signs + ( ) . - are accepted. One letter, as in an extension, rules
 * the number out.
 */
const PHONE = /^[\d\s+().-]+$/

/** Those that share an address, a number or a name. People and organizations never match each other. */
export function groupDuplicates(contacts: ContactSummary[]): DuplicateGroup[] {
  const groups = new Map<string, DuplicateGroup>()
  for (const contact of contacts.filter(({ kind }) => kind === 'individual' || kind === 'org')) {
    // A contact that stores the same address twice must count once, or it would form a group with
    // itself.
    const own = new Set<string>()
    for (const { key, reason, value } of matchKeys(contact)) {
      if (own.has(key)) continue
      own.add(key)
      const group = groups.get(key) ?? { key, reason, value, items: [] }
      group.items.push(contact)
      groups.set(key, group)
    }
  }
  const rank = ({ reason }: DuplicateGroup) => REASONS.indexOf(reason)
  const sorted = [...groups.values()]
    .filter(({ items }) => items.length > 1)
    .sort((a, b) => rank(a) - rank(b) || a.value.localeCompare(b.value) || a.key.localeCompare(b.key))
  // Whoever shares an address often shares the name too.
  const listed = new Set<string>()
  // `add` returns the set, which is truthy, so the first group with these ids is kept and marked
  // in one step.
  return sorted.filter(({ items }) => {
    const ids = JSON.stringify(items.map(({ id }) => id))
    return !listed.has(ids) && listed.add(ids)
  })
}

function matchKeys({ kind, name, emails, phones }: ContactSummary): Omit<DuplicateGroup, 'items'>[] {
  const keyOf = (reason: DuplicateGroup['reason'], match: string, value = match) => ({
    key: `${reason}:${kind}:${match}`,
    reason,
    value,
  })
  const addresses = emails.map(({ address }) => normalized(address)).filter(isUsableAddress)
  const numbers = phones.flatMap(({ number }) => normalizedPhone(number.trim()) ?? [])
  const named = normalized(name)
  return [
    ...addresses.map((address) => keyOf('email', address)),
    ...numbers.map((number) => keyOf('phone', number)),
    ...(named && named !== 'unnamed contact' ? [keyOf('name', named, name.trim())] : []),
  ]
}

function normalized(text: string): string {
  return text.normalize('NFKC').trim().replace(/\s+/g, ' ').toLocaleLowerCase('en')
}

function normalizedPhone(number: string): string | undefined {
  // The length is checked on the digits alone: "555-0109" has 7 and just passes.
  const digits = number.replace(/\D/g, '')
  if (!PHONE.test(number) || digits.length < 7 || digits.length > 15) return undefined
  return number.startsWith('+') ? `+${digits}` : digits
}
