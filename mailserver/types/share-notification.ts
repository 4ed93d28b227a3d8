/*
 * Serves the sharing notifications kept with an account as a JMAP type whose objects can be read,
 * queried and dismissed, but neither created nor changed. The methods take their account from
 * `requireOwnAccount` and leave the general work to the shared protocol helpers. `get` formats the
 * stored values on the way out, and `set` turns each create or update into an error while it
 * carries out the destroys.
 */
import { MethodError, SetError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { changesMethod } from '../protocol/changes.ts'
import { type Context, type DataType, requireOwnAccount } from '../protocol/context.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { getObjects } from '../protocol/get.ts'
import { queryMethod } from '../protocol/query.ts'
import { runEach, unlessEmpty } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import { formatTime } from '../store/clock.ts'
import { decodeId } from '../store/ids.ts'
import type { ShareNotification } from '../store/share-notifications.ts'

const DEFAULT_PROPERTIES = [
  'created',
  'changedBy',
  'objectType',
  'objectAccountId',
  'objectId',
  'oldRights',
  'newRights',
  'name',
]
/**
 * In milliseconds. `query` counts it back from the store's clock, so it's always thirty days of 24
 * hours and not a calendar month.
 */
const MONTH = 30 * 24 * 60 * 60 * 1000

const conditions: Conditions<ShareNotification> = {
  // The lower bound includes its own moment and the upper bound below excludes it, so adjoining
  // ranges share no notification. Text that isn't a date parses to NaN, which fails both
  // comparisons and matches nothing.
  after: (value: string) => (notification) => notification.created >= Date.parse(value),
  before: (value: string) => (notification) => notification.created < Date.parse(value),
  objectType: (value: string) => (notification) => notification.objectType === value,
  objectAccountId: (value: string) => (notification) => notification.objectAccountId === value,
}

/** Returns the newest notifications first, regardless of the sort. */
function query(account: Account, { filter }: JsonObject, { store }: Context): string[] {
  if ((filter as JsonObject | null | undefined)?.operator) {
    throw new MethodError('unsupportedFilter', "Conditions can't be combined.")
  }
  const isMatch = compileFilter(filter as JsonObject | null, conditions)
  // `get` has no such age limit. The comparison is strict, so a notification that is exactly
  // thirty days old is left out.
  const recent = account.shareNotifications.all().filter(({ created }) => created > store.clock.now() - MONTH)
  // `reverse` changes the new array that `filter` returns, so the account's own list keeps its
  // order.
  return recent
    .filter(isMatch)
    .reverse()
    .map(({ id }) => id)
}

export const shareNotification: DataType = {
  name: 'ShareNotification',
  methods: {
    get(args, context) {
      const account = requireOwnAccount(args, context)
      const { shareNotifications } = account
      const ids = args.ids as string[] | null | undefined
      // An empty list of ids is passed on as null, so it's treated like a request that gives null,
      // not like one that asks for nothing.
      const result = getObjects({ ...args, ids: ids?.length === 0 ? null : ids }, context, {
        find: (id) => shareNotifications.get(id),
        all: () => shareNotifications.all(),
        defaults: DEFAULT_PROPERTIES,
        value: (notification, property) => propertyOf(notification, property, args.properties),
      })
      // This isn't a state of the account, but the id of the last notification in the list.
      const newest = result.list.at(-1)?.id
      // A list that ends with the id `b` gives the state `sb`, and an empty list gives `n`.
      return { accountId: account.id, state: newest === undefined ? 'n' : `s${newest}`, ...result }
    },
    changes: changesMethod('ShareNotification', requireOwnAccount),
    query: queryMethod('ShareNotification', query, requireOwnAccount),
    set(args, context) {
      const account = requireOwnAccount(args, context)
      // Throws for whichever id it's called with, so `runEach` gathers one `forbidden` error per
      // id.
      const refuse = () => {
        throw new SetError('forbidden', 'Sharing updates can only be dismissed.')
      }
      const creates = runEach(Object.keys((args.create ?? {}) as JsonObject), refuse)
      const updates = runEach(Object.keys((args.update ?? {}) as JsonObject), refuse)
      // Ids that never existed are reported as destroyed as well.
      const destroyed = ((args.destroy ?? []) as string[]).filter((id) => decodeId(id) !== undefined)
      // Ids that `decodeId` can't read have been dropped by now and appear neither as destroyed
      // nor as failed.
      for (const id of destroyed) account.shareNotifications.remove(id)
      return {
        accountId: account.id,
        ...unlessEmpty('notCreated', creates.failed),
        ...unlessEmpty('notUpdated', updates.failed),
        ...(destroyed.length > 0 ? { destroyed } : {}),
      }
    },
  },
}

/**
 * `name` isn't read from the notification: it's null if the client listed properties and an empty
 * text if it got the defaults. Other names are looked up directly, so unknown ones give undefined.
 */
function propertyOf(notification: ShareNotification, property: string, requestedProperties: unknown): unknown {
  if (property === 'created') return formatTime(notification.created)
  if (property === 'name') return requestedProperties ? null : ''
  return notification[property as keyof ShareNotification]
}
