const ADDRESS = /^[^\s<>@,;"\\]+@[^\s<>@,;"\\]+\.[^\s<>@,;"\\]+$/
const USABLE_ADDRESS = /^[^\s<>@,;]+@[^\s<>@,;]+$/
const MAX_ADDRESS_LENGTH = 320
const WILDCARD = '*@'

/** Web pages insert them where a long address may be divided, and between texts in different directions. */
export const INVISIBLE_CHARACTERS = /[\p{Bidi_Control}\u00ad\u200b\u2060\ufeff]/gu
/** Separates the addresses in a text field, also with the commas of Chinese, Japanese and Arabic keyboards. */
export const ADDRESS_SEPARATOR = /[,;，；、،؛]/

interface Identity {
  email?: string | null
}

export function isEmailAddress(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_ADDRESS_LENGTH && ADDRESS.test(value)
}

/**
 * Whether mail can be sent to an address that wasn't typed here. Unlike `isEmailAddress`, it allows domains without a
 * dot.
 */
export function isUsableAddress(address: string): boolean {
  return USABLE_ADDRESS.test(address)
}

/** Whether a sender covers all addresses of a domain. */
export function wildcardIdentity(identity: Identity): boolean {
  return identity.email?.startsWith(WILDCARD) === true
}

/** Whether a sender may use an address. */
export function identityAllows(identity: Identity, address: unknown): address is string {
  if (!isEmailAddress(address) || address.startsWith(WILDCARD)) return false
  if (!wildcardIdentity(identity)) return address === identity.email
  return domainOf(address) === domainOf(identity.email ?? '')
}

/** The addresses in a list as the user has typed it, valid or not. Dictation can end it with a period. */
export function typedAddresses(text: string): string[] {
  return text
    .replace(INVISIBLE_CHARACTERS, '')
    .split(ADDRESS_SEPARATOR)
    .map((address) => address.trim().replace(/\.$/, ''))
    .filter(Boolean)
}

/** Formats addresses for a text field. */
export function addressListText(addresses: readonly { email: string }[]): string {
  return addresses.map(({ email }) => email).join(', ')
}

export function domainOf(address: string): string {
  return address.slice(address.lastIndexOf('@') + 1).toLowerCase()
}
