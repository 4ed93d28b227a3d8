import type {
  EventActionResult,
  ReminderAction,
  ReminderSelection,
  ReminderView,
} from '../../../shared/calendar/calendar.ts'
import { withoutOccurrenceReminders } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { type Check, exactRecord, isAnything } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteWords } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import {
  NO_REMINDER,
  noDefaults,
  noReminders,
  reminderFields,
  reminderSummary,
  seriesDefaults,
} from '../entries/calendar-alerts.ts'
import { isLocalTime } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { differences } from '../reading/event-changes.ts'
import { exceptionWith } from '../recurrence/series-exceptions.ts'
import { CalendarActions, eventChanged, memberIds, type Snapshot } from '../writing/calendar-actions.ts'

const isAction = exactRecord<ReminderAction>({
  id: isCalendarId,
  selectionId: isAnything as Check<string>,
  uid: isAnything as Check<string>,
  revision: isRevision,
  scope: isAnything as Check<ReminderAction['scope']>,
  recurrenceId: isAnything as Check<string | null>,
  reminder: isAnything as Check<ReminderAction['reminder']>,
})

interface Selected {
  snapshot: Snapshot
  /** The event or the whole series. */
  base: JsonObject
  /** What the reminders are of: one date, or the same. */
  shown: JsonObject
  isDate: boolean
}

const changed = () =>
  new Failure(
    409,
    'REMINDER_CHANGED',
    'This event changed elsewhere. Reload it before changing reminders. Your choice is kept here.',
  )
const unverified = () =>
  new Failure(
    409,
    'REMINDER_UNVERIFIED',
    'The reminder change could not be verified. Reload the event to check its reminders.',
  )
const invalid = (message: string) => new Failure(400, 'INVALID_REMINDER', message)

const WORDS: WriteWords = {
  changed: eventChanged,
  lost: unverified,
  rejected: () =>
    new Failure(403, 'REMINDER_REJECTED', 'The server rejected this reminder change. Your choice is kept here.'),
}

/** When the user is reminded of an event, also of one that others organize. */
export class CalendarReminders {
  readonly #actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId)
  }

  async reminders(selectionId: unknown, expected: Record<keyof ReminderSelection, unknown>): Promise<ReminderView> {
    const { base, shown, isDate } = await this.#resolve(selectionId, expected)
    return {
      id: String(base.id),
      selectionId: String(selectionId),
      uid: String(base.uid),
      revision: this.#actions.revisionOf(base),
      scope: isDate ? 'occurrence' : 'series',
      recurrenceId: expected.recurrenceId ? String(expected.recurrenceId) : null,
      defaultsAvailable: !this.#actions.calendars.isMainPeer && !isDate,
      canOverride: !isDate || !base.useDefaultAlerts,
      title: typeof shown.title === 'string' && shown.title ? shown.title : 'Event',
      reminderSummary: reminderSummary(shown),
    }
  }

  async saveReminders(action: unknown): Promise<EventActionResult> {
    if (!isAction(action)) throw invalid('Reload the event before changing reminders.')
    const { isMainPeer } = this.#actions.calendars
    const { id, selectionId, reminder, revision } = action
    if (isMainPeer && reminder?.mode === 'default') throw noDefaults()
    const { useDefaultAlerts, ...own } = reminderFields(reminder)
    if (!('alerts' in own)) throw invalid('Choose a new reminder setting.')
    const { snapshot, base, shown, isDate } = await this.#resolve(selectionId, action)
    if (base.id !== id) throw changed()
    if (isDate && (base.useDefaultAlerts || useDefaultAlerts)) throw seriesDefaults()
    // Without a word the date of somebody else's meeting would get those of its series (`completeChangedDates`).
    const isLeftOut = isMainPeer && isDate && own.alerts === null && base.isOrigin === false
    const chosen = isLeftOut ? { alerts: NO_REMINDER } : own
    const fields: JsonObject = isMainPeer || isDate ? chosen : { ...own, useDefaultAlerts }
    // Before the revision: a repeated request finds what it has changed.
    if (Object.keys(differences(shown, fields, isMainPeer)).length === 0) return { id, unchanged: true }
    if (this.#actions.revisionOf(base) !== revision) throw changed()
    if (!this.#actions.ownReminders) throw noReminders()

    const patch = isDate
      ? await this.#exception(base, shown, fields, snapshot)
      : await this.#actions.withExceptions(base, fields, snapshot)
    const written = this.#actions.written(snapshot, { sendSchedulingMessages: false })
    await this.#actions.update(written, id, patch, WORDS)
    await this.#verify(base, shown, { fields, patch, isDate })
    return { id }
  }

  async #resolve(selectionId: unknown, expected: Record<keyof ReminderSelection, unknown>): Promise<Selected> {
    const { uid, scope, recurrenceId } = expected
    const isDate = scope === 'occurrence'
    const isNamed = recurrenceId ? isLocalTime(recurrenceId) : !isDate
    if (!isCalendarId(selectionId) || !isCalendarId(uid) || !(isDate || scope === 'series') || !isNamed)
      throw invalid('Choose an event and reminder scope.')
    const { row, base, snapshot } = await this.#actions.selected(selectionId, expected)
    if (row?.uid !== uid || (row.recurrenceId || null) !== (recurrenceId || null) || base?.uid !== uid) throw changed()
    if (base['@type'] === 'Task') throw new Failure(400, 'REMINDER_IS_TASK', 'Open this item in the task editor.')
    await this.#permit(base)
    return { snapshot, base, shown: isDate ? row : base, isDate }
  }

  async #permit(event: JsonObject): Promise<void> {
    const { calendars } = this.#actions
    const { items } = await calendars.calendars()
    const rights = memberIds(event).map((id) => items.find((calendar) => calendar.id === id)?.myRights)
    const allowed = rights.every((may) => may?.mayReadItems && (may.mayUpdatePrivate || may.mayWriteAll))
    if (rights.length === 0 || !allowed) throw noReminders()
  }

  /** The start is stated again: some servers drop an exception that changes reminders alone. */
  async #exception(base: JsonObject, date: JsonObject, fields: JsonObject, { state }: Snapshot): Promise<JsonObject> {
    const series = await this.#actions.onOneClock(base, state)
    const stated = { start: date.start, ...fields }
    const exception = exceptionWith(series, date, stated, this.#actions.calendars.isMainPeer)
    const overrides = series.recurrenceOverrides as JsonObject | undefined
    return { recurrenceOverrides: { ...overrides, [String(date.recurrenceId)]: exception } }
  }

  async #verify(
    base: JsonObject,
    shown: JsonObject,
    { fields, patch, isDate }: { fields: JsonObject; patch: JsonObject; isDate: boolean },
  ): Promise<void> {
    const { isMainPeer } = this.#actions.calendars
    const { list, state } = await this.#actions.snapshot(String(base.id)).catch(() => {
      throw unverified()
    })
    const [saved] = list
    if (!saved || saved.uid !== base.uid) throw unverified()
    const { updated: _, sequence: __, iCalendar: ___, ...expected } = { ...base, ...patch } as JsonObject
    if (!isDate) {
      if (Object.keys(differences(saved, expected, isMainPeer)).length > 0) throw unverified()
      return
    }
    const date = await this.#actions.verifyOccurrence(saved, shown, state)
    const rest = (event: JsonObject) => withoutOccurrenceReminders(event, String(shown.recurrenceId))
    const isKept = Object.keys(differences(rest(saved), rest(expected), isMainPeer)).length === 0
    if (!isKept || Object.keys(differences(date, fields, isMainPeer)).length > 0) throw unverified()
  }
}
