import type {
  CalendarChange,
  CalendarItem,
  CalendarManagerView,
  CalendarSettings,
  EventActionResult,
} from '../../../shared/calendar/calendar.ts'
import { object } from '../../../shared/lib/json.ts'
import { hasControls } from '../../../shared/lib/plain-text.ts'
import { type Check, exactRecord, isAnything, isBoolean, optional, variants } from '../../../shared/lib/record.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { destroyEmptied } from '../../jmap/destroy-emptied.ts'
import { stateWithout } from '../../jmap/guarded-write.ts'
import {
  createObject,
  destroyObject,
  updateObject,
  type WriteWords,
  type Written,
  writeOptions,
} from '../../jmap/object-write.ts'
import { countsOwnAsSubscribed, storedSubscription } from '../../jmap/own-subscriptions.ts'
import { Failure } from '../../lib/failure.ts'
import { isZone, zoneId } from '../local-time.ts'
import { type CalendarsJmap, isCalendarId } from '../reading/calendars.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'

function isName(value: unknown): value is string {
  if (typeof value !== 'string' || hasControls(value)) return false
  const bytes = Buffer.byteLength(value.trim())
  return bytes > 0 && bytes <= 255
}

const ofCalendar = { state: isCalendarId, id: isCalendarId, expectedName: isName }
const isFields = isAnything as Check<CalendarSettings>
const isChange = variants<CalendarChange>({
  create: { state: isCalendarId, fields: isFields },
  update: { ...ofCalendar, fields: isFields },
  default: ofCalendar,
  delete: ofCalendar,
})

const hasKnownSettings = exactRecord<CalendarSettings>({
  name: isAnything as Check<string | undefined>,
  color: isAnything as Check<string | undefined>,
  timeZone: isAnything as Check<string | undefined>,
  isVisible: isAnything as Check<boolean | undefined>,
  isSubscribed: isAnything as Check<boolean | undefined>,
})

const changed = () =>
  new Failure(
    409,
    'CALENDAR_CHANGED',
    'Calendars changed elsewhere. Reload before making this change. Your edits are kept here.',
  )
const unverified = () =>
  new Failure(
    409,
    'CALENDAR_UNVERIFIED',
    'The change could not be verified. Reload calendars to check the result before trying again.',
  )
const invalid = (message: string) => new Failure(400, 'INVALID_CALENDAR', message)
const notEmpty = (message: string) => new Failure(409, 'CALENDAR_NOT_EMPTY', message)

const WORDS: WriteWords = {
  changed,
  lost: unverified,
  rejected: ({ type }) =>
    type === 'calendarHasEvent'
      ? notEmpty('This calendar now contains events or tasks. Reload before continuing.')
      : new Failure(403, 'CALENDAR_REJECTED', 'The server rejected this calendar change. Your edits are kept here.'),
}

/** Makes, changes and deletes the calendars of an account; never one that holds something. */
export class CalendarManagement {
  readonly #calendars: CalendarsJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#calendars = new CalendarActions(connection, accountId).calendars
  }

  async manager(): Promise<CalendarManagerView> {
    const { connection, accountId } = this.#calendars
    const capability = connection.session.accountCapabilities[accountId]?.[CALENDARS]
    return {
      ...(await this.#calendars.calendars()),
      mayCreate: object(capability) && capability.mayCreateCalendar === true,
    }
  }

  async manage(action: unknown): Promise<EventActionResult> {
    if (!isChange(action)) throw invalid('Reload the calendar settings before changing them.')
    const view = await this.manager()
    const target = action.kind === 'create' ? undefined : view.items.find(({ id }) => id === action.id)
    if (action.kind !== 'create' && !target) {
      if (action.kind === 'delete') return { id: action.id, unchanged: true }
      throw changed()
    }
    const desired = this.#counted(desiredSettings(action, target))
    const patch = changedSettings(target, desired)
    const isDone = action.kind === 'update' && Object.keys(patch).length === 0
    // Before the state: a repeated request finds what it has changed.
    if (target && (isDone || (action.kind === 'default' && target.isDefault))) return { id: target.id, unchanged: true }
    if (target && !(await this.#isAsShown(target, action, view.state))) throw changed()
    permit(action, view, { target, desired, patch })
    const written = this.#stored(action.kind === 'create' ? desired : patch, target)
    const id = action.kind === 'delete' ? await this.#delete(action, view) : await this.#write(action, written)
    return this.#verified(action, id, desired)
  }

  /** Others may have changed their calendars meanwhile, but not this one. */
  async #isAsShown({ id, name }: CalendarItem, action: CalendarChange, state: string): Promise<boolean> {
    if ('expectedName' in action && name !== action.expectedName) return false
    const { connection, accountId } = this.#calendars
    const objects = { connection, type: 'Calendar', accountId, using: [CALENDARS] }
    return state === action.state || (await stateWithout([id], action.state, objects)) !== undefined
  }

  async #checkEmpty(inCalendar: string): Promise<void> {
    const args = { filter: { inCalendar }, expandRecurrences: false, limit: 1 }
    const { ids } = await this.#calendars.call('CalendarEvent/query', args)
    if (!Array.isArray(ids)) throw unverified()
    if (ids.length > 0)
      throw notEmpty('This calendar contains events or tasks. Move them to another calendar before deleting it.')
  }

  async #delete({ id, state }: { id: string; state: string }, { items }: CalendarManagerView): Promise<string> {
    await this.#checkEmpty(id)
    const { connection, call } = this.#calendars
    const written: Written = {
      ...this.#of('Calendar'),
      state,
      basis: { ids: [id] },
      options: { onDestroyRemoveEvents: false },
    }
    const event: Written = { ...this.#of('CalendarEvent'), options: { sendSchedulingMessages: false } }
    const home = items.find(({ isDefault }) => isDefault)?.id
    await destroyEmptied(
      id,
      { call, type: 'CalendarEvent', member: 'calendarIds', home },
      () => destroyObject(connection, written, id, WORDS),
      (late, places) => updateObject(connection, event, late, places, WORDS),
    )
    return id
  }

  get #countsOwn(): boolean {
    return countsOwnAsSubscribed(this.#calendars.connection, this.#calendars.accountId)
  }

  /** Where hiding a calendar is a part of unsubscribing, it is not hidden by itself any more. */
  #counted(settings: CalendarSettings): CalendarSettings {
    return this.#countsOwn && settings.isSubscribed === false ? { ...settings, isVisible: true } : settings
  }

  #stored(settings: CalendarSettings, target: CalendarItem | undefined): object {
    const isAbout = settings.isSubscribed !== undefined || settings.isVisible !== undefined
    return this.#countsOwn && isAbout ? { ...settings, ...storedSubscription({ ...target, ...settings }) } : settings
  }

  #of(type: string): Written {
    return { type, using: [CALENDARS], accountId: this.#calendars.accountId }
  }

  async #write(action: Exclude<CalendarChange, { kind: 'delete' }>, settings: object): Promise<string> {
    const { connection } = this.#calendars
    const calendar = this.#of('Calendar')
    if (action.kind === 'create') return (await createObject(connection, calendar, { ...settings }, WORDS)).id
    const { id, state } = action
    const written: Written = { ...calendar, state, basis: { ids: [id] } }
    if (action.kind === 'update') await updateObject(connection, written, id, { ...settings }, WORDS)
    else await writeOptions(connection, { ...written, options: { onSuccessSetIsDefault: id } }, WORDS)
    return id
  }

  async #verified(action: CalendarChange, id: string, desired: CalendarSettings): Promise<EventActionResult> {
    const { items } = await this.manager()
    const target = items.find((calendar) => calendar.id === id)
    if ((target === undefined) !== (action.kind === 'delete')) throw unverified()
    if (action.kind === 'default' && !target?.isDefault)
      throw new Failure(
        403,
        'CALENDAR_DEFAULT_REJECTED',
        'The server did not allow this calendar to become the default.',
      )
    if (target && Object.keys(changedSettings(target, desired)).length > 0) throw unverified()
    return { id }
  }
}

function desiredSettings(action: CalendarChange, target: CalendarItem | undefined): CalendarSettings {
  if (action.kind !== 'create' && action.kind !== 'update') return {}
  const fields = calendarFields(action.fields, target)
  if (action.kind === 'update') return fields
  if (fields.name === undefined) throw new Failure(400, 'INVALID_CALENDAR_NAME', 'Enter a name for the new calendar.')
  return { isSubscribed: true, isVisible: true, ...fields }
}

function calendarFields(fields: unknown, present?: CalendarItem): CalendarSettings {
  if (!hasKnownSettings(fields)) throw invalid('Choose valid calendar settings.')
  const { name, color, timeZone, isVisible, isSubscribed } = fields
  if (name !== undefined && !isName(name))
    throw new Failure(400, 'INVALID_CALENDAR_NAME', 'Enter a calendar name of at most 255 bytes.')
  const isColor =
    color === undefined || color === null || color === present?.color || /^#[0-9a-f]{6}$/i.test(String(color))
  if (!isColor) throw new Failure(400, 'INVALID_CALENDAR_COLOR', 'Choose a calendar color or use its automatic color.')
  if (timeZone !== undefined && timeZone !== null && !isZone(timeZone))
    throw new Failure(400, 'INVALID_CALENDAR_ZONE', 'Choose a valid calendar time zone.')
  if (![isVisible, isSubscribed].every(optional(isBoolean))) throw invalid('Choose valid calendar visibility settings.')
  return name === undefined ? fields : { ...fields, name: name.trim() }
}

function changedSettings(present: CalendarItem | undefined, desired: CalendarSettings): CalendarSettings {
  const names = Object.keys(desired) as (keyof CalendarSettings)[]
  const differs = (name: keyof CalendarSettings) =>
    comparable(name, desired[name]) !== comparable(name, present?.[name])
  return Object.fromEntries(names.filter(differs).map((name) => [name, desired[name]]))
}

function comparable(name: keyof CalendarSettings, value: unknown): unknown {
  if (typeof value !== 'string') return value ?? null
  if (name === 'timeZone') return zoneId(value) ?? value
  return name === 'color' ? value.replace(/^#(.)(.)(.)$/, '#$1$1$2$2$3$3').toLowerCase() || null : value
}

interface Intention {
  target: CalendarItem | undefined
  desired: CalendarSettings
  patch: CalendarSettings
}

function permit(action: CalendarChange, view: CalendarManagerView, { target, desired, patch }: Intention): void {
  const refuse = (status: number, code: string, message: string) => {
    throw new Failure(status, code, message)
  }
  if (action.kind === 'create' && !view.mayCreate)
    refuse(403, 'CALENDAR_CREATE_PERMISSION', 'This account does not allow creating calendars.')
  const isTaken = view.items.some(({ id, name }) => id !== target?.id && name === desired.name)
  if (desired.name !== undefined && desired.name !== target?.name && isTaken)
    refuse(
      409,
      'CALENDAR_NAME_EXISTS',
      'A calendar already has this name. Choose another name or select the existing calendar.',
    )
  if (!target) return
  const { isSubscribed, isDefault, myRights } = target
  const customizes = Object.keys(patch).some((name) => name !== 'isSubscribed')
  if (action.kind === 'update' && customizes && !isSubscribed && !patch.isSubscribed)
    refuse(403, 'CALENDAR_SUBSCRIBE_FIRST', 'Subscribe to this calendar before customizing it.')
  const isWritable = myRights.mayReadItems && (myRights.mayWriteAll || myRights.mayWriteOwn)
  if (action.kind === 'default' && !(isSubscribed && isWritable))
    refuse(403, 'CALENDAR_DEFAULT_PERMISSION', 'Choose a subscribed, writable calendar for new events.')
  if (action.kind !== 'delete') return
  if (isDefault) refuse(409, 'CALENDAR_IS_DEFAULT', 'Choose another default calendar before deleting this one.')
  if (!myRights.mayDelete)
    refuse(403, 'CALENDAR_DELETE_PERMISSION', 'Your permissions do not allow deleting this calendar.')
}
