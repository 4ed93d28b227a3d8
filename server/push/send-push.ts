import type { BrowserSubscription, PushPayload, SignInEndedPayload } from '../../shared/accounts/push.ts'
import { isNonEmptyString } from '../../shared/lib/json.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { encryptPayload } from './encryption.ts'
import { type VapidKeys, vapidAuthorization } from './vapid.ts'

const MAX_ENDPOINT_LENGTH = 2048
const TIMEOUT_MS = 15_000
/** How long a push service keeps a message while the browser is offline, such as a phone that is off at night. */
const TTL_SECONDS = 86_400

/**
 * The push services of all browsers. The endpoint comes from the page, so requests to other hosts must not be possible.
 */
const PUSH_SERVICES = [
  /^fcm\.googleapis\.com$/,
  /^updates\.push\.services\.mozilla\.com$/,
  /^[a-z\d-]+\.push\.apple\.com$/,
  /^[a-z\d-]+\.notify\.windows\.com$/,
]

/** Normalizes the endpoint of a subscription. Returns undefined unless it belongs to a known push service. */
export function pushEndpoint(value: unknown): string | undefined {
  const url = isNonEmptyString(value, MAX_ENDPOINT_LENGTH) ? URL.parse(value) : null
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return undefined
  return PUSH_SERVICES.some((host) => host.test(url.hostname)) ? url.href : undefined
}

interface PushOptions {
  vapid: VapidKeys
  /** A URL at which the push service can contact the sender. */
  subject: string
  fetcher: Fetcher
  now: number
  /** A new message replaces undelivered ones with the same topic. */
  topic: string
}

/** Sends a push message. "gone" means that the subscription no longer exists. */
export async function sendPush(
  { endpoint, keys }: BrowserSubscription,
  payload: PushPayload | SignInEndedPayload,
  { vapid, subject, fetcher, now, topic }: PushOptions,
): Promise<'sent' | 'gone' | 'failed'> {
  const url = pushEndpoint(endpoint)
  if (!url) return 'gone'
  const headers = {
    authorization: vapidAuthorization(url, vapid, subject, now),
    'content-encoding': 'aes128gcm',
    'content-type': 'application/octet-stream',
    ttl: String(TTL_SECONDS),
    urgency: 'normal',
    topic,
  }
  const body = encryptPayload(JSON.stringify(payload), keys)
  try {
    const signal = AbortSignal.timeout(TIMEOUT_MS)
    const response = await fetcher(url, { method: 'POST', headers, body, redirect: 'manual', signal })
    await response.arrayBuffer().catch(() => {})
    if (response.status === 404 || response.status === 410) return 'gone'
    return response.ok ? 'sent' : 'failed'
  } catch {
    return 'failed'
  }
}
