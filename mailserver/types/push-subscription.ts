/*
 * Manages the push subscriptions of the signed-in user, which both methods fetch with
 * `PushSubscriptions.of`. A set runs creates, then updates, then destroys, and collects failures
 * per item, so one bad item doesn't stop the others. New ids go into the request's `createdIds`,
 * through which later steps can refer to a subscription made in the same call. The parse functions
 * at the end validate client input and limit the lifetime.
 */
import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Context, DataType } from '../protocol/context.ts'
import { resolveId } from '../protocol/creation-ids.ts'
import { getObjects } from '../protocol/get.ts'
import { runEach, unlessEmpty } from '../protocol/set.ts'
import { type PushSubscription, PushSubscriptions } from '../push/push-subscriptions.ts'
import { formatTime } from '../store/clock.ts'

const MAX_URL_LENGTH = 511
/**
 * Seven days, or 604,800,000 milliseconds.
 */
const MAX_LIFETIME_MS = 7 * 24 * 60 * 60 * 1000
const MAX_SUBSCRIPTIONS = 15
const DEFAULT_PROPERTIES = ['deviceClientId', 'verificationCode', 'expires', 'types']

/** Push subscriptions belong to the user instead of an account, and have no states. */
export const pushSubscription: DataType = {
  name: 'PushSubscription',
  methods: {
    get(args, context) {
      const { user, store } = context
      const properties = (args.properties ?? []) as string[]
      // Asking for either one fails the whole call instead of leaving the property out. The
      // defaults contain neither.
      if (properties.includes('url') || properties.includes('keys')) {
        throw new MethodError('forbidden', "The url and the keys can't be read.")
      }
      const subscriptions = PushSubscriptions.of(user, store.clock)
      const result = getObjects(args, context, {
        find: (id) => subscriptions.get(id),
        all: () => subscriptions.all(),
        defaults: DEFAULT_PROPERTIES,
        // `expires` is kept in milliseconds and has to be formatted for the client.
        value: (item, property) =>
          property === 'expires' ? formatTime(item.expires) : item[property as keyof PushSubscription],
      })
      return { accountId: user.id, ...result }
    },
    set: setSubscriptions,
  },
}

function setSubscriptions(args: JsonObject, context: Context): JsonObject {
  const { user, store, createdIds } = context
  const subscriptions = PushSubscriptions.of(user, store.clock)
  const find = (key: string) => {
    const subscription = subscriptions.get(resolveId(key, createdIds))
    if (!subscription) throw new SetError('notFound', 'No such subscription.')
    return subscription
  }
  const create = (args.create ?? {}) as Record<string, JsonObject>
  const update = (args.update ?? {}) as Record<string, JsonObject>
  const creates = runEach(Object.keys(create), (key) => {
    // Checked again before each create. With 14 subscriptions and two creates, the first succeeds
    // and the second is over the quota. Destroys run later, so they make no room for creates in
    // the same call.
    if (subscriptions.all().length >= MAX_SUBSCRIPTIONS) throw new SetError('overQuota', 'Too many subscriptions.')
    const { id, expires } = subscriptions.add(parseSubscription(create[key]!, store.clock.now()))
    createdIds.set(key, id)
    // Returns the expiry because it may be earlier than the one asked for, or may have been chosen
    // here.
    return { id, expires: formatTime(expires), keys: null }
  })
  const updates = runEach(Object.keys(update), (key) => {
    const subscription = find(key)
    const { verificationCode, ...others } = update[key]!
    const other = Object.keys(others).find((name) => name !== 'types' && name !== 'expires')
    if (other !== undefined) throw invalidProperties('This property cannot change.', other)
    // Comes before the assignments, so a wrong code leaves the expiry and the types as they were.
    if (verificationCode !== undefined && !subscriptions.verify(subscription, verificationCode)) {
      throw invalidProperties('Wrong verification code.', 'verificationCode')
    }
    // `in` tells an absent property from null: an absent one stays as it is, while null resets the
    // expiry to the longest lifetime and the types to null.
    if ('expires' in others) subscription.expires = parseExpiry(others.expires, store.clock.now())
    if ('types' in others) subscription.types = parseTypes(others.types)
    // Called after the assignments, so that it gets the subscription with its new expiry and
    // types.
    subscriptions.watch(subscription)
    return null
  })
  const destroys = runEach((args.destroy ?? []) as string[], (key) => subscriptions.remove(find(key).id))
  return {
    accountId: user.id,
    ...unlessEmpty('created', creates.done),
    ...unlessEmpty('notCreated', creates.failed),
    ...unlessEmpty('updated', updates.done),
    ...unlessEmpty('notUpdated', updates.failed),
    ...(destroys.done.size > 0 ? { destroyed: [...destroys.done.keys()] } : {}),
    ...unlessEmpty('notDestroyed', destroys.failed),
  }
}

function parseSubscription({ deviceClientId, url, types, expires, keys }: JsonObject, now: number) {
  if (typeof deviceClientId !== 'string') throw invalidProperties('A device needs an id.', 'deviceClientId')
  if (typeof url !== 'string' || !isAllowedUrl(url)) throw invalidProperties('Invalid address.', 'url')
  if (keys) throw invalidProperties('The development mail server does not encrypt.', 'keys')
  return { deviceClientId, url, types: parseTypes(types), expires: parseExpiry(expires, now) }
}

/** Stalwart requires HTTPS. Here a client on the same machine doesn't need it. */
function isAllowedUrl(value: string): boolean {
  // `URL.parse` returns null for malformed input instead of throwing. The length limit applies to
  // the text as given, not to its normalized form.
  const url = URL.parse(value)
  if (!url || value.length > MAX_URL_LENGTH) return false
  const isLocal = ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname)
  // The parsed hostname of an IPv6 address starts with a bracket, so such addresses are refused
  // except for the local one above. For 172, the pattern covers a second number from 16 to 31.
  const isPrivate = /^(\[|10\.|127\.|169\.254\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.)/.test(url.hostname)
  return isLocal ? /^https?:$/.test(url.protocol) : url.protocol === 'https:' && !isPrivate
}

/**
 * Null stays distinct from an empty list. The names themselves are not compared with known types.
 */
function parseTypes(value: unknown): string[] | null {
  if (value === undefined || value === null) return null
  if (!Array.isArray(value)) throw invalidProperties('Not a list of types.', 'types')
  return value.map(String)
}

function parseExpiry(value: unknown, now: number): number {
  const latest = now + MAX_LIFETIME_MS
  if (value === undefined || value === null) return latest
  const time = Date.parse(String(value))
  if (Number.isNaN(time)) throw invalidProperties('Not a time.', 'expires')
  // Shortens but never extends: a request for 30 days gets 7, and a request for one day gets one.
  return Math.min(time, latest)
}
