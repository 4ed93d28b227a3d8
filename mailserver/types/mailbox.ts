import type { JsonObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { changesSince } from '../protocol/changes.ts'
import { type Context, type DataType, METADATA_EXTENSION, requireAccount } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { queryChangesMethod, queryMethod } from '../protocol/query.ts'
import type { Account, Mailbox } from '../store/account.ts'
import { rightsOf, visibleMailboxes } from '../store/mailbox-access.ts'
import { getMailboxCounts } from '../store/mailbox-counts.ts'
import { queryMailboxes } from './mailbox-query.ts'
import { setMailboxes } from './mailbox-set.ts'

const COUNTS = ['totalEmails', 'unreadEmails', 'totalThreads', 'unreadThreads'] as const
const DEFAULT_PROPERTIES = ['name', 'parentId', 'role', 'sortOrder', 'isSubscribed', ...COUNTS, 'myRights']

export const mailbox: DataType = {
  name: 'Mailbox',
  methods: {
    get(args, context) {
      const account = requireAccount(args, context)
      const { user } = context
      const visible = new Map(visibleMailboxes(account, user).map((item) => [item.id, item]))
      const metadata = createMetadataReader(args, context)
      const value = (item: Mailbox, property: string) =>
        property === 'privateMetadata' ? metadata(item) : propertyOf(account, item, user, property)
      const properties = (args.properties as string[] | null | undefined)?.map((path) => path.replace(/\/.*/, ''))
      const result = getObjects({ ...args, properties }, context, {
        find: (id) => visible.get(id),
        all: () => [...visible.values()],
        defaults: DEFAULT_PROPERTIES,
        value,
      })
      return { accountId: account.id, state: account.journal.state('Mailbox'), ...result }
    },
    changes(args, context) {
      const account = requireAccount(args, context)
      const { countsOnly, ...changes } = changesSince(account, 'Mailbox', args)
      return { accountId: account.id, ...changes, ...(countsOnly ? { updatedProperties: [...COUNTS] } : {}) }
    },
    set: (args, context) => setMailboxes(args, context, requireAccount(args, context)),
    query: queryMethod('Mailbox', mailboxIds),
    queryChanges: queryChangesMethod('Mailbox', mailboxIds),
  },
}

/** Returns the namespaces that are requested as "privateMetadata/NAMESPACE", or all of the user's. */
function mailboxIds(account: Account, args: JsonObject, { user }: Context): string[] {
  return queryMailboxes(visibleMailboxes(account, user), args, user).map(({ id }) => id)
}

function createMetadataReader({ properties }: JsonObject, { user, using }: Context): (item: Mailbox) => unknown {
  const paths = ((properties ?? []) as string[]).filter((path) => path.startsWith('privateMetadata'))
  const isRequested = (namespace: string) =>
    paths.some((path) => path === 'privateMetadata' || unescapePointer(path.slice(path.indexOf('/') + 1)) === namespace)
  return ({ privateMetadata }) => {
    if (!using.has(METADATA_EXTENSION)) return undefined
    return Object.fromEntries([...(privateMetadata.get(user.id) ?? [])].filter(([namespace]) => isRequested(namespace)))
  }
}

function propertyOf(account: Account, item: Mailbox, user: Account, property: string): unknown {
  switch (property) {
    case 'id':
    case 'name':
    case 'role':
    case 'sortOrder':
      return item[property]
    case 'parentId':
      return item.parentId
    case 'isSubscribed':
      return item.subscribers.has(user.id)
    case 'totalEmails':
    case 'unreadEmails':
    case 'totalThreads':
    case 'unreadThreads':
      return getMailboxCounts(account, item.id)[property]
    case 'myRights':
      return rightsOf(account, item, user)
    case 'shareWith':
      return rightsOf(account, item, user).mayShare ? Object.fromEntries(item.shareWith) : null
    default:
      return undefined
  }
}
