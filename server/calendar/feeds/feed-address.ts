import { isNonEmptyLine } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'

/** The maximum size of a subscribed calendar. */
export const FEED_BYTES = 4_194_304

const MAX_URL_LENGTH = 8192

/** Validates and normalizes the URL of a calendar. Links to calendars often start with "webcal:". */
export function calendarFeedUrl(value: unknown): string {
  const isValid = isNonEmptyLine(value, MAX_URL_LENGTH) && !value.includes(' ')
  const url = isValid ? URL.parse(value.replace(/^webcal:/i, 'https:')) : null
  if (!url) throw invalid('Enter a valid HTTPS or webcal calendar address.')
  if (url.protocol !== 'https:' || !url.hostname || url.username || url.password || url.hash)
    throw invalid('Use an HTTPS calendar address without a username, password or fragment.')
  return url.href
}

const invalid = (message: string) => new Failure(422, 'FEED_URL', message)
