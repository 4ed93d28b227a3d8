/*
 * Renders the navigation for the current section and writes each choice back to the state that the
 * section's content reads. Mail entries act on the mail store, while the calendar, people and file
 * entries act on the shared study state. Those three also call a callback after each choice, which
 * shows the current section again. The entries are mostly built from constant lists, and one
 * button component draws them as either links or toggles.
 */
import type { ReactNode } from 'react'
import { useMail } from '../../mail/use-mail.ts'
import { CheckField } from '../../ui/Field.tsx'
import { Icon, type IconName } from '../../ui/Icon.tsx'
import { useSection, useWorkspace } from '../../workspace/use-workspace.ts'
import { FAVORITES, RECENT, useOpenLocation } from './ConceptFiles.tsx'
import { matchesFilter, PEOPLE_FILTERS } from './ConceptPeople.tsx'
import { CALENDARS } from './sample-data.ts'
import { CALENDAR_VIEWS, useConceptStudy } from './study-state.tsx'

/**
 * The names are more than labels: each is passed to changeFolder and compared with the current
 * folder, so changing one also changes which folder is opened. The const assertion keeps the icon
 * names as literals that fit IconName.
 */
const CONCEPT_MAIL_FOLDERS = [
  { name: 'Inbox', icon: 'inbox' },
  { name: 'Starred', icon: 'star' },
  { name: 'Snoozed', icon: 'clock-3' },
  { name: 'Sent', icon: 'send' },
  { name: 'Drafts', icon: 'file-pen-line' },
  { name: 'Archive', icon: 'archive' },
  { name: 'Trash', icon: 'trash-2' },
] as const

const LABELS = ['Homelab', 'Family', 'Work']

/**
 * Indexed by each entry of CALENDAR_VIEWS, so a view added there needs an icon here to compile.
 */
const VIEW_ICONS = { Month: 'calendar-days', Week: 'clock-3', Day: 'clock-3', Agenda: 'rows-3' } as const

/**
 * The location is the value stored as the study's fileLocation. The same field holds a folder's id
 * when a folder is open, so these values must differ from any folder id.
 */
const FILE_LOCATIONS = [
  { location: '', name: 'All files', icon: 'files' },
  { location: RECENT, name: 'Recent', icon: 'clock-3' },
  { location: FAVORITES, name: 'Favorites', icon: 'star' },
] as const

/** The navigation of the current section. */
export function ConceptNavigation() {
  const section = useSection()
  if (section === 'mail') return <MailNavigation />
  return <ConceptContextNavigation />
}

/**
 * Takes no callback, unlike the navigation of the other sections. Its entries are buttons, and the
 * workbench closes an open navigation when a click on a button bubbles up to it.
 */
function MailNavigation() {
  const folder = useMail((mail) => mail.folder)
  const isSearching = useMail((mail) => mail.searching)
  // Without an Inbox in the list this is undefined and no count appears. An Inbox with no unread
  // mail still shows 0.
  const unread = useMail((mail) => mail.mailboxes.find(({ id }) => id === 'Inbox')?.unreadEmails)
  const changeFolder = useMail((mail) => mail.changeFolder)
  const setQuery = useMail((mail) => mail.setQuery)
  const { notify } = useWorkspace().notices
  // Labels are not folders: choosing one runs a mail search for its name. While a search is
  // active, no mailbox is marked as current.
  const search = (name: string) => {
    setQuery(name)
    notify(`Searching sample mail for ${name}.`)
  }
  return (
    <>
      <Heading>MAILBOXES</Heading>
      {CONCEPT_MAIL_FOLDERS.map(({ name, icon }) => (
        <NavigationItem
          key={name}
          icon={icon}
          name={name}
          current={!isSearching && name === folder}
          count={name === 'Inbox' ? unread : undefined}
          onOpen={() => changeFolder(name)}
        />
      ))}
      <Heading>LABELS</Heading>
      {LABELS.map((name) => (
        <NavigationItem key={name} icon="hash" name={name} onOpen={() => search(name)} />
      ))}
    </>
  )
}

function ConceptContextNavigation() {
  const section = useSection()
  const { navigation } = useWorkspace()
  // On phones, selecting an entry closes the navigation.
  const closeNavigation = () => navigation.show(section)
  // The mail section has its own branch in ConceptNavigation, so calendar and contacts are tested
  // here and files is what remains.
  if (section === 'calendar') return <CalendarNavigation onSelect={closeNavigation} />
  return section === 'contacts' ? (
    <PeopleNavigation onSelect={closeNavigation} />
  ) : (
    <FileNavigation onSelect={closeNavigation} />
  )
}

function CalendarNavigation({ onSelect }: { onSelect(): void }) {
  const { calendarView, calendars, setCalendarView, setCalendars } = useConceptStudy()
  return (
    <>
      <Heading>CALENDAR VIEWS</Heading>
      {CALENDAR_VIEWS.map((view) => (
        <NavigationItem
          key={view}
          icon={VIEW_ICONS[view]}
          name={view}
          pressed={view === calendarView}
          onOpen={() => {
            setCalendarView(view)
            onSelect()
          }}
        />
      ))}
      <Heading>MY CALENDARS</Heading>
      {CALENDARS.map((name) => (
        <CheckField
          key={name}
          label={name}
          className="study-calendar-check"
          data-calendar={name}
          checked={calendars.includes(name)}
          onChange={({ target }) => {
            // Checking a calendar appends it and unchecking filters it out, so the array follows
            // the order of selection rather than that of CALENDARS. Both cases build a new array
            // and leave the one in the state unchanged.
            setCalendars(target.checked ? [...calendars, name] : calendars.filter((one) => one !== name))
            onSelect()
          }}
        />
      ))}
      <p className="nav-note">A little room for everything on your calendar.</p>
    </>
  )
}

/**
 * The counts use the same matchesFilter test as the directory but ignore its search text. With ten
 * contacts and a search that matches two, "All contacts" still shows 10 while the directory shows
 * 2. The "Personal" address book is always shown as pressed, and choosing it resets the filter to
 * all contacts.
 */
function PeopleNavigation({ onSelect }: { onSelect(): void }) {
  const { people, peopleFilter, setPeopleFilter } = useConceptStudy()
  const selectFilter = (filter: typeof peopleFilter) => {
    setPeopleFilter(filter)
    onSelect()
  }
  return (
    <>
      <Heading>YOUR PEOPLE</Heading>
      {PEOPLE_FILTERS.map(({ id, name, icon }) => (
        <NavigationItem
          key={id}
          icon={icon}
          name={name}
          pressed={id === peopleFilter}
          count={people.filter((person) => matchesFilter(person, id)).length}
          onOpen={() => selectFilter(id)}
        />
      ))}
      <Heading>ADDRESS BOOKS</Heading>
      <NavigationItem icon="folder" name="Personal" pressed onOpen={() => selectFilter('all')} />
      <p className="nav-note">People, teams, and the conversations that connect you.</p>
    </>
  )
}

/**
 * Lists the fixed locations and then the top-level folders, which are the entries with an empty
 * parent. A folder inside another one gets no entry, so nothing is marked while it is open. The
 * storage figures are constants and don't change when files are added.
 */
function FileNavigation({ onSelect }: { onSelect(): void }) {
  const { entries, fileLocation } = useConceptStudy()
  // Changes of location go through this shared hook instead of setting fileLocation directly.
  const goTo = useOpenLocation()
  const open = (location: string) => {
    goTo(location)
    onSelect()
  }
  return (
    <>
      <Heading>YOUR LIBRARY</Heading>
      {FILE_LOCATIONS.map(({ location, name, icon }) => (
        <NavigationItem
          key={name}
          icon={icon}
          name={name}
          pressed={location === fileLocation}
          onOpen={() => open(location)}
        />
      ))}
      <Heading>FOLDERS</Heading>
      {entries
        .filter(({ folder, parent }) => folder && !parent)
        .map(({ id, name }) => (
          <NavigationItem key={id} icon="folder" name={name} pressed={id === fileLocation} onOpen={() => open(id)} />
        ))}
      <label className="study-storage">
        <span>
          Personal storage <b>2.8 GB / 15 GB</b>
        </span>
        <progress value={2.8} max={15} />
      </label>
    </>
  )
}

function Heading({ children }: { children: ReactNode }) {
  return <p className="nav-heading">{children}</p>
}

interface NavigationItemProps {
  icon: IconName
  name: string
  /** Defined for links: whether it is the current page. */
  current?: boolean
  /** Defined for toggles: whether it is active. */
  pressed?: boolean
  /**
   * Leave it undefined for no badge. Zero is a valid count and is shown.
   */
  count?: number
  onOpen(): void
}

/**
 * Callers pass either current or pressed. React leaves out an attribute that is undefined, so a
 * link has no aria-pressed, but a toggle that is off still gets aria-pressed="false" and is
 * announced as a toggle. A link that is not current has no aria-current at all.
 */
function NavigationItem({ icon, name, current, pressed, count, onOpen }: NavigationItemProps) {
  return (
    <button
      type="button"
      className={current || pressed ? 'navitem selected' : 'navitem'}
      aria-current={current ? 'page' : undefined}
      aria-pressed={pressed}
      onClick={onOpen}
    >
      <Icon name={icon} />
      <span>{name}</span>
      {count !== undefined && <b>{count}</b>}
    </button>
  )
}
