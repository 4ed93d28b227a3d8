const ADDRESS = /^[^\s<>@,;"\\]+@[^\s<>@,;"\\]+\.[^\s<>@,;"\\]+$/
const USABLE_ADDRESS = /^[^\s<>@,;]+@[^\s<>@,;]+$/
const LONGEST_ADDRESS = 320
const WILDCARD = '*@'

interface Identity {
  email?: string | null
}

export function validAddress(value: unknown): value is string {
  return typeof value === 'string' && value.length <= LONGEST_ADDRESS && ADDRESS.test(value)
}

/** Whether mail can be written to an address that somebody else has noted: also to one of this house, without a dot. */
export function usableAddress(address: string): boolean {
  return USABLE_ADDRESS.test(address)
}

/** Whether a sender stands for all addresses of a domain. */
export function wildcardIdentity(identity: Identity): boolean {
  return identity.email?.startsWith(WILDCARD) === true
}

/** Whether mail of this sender may come from this very address. */
export function identityAllows(identity: Identity, address: unknown): address is string {
  if (!validAddress(address) || address.startsWith(WILDCARD)) return false
  if (!wildcardIdentity(identity)) return address === identity.email
  return domainOf(address) === domainOf(identity.email ?? '')
}

/** Addresses in the form in which they are typed. */
export function addressListText(addresses: readonly { email: string }[]): string {
  return addresses.map(({ email }) => email).join(', ')
}

export function domainOf(address: string): string {
  return address.slice(address.lastIndexOf('@') + 1).toLowerCase()
}
