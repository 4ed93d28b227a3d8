import { SetError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { changesOf } from '../protocol/changes.ts'
import { type DataType, ownAccountOf } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { page } from '../protocol/query.ts'
import { setObjects } from '../protocol/set.ts'
import type { EventNotice } from '../store/calendars.ts'

function propertyOf(notice: EventNotice, property: string): unknown {
  const { changedBy } = notice
  if (property === 'changedBy') {
    return { name: changedBy.displayName, email: changedBy.login, principalId: changedBy.id }
  }
  return notice[property as keyof EventNotice]
}

/** What others did to a user's events. */
export const eventNotification: DataType = {
  name: 'CalendarEventNotification',
  methods: {
    get(args, context) {
      const account = ownAccountOf(args, context)
      const { notices } = account.calendars
      const answer = getObjects(args, context, {
        find: (id) => notices.get(id),
        all: () => notices.all(),
        defaults: ['created', 'type', 'changedBy'],
        value: propertyOf,
      })
      return { accountId: account.id, state: account.journal.state('CalendarEventNotification'), ...answer }
    },
    changes: changesOf('CalendarEventNotification', ownAccountOf),
    query(args, context) {
      const account = ownAccountOf(args, context)
      const ids = account.calendars.notices.all().map(({ id }) => id)
      const queryState = account.journal.state('CalendarEventNotification')
      return { accountId: account.id, queryState, canCalculateChanges: true, ...page(args, ids) }
    },
    set(args, context): JsonObject {
      const account = ownAccountOf(args, context)
      const { notices } = account.calendars
      const forbidden = () => {
        throw new SetError('forbidden', 'Notifications can only be destroyed.')
      }
      return setObjects(args, context, account, {
        type: 'CalendarEventNotification',
        ignoresState: true,
        create: forbidden,
        update: forbidden,
        destroy: (id) => {
          if (!notices.get(id)) throw new SetError('notFound', 'No such notification.')
          notices.remove(id)
        },
      })
    },
  },
}
