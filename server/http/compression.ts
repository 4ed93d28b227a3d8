import type { IncomingMessage } from 'node:http'

/**
 * The content codings of the compressed copies that the build creates, and their file extensions. Smaller ones come
 * first.
 */
export const CODINGS = [
  { coding: 'br', ending: '.br' },
  { coding: 'gzip', ending: '.gz' },
] as const

/** Whether a client accepts a content coding (RFC 9110, section 12.5.3). */
export function acceptsCoding({ headers }: IncomingMessage, coding: (typeof CODINGS)[number]['coding']): boolean {
  return String(headers['accept-encoding'] ?? '')
    .split(',')
    .some((offer) => {
      const [name = '', ...parameters] = offer.split(';').map((part) => part.trim().toLowerCase())
      return name === coding && !parameters.some((parameter) => /^q=0(\.0*)?$/.test(parameter))
    })
}
