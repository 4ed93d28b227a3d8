/*
 * Lets users read, list and destroy the notifications in their own account's calendars, but not
 * create or change them. Reading and querying take the notifications directly from the store,
 * while "set" passes one refusing function for both creation and update.
 */
import { SetError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { changesMethod } from '../protocol/changes.ts'
import { type DataType, requireOwnAccount } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { queryMethod } from '../protocol/query.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import type { EventNotification } from '../store/calendars.ts'

/**
 * The ids keep the order in which the store lists the notifications.
 */
const notificationIds = ({ calendars }: Account) => calendars.notifications.all().map(({ id }) => id)

function propertyOf(notification: EventNotification, property: string): unknown {
  const { changedBy } = notification
  if (property === 'changedBy') {
    // The user who made the change is reduced to a name, a login and an id, so the rest of the
    // user object doesn't reach the client.
    return { name: changedBy.displayName, email: changedBy.login, principalId: changedBy.id }
  }
  return notification[property as keyof EventNotification]
}

/** Notifications about what others did to a user's events. */
export const eventNotification: DataType = {
  name: 'CalendarEventNotification',
  methods: {
    get(args, context) {
      const account = requireOwnAccount(args, context)
      const { notifications } = account.calendars
      const result = getObjects(args, context, {
        find: (id) => notifications.get(id),
        all: () => notifications.all(),
        defaults: ['created', 'type', 'changedBy'],
        value: propertyOf,
      })
      return { accountId: account.id, state: account.journal.state('CalendarEventNotification'), ...result }
    },
    changes: changesMethod('CalendarEventNotification', requireOwnAccount),
    query: queryMethod('CalendarEventNotification', notificationIds, requireOwnAccount),
    set(args, context): JsonObject {
      const account = requireOwnAccount(args, context)
      const { notifications } = account.calendars
      // Throws a SetError instead of returning, so it fits both as "create" and as "update".
      const refuse = () => {
        throw new SetError('forbidden', 'Notifications can only be destroyed.')
      }
      return setObjects(args, context, account, {
        type: 'CalendarEventNotification',
        ignoresState: true,
        create: refuse,
        update: refuse,
        destroy: (id) => {
          // An unknown id has to fail, or it would be reported as destroyed.
          if (!notifications.get(id)) throw new SetError('notFound', 'No such notification.')
          notifications.remove(id)
        },
      })
    },
  },
}
