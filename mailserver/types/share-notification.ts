import { MethodError, SetError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { changesOf } from '../protocol/changes.ts'
import { type Context, type DataType, ownAccountOf } from '../protocol/context.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { getObjects } from '../protocol/get.ts'
import { page } from '../protocol/query.ts'
import { filled, outcomes } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import { timeText } from '../store/clock.ts'
import { decodeId } from '../store/ids.ts'
import type { ShareNotice } from '../store/share-notices.ts'

const DEFAULTS = ['created', 'changedBy', 'objectType', 'objectAccountId', 'objectId', 'oldRights', 'newRights', 'name']
const MONTH = 30 * 24 * 60 * 60 * 1000

const conditions: Conditions<ShareNotice> = {
  after: (value: string) => (notice) => notice.created >= Date.parse(value),
  before: (value: string) => (notice) => notice.created < Date.parse(value),
  objectType: (value: string) => (notice) => notice.objectType === value,
  objectAccountId: (value: string) => (notice) => notice.objectAccountId === value,
}

/** Newest first, whatever the sort says. */
function query(account: Account, { filter }: JsonObject, { store }: Context): string[] {
  if ((filter as JsonObject | null | undefined)?.operator) {
    throw new MethodError('unsupportedFilter', 'Conditions cannot be joined.')
  }
  const fits = compileFilter(filter as JsonObject | null, conditions)
  const recent = account.shareNotices.all().filter(({ created }) => created > store.clock.now() - MONTH)
  return recent
    .filter(fits)
    .reverse()
    .map(({ id }) => id)
}

export const shareNotification: DataType = {
  name: 'ShareNotification',
  methods: {
    get(args, context) {
      const account = ownAccountOf(args, context)
      const { shareNotices } = account
      const ids = args.ids as string[] | null | undefined
      const answer = getObjects({ ...args, ids: ids?.length === 0 ? null : ids }, context, {
        find: (id) => shareNotices.get(id),
        all: () => shareNotices.all(),
        defaults: DEFAULTS,
        value: (notice, property) => propertyOf(notice, property, args.properties),
      })
      // Not a state of the account: it names the newest of what was read.
      const newest = answer.list.at(-1)?.id
      return { accountId: account.id, state: newest === undefined ? 'n' : `s${newest}`, ...answer }
    },
    changes: changesOf('ShareNotification', ownAccountOf),
    query(args, context) {
      const account = ownAccountOf(args, context)
      const queryState = account.journal.state('ShareNotification')
      return {
        accountId: account.id,
        queryState,
        canCalculateChanges: true,
        ...page(args, query(account, args, context)),
      }
    },
    set(args, context) {
      const account = ownAccountOf(args, context)
      const refused = () => {
        throw new SetError('forbidden', 'Sharing updates can only be dismissed.')
      }
      const creates = outcomes(Object.keys((args.create ?? {}) as JsonObject), refused)
      const updates = outcomes(Object.keys((args.update ?? {}) as JsonObject), refused)
      // What was never there is destroyed too.
      const destroyed = ((args.destroy ?? []) as string[]).filter((id) => decodeId(id) !== undefined)
      for (const id of destroyed) account.shareNotices.remove(id)
      return {
        accountId: account.id,
        ...filled('notCreated', creates.failed),
        ...filled('notUpdated', updates.failed),
        ...(destroyed.length > 0 ? { destroyed } : {}),
      }
    },
  },
}

function propertyOf(notice: ShareNotice, property: string, named: unknown): unknown {
  if (property === 'created') return timeText(notice.created)
  if (property === 'name') return named ? null : ''
  return notice[property as keyof ShareNotice]
}
