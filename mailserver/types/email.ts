import { changesAnswer, changesSince } from '../protocol/changes.ts'
import { accountOf, type DataType } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { page } from '../protocol/query.ts'
import { mayReadMessage } from '../store/access.ts'
import type { Message } from '../store/messages.ts'
import { presentedDefaults, presentedValue } from './email-properties.ts'
import { queryEmails } from './email-query.ts'

const storedDefaults = ['blobId', 'threadId', 'mailboxIds', 'keywords', 'size', 'receivedAt']
const defaults = [...storedDefaults, ...presentedDefaults]
const truths = (names: Iterable<string>) => Object.fromEntries([...names].map((name) => [name, true]))

function storedValue(message: Message, property: string): unknown {
  switch (property) {
    case 'id':
    case 'blobId':
    case 'threadId':
    case 'size':
      return message[property]
    case 'mailboxIds':
    case 'keywords':
      return truths(message[property])
    case 'receivedAt':
      return new Date(message.receivedAt).toISOString().replace('.000Z', 'Z')
    default:
      return undefined
  }
}

export const email: DataType = {
  name: 'Email',
  methods: {
    get(args, context) {
      const account = accountOf(args, context)
      const isOpen = (message: Message) => mayReadMessage(account, message, context.user)
      const answer = getObjects(args, context, {
        find: (id) => [account.messages.get(id)].find((message) => message && isOpen(message)),
        all: () => account.messages.inOrder().filter(isOpen),
        defaults,
        value: (message, property) => storedValue(message, property) ?? presentedValue(message, property, args),
      })
      return { accountId: account.id, state: account.journal.state('Email'), ...answer }
    },
    changes(args, context) {
      const account = accountOf(args, context)
      return { accountId: account.id, ...changesAnswer(changesSince(account, 'Email', args)) }
    },
    query(args, context) {
      const account = accountOf(args, context)
      const ids = queryEmails(account, context.user, args)
      const queryState = account.journal.state('Email')
      const collapseThreads = args.collapseThreads === true ? { collapseThreads: true } : {}
      return { accountId: account.id, queryState, canCalculateChanges: true, ...collapseThreads, ...page(args, ids) }
    },
  },
}
