import { changesAnswer, changesSince } from '../protocol/changes.ts'
import { accountOf, type DataType } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import type { Identity } from '../store/account.ts'

const defaults = ['name', 'email', 'replyTo', 'bcc', 'textSignature', 'htmlSignature', 'mayDelete']

function propertyOf(identity: Identity, property: string): unknown {
  if (property === 'mayDelete') return true
  return defaults.includes(property) || property === 'id' ? identity[property as keyof Identity] : undefined
}

export const identity: DataType = {
  name: 'Identity',
  methods: {
    get(args, context) {
      const account = accountOf(args, context)
      const { identities } = account
      const find = (id: string) => identities.get(id)
      return {
        accountId: account.id,
        state: account.journal.state('Identity'),
        ...getObjects(args, context, { find, all: () => identities.all(), defaults, value: propertyOf }),
      }
    },
    changes(args, context) {
      const account = accountOf(args, context)
      return { accountId: account.id, ...changesAnswer(changesSince(account, 'Identity', args)) }
    },
  },
}
