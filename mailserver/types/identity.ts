/*
 * Reads and changes the sender identities of the user's own account. Each method first obtains the
 * account through requireOwnAccount. Created and updated values pass through parseProperties,
 * which rejects the whole object at the first invalid property, so nothing is stored in part. The
 * address is accepted only on creation and stays fixed afterwards.
 */
import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { changesMethod } from '../protocol/changes.ts'
import { type Context, type DataType, requireOwnAccount } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { setObjects } from '../protocol/set.ts'
import type { Identity } from '../store/account.ts'

const DEFAULT_PROPERTIES = ['name', 'email', 'replyTo', 'bcc', 'textSignature', 'htmlSignature', 'mayDelete']

function propertyOf(identity: Identity, property: string): unknown {
  if (property === 'mayDelete') return true
  // Other names give undefined, so additional fields of a stored identity aren't exposed.
  return DEFAULT_PROPERTIES.includes(property) || property === 'id' ? identity[property as keyof Identity] : undefined
}

export const identity: DataType = {
  name: 'Identity',
  methods: {
    get(args, context) {
      const account = requireOwnAccount(args, context)
      const { identities } = account
      const find = (id: string) => identities.get(id)
      return {
        accountId: account.id,
        state: account.journal.state('Identity'),
        ...getObjects(args, context, {
          find,
          all: () => identities.all(),
          defaults: DEFAULT_PROPERTIES,
          value: propertyOf,
        }),
      }
    },
    set: (args, context) => setIdentities(args, context),
    changes: changesMethod('Identity', requireOwnAccount),
  },
}

const MAX_IDENTITIES = 20
/**
 * Counted in UTF-8 bytes: 1023 two-byte characters (2046 bytes) fit, 1024 (2048 bytes) don't.
 */
const MAX_SIGNATURE_LENGTH = 2047

function setIdentities(args: JsonObject, context: Context): JsonObject {
  const account = requireOwnAccount(args, context)
  const { identities } = account
  const find = (id: string) => {
    const existing = identities.get(id)
    if (!existing) throw new SetError('notFound', 'No such identity.')
    return existing
  }
  return setObjects(args, context, account, {
    type: 'Identity',
    ignoresState: true,
    // The address is taken out here because isValid knows no such property and would refuse it.
    // For the same reason, an update that contains it fails.
    create: ({ email: input, ...properties }) => {
      // The lowercase form is both compared with the login and stored.
      const email = String(input).toLowerCase()
      if (identities.size >= MAX_IDENTITIES) throw new SetError('overQuota', 'Too many identities.')
      if (email !== account.login) throw invalidProperties("Only the user's own address can be used.", 'email')
      // The defaults come first so that given values replace them.
      const values = {
        name: '',
        replyTo: null,
        bcc: null,
        textSignature: '',
        htmlSignature: '',
        ...parseProperties(properties),
      }
      return { id: identities.add({ ...values, email, id: identities.newId() }).id }
    },
    update: (id, patch) => {
      // find runs first, so an unknown id is reported before an invalid value. The stored object
      // is changed in place, and only once the whole patch has been parsed.
      Object.assign(find(id), parseProperties(patch))
      identities.recordUpdate(id)
      return undefined
    },
    destroy: (id) => identities.remove(find(id).id),
  })
}

function parseProperties(properties: JsonObject): Partial<Identity> {
  // The error names the first property that fails.
  const invalid = Object.entries(properties).find(([property, value]) => !isValid(property, value))
  if (invalid) throw invalidProperties('The value cannot be set.', invalid[0])
  return Object.fromEntries(
    Object.entries(properties).map(([property, value]) => [
      property,
      Array.isArray(value) ? value.map(withName) : value,
    ]),
  )
}

/**
 * The spread comes last, so a given name wins over null: { email: "x" } becomes { name: null,
 * email: "x" }.
 */
const withName = (address: JsonObject) => ({ name: null, ...address })

/**
 * Serves as the list of writable properties: any name not handled here, including id and
 * mayDelete, counts as invalid.
 */
function isValid(property: string, value: unknown): boolean {
  if (property === 'name') return typeof value === 'string'
  if (property === 'replyTo' || property === 'bcc')
    return value === null || (Array.isArray(value) && value.every(isObject))
  const isSignature = property === 'textSignature' || property === 'htmlSignature'
  return isSignature && typeof value === 'string' && Buffer.byteLength(value) <= MAX_SIGNATURE_LENGTH
}
