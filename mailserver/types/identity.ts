import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import { changesOf } from '../protocol/changes.ts'
import { type Context, type DataType, ownAccountOf } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { setObjects } from '../protocol/set.ts'
import type { Identity } from '../store/account.ts'

const DEFAULTS = ['name', 'email', 'replyTo', 'bcc', 'textSignature', 'htmlSignature', 'mayDelete']

function propertyOf(identity: Identity, property: string): unknown {
  if (property === 'mayDelete') return true
  return DEFAULTS.includes(property) || property === 'id' ? identity[property as keyof Identity] : undefined
}

export const identity: DataType = {
  name: 'Identity',
  methods: {
    get(args, context) {
      const account = ownAccountOf(args, context)
      const { identities } = account
      const find = (id: string) => identities.get(id)
      return {
        accountId: account.id,
        state: account.journal.state('Identity'),
        ...getObjects(args, context, { find, all: () => identities.all(), defaults: DEFAULTS, value: propertyOf }),
      }
    },
    set: (args, context) => setIdentities(args, context),
    changes: changesOf('Identity', ownAccountOf),
  },
}

const MOST_IDENTITIES = 20
const LONGEST_SIGNATURE = 2047

function setIdentities(args: JsonObject, context: Context): JsonObject {
  const account = ownAccountOf(args, context)
  const { identities } = account
  const find = (id: string) => {
    const found = identities.get(id)
    if (!found) throw new SetError('notFound', 'No such identity.')
    return found
  }
  return setObjects(args, context, account, {
    type: 'Identity',
    ignoresState: true,
    create: ({ email, ...given }) => {
      if (identities.size >= MOST_IDENTITIES) throw new SetError('overQuota', 'Too many identities.')
      if (email !== account.login) throw invalidProperties('Only an own address can be used.', 'email')
      const values = { name: '', replyTo: null, bcc: null, textSignature: '', htmlSignature: '', ...checked(given) }
      return { id: identities.add({ ...values, email, id: identities.newId() }).id }
    },
    update: (id, patch) => {
      Object.assign(find(id), checked(patch))
      identities.changed(id)
      return undefined
    },
    destroy: (id) => identities.remove(find(id).id),
  })
}

function checked(given: JsonObject): Partial<Identity> {
  const wrong = Object.entries(given).find(([property, value]) => !fits(property, value))
  if (wrong) throw invalidProperties('The value cannot be set.', wrong[0])
  return Object.fromEntries(
    Object.entries(given).map(([property, value]) => [property, Array.isArray(value) ? value.map(named) : value]),
  )
}

const named = (address: JsonObject) => ({ name: null, ...address })

function fits(property: string, value: unknown): boolean {
  if (property === 'name') return typeof value === 'string'
  if (property === 'replyTo' || property === 'bcc')
    return value === null || (Array.isArray(value) && value.every(isObject))
  const isSignature = property === 'textSignature' || property === 'htmlSignature'
  return isSignature && typeof value === 'string' && Buffer.byteLength(value) <= LONGEST_SIGNATURE
}
