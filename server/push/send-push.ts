import type { BrowserSubscription, PushPayload } from '../../shared/accounts/push.ts'
import { isNonEmptyString } from '../../shared/lib/json.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { encryptPayload } from './encryption.ts'
import { type VapidKeys, vapidAuthorization } from './vapid.ts'

const LONGEST_ENDPOINT = 2048
const TIMEOUT = 15_000
/** Seconds for which a push service keeps an alert for a browser that is not there. */
const LIFETIME = 3600

/** The push services of the browsers. The address comes from the page: it must not lead this server anywhere else. */
const PUSH_SERVICES = [
  /^fcm\.googleapis\.com$/,
  /^updates\.push\.services\.mozilla\.com$/,
  /^[a-z\d-]+\.push\.apple\.com$/,
  /^[a-z\d-]+\.notify\.windows\.com$/,
]

/** The address of a browser at its push service, in the one form that is kept; nothing for any other. */
export function pushEndpoint(value: unknown): string | undefined {
  const url = isNonEmptyString(value, LONGEST_ENDPOINT) ? URL.parse(value) : null
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return undefined
  return PUSH_SERVICES.some((host) => host.test(url.hostname)) ? url.href : undefined
}

interface PushOptions {
  vapid: VapidKeys
  /** Where the push service finds who sends. */
  subject: string
  fetcher: Fetcher
  now: number
  /** A newer message takes the place of one with the same topic that was not delivered yet. */
  topic: string
}

/** Sends once. "gone" means that the browser no longer takes any. */
export async function sendPush(
  { endpoint, keys }: BrowserSubscription,
  payload: PushPayload,
  { vapid, subject, fetcher, now, topic }: PushOptions,
): Promise<'sent' | 'gone' | 'failed'> {
  const url = pushEndpoint(endpoint)
  if (!url) return 'gone'
  const headers = {
    authorization: vapidAuthorization(url, vapid, subject, now),
    'content-encoding': 'aes128gcm',
    'content-type': 'application/octet-stream',
    ttl: String(LIFETIME),
    urgency: 'normal',
    topic,
  }
  const body = encryptPayload(JSON.stringify(payload), keys)
  try {
    const signal = AbortSignal.timeout(TIMEOUT)
    const response = await fetcher(url, { method: 'POST', headers, body, redirect: 'manual', signal })
    await response.arrayBuffer().catch(() => {})
    if (response.status === 404 || response.status === 410) return 'gone'
    return response.ok ? 'sent' : 'failed'
  } catch {
    return 'failed'
  }
}
