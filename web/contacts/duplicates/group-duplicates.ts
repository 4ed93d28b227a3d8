/*
 * Groups contacts that have a normalized email address, phone number or name in common. Each
 * contact yields a list of keys from `matchKeys`; a map gathers the contacts per key, and groups
 * of two or more are returned, strongest reason first. A contact can appear in several groups if
 * it matches different contacts.
 */
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { isUsableAddress } from '../../../shared/mail/mail-address.ts'

const REASONS = ['email', 'phone', 'name'] as const

/** Contacts that may be the same, with the reason. */
export interface DuplicateGroup {
  /**
   * Made of the reason, the kind and the normalized match. It is unique among the groups, so it
   * can serve as a React key.
   */
  key: string
  reason: (typeof REASONS)[number]
  /**
   * The text to display. For a name this is the spelling of the first contact in the group,
   * trimmed but not lowercased.
   */
  value: string
  items: ContactSummary[]
}

const PHONE = /^[\d\s+().-]+$/

/** Groups contacts with the same email address, phone number or name. People are not compared with organizations. */
export function groupDuplicates(contacts: ContactSummary[]): DuplicateGroup[] {
  const groups = new Map<string, DuplicateGroup>()
  for (const contact of contacts.filter(({ kind }) => kind === 'individual' || kind === 'org')) {
    const contactKeys = new Set<string>()
    for (const { key, reason, value } of matchKeys(contact)) {
      if (contactKeys.has(key)) continue
      contactKeys.add(key)
      const group = groups.get(key) ?? { key, reason, value, items: [] }
      group.items.push(contact)
      groups.set(key, group)
    }
  }
  // Reasons are compared first, then values. The key decides last, for example when people and
  // organizations share the same address.
  const rank = ({ reason }: DuplicateGroup) => REASONS.indexOf(reason)
  const sorted = [...groups.values()]
    .filter(({ items }) => items.length > 1)
    .sort((a, b) => rank(a) - rank(b) || a.value.localeCompare(b.value) || a.key.localeCompare(b.key))
  // Contacts with the same address often have the same name as well. List them only once.
  const shownGroups = new Set<string>()
  return sorted.filter(({ items }) => {
    // Relies on items being in input order: two groups of the same contacts then give the same
    // string, such as `["1","2"]`.
    const ids = JSON.stringify(items.map(({ id }) => id))
    return !shownGroups.has(ids) && shownGroups.add(ids)
  })
}

function matchKeys({ kind, name, emails, phones }: ContactSummary): Omit<DuplicateGroup, 'items'>[] {
  const toMatch = (reason: DuplicateGroup['reason'], match: string, value = match) => ({
    key: `${reason}:${kind}:${match}`,
    reason,
    value,
  })
  const addresses = emails.map(({ address }) => normalize(address)).filter(isUsableAddress)
  // `flatMap` drops the empty array that stands for a rejected number.
  const numbers = phones.flatMap(({ number }) => normalizePhone(number.trim()) ?? [])
  const normalizedName = normalize(name)
  return [
    ...addresses.map((address) => toMatch('email', address)),
    ...numbers.map((number) => toMatch('phone', number)),
    ...(normalizedName && normalizedName !== 'unnamed contact' ? [toMatch('name', normalizedName, name.trim())] : []),
  ]
}

/**
 * NFKC makes variants such as full-width letters equal to the plain ones. " Ann  Fox" and "ann
 * fox" both become "ann fox".
 */
function normalize(text: string): string {
  return text.normalize('NFKC').trim().replace(/\s+/g, ' ').toLocaleLowerCase('en')
}

function normalizePhone(number: string): string | undefined {
  const digits = number.replace(/\D/g, '')
  if (!PHONE.test(number) || digits.length < 7 || digits.length > 15) return undefined
  // The plus sign is kept, so "+15550109999" and "15550109999" don't match.
  return number.startsWith('+') ? `+${digits}` : digits
}
