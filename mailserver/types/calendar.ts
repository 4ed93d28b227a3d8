import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { applyPointerPatch } from '../../server/jmap-host/pointer-patch.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { changesMethod } from '../protocol/changes.ts'
import { type Context, type DataType, requireAccount } from '../protocol/context.ts'
import { resolveId } from '../protocol/creation-ids.ts'
import { getObjects } from '../protocol/get.ts'
import { getPage } from '../protocol/query.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import {
  CALENDAR_RIGHTS,
  type Calendar,
  type CalendarRight,
  type CalendarView,
  NEW_CALENDAR,
} from '../store/calendars.ts'
import { notifySharees } from '../store/share-notifications.ts'
import { checkSharees, patchShares } from '../store/sharing.ts'
import { isZone } from '../store/stored-event.ts'

const DEFAULT_PROPERTIES = [
  'name',
  'description',
  'color',
  'timeZone',
  'sortOrder',
  'isDefault',
  'isSubscribed',
  'myRights',
]
const MAX_NAME_LENGTH = 255
const MAX_COLOR_LENGTH = 15

function propertyOf({ calendars }: Account, calendar: Calendar, user: Account, property: string): unknown {
  switch (property) {
    case 'id':
      return calendar.id
    case 'isDefault':
      return calendars.defaultId === calendar.id
    case 'myRights':
      return calendars.rightsOf(calendar, user)
    case 'shareWith':
      return calendars.rightsOf(calendar, user).mayShare ? Object.fromEntries(calendar.shareWith) : null
    default:
      return Object.hasOwn(NEW_CALENDAR, property)
        ? calendars.viewOf(calendar, user)[property as keyof CalendarView]
        : undefined
  }
}

export const calendar: DataType = {
  name: 'Calendar',
  methods: {
    get(args, context) {
      const account = requireAccount(args, context)
      const visible = account.calendars.calendarsFor(context.user)
      const result = getObjects(args, context, {
        find: (id) => visible.find((one) => one.id === id),
        all: () => visible,
        defaults: DEFAULT_PROPERTIES,
        value: (one, property) => propertyOf(account, one, context.user, property),
      })
      return { accountId: account.id, state: account.journal.state('Calendar'), ...result }
    },
    changes: changesMethod('Calendar'),
    /**
     * Stalwart returns all calendars, regardless of the filter, the sort and the rights. Only Calendar/get leaves out
     * those that the user can't see.
     */
    query(args, context) {
      const account = requireAccount(args, context)
      const queryState = account.journal.state(context.isStandard ? 'Calendar' : 'CalendarEvent')
      const { calendars } = account
      const calendarList = context.isStandard ? calendars.calendarsFor(context.user) : calendars.calendars.all()
      const ids = calendarList.map(({ id }) => id)
      return { accountId: account.id, queryState, canCalculateChanges: true, ...getPage(args, ids) }
    },
    set(args, context) {
      const account = requireAccount(args, context)
      const writer = new CalendarWriter(account, context, args.onDestroyRemoveEvents === true)
      const response = setObjects(args, context, account, {
        type: 'Calendar',
        create: (properties) => ({ id: writer.create(properties).id }),
        update: (id, patch) => writer.update(id, patch),
        destroy: (id) => writer.destroy(id),
      })
      const { onSuccessSetIsDefault: newDefaultId } = args
      const hasFailed = response.notCreated ?? response.notUpdated ?? response.notDestroyed
      if (typeof newDefaultId === 'string' && account === context.user && !hasFailed) {
        const id = resolveId(newDefaultId, context.createdIds)
        if (account.calendars.calendars.get(id)) account.calendars.defaultId = id
      }
      return response
    },
  },
}

class CalendarWriter {
  readonly #account: Account
  readonly #context: Context
  readonly #removesEvents: boolean

  constructor(account: Account, context: Context, removesEvents: boolean) {
    this.#account = account
    this.#context = context
    this.#removesEvents = removesEvents
  }

  create({ shareWith, ...properties }: JsonObject): Calendar {
    if (this.#account !== this.#context.user) throw new SetError('forbidden', 'Only the owner adds calendars.')
    const view = patchView(NEW_CALENDAR, properties)
    const shares = this.#parseShares(new Map(), [], shareWith ?? null)
    checkSharees(shares, this.#context.store, this.#account.id)
    const created = this.#account.calendars.addCalendar(view)
    created.shareWith = shares
    return created
  }

  update(id: string, patch: JsonObject): undefined {
    const { calendars } = this.#account
    const { store, user } = this.#context
    const target = this.#find(id)
    const isSharePath = (path: string) => path.split('/')[0] === 'shareWith'
    const [shares, others] = [true, false].map((isShare) =>
      Object.entries(patch).filter(([path]) => isSharePath(path) === isShare),
    ) as [[string, unknown][], [string, unknown][]]
    if (shares.length > 0) this.#requireRight(target, 'mayShare')
    if (others.length > 0) this.#requireRight(target, 'mayWriteAll')
    const view = patchView(calendars.viewOf(target, user), Object.fromEntries(others))
    const shareWith = shares.reduce((before, [path, value]) => {
      return this.#parseShares(before, path.split('/').slice(1).map(unescapePointer), value)
    }, target.shareWith)
    if (shares.length > 0) checkSharees(shareWith, this.#context.store, this.#account.id)
    notifySharees(store, user, { type: 'Calendar', id, accountId: this.#account.id }, target.shareWith, shareWith)
    target.views.set(user.id, view)
    target.shareWith = shareWith
    calendars.calendars.recordUpdate(id)
  }

  destroy(id: string): void {
    const { calendars } = this.#account
    this.#requireRight(this.#find(id), 'mayDelete')
    const events = calendars.events.all().filter(({ calendarIds }) => calendarIds.has(id))
    if (events.length > 0 && !this.#removesEvents) throw new SetError('calendarHasEvent', 'The calendar is not empty.')
    for (const event of events) {
      event.calendarIds.delete(id)
      if (event.calendarIds.size > 0) calendars.events.recordUpdate(event.id)
      else calendars.events.remove(event.id)
    }
    calendars.calendars.remove(id)
    if (calendars.defaultId === id) calendars.defaultId = calendars.calendars.all()[0]?.id ?? ''
  }

  #find(id: string): Calendar {
    const target = this.#account.calendars.calendarsFor(this.#context.user).find((one) => one.id === id)
    if (!target) throw new SetError('notFound', 'No such calendar.')
    return target
  }

  #requireRight(target: Calendar, right: CalendarRight): void {
    if (this.#account.calendars.rightsOf(target, this.#context.user)[right]) return
    throw new SetError('forbidden', `You need the right ${right} for this calendar.`)
  }

  #parseShares(before: Calendar['shareWith'], steps: string[], value: unknown): Calendar['shareWith'] {
    return patchShares(before, steps, value, CALENDAR_RIGHTS)
  }
}

function patchView(before: CalendarView, patch: JsonObject): CalendarView {
  const view = { ...NEW_CALENDAR, ...applyPointerPatch({ ...before }, patch) }
  const invalid = Object.entries(view).find(([property, value]) => !isValid(property, value))
  if (invalid) throw invalidProperties('The value cannot be set.', invalid[0])
  return view
}

function isValid(property: string, value: unknown): boolean {
  switch (property) {
    case 'name':
      return typeof value === 'string' && value !== '' && Buffer.byteLength(value) <= MAX_NAME_LENGTH
    case 'description':
      return value === null || typeof value === 'string'
    case 'color':
      return value === null || (typeof value === 'string' && value.length <= MAX_COLOR_LENGTH)
    case 'timeZone':
      return value === null || isZone(value)
    case 'sortOrder':
      return Number.isSafeInteger(value) && (value as number) >= 0
    case 'isSubscribed':
    case 'isVisible':
      return typeof value === 'boolean'
    case 'includeInAvailability':
      return ['all', 'attending', 'none'].includes(value as string)
    case 'defaultAlertsWithTime':
    case 'defaultAlertsWithoutTime':
      return isObject(value) && Object.values(value).every(isOffsetAlert)
    default:
      return false
  }
}

function isOffsetAlert(alert: unknown): boolean {
  return isObject(alert) && isObject(alert.trigger) && typeof alert.trigger.offset === 'string'
}
