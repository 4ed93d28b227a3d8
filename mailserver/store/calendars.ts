import type { JsonObject } from '../../shared/lib/json.ts'
import type { SeedCalendar } from '../seed.ts'
import type { Account } from './account.ts'
import { Collection } from './collection.ts'
import type { Journal } from './journal.ts'
import { allRights, type Rights, type Shares } from './sharing.ts'
import { toStoredEvent } from './stored-event.ts'

export const CALENDAR_RIGHTS = [
  'mayReadFreeBusy',
  'mayReadItems',
  'mayWriteAll',
  'mayWriteOwn',
  'mayUpdatePrivate',
  'mayRSVP',
  'mayDelete',
  'mayShare',
] as const
export type CalendarRight = (typeof CALENDAR_RIGHTS)[number]

/** The properties of a calendar for one user. Changes by a sharee affect nobody else. */
export interface CalendarView {
  name: string
  description: string | null
  color: string | null
  timeZone: string | null
  sortOrder: number
  isSubscribed: boolean
  isVisible: boolean
  includeInAvailability: 'all' | 'attending' | 'none'
  defaultAlertsWithTime: JsonObject
  defaultAlertsWithoutTime: JsonObject
}

export interface Calendar {
  id: string
  /** By account id. Users without a view see the owner's. */
  views: Map<string, CalendarView>
  shareWith: Shares<CalendarRight>
}

/** An event or a task. */
export interface CalendarEvent {
  id: string
  calendarIds: Set<string>
  isDraft: boolean
  /** Whether the user is the organizer, or there is none. */
  isOrigin: boolean
  /** Whether it is unchanged since another program uploaded it over CalDAV. */
  isUnchangedFile?: boolean
  /** The definitions of time zones in its file. */
  timeZones?: string
  /** Whether Stalwart has sent no invitations to it. Then it doesn't notify anybody of changes and replies either. */
  isUnscheduled?: boolean
  /**
   * The exceptions in its file whose RECURRENCE-ID is only a date. Stalwart returns them only as occurrences of the
   * series, and keeps them in the file whatever clients write.
   */
  dateExceptions?: JsonObject[]
  /**
   * The JSCalendar object as the server stores it. It is replaced, never modified, because results are cached for it.
   */
  content: JsonObject
}

export interface ParticipantIdentity {
  id: string
  name: string
  calendarAddress: string
  isDefault: boolean
}

/** Notifies a user that somebody else created or changed an event. */
export interface EventNotification {
  id: string
  created: string
  type: 'created' | 'updated'
  changedBy: Account
  calendarEventId: string
  event: JsonObject
}

/** When the events of a new account were last changed. */
const SEED_TIME = '2026-01-01T00:00:00Z'

export const NEW_CALENDAR: CalendarView = {
  name: '',
  description: null,
  color: null,
  timeZone: null,
  sortOrder: 0,
  isSubscribed: false,
  isVisible: true,
  includeInAvailability: 'all',
  defaultAlertsWithTime: {},
  defaultAlertsWithoutTime: {},
}

/** The calendars of an account and the events in them. */
export class Calendars {
  readonly calendars: Collection<Calendar>
  readonly events: Collection<CalendarEvent>
  readonly identities: Collection<ParticipantIdentity>
  readonly notifications: Collection<EventNotification>
  defaultId: string
  readonly #ownerId: string

  constructor(
    journal: Journal,
    owner: { id: string; login: string; displayName: string },
    seeds: readonly SeedCalendar[],
  ) {
    this.calendars = new Collection(journal, 'Calendar')
    this.events = new Collection(journal, 'CalendarEvent')
    this.identities = new Collection(journal, 'ParticipantIdentity')
    this.notifications = new Collection(journal, 'CalendarEventNotification')
    this.#ownerId = owner.id
    const [first = { events: [] }, ...others] = seeds
    for (const { events, shareWith: _, ...view } of [first, ...others]) {
      const name = `Stalwart Calendar (${owner.login})`
      const calendar = this.addCalendar({ ...NEW_CALENDAR, name, isSubscribed: true, ...view })
      for (const event of events) {
        const content = toStoredEvent(event, SEED_TIME, true)
        const isOrigin = [undefined, `mailto:${owner.login}`].includes(
          content.organizerCalendarAddress as string | undefined,
        )
        this.addEvent({ calendarIds: new Set([calendar.id]), content, isOrigin })
      }
    }
    this.defaultId = this.calendars.all()[0]!.id
    this.identities.add({
      id: this.identities.newId(),
      name: owner.displayName,
      calendarAddress: `mailto:${owner.login}`,
      isDefault: true,
    })
  }

  addCalendar(view: CalendarView): Calendar {
    const views = new Map([[this.#ownerId, view]])
    return this.calendars.add({ id: this.calendars.newId(), views, shareWith: new Map() })
  }

  addEvent(event: Pick<CalendarEvent, 'calendarIds' | 'content'> & Partial<CalendarEvent>): CalendarEvent {
    return this.events.add({ isDraft: false, isOrigin: true, ...event, id: this.events.newId() })
  }

  viewOf(calendar: Calendar, user: Account): CalendarView {
    return calendar.views.get(user.id) ?? calendar.views.get(this.#ownerId)!
  }

  rightsOf(calendar: Calendar, user: Account): Rights<CalendarRight> {
    if (user.id === this.#ownerId) return allRights(CALENDAR_RIGHTS)
    return calendar.shareWith.get(user.id) ?? allRights(CALENDAR_RIGHTS, false)
  }

  /** Returns the calendars that a user can see. Only these two rights give access to events. */
  calendarsFor(user: Account): Calendar[] {
    return this.calendars.all().filter((calendar) => {
      const { mayReadItems, mayWriteAll } = this.rightsOf(calendar, user)
      return mayReadItems || mayWriteAll
    })
  }

  eventsFor(user: Account): CalendarEvent[] {
    if (user.id === this.#ownerId) return this.events.all()
    const visibleIds = new Set(this.calendarsFor(user).map(({ id }) => id))
    return this.events.all().filter(({ calendarIds }) => !calendarIds.isDisjointFrom(visibleIds))
  }

  canWriteIn(calendarIds: Iterable<string>, user: Account): boolean {
    return [...calendarIds].every((id) => this.rightsOf(this.calendars.get(id)!, user).mayWriteAll)
  }
}
