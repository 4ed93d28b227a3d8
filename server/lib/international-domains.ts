import { domainToASCII, domainToUnicode } from 'node:url'

/** Not all mail servers support internationalized domains. One cut off the address before the first such character. */
export function toAsciiDomain(address: string): string {
  const domainStart = address.lastIndexOf('@') + 1
  const domain = address.slice(domainStart)
  return /^\p{ASCII}*$/u.test(domain) ? address : address.slice(0, domainStart) + domainToASCII(domain)
}

/**
 * Returns a search text with both forms of the internationalized domains in it: first "anna@xn--bcher-kva.example", as in
 * the headers of messages, then "anna@bücher.example", as people write it. Most texts have only one form.
 */
export function domainForms(text: string): string[] {
  const forms = [domainToASCII, domainToUnicode].map((convert) =>
    text.replace(/(?<=@)[\p{L}\p{M}\p{N}.-]+/gu, (domain) =>
      /[^ -~]|xn--/i.test(domain) ? convert(domain) || domain : domain,
    ),
  )
  return [...new Set(forms)]
}
