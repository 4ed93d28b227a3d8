/*
 * Lists the calendars of an account for the settings page and applies the changes made there. A
 * change is validated, compared with the calendars as they are now, checked for conflicts and
 * permissions, written, and then verified by reading the calendars again. The action carries the
 * state and the name that the page showed, so a calendar that was changed elsewhere is not
 * overwritten. Settings are compared in the terms of the page, and only translated for Stalwart
 * just before they are written.
 */
import type {
  CalendarChange,
  CalendarItem,
  CalendarManagerView,
  CalendarSettings,
  EventActionResult,
} from '../../../shared/calendar/calendar.ts'
import { isObject } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { type Check, exactRecord, isAnything, isBoolean, optional, variants } from '../../../shared/lib/record.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { destroyContainer } from '../../jmap/destroy-container.ts'
import { stateIfUnchanged } from '../../jmap/guarded-write.ts'
import { mayChangeSettings, OWN_SETTINGS, toStoredSubscription } from '../../jmap/implied-subscriptions.ts'
import {
  createObject,
  destroyObject,
  updateObject,
  type WriteFailures,
  type WriteTarget,
  writeOptions,
} from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { canonicalZone, isZone } from '../local-time.ts'
import { type CalendarsJmap, isCalendarId } from '../reading/calendars.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'

/**
 * The limit counts UTF-8 bytes without the surrounding spaces: 127 times `é` are 254 bytes and
 * fit, 128 times are 256 and don't.
 */
function isName(value: unknown): value is string {
  if (typeof value !== 'string' || hasControlCharacters(value)) return false
  const bytes = Buffer.byteLength(value.trim())
  return bytes > 0 && bytes <= 255
}

/**
 * Every change of an existing calendar must say which state and name the page was showing, since
 * `#isUnchanged()` compares both.
 */
const existingCalendar = { state: isCalendarId, id: isCalendarId, expectedName: isName }
/**
 * Accepts anything at this point, because `calendarFields()` checks the settings later and can
 * name the one that is wrong.
 */
const isSettings = isAnything as Check<CalendarSettings>
const isChange = variants<CalendarChange>({
  create: { state: isCalendarId, fields: isSettings },
  update: { ...existingCalendar, fields: isSettings },
  default: existingCalendar,
  delete: existingCalendar,
})

/**
 * Checks only which fields there are: an unknown one such as `ownerId` is refused. Their values
 * are checked one by one in `calendarFields()`.
 */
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
/**
 * For results that are not known: the server didn't answer a write, the calendars don't show the
 * change afterwards, or the search for events gave no list.
 */
const unverified = () =>
  new Failure(
    409,
    'CALENDAR_UNVERIFIED',
    'The change could not be verified. Reload calendars to check the result before trying again.',
  )
const invalid = (message: string) => new Failure(400, 'INVALID_CALENDAR', message)
const notEmpty = (message: string) => new Failure(409, 'CALENDAR_NOT_EMPTY', message)

const WRITE_FAILURES: WriteFailures = {
  changed,
  noResponse: unverified,
  // The server can still find an event after `#checkEmpty()` found none, if one was added in
  // between.
  rejected: ({ type }) =>
    type === 'calendarHasEvent'
      ? notEmpty('This calendar now contains events or tasks. Reload before continuing.')
      : new Failure(403, 'CALENDAR_REJECTED', 'The server rejected this calendar change. Your edits are kept here.'),
}

/** Creates, changes and deletes the calendars of an account. Only empty calendars can be deleted. */
export class CalendarManagement {
  readonly #calendars: CalendarsJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    // `CalendarActions` throws for a read-only connection or an unknown account, so neither gets
    // as far as `manager()`.
    this.#calendars = new CalendarActions(connection, accountId).calendars
  }

  /**
   * Gives the page its view, and gives `manage()` and `#verify()` the calendars as the server has
   * them at that moment.
   */
  async manager(): Promise<CalendarManagerView> {
    const { connection, accountId } = this.#calendars
    const capability = connection.session.accountCapabilities[accountId]?.[CALENDARS]
    const { items, state } = await this.#calendars.calendars()
    // Only calendars on Stalwart can be marked as fixed. For the others the property is left out
    // instead of being false.
    const isFixed = (item: CalendarItem) => connection.isStalwart && !mayChangeSettings(item.myRights)
    return {
      state,
      items: items.map((item) => (isFixed(item) ? { ...item, hasFixedSettings: true } : item)),
      mayCreate: isObject(capability) && capability.mayCreateCalendar === true,
    }
  }

  async manage(action: unknown): Promise<EventActionResult> {
    if (!isChange(action)) throw invalid('Reload the calendar settings before changing them.')
    const view = await this.manager()
    const target = action.kind === 'create' ? undefined : view.items.find(({ id }) => id === action.id)
    if (action.kind !== 'create' && !target) {
      // A repeated deletion finds no calendar. That is what was asked for, so it succeeds, while
      // other changes of a missing calendar are conflicts.
      if (action.kind === 'delete') return { id: action.id, unchanged: true }
      throw changed()
    }
    const desired = this.#withImpliedVisibility(desiredSettings(action, target))
    // Holds only the settings that differ. It is empty for `default` and `delete`, which have no
    // desired settings.
    const patch = changedSettings(target, desired)
    const isDone = action.kind === 'update' && Object.keys(patch).length === 0
    // Checked before the state, since a repeated request finds its own change.
    if (target && (isDone || (action.kind === 'default' && target.isDefault))) return { id: target.id, unchanged: true }
    // This comparison comes before the permissions, so that those are judged for the calendar the
    // user actually saw.
    if (target && !(await this.#isUnchanged(target, action, view.state))) throw changed()
    checkPermissions(action, view, { target, desired, patch })
    // A new calendar gets all desired settings. An existing one gets only the differences, so
    // settings that the user didn't touch are not written.
    const settings = this.#toStoredSettings(action.kind === 'create' ? desired : patch, target)
    const id = action.kind === 'delete' ? await this.#delete(action, view) : await this.#write(action, settings)
    return this.#verify(action, id, desired)
  }

  /** Whether a calendar is still as the page showed it. Other calendars may have changed. */
  async #isUnchanged({ id, name }: CalendarItem, action: CalendarChange, state: string): Promise<boolean> {
    // The name is compared as `manager()` shows it, so a calendar without a name is expected under
    // its substitute name.
    if ('expectedName' in action && name !== action.expectedName) return false
    const { connection, accountId } = this.#calendars
    const objects = { connection, type: 'Calendar', accountId, using: [CALENDARS] }
    // Equal states need no request. Otherwise only this calendar matters: creating another one
    // changes the state, but an update of this one is still accepted.
    return state === action.state || (await stateIfUnchanged([id], action.state, objects)) !== undefined
  }

  /**
   * One entry is enough to refuse the deletion, hence the limit of 1, and a series doesn't have to
   * be expanded for that. An answer without a list proves nothing, so it stops the deletion as
   * well.
   */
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
    // With `onDestroyRemoveEvents` set to false, the server refuses to delete a calendar that has
    // events instead of deleting them, too. This covers events added after `#checkEmpty()`.
    const writeTarget: WriteTarget = {
      ...this.#targetOf('Calendar'),
      state,
      basis: { ids: [id] },
      options: { onDestroyRemoveEvents: false },
    }
    // Used if events have to be patched along with the deletion. Their guests must not get
    // messages about that.
    const event: WriteTarget = { ...this.#targetOf('CalendarEvent'), options: { sendSchedulingMessages: false } }
    const defaultId = items.find(({ isDefault }) => isDefault)?.id
    // Gets both writes as callbacks: one deletes the calendar, the other one patches an event
    // whose `calendarIds` have to change.
    await destroyContainer(
      id,
      { call, type: 'CalendarEvent', idsProperty: 'calendarIds', defaultId },
      () => destroyObject(connection, writeTarget, id, WRITE_FAILURES),
      (eventId, patch) => updateObject(connection, event, eventId, patch, WRITE_FAILURES),
    )
    return id
  }

  /**
   * On Stalwart, where subscriptions are implied, an unsubscribed calendar is stored as a hidden one
   * (`toStoredSubscription`). So it doesn't count as hidden in addition.
   */
  #withImpliedVisibility(settings: CalendarSettings): CalendarSettings {
    // For example, `{ isSubscribed: false, isVisible: false }` becomes `{ isSubscribed: false,
    // isVisible: true }`, and `#verify()` expects the latter.
    return this.#calendars.isStalwart && settings.isSubscribed === false ? { ...settings, isVisible: true } : settings
  }

  /**
   * Translates settings into what the server stores. They stay as they are unless the server is
   * Stalwart and either the account is not the user's primary one or the subscription or
   * visibility changes.
   */
  #toStoredSettings(settings: CalendarSettings, target: CalendarItem | undefined): object {
    const { connection, accountId, isStalwart } = this.#calendars
    const isShared = accountId !== connection.session.primaryCalendarAccountId
    const changesSubscription = settings.isSubscribed !== undefined || settings.isVisible !== undefined
    if (!isStalwart || !(isShared || changesSubscription)) return settings
    // The settings are laid over the calendar first, since a patch may contain only one of the two
    // flags and the stored form depends on both. The translated values come last, to replace those
    // of the page.
    const storedSettings = { ...settings, ...toStoredSubscription({ ...target, ...settings }) }
    return isShared ? { ...storedSettings, ...OWN_SETTINGS } : storedSettings
  }

  #targetOf(type: string): WriteTarget {
    return { type, using: [CALENDARS], accountId: this.#calendars.accountId }
  }

  async #write(action: Exclude<CalendarChange, { kind: 'delete' }>, settings: object): Promise<string> {
    const { connection } = this.#calendars
    const calendar = this.#targetOf('Calendar')
    if (action.kind === 'create') return (await createObject(connection, calendar, { ...settings }, WRITE_FAILURES)).id
    const { id, state } = action
    // The state is the one of the page, which may be older than the current one. `basis` names the
    // one calendar that the write depends on.
    const writeTarget: WriteTarget = { ...calendar, state, basis: { ids: [id] } }
    if (action.kind === 'update') await updateObject(connection, writeTarget, id, { ...settings }, WRITE_FAILURES)
    else await writeOptions(connection, { ...writeTarget, options: { onSuccessSetIsDefault: id } }, WRITE_FAILURES)
    return id
  }

  /**
   * Reads the calendars again, since an accepted write doesn't prove that the server applied all
   * of it.
   */
  async #verify(action: CalendarChange, id: string, desired: CalendarSettings): Promise<EventActionResult> {
    const { items } = await this.manager()
    const target = items.find((calendar) => calendar.id === id)
    // After a deletion the calendar must be missing, and after any other change it must be there.
    // Both failures are covered by comparing the two conditions.
    if ((target === undefined) !== (action.kind === 'delete')) throw unverified()
    if (action.kind === 'default' && !target?.isDefault)
      throw new Failure(
        403,
        'CALENDAR_DEFAULT_REJECTED',
        'The server did not allow this calendar to become the default.',
      )
    // Compares all desired settings, not only the patch. For `default` and `delete` there are
    // none, so nothing can differ.
    if (target && Object.keys(changedSettings(target, desired)).length > 0) throw unverified()
    return { id }
  }
}

/**
 * Returns the settings as they should be after the change, in the terms of the page. For an update
 * these are only the fields that were sent.
 */
function desiredSettings(action: CalendarChange, target: CalendarItem | undefined): CalendarSettings {
  if (action.kind !== 'create' && action.kind !== 'update') return {}
  const fields = calendarFields(action.fields, target)
  if (action.kind === 'update') return fields
  // `calendarFields()` lets a missing name pass, which is right for an update but not for a new
  // calendar.
  if (fields.name === undefined) throw new Failure(400, 'INVALID_CALENDAR_NAME', 'Enter a name for the new calendar.')
  // The defaults come first, so that the request can still create a hidden or unsubscribed
  // calendar.
  return { isSubscribed: true, isVisible: true, ...fields }
}

/**
 * Checks each setting and trims the name. For the color and the time zone null is a valid choice
 * that clears the setting, but a name can't be null.
 */
function calendarFields(fields: unknown, current?: CalendarItem): CalendarSettings {
  if (!hasKnownSettings(fields)) throw invalid('Choose valid calendar settings.')
  const { name, color, timeZone, isVisible, isSubscribed } = fields
  if (name !== undefined && !isName(name))
    throw new Failure(400, 'INVALID_CALENDAR_NAME', 'Enter a calendar name of at most 255 bytes.')
  // The current color is accepted in whatever form the server has it, so a page can send it back
  // unchanged. A new one needs six digits: `#abc` is refused.
  const isColor =
    color === undefined || color === null || color === current?.color || /^#[0-9a-f]{6}$/i.test(String(color))
  if (!isColor) throw new Failure(400, 'INVALID_CALENDAR_COLOR', 'Choose a calendar color or use its automatic color.')
  if (timeZone !== undefined && timeZone !== null && !isZone(timeZone))
    throw new Failure(400, 'INVALID_CALENDAR_ZONE', 'Choose a valid calendar time zone.')
  if (![isVisible, isSubscribed].every(optional(isBoolean))) throw invalid('Choose valid calendar visibility settings.')
  return name === undefined ? fields : { ...fields, name: name.trim() }
}

/**
 * Only looks at the settings in `desired`, so those left out never count as a difference. The
 * values returned are the desired ones, not their normalized forms: `#AA0000` is sent like that if
 * the calendar had another color.
 */
function changedSettings(current: CalendarItem | undefined, desired: CalendarSettings): CalendarSettings {
  const names = Object.keys(desired) as (keyof CalendarSettings)[]
  const differs = (name: keyof CalendarSettings) =>
    comparable(name, desired[name]) !== comparable(name, current?.[name])
  return Object.fromEntries(names.filter(differs).map((name) => [name, desired[name]]))
}

/**
 * Brings a setting into a form in which equal settings are equal values. It is used for comparing
 * only, never for storing.
 */
function comparable(name: keyof CalendarSettings, value: unknown): unknown {
  // A missing setting and one that is null are the same, so clearing a color that isn't set is no
  // change.
  if (typeof value !== 'string') return value ?? null
  // Two names of the same zone, such as `Asia/Calcutta` and `Asia/Kolkata`, are equal. A name
  // without a canonical form is compared as it is.
  if (name === 'timeZone') return canonicalZone(value) ?? value
  // `#0A0` is extended to `#00AA00` and then becomes `#00aa00`. An empty color counts as none.
  return name === 'color' ? value.replace(/^#(.)(.)(.)$/, '#$1$1$2$2$3$3').toLowerCase() || null : value
}

interface ChangeDetails {
  target: CalendarItem | undefined
  desired: CalendarSettings
  patch: CalendarSettings
}

/**
 * Refuses what the server would not allow or what the page should have prevented, with a message
 * for each case. It must run before the write, and returning means that the change may go ahead.
 */
function checkPermissions(
  action: CalendarChange,
  view: CalendarManagerView,
  { target, desired, patch }: ChangeDetails,
): void {
  const refuse = (status: number, code: string, message: string) => {
    throw new Failure(status, code, message)
  }
  if (action.kind === 'create' && !view.mayCreate)
    refuse(403, 'CALENDAR_CREATE_PERMISSION', 'This account does not allow creating calendars.')
  // The calendar itself is left out, or it would collide with its own name. Names are compared
  // exactly, so `Club` and `club` can both exist.
  const isTaken = view.items.some(({ id, name }) => id !== target?.id && name === desired.name)
  // Only a new name is checked. Of two calendars that already have the same name, each can still
  // get another color.
  if (desired.name !== undefined && desired.name !== target?.name && isTaken)
    refuse(
      409,
      'CALENDAR_NAME_EXISTS',
      'A calendar already has this name. Choose another name or select the existing calendar.',
    )
  if (!target) return
  const { isSubscribed, isDefault, myRights } = target
  // Counts differences, not the fields that were sent. On an unsubscribed calendar a patch with
  // only a color is refused, but one that also sets `isSubscribed` to true passes.
  const isCustomizing = Object.keys(patch).some((name) => name !== 'isSubscribed')
  if (action.kind === 'update' && isCustomizing && !isSubscribed && !patch.isSubscribed)
    refuse(403, 'CALENDAR_SUBSCRIBE_FIRST', 'Subscribe to this calendar before customizing it.')
  // The right to write one's own events is enough for a default calendar, but new events must also
  // be readable.
  const isWritable = myRights.mayReadItems && (myRights.mayWriteAll || myRights.mayWriteOwn)
  if (action.kind === 'default' && !(isSubscribed && isWritable))
    refuse(403, 'CALENDAR_DEFAULT_PERMISSION', 'Choose a subscribed, writable calendar for new events.')
  if (action.kind !== 'delete') return
  if (isDefault) refuse(409, 'CALENDAR_IS_DEFAULT', 'Choose another default calendar before deleting this one.')
  if (!myRights.mayDelete)
    refuse(403, 'CALENDAR_DELETE_PERMISSION', 'Your permissions do not allow deleting this calendar.')
}
