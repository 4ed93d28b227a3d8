import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Context, DataType } from '../protocol/context.ts'
import { knownId } from '../protocol/creation-ids.ts'
import { getObjects } from '../protocol/get.ts'
import { filled, outcomes } from '../protocol/set.ts'
import { type PushSubscription, PushSubscriptions } from '../push/subscriptions.ts'
import { timeText } from '../store/clock.ts'

const LONGEST_URL = 511
const LONGEST_LIFE = 7 * 24 * 60 * 60 * 1000
const MOST_SUBSCRIPTIONS = 15
const DEFAULTS = ['deviceClientId', 'verificationCode', 'expires', 'types']

/** It belongs to the user who asks, not to an account, and has no states. */
export const pushSubscription: DataType = {
  name: 'PushSubscription',
  methods: {
    get(args, context) {
      const { user, store } = context
      const properties = (args.properties ?? []) as string[]
      if (properties.includes('url') || properties.includes('keys')) {
        throw new MethodError('forbidden', 'Nobody reads the url or the keys.')
      }
      const subscriptions = PushSubscriptions.of(user, store.clock)
      const answer = getObjects(args, context, {
        find: (id) => subscriptions.get(id),
        all: () => subscriptions.all(),
        defaults: DEFAULTS,
        value: (item, property) =>
          property === 'expires' ? timeText(item.expires) : item[property as keyof PushSubscription],
      })
      return { accountId: user.id, ...answer }
    },
    set: setSubscriptions,
  },
}

function setSubscriptions(args: JsonObject, context: Context): JsonObject {
  const { user, store, createdIds } = context
  const subscriptions = PushSubscriptions.of(user, store.clock)
  const find = (key: string) => {
    const subscription = subscriptions.get(knownId(key, createdIds))
    if (!subscription) throw new SetError('notFound', 'No such subscription.')
    return subscription
  }
  const create = (args.create ?? {}) as Record<string, JsonObject>
  const update = (args.update ?? {}) as Record<string, JsonObject>
  const creates = outcomes(Object.keys(create), (key) => {
    if (subscriptions.all().length >= MOST_SUBSCRIPTIONS) throw new SetError('overQuota', 'Too many subscriptions.')
    const { id, expires } = subscriptions.add(checked(create[key]!, store.clock.now()))
    createdIds.set(key, id)
    return { id, expires: timeText(expires), keys: null }
  })
  const updates = outcomes(Object.keys(update), (key) => {
    const subscription = find(key)
    const { verificationCode, ...others } = update[key]!
    const other = Object.keys(others).find((name) => name !== 'types' && name !== 'expires')
    if (other !== undefined) throw invalidProperties('This property cannot change.', other)
    if (verificationCode !== undefined && !subscriptions.verify(subscription, verificationCode)) {
      throw invalidProperties('This is not the code that was posted.', 'verificationCode')
    }
    if ('expires' in others) subscription.expires = endOf(others.expires, store.clock.now())
    if ('types' in others) subscription.types = typesOf(others.types)
    subscriptions.watch(subscription)
    return null
  })
  const destroys = outcomes((args.destroy ?? []) as string[], (key) => subscriptions.remove(find(key).id))
  return {
    accountId: user.id,
    ...filled('created', creates.done),
    ...filled('notCreated', creates.failed),
    ...filled('updated', updates.done),
    ...filled('notUpdated', updates.failed),
    ...(destroys.done.size > 0 ? { destroyed: [...destroys.done.keys()] } : {}),
    ...filled('notDestroyed', destroys.failed),
  }
}

function checked({ deviceClientId, url, types, expires, keys }: JsonObject, now: number) {
  if (typeof deviceClientId !== 'string') throw invalidProperties('A device has an id.', 'deviceClientId')
  if (typeof url !== 'string' || !isReachable(url)) throw invalidProperties('Not an address to post to.', 'url')
  if (keys) throw invalidProperties('The development mail server does not encrypt.', 'keys')
  return { deviceClientId, url, types: typesOf(types), expires: endOf(expires, now) }
}

/** Stalwart wants HTTPS; here the client runs on the same machine without it. */
function isReachable(value: string): boolean {
  const url = URL.parse(value)
  if (!url || value.length > LONGEST_URL) return false
  const isHere = ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname)
  const isPrivate = /^(\[|10\.|127\.|169\.254\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.)/.test(url.hostname)
  return isHere ? /^https?:$/.test(url.protocol) : url.protocol === 'https:' && !isPrivate
}

function typesOf(value: unknown): string[] | null {
  if (value === undefined || value === null) return null
  if (!Array.isArray(value)) throw invalidProperties('Not a list of types.', 'types')
  return value.map(String)
}

function endOf(value: unknown, now: number): number {
  const latest = now + LONGEST_LIFE
  if (value === undefined || value === null) return latest
  const time = Date.parse(String(value))
  if (Number.isNaN(time)) throw invalidProperties('Not a time.', 'expires')
  return Math.min(time, latest)
}
