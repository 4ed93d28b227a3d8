/*
 * Lets users read and edit the identities in their own account's calendar data. Reading and
 * writing work on the same `identities` collection, and the generic get and set helpers call the
 * functions given here for single objects. No state is returned or compared, and asking for
 * changes is an error.
 */
import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { type Context, type DataType, requireOwnAccount } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { setObjects } from '../protocol/set.ts'
import type { ParticipantIdentity } from '../store/calendars.ts'

const DEFAULT_PROPERTIES = ['name', 'calendarAddress', 'isDefault'] as const

/** The addresses with which a user participates in events. */
export const participantIdentity: DataType = {
  name: 'ParticipantIdentity',
  methods: {
    get(args, context) {
      const { id, calendars } = requireOwnAccount(args, context)
      const { identities } = calendars
      const result = getObjects(args, context, {
        find: (requestedId) => identities.get(requestedId),
        all: () => identities.all(),
        defaults: DEFAULT_PROPERTIES,
        value: (identity, property) => identity[property as keyof ParticipantIdentity],
      })
      return { accountId: id, ...result }
    },
    set: setIdentities,
    changes: () => {
      throw new MethodError('cannotCalculateChanges', 'Participant identities keep no history.')
    },
  },
}

function setIdentities(args: JsonObject, context: Context): JsonObject {
  const account = requireOwnAccount(args, context)
  const { identities } = account.calendars
  const find = (id: string) => {
    const identity = identities.get(id)
    if (!identity) throw new SetError('notFound', 'No such identity.')
    return identity
  }
  return setObjects(args, context, account, {
    type: 'ParticipantIdentity',
    ignoresState: true,
    create: ({ name = '', calendarAddress }) => {
      // The address must equal the login after `mailto:`, case included, and may occur once. A
      // second create with the same address therefore fails until the first identity is destroyed.
      const isTaken = identities.all().some((one) => one.calendarAddress === calendarAddress)
      if (calendarAddress !== `mailto:${account.login}` || isTaken) {
        throw invalidProperties("Not the user's address, or already used.", 'calendarAddress')
      }
      const created = identities.add({ id: identities.newId(), name: String(name), calendarAddress, isDefault: false })
      return { id: created.id }
    },
    update: (id, { name, ...others }) => {
      // Only the name can change. An update that leaves it out is refused too, and this check
      // comes before the lookup, so a bad property is reported even for an unknown id.
      const [other] = Object.keys(others)
      if (other !== undefined || typeof name !== 'string')
        throw invalidProperties('This cannot be set.', other ?? 'name')
      // This changes the stored object in place, so the collection learns of it only through
      // `recordUpdate`.
      find(id).name = name
      identities.recordUpdate(id)
      return undefined
    },
    // The lookup comes first so that an unknown id fails with `notFound`.
    destroy: (id) => identities.remove(find(id).id),
  })
}
