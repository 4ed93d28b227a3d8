import { line } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'

/** Most bytes of a subscribed calendar. */
export const FEED_BYTES = 4_194_304

const LONGEST = 8192

/** The address of a calendar in its one form; "webcal:" is what links to calendars begin with. */
export function calendarFeedUrl(value: unknown): string {
  const isText = line(value, LONGEST) && !value.includes(' ')
  const url = isText ? URL.parse(value.replace(/^webcal:/i, 'https:')) : null
  if (!url) throw refused('Enter a valid HTTPS or webcal calendar address.')
  if (url.protocol !== 'https:' || !url.hostname || url.username || url.password || url.hash)
    throw refused('Use an HTTPS calendar address without a username, password or fragment.')
  return url.href
}

const refused = (message: string) => new Failure(422, 'FEED_URL', message)
