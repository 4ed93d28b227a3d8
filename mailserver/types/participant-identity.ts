import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { type Context, type DataType, ownAccountOf } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { setObjects } from '../protocol/set.ts'
import type { ParticipantIdentity } from '../store/calendars.ts'

const DEFAULTS = ['name', 'calendarAddress', 'isDefault'] as const

/** The addresses under which a user takes part in events. */
export const participantIdentity: DataType = {
  name: 'ParticipantIdentity',
  methods: {
    get(args, context) {
      const { id, calendars } = ownAccountOf(args, context)
      const { identities } = calendars
      const answer = getObjects(args, context, {
        find: (wanted) => identities.get(wanted),
        all: () => identities.all(),
        defaults: DEFAULTS,
        value: (identity, property) => identity[property as keyof ParticipantIdentity],
      })
      return { accountId: id, ...answer }
    },
    set: setIdentities,
    changes: () => {
      throw new MethodError('cannotCalculateChanges', 'Participant identities keep no history.')
    },
  },
}

function setIdentities(args: JsonObject, context: Context): JsonObject {
  const account = ownAccountOf(args, context)
  const { identities } = account.calendars
  const find = (id: string) => {
    const found = identities.get(id)
    if (!found) throw new SetError('notFound', 'No such identity.')
    return found
  }
  return setObjects(args, context, account, {
    type: 'ParticipantIdentity',
    ignoresState: true,
    create: ({ name = '', calendarAddress }) => {
      const isTaken = identities.all().some((one) => one.calendarAddress === calendarAddress)
      if (calendarAddress !== `mailto:${account.login}` || isTaken) {
        throw invalidProperties('Not an own address, or taken.', 'calendarAddress')
      }
      const made = identities.add({ id: identities.newId(), name: String(name), calendarAddress, isDefault: false })
      return { id: made.id }
    },
    update: (id, { name, ...others }) => {
      const [other] = Object.keys(others)
      if (other !== undefined || typeof name !== 'string')
        throw invalidProperties('This cannot be set.', other ?? 'name')
      find(id).name = name
      identities.changed(id)
      return undefined
    },
    destroy: (id) => identities.remove(find(id).id),
  })
}
