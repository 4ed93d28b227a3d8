/**
 * Holds the fixed people, meetings and files that the concept study starts with, along with their
 * types. The arrays are built from top to bottom while the module loads: the people come first,
 * because the guests and some meeting texts take first names from them. Files form a tree through
 * the parent ids. The state provider uses these arrays as its initial values, and its helpers
 * return new arrays instead of changing them.
 */
export const CALENDARS = ['Work', 'Personal', 'Family'] as const

/**
 * Derived from the list, so a calendar added there is accepted here as well.
 */
export type CalendarName = (typeof CALENDARS)[number]

export interface ConceptMeeting {
  id: string
  title: string
  /**
   * Has the form that `conceptDateKey` returns, such as "2026-11-02", because the date helpers
   * append a time to it before parsing.
   */
  date: string
  /**
   * In 24-hour form with a leading zero. `conceptTime` cuts at fixed positions, so "09:30" becomes
   * "9:30 AM", but "9:30" would become "12:0 PM".
   */
  time: string
  /** In minutes. */
  duration: number
  calendar: CalendarName
  location: string
  note: string
}

export interface ConceptPerson {
  id: string
  name: string
  role: string
  company: string
  email: string
  phone: string
  favorite: boolean
  /** The ids of the members, if this is a group. */
  group?: string[]
}

export interface ConceptFileEntry {
  id: string
  name: string
  /** The id of the parent folder, or empty at the top level. */
  parent: string
  folder: boolean
  /**
   * A text for display: "248 KB" for a file, "3 items" for a folder. The number of items isn't
   * computed, so it has to be changed together with the entries.
   */
  size: string
  /**
   * Also a text for display, such as "Today" or "Oct 30", so it can't be sorted as a date.
   */
  modified: string
  favorite?: boolean
}

/** The current date in this study. */
export const TODAY = '2026-11-01'

/**
 * The order matters: the first two people become the guests, the third one gives the dinner its
 * title, and the first one is selected initially.
 */
export const CONCEPT_SAMPLE_PEOPLE: ConceptPerson[] = [
  person('ines', 'Ines Albrecht', 'Creative director', 'Northlight Studio', '555-0142', true),
  person('tomas', 'Tomas Rehn', 'Product designer', 'Northlight Studio', '555-0157', true),
  person('salome', 'Salome Brandt', 'Photographer', 'Quay Pictures', '555-0163'),
  person('arvid', 'Arvid Holm', 'Engineering lead', 'Tidewater Labs', '555-0178'),
  person('mara', 'Mara Okafor', 'Brand strategist', 'Northlight Studio', '555-0191'),
  {
    id: 'team',
    name: 'Design team',
    role: '3 members',
    company: 'Northlight Studio',
    email: 'design@northlight.example',
    phone: '',
    favorite: false,
    group: ['ines', 'tomas', 'mara'],
  },
]

/**
 * Returns everything before the first space, or the whole name if there is none.
 */
function firstName({ name }: ConceptPerson): string {
  return name.split(' ', 1)[0]!
}

/** The participants of every meeting. */
export const GUESTS = CONCEPT_SAMPLE_PEOPLE.slice(0, 2)
/**
 * With the current people, this is "Ines, Tomas & you".
 */
export const GUESTS_TEXT = `${GUESTS.map(firstName).join(', ')} & you`

/**
 * Must stay above the meetings, whose first note reads both names while the array is being
 * created.
 */
const [first, second] = GUESTS.map(firstName)

export const CONCEPT_SAMPLE_MEETINGS: ConceptMeeting[] = [
  {
    id: 'review',
    title: 'Design review',
    date: '2026-11-02',
    time: '09:30',
    duration: 60,
    calendar: 'Work',
    location: 'Studio / Video call',
    note: `Review the new Tavro directions with ${first} and ${second}. Bring thoughts on navigation and the reading experience.`,
  },
  {
    id: 'walk',
    title: 'A little time outside',
    date: '2026-11-02',
    time: '16:00',
    duration: 45,
    calendar: 'Personal',
    location: 'Riverside trail',
    note: 'Leave the screen behind for a while.',
  },
  {
    id: 'sync',
    title: 'Project sync',
    date: '2026-11-03',
    time: '11:00',
    duration: 45,
    calendar: 'Work',
    location: 'Video call',
    note: 'Progress, decisions, and what is coming next.',
  },
  {
    id: 'dinner',
    title: `Dinner with ${firstName(CONCEPT_SAMPLE_PEOPLE[2]!)}`,
    date: '2026-11-04',
    time: '18:30',
    duration: 90,
    calendar: 'Personal',
    location: 'The neighborhood spot',
    note: 'Catch up and plan the next photo walk.',
  },
  {
    id: 'family',
    title: 'Family catch-up',
    date: '2026-11-07',
    time: '15:00',
    duration: 60,
    calendar: 'Family',
    location: 'At home',
    note: 'An easy Saturday afternoon.',
  },
  {
    id: 'launch',
    title: 'Launch planning',
    date: '2026-11-12',
    time: '10:00',
    duration: 60,
    calendar: 'Work',
    location: 'Studio',
    note: 'Review the launch checklist and the final details.',
  },
]

/**
 * A parent is the id of another entry: "interviews" is in "research", which is in "projects". An
 * entry whose parent doesn't exist would belong to no folder in this list.
 */
export const CONCEPT_SAMPLE_FILES: ConceptFileEntry[] = [
  folder('projects', 'Projects', '', '3 items', 'Today', true),
  folder('personal', 'Personal', '', '2 items', 'Yesterday'),
  folder('brand', 'Brand assets', '', '2 items', 'Oct 30', true),
  file('brief', 'Tavro design brief.pdf', '', '248 KB', 'Today', true),
  file('notes', 'Meeting notes.txt', '', '12 KB', 'Today'),
  file('plan', 'Launch plan.pdf', 'projects', '182 KB', 'Today'),
  file('roadmap', 'Roadmap.csv', 'projects', '32 KB', 'Yesterday'),
  folder('research', 'Research', 'projects', '1 item', 'Oct 29'),
  file('interviews', 'Interview notes.txt', 'research', '21 KB', 'Oct 29'),
  file('trip', 'Weekend itinerary.pdf', 'personal', '96 KB', 'Yesterday'),
  file('reading', 'Reading list.txt', 'personal', '8 KB', 'Oct 28'),
  file('guidelines', 'Brand guidelines.pdf', 'brand', '2.4 MB', 'Oct 30'),
  file('palette', 'Color palette.txt', 'brand', '4 KB', 'Oct 30'),
]

function person(
  id: string,
  name: string,
  role: string,
  company: string,
  phone: string,
  favorite = false,
): ConceptPerson {
  return { id, name, role, company, email: `${id}@${company.split(' ', 1)[0]!.toLowerCase()}.example`, phone, favorite }
}

/**
 * Takes its parameters as a labeled tuple, so that `folder` and `file` share one signature and
 * differ only in the flag they set.
 */
function folder(...[id, name, parent, size, modified, favorite]: EntryValues): ConceptFileEntry {
  return { id, name, parent, folder: true, size, modified, favorite }
}

function file(...[id, name, parent, size, modified, favorite]: EntryValues): ConceptFileEntry {
  return { id, name, parent, folder: false, size, modified, favorite }
}

/**
 * Without the last value, `favorite` is undefined, which `withFavorite` treats like false: the
 * first toggle makes it true.
 */
type EntryValues = [id: string, name: string, parent: string, size: string, modified: string, favorite?: boolean]
