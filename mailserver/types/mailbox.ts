import type { JsonObject } from '../../shared/json.ts'
import { changesAnswer, changesSince } from '../protocol/changes.ts'
import { accountOf, type DataType } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { page } from '../protocol/query.ts'
import { rightsOf, visibleMailboxes } from '../store/access.ts'
import type { Account, Mailbox } from '../store/account.ts'
import { mailboxCounts } from '../store/mailbox-counts.ts'
import { queryMailboxes } from './mailbox-query.ts'

const counts = ['totalEmails', 'unreadEmails', 'totalThreads', 'unreadThreads'] as const
const defaults = ['name', 'parentId', 'role', 'sortOrder', 'isSubscribed', ...counts, 'myRights']

export const mailbox: DataType = {
  name: 'Mailbox',
  methods: {
    get(args, context) {
      const account = accountOf(args, context)
      const { user } = context
      const visible = new Map(visibleMailboxes(account, user).map((item) => [item.id, item]))
      const value = (item: Mailbox, property: string) => propertyOf(account, item, user, property)
      const answer = getObjects(args, context, {
        find: (id) => visible.get(id),
        all: () => [...visible.values()],
        defaults,
        value,
      })
      return { accountId: account.id, state: account.journal.state('Mailbox'), ...answer }
    },
    changes(args, context) {
      const account = accountOf(args, context)
      const changes = changesSince(account, 'Mailbox', args)
      return {
        accountId: account.id,
        ...changesAnswer(changes),
        updatedProperties: changes.countsOnly ? [...counts] : null,
      }
    },
    query(args, context) {
      const account = accountOf(args, context)
      const ids = queryMailboxes(visibleMailboxes(account, context.user), args, context.user).map((item) => item.id)
      const queryState = account.journal.state('Mailbox')
      return { accountId: account.id, queryState, canCalculateChanges: true, ...page(args, ids) }
    },
  },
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
      return mailboxCounts(account, item.id)[property]
    case 'myRights':
      return rightsOf(account, item, user)
    case 'shareWith':
      return rightsOf(account, item, user).mayShare ? Object.fromEntries(item.shareWith) : null
    default:
      return undefined
  }
}
