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

/** How one user sees a calendar; a sharee's changes of it are nobody else's. */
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
  /** By account id; whoever has no view of the own sees the owner's. */
  views: Map<string, CalendarView>
  shareWith: Shares<CalendarRight>
}

/** An event or a task. */
export interface CalendarEvent {
  id: string
  calendarIds: Set<string>
  isDraft: boolean
  /** The user organizes it, or nobody else does. */
  isOrigin: boolean
  /** Still as it came over CalDAV. */
  isUnchangedFile?: boolean
  /** Stalwart has neither invited to it nor filed it, and tells nobody of changes and answers. */
  isUnscheduled?: boolean
  /**
   * The changed dates of its file that are named by a day alone. Stalwart tells of them only among the dates of the
   * series, and leaves them in the file whatever else is written.
   */
  dateExceptions?: JsonObject[]
  /** The JSCalendar object as the server keeps it. Never changed in place, only replaced. */
  content: JsonObject
}

export interface ParticipantIdentity {
  id: string
  name: string
  calendarAddress: string
  isDefault: boolean
}

/** Tells a user what somebody else did to an event. */
export interface EventNotification {
  id: string
  created: string
  type: 'created' | 'updated'
  changedBy: Account
  calendarEventId: string
  event: JsonObject
}

/** When what an account begins with was last changed. */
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

/** The calendars of an account, and what is in them. */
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

  /** Of the rights to events only two count: to read them, and to change all. */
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
