import { domainToASCII, domainToUnicode } from 'node:url'

/** Not all mail servers support internationalized domains. One cut off the address before the first such character. */
export function toAsciiDomain(address: string): string {
  const domainStart = address.lastIndexOf('@') + 1
  const domain = address.slice(domainStart)
  return /^\p{ASCII}*$/u.test(domain) ? address : address.slice(0, domainStart) + domainToASCII(domain)
}

/** Returns an address as people write it, such as "anna@bücher.example" instead of "anna@xn--bcher-kva.example". */
export function toUnicodeDomain(address: string): string {
  return address.replace(/(?<=@)\S*xn--\S*$/, (domain) => domainToUnicode(domain) || domain)
}
