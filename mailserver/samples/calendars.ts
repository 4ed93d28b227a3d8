/*
 * Builds calendars of JSCalendar events and tasks whose dates move with the day that is passed in.
 * sampleCalendars creates one Days object and hands it to a function per calendar, which turns day
 * offsets into start and due times. Small helpers return fragments, such as a location or a weekly
 * rule, that are spread into the last argument of event, allDay or task. Those three spread this
 * argument after their defaults, so a fragment can replace any default. Nothing is kept between
 * calls.
 */
import type { JsonObject } from '../../shared/lib/json.ts'
import type { SeedCalendar } from '../seed.ts'
import { CALENDAR_RIGHTS } from '../store/calendars.ts'
import { allRights } from '../store/sharing.ts'
import { astrid, beatrix, freya, jonas, lotte, mira, type Person, pete, ruben, samira, tomasz, yuki } from './people.ts'

/**
 * The default zone of events and tasks. Days.at returns local times without an offset, so they
 * mean nothing until this zone, or one that replaces it, is read with them.
 */
const timeZone = 'Europe/Stockholm'

/** The calendars of the family members, around the day for which the samples are created. */
export function sampleCalendars(person: Person, now: Date): SeedCalendar[] {
  // All calendars of a person share this one Monday, so the same offset means the same day in each
  // of them.
  const days = new Days(now)
  // People are compared by identity. A copy of the object with the same name and address would not
  // count as Mira.
  if (person === mira)
    return [studio(days), family(days), rowing(days), { name: 'Old flat', events: [], isVisible: false }]
  // Everybody except Mira and Jonas ends up with the garden events.
  const own = person === jonas ? workshop(days) : garden(days)
  return [{ name: 'Calendar', events: own }]
}

/** Calculates dates from days, counted from the Monday of this week. */
class Days {
  /**
   * Offset 0. Offsets 0 to 6 are the current week, -3 is the Friday before it and 9 the Wednesday
   * after it.
   */
  readonly #monday: Temporal.PlainDate

  /**
   * Takes the date in UTC. dayOfWeek runs from 1 for Monday to 7 for Sunday: on a Wednesday 2 days
   * are subtracted, on a Sunday 6, so a Sunday still belongs to the week that began before it.
   */
  constructor(now: Date) {
    const today = Temporal.PlainDate.from(now.toISOString().slice(0, 10))
    this.#monday = today.subtract({ days: today.dayOfWeek - 1 })
  }

  /**
   * Expects the time as HH:MM, because the seconds are appended. Negative days lead into past
   * weeks.
   */
  at(day: number, time = '00:00'): string {
    return `${this.#monday.add({ days: day })}T${time}:00`
  }
}

/**
 * The same name gives the same uid in each calendar. The event "roof" relies on this: it is in the
 * calendars of both Mira and Jonas and counts as one event. Names of different events must
 * therefore differ.
 */
const uid = (name: string) => `${name}@calendar.tavro.test`

/**
 * The call with Midori Niwa shows why `more` comes last: its 17:00 and the zone Asia/Tokyo replace
 * the 09:00 and the default zone given before.
 */
function event(name: string, title: string, start: string, duration: string, more: JsonObject = {}): JsonObject {
  return { '@type': 'Event', uid: uid(name), title, start, duration, timeZone, ...more }
}

/**
 * The length is in whole days: 3 becomes P3D, so the garden show from Wednesday lasts through
 * Friday. The zone is null because a day is the same date everywhere. Such events leave the time
 * free unless `more` says otherwise, as the cabin does.
 */
function allDay(name: string, title: string, start: string, days: number, more: JsonObject = {}): JsonObject {
  return event(name, title, start, `P${days}D`, {
    showWithoutTime: true,
    timeZone: null,
    freeBusyStatus: 'free',
    ...more,
  })
}

/**
 * Neither start nor due is required. "Sort the photographs" has only an estimated duration and so
 * belongs to no day.
 */
function task(name: string, title: string, more: JsonObject = {}): JsonObject {
  return { '@type': 'Task', uid: uid(name), title, timeZone, progress: 'needs-action', ...more }
}

/**
 * Without a description the spread adds nothing, so the property is absent rather than undefined.
 */
const location = (name: string, description?: string) => ({
  locations: { l1: { '@type': 'Location', name, ...(description && { description }) } },
})
/**
 * The minus sign puts the alert before the start: PT10M becomes -PT10M. The result is the bare map
 * of alerts, which also fits a calendar's default alerts. Two alerts in one map need different
 * ids, as the train's a1 and a2 have; otherwise the second would replace the first.
 */
const alertBefore = (offset: string, id = 'a1') => ({
  [id]: { '@type': 'Alert', action: 'display', trigger: { '@type': 'OffsetTrigger', offset: `-${offset}` } },
})
/**
 * Without days, byDay is left out and the rule only says weekly, as for the time sheet.
 */
const weekly = (...days: string[]) => ({
  recurrenceRule: { frequency: 'weekly', ...(days.length > 0 && { byDay: days.map((day) => ({ day })) }) },
})

type ParticipationStatus = 'accepted' | 'declined' | 'tentative' | 'needs-action'

/**
 * Returns the fragment that turns an event into a meeting. The organizer must not be among the
 * guests as well, or the same person would be listed twice.
 */
function createMeeting(
  organizer: Person,
  guests: [Person, ParticipationStatus][],
  optional: Person[] = [],
): JsonObject {
  // Only somebody who has not answered yet is expected to reply.
  const participant = ({ name, address }: Person, participationStatus: ParticipationStatus, roles: JsonObject) => ({
    '@type': 'Participant',
    name,
    calendarAddress: `mailto:${address}`,
    participationStatus,
    ...(participationStatus === 'needs-action' && { expectReply: true }),
    roles,
  })
  // The order decides the ids: the organizer is p1, then come the guests, then the optional ones.
  // For the stones, Beatrix is p1, Mira p2 and Tomasz p3. Optional people have never answered.
  const participants = [
    participant(organizer, 'accepted', { owner: true, attendee: true }),
    ...guests.map(([guest, status]) => participant(guest, status, { attendee: true })),
    ...optional.map((guest) => participant(guest, 'needs-action', { attendee: true, optional: true })),
  ]
  return {
    organizerCalendarAddress: `mailto:${organizer.address}`,
    participants: Object.fromEntries(participants.map((one, index) => [`p${index + 1}`, one])),
    sequence: 1,
  }
}

function studio(days: Days): SeedCalendar {
  // The series begins on the Monday eight weeks ago. The keys of its overrides have to be the
  // original starts, so they repeat 09:15 even where the new start is 08:30; a key that matches no
  // occurrence would add one instead of changing it. Offset -3 removes last Friday's.
  const standUp = days.at(-56, '09:15')
  return {
    name: 'Studio',
    color: '#3b6ea5',
    timeZone,
    defaultAlertsWithTime: alertBefore('PT10M'),
    events: [
      event('stand-up', 'Stand-up', standUp, 'PT15M', {
        ...weekly('mo', 'tu', 'we', 'th', 'fr'),
        ...location('Kitchen table'),
        recurrenceOverrides: {
          [days.at(2, '09:15')]: {
            start: days.at(2, '08:30'),
            duration: 'PT15M',
            title: 'Stand-up, before the site visit',
          },
          [days.at(-3, '09:15')]: { excluded: true },
          [days.at(4, '09:15')]: {
            start: days.at(4, '09:15'),
            duration: 'PT45M',
            title: 'Stand-up with cake for Tomasz',
          },
        },
      }),
      event('willow-park-plan', 'Willow Park: planting plan', days.at(1, '13:00'), 'PT1H30M', {
        description: 'Field maples are in, rowans are out.\n\nBring the drawing with the new path widths.',
        ...location('Studio, large table'),
        ...createMeeting(mira, [
          [samira, 'accepted'],
          [tomasz, 'tentative'],
        ]),
        alerts: alertBefore('PT15M'),
        links: { l1: { '@type': 'Link', href: 'https://willow-park.example/plan', title: 'The plan' } },
      }),
      event('council', 'Council: Willow Park, second reading', days.at(3, '16:00'), 'PT2H', {
        ...location('Town hall', 'Second floor, the room with the clock'),
        ...createMeeting(samira, [
          [mira, 'needs-action'],
          [beatrix, 'accepted'],
        ]),
      }),
      event('tanaka', 'Call with Midori Niwa', days.at(2, '09:00'), 'PT45M', {
        timeZone: 'Asia/Tokyo',
        start: days.at(2, '17:00'),
        ...createMeeting(yuki, [[mira, 'accepted']]),
        virtualLocations: {
          v1: { '@type': 'VirtualLocation', name: 'Video call', uri: 'https://call.example/midori' },
        },
      }),
      event('quarry', 'Stones for the pond', days.at(3, '10:30'), 'PT1H', {
        status: 'tentative',
        ...createMeeting(beatrix, [[mira, 'declined']], [tomasz]),
      }),
      event('focus', 'Drawing, no calls please', days.at(1, '08:00'), 'PT4H', {
        freeBusyStatus: 'busy',
        color: 'seagreen',
      }),
      event('lunch', 'Lunch with Samira', days.at(1, '12:00'), 'PT1H', location('The bakery by the bridge')),
      event('review', 'Month in review', days.at(-30, '15:00'), 'PT1H', {
        recurrenceRule: { frequency: 'monthly', byDay: [{ day: 'th', nthOfPeriod: -1 }] },
      }),
      event('cancelled', 'Supplier fair', days.at(4, '13:00'), 'PT3H', { status: 'cancelled' }),
      allDay('garden-show', 'Garden show', days.at(9), 3, location('Exhibition grounds')),
      task('table', 'Check the path widths', {
        due: days.at(0, '17:00'),
        priority: 1,
        progress: 'in-process',
        percentComplete: 40,
      }),
      task('invoice', 'Send the invoice for the school garden', {
        due: days.at(4, '12:00'),
        priority: 5,
        alerts: alertBefore('PT1H'),
      }),
      task('time-sheet', 'Time sheet', { due: days.at(4, '16:00'), ...weekly() }),
      task('books', 'Return the library books about moss', { progress: 'completed', percentComplete: 100 }),
    ],
  }
}

/**
 * The offsets are chosen to fit the rules. Swimming starts at -40, a Wednesday. The bins start at
 * -27 and come every 14 days, so they fall on this Tuesday. The tablets start at -10, and with 21
 * daily doses the last is on day 10.
 */
function family(days: Days): SeedCalendar {
  // In shareWith the two false values come after the spread, so they win over what allRights
  // returns.
  return {
    name: 'Family',
    color: '#c2573a',
    shareWith: { [astrid.address]: { ...allRights(CALENDAR_RIGHTS), mayShare: false, mayDelete: false } },
    events: [
      event('swimming', 'Swimming', days.at(-40, '17:30'), 'PT1H', {
        ...weekly('we'),
        ...location('Lido'),
        alerts: alertBefore('PT30M'),
      }),
      event('dinner', 'Dinner at Mum’s', days.at(6, '18:00'), 'PT3H', {
        description: 'Bring the disk for her 11,408 pictures.',
      }),
      event('plumber', 'Plumber for the cold radiator', days.at(3, '08:00'), 'PT2H', {
        ...location('Weaver’s Yard 14'),
        ...createMeeting(ruben, [[mira, 'accepted']]),
      }),
      event('train', 'Train to Inês', days.at(10, '07:12'), 'PT4H38M', {
        alerts: { ...alertBefore('P1D'), ...alertBefore('PT1H', 'a2') },
      }),
      event('medicine', 'Cat: tablet', days.at(-10, '07:30'), 'PT5M', {
        timeZone: null,
        recurrenceRule: { frequency: 'daily', count: 21 },
      }),
      allDay('cabin', 'The cabin', days.at(19), 7, {
        description: 'Karin has the key. No trains, please.',
        freeBusyStatus: 'busy',
      }),
      allDay('wedding', 'Wedding day', '2009-08-22T00:00:00', 1, { recurrenceRule: { frequency: 'yearly' } }),
      allDay('bins', 'Paper and glass', days.at(-27), 1, { recurrenceRule: { frequency: 'weekly', interval: 2 } }),
      task('buns', 'Bake cardamom buns', { start: days.at(5, '10:00'), due: days.at(5, '15:00') }),
      task('canoe', 'Look at the canoe for wasps', { due: days.at(12), showWithoutTime: true, timeZone: null }),
      task('someday', 'Sort the photographs', { estimatedDuration: 'PT40H' }),
    ],
  }
}

/** Events that others organize. The captain of the rowing team sends them. */
function rowing(days: Days): SeedCalendar {
  // Used by both the training and the roof repair. The latter copies it into a new list to add
  // Jonas, so the training stays without him.
  const crew: [Person, ParticipationStatus][] = [
    [mira, 'accepted'],
    [lotte, 'accepted'],
    [pete, 'tentative'],
  ]
  return {
    name: 'Rowing team',
    color: 'teal',
    events: [
      event('training', 'Training', days.at(-34, '18:30'), 'PT2H', {
        ...weekly('tu'),
        ...location('Kestrel Rowing Club, pontoon 2'),
        ...createMeeting(freya, crew),
      }),
      event('roof', 'Mending the roof over the fours', days.at(5, '09:00'), 'PT5H', {
        ...location('Boathouse'),
        ...createMeeting(freya, [...crew, [jonas, 'accepted']]),
      }),
      event('scull', 'Double scull', days.at(6, '06:30'), 'PT1H30M', createMeeting(lotte, [[mira, 'needs-action']])),
      allDay('regatta', 'Autumn regatta', days.at(33), 2, location('Lake shore')),
    ],
  }
}

/**
 * "roof" has the same uid, start and length as in the rowing calendar, and these have to be
 * changed together. The guest list here names only Jonas, who is p2 here but p5 there.
 */
function workshop(days: Days): JsonObject[] {
  return [
    event(
      'roof',
      'Mending the roof over the fours',
      days.at(5, '09:00'),
      'PT5H',
      createMeeting(freya, [[jonas, 'accepted']]),
    ),
    event('band', 'Band practice', days.at(-21, '19:00'), 'PT2H', weekly('th')),
  ]
}

/**
 * The dinner is at the same time as the one in Mira's family calendar but has its own name, so
 * these are two independent events.
 */
function garden(days: Days): JsonObject[] {
  return [
    event('choir', 'Choir', days.at(-35, '18:00'), 'PT1H30M', weekly('mo')),
    event('dinner-here', 'Mira and Jonas come to dinner', days.at(6, '18:00'), 'PT3H'),
    allDay('seeds', 'Sow the sweet peas', days.at(8), 1),
  ]
}
