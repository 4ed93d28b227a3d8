import type { IncomingMessage } from 'node:http'

/** How the build keeps the page's text files beside the files themselves, the smallest first. */
export const CODINGS = [
  { coding: 'br', ending: '.br' },
  { coding: 'gzip', ending: '.gz' },
] as const

/** Whether a client takes a coding of an answer (RFC 9110, section 12.5.3). */
export function accepts({ headers }: IncomingMessage, coding: (typeof CODINGS)[number]['coding']): boolean {
  return String(headers['accept-encoding'] ?? '')
    .split(',')
    .some((offer) => {
      const [name = '', ...parameters] = offer.split(';').map((part) => part.trim().toLowerCase())
      return name === coding && !parameters.some((parameter) => /^q=0(\.0*)?$/.test(parameter))
    })
}
