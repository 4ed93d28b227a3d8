import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { applyPointerPatch } from '../../server/jmap-host/pointer-patch.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { changesOf } from '../protocol/changes.ts'
import { accountOf, type Context, type DataType } from '../protocol/context.ts'
import { knownId } from '../protocol/creation-ids.ts'
import { getObjects } from '../protocol/get.ts'
import { page } from '../protocol/query.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import {
  CALENDAR_RIGHTS,
  type Calendar,
  type CalendarRight,
  type CalendarView,
  newCalendar,
} from '../store/calendars.ts'
import { noteShares } from '../store/share-notices.ts'
import { patchedShares } from '../store/sharing.ts'
import { isZone } from '../store/stored-event.ts'

const DEFAULTS = ['name', 'description', 'color', 'timeZone', 'sortOrder', 'isDefault', 'isSubscribed', 'myRights']
const LONGEST_NAME = 255
const LONGEST_COLOR = 15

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
      return Object.hasOwn(newCalendar, property)
        ? calendars.viewOf(calendar, user)[property as keyof CalendarView]
        : undefined
  }
}

export const calendar: DataType = {
  name: 'Calendar',
  methods: {
    get(args, context) {
      const account = accountOf(args, context)
      const visible = account.calendars.calendarsFor(context.user)
      const answer = getObjects(args, context, {
        find: (id) => visible.find((one) => one.id === id),
        all: () => visible,
        defaults: DEFAULTS,
        value: (one, property) => propertyOf(account, one, context.user, property),
      })
      return { accountId: account.id, state: account.journal.state('Calendar'), ...answer }
    },
    changes: changesOf('Calendar'),
    /** Lists all of them, whatever the filter, the sort and the rights: a get tells which the user may see. */
    query(args, context) {
      const account = accountOf(args, context)
      const queryState = account.journal.state(context.standard ? 'Calendar' : 'CalendarEvent')
      const { calendars } = account
      const listed = context.standard ? calendars.calendarsFor(context.user) : calendars.calendars.all()
      const ids = listed.map(({ id }) => id)
      return { accountId: account.id, queryState, canCalculateChanges: true, ...page(args, ids) }
    },
    set(args, context) {
      const account = accountOf(args, context)
      const writer = new CalendarWriter(account, context, args.onDestroyRemoveEvents === true)
      const answer = setObjects(args, context, account, {
        type: 'Calendar',
        create: (given) => ({ id: writer.create(given).id }),
        update: (id, patch) => writer.update(id, patch),
        destroy: (id) => writer.destroy(id),
      })
      const { onSuccessSetIsDefault: wanted } = args
      const hasFailed = answer.notCreated ?? answer.notUpdated ?? answer.notDestroyed
      if (typeof wanted === 'string' && account === context.user && !hasFailed) {
        const id = knownId(wanted, context.createdIds)
        if (account.calendars.calendars.get(id)) account.calendars.defaultId = id
      }
      return answer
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

  create({ shareWith, ...given }: JsonObject): Calendar {
    if (this.#account !== this.#context.user) throw new SetError('forbidden', 'Only the owner adds calendars.')
    const view = changedView(newCalendar, given)
    const shares = this.#checkedShares(new Map(), [], shareWith ?? null)
    const made = this.#account.calendars.addCalendar(view)
    made.shareWith = shares
    return made
  }

  update(id: string, patch: JsonObject): undefined {
    const { calendars } = this.#account
    const { store, user } = this.#context
    const found = this.#find(id)
    const isShares = (path: string) => path.split('/')[0] === 'shareWith'
    const [shares, others] = [true, false].map((wanted) =>
      Object.entries(patch).filter(([path]) => isShares(path) === wanted),
    ) as [[string, unknown][], [string, unknown][]]
    if (shares.length > 0) this.#permit(found, 'mayShare')
    if (others.length > 0) this.#permit(found, 'mayWriteAll')
    const view = changedView(calendars.viewOf(found, user), Object.fromEntries(others))
    const shareWith = shares.reduce((before, [path, value]) => {
      return this.#checkedShares(before, path.split('/').slice(1).map(unescapePointer), value)
    }, found.shareWith)
    noteShares(store, user, { type: 'Calendar', id, accountId: this.#account.id }, found.shareWith, shareWith)
    found.views.set(user.id, view)
    found.shareWith = shareWith
    calendars.calendars.changed(id)
  }

  destroy(id: string): void {
    const { calendars } = this.#account
    this.#permit(this.#find(id), 'mayDelete')
    const held = calendars.events.all().filter(({ calendarIds }) => calendarIds.has(id))
    if (held.length > 0 && !this.#removesEvents) throw new SetError('calendarHasEvent', 'The calendar is not empty.')
    for (const event of held) {
      event.calendarIds.delete(id)
      if (event.calendarIds.size > 0) calendars.events.changed(event.id)
      else calendars.events.remove(event.id)
    }
    calendars.calendars.remove(id)
    if (calendars.defaultId === id) calendars.defaultId = calendars.calendars.all()[0]?.id ?? ''
  }

  #find(id: string): Calendar {
    const found = this.#account.calendars.calendarsFor(this.#context.user).find((one) => one.id === id)
    if (!found) throw new SetError('notFound', 'No such calendar.')
    return found
  }

  #permit(found: Calendar, right: CalendarRight): void {
    if (this.#account.calendars.rightsOf(found, this.#context.user)[right]) return
    throw new SetError('forbidden', `You need the right ${right} for this calendar.`)
  }

  #checkedShares(before: Calendar['shareWith'], steps: string[], value: unknown): Calendar['shareWith'] {
    const shares = patchedShares(before, steps, value, CALENDAR_RIGHTS)
    const stranger = [...shares.keys()].find((id) => !this.#context.store.account(id) || id === this.#account.id)
    if (stranger !== undefined) throw invalidProperties('No such account.', 'shareWith')
    return shares
  }
}

function changedView(before: CalendarView, patch: JsonObject): CalendarView {
  const view = { ...newCalendar, ...applyPointerPatch({ ...before }, patch) }
  const wrong = Object.entries(view).find(([property, value]) => !fits(property, value))
  if (wrong) throw invalidProperties('The value cannot be set.', wrong[0])
  return view
}

function fits(property: string, value: unknown): boolean {
  switch (property) {
    case 'name':
      return typeof value === 'string' && value !== '' && Buffer.byteLength(value) <= LONGEST_NAME
    case 'description':
      return value === null || typeof value === 'string'
    case 'color':
      return value === null || (typeof value === 'string' && value.length <= LONGEST_COLOR)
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
