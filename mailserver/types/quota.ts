/*
 * Reports how much of its storage limit an account uses, as a single read-only object with a fixed
 * id. It is computed anew whenever it is read, so nothing has to be updated when messages or files
 * change. An account whose limit is null has no quota object. The state is a constant, and both
 * methods for changes are refused.
 */
import { MethodError } from '../../server/jmap-host/errors.ts'
import { type DataType, requireOwnAccount } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { getPage } from '../protocol/query.ts'
import type { Account } from '../store/account.ts'

/** Returns the only quota of an account, which limits its octets. */
function quotaOf(account: Account) {
  return {
    id: 'a',
    resourceType: 'octets',
    used: account.messages.totalSize() + account.files.totalSize(),
    hardLimit: account.quota,
    scope: 'account',
    name: account.login,
    types: ['Email', 'SieveScript', 'FileNode', 'CalendarEvent', 'ContactCard'],
    warnLimit: null,
    softLimit: null,
  }
}

const DEFAULT_PROPERTIES = ['resourceType', 'used', 'hardLimit', 'scope', 'name', 'types', 'warnLimit', 'softLimit']

export const quota: DataType = {
  name: 'Quota',
  methods: {
    get(args, context) {
      const account = requireOwnAccount(args, context)
      const all = () => (account.quota === null ? [] : [quotaOf(account)])
      // Searches the result of `all`, so an account without a limit has no quota by id either.
      const find = (id: string) => all().find((item) => item.id === id)
      const value = (item: ReturnType<typeof quotaOf>, name: string) => item[name as keyof typeof item]
      return {
        accountId: account.id,
        state: 'n',
        ...getObjects(args, context, { find, all, defaults: DEFAULT_PROPERTIES, value }),
      }
    },
    changes() {
      throw new MethodError('cannotCalculateChanges', 'Quotas keep no history.')
    },
    query(args, context) {
      const account = requireOwnAccount(args, context)
      // This id has to stay the same as the one in `quotaOf`, or `get` wouldn't find what a query
      // returns.
      const ids = account.quota === null ? [] : ['a']
      return { accountId: account.id, queryState: 'n', canCalculateChanges: false, ...getPage(args, ids), total: 1 }
    },
    queryChanges() {
      throw new MethodError('cannotCalculateChanges', 'Quotas keep no history.')
    },
  },
}
