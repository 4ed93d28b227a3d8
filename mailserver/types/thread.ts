/*
 * Builds threads on request from the account's messages, limited to those that the user may read.
 * Two users can therefore see different emails in the same thread, and a thread without any
 * readable message counts as not found.
 */
import { changesMethod } from '../protocol/changes.ts'
import { type DataType, requireAccount } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { canReadMessage } from '../store/mailbox-access.ts'

export const thread: DataType = {
  name: 'Thread',
  methods: {
    get(args, context) {
      const account = requireAccount(args, context)
      const find = (id: string) => {
        const messages = account.messages.thread(id).filter((message) => canReadMessage(account, message, context.user))
        return messages.length > 0 ? { id, emailIds: messages.map((message) => message.id) } : undefined
      }
      // `flatMap` drops the threads for which `find` returns undefined, since an empty list adds
      // nothing.
      const all = () => account.messages.threadIds().flatMap((id) => find(id) ?? [])
      const value = (item: { id: string; emailIds: string[] }, name: string) => item[name as keyof typeof item]
      return {
        accountId: account.id,
        state: account.journal.state('Thread'),
        ...getObjects(args, context, { find, all, defaults: ['emailIds'], value, findsIdOnce: true }),
      }
    },
    changes: changesMethod('Thread'),
  },
}
