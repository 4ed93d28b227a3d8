/*
 * Shows the contacts section: a directory that can be filtered, searched and sorted, next to the
 * details of the selected person or group. The shared study state holds the people, the id of the
 * selected one and whether the details are open, so the navigation, the header's search field and
 * the contact form all affect what appears here. Choosing a person sets both the id and the open
 * flag. The details lead on to other parts of the program: the composer, a mail conversation, a
 * calendar event and the edit dialog.
 */
import { useStore } from '../../lib/use-store.ts'
import { useMail } from '../../mail/use-mail.ts'
import { Avatar } from '../../ui/Avatar.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { readSampleTexts, writeSampleTexts } from '../../workspace/sample-texts.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { CONCEPT_SAMPLE_PEOPLE, type ConceptPerson } from './sample-data.ts'
import { useConceptStudy, withFavorite } from './study-state.tsx'

/**
 * The ids form the type that matchesFilter accepts, and the navigation builds its entries from
 * this list.
 */
export const PEOPLE_FILTERS = [
  { id: 'all', name: 'All contacts', icon: 'contact-round' },
  { id: 'favorites', name: 'Favorites', icon: 'star' },
  { id: 'groups', name: 'Groups', icon: 'messages-square' },
] as const

/**
 * Groups are people whose group property is defined, even if its list is empty. Every id other
 * than 'all' and 'favorites' reaches the group test, so another filter needs its own case here.
 */
export function matchesFilter(
  { favorite, group }: ConceptPerson,
  filter: (typeof PEOPLE_FILTERS)[number]['id'],
): boolean {
  return filter === 'all' || (filter === 'favorites' ? favorite : group !== undefined)
}

export function ConceptPeople() {
  const { people, person, personOpen } = useConceptStudy()
  // The state holds just the id, so the details are looked up again on each render and show edits
  // at once. An id without a match leaves the directory alone on the page.
  const selectedPerson = people.find(({ id }) => id === person)
  return (
    <section className={personOpen ? 'study-people person-open' : 'study-people'} aria-label="Contacts workspace">
      <Directory />
      {selectedPerson && <PersonDetail person={selectedPerson} />}
    </section>
  )
}

/**
 * Applies the filter, then the search, then the order, without storing the result. The count in
 * the header is that of the people left after both the filter and the search.
 */
function Directory() {
  const { people, person, peopleFilter, peopleQuery, peopleReverse, setPeopleReverse } = useConceptStudy()
  const showPerson = useShowPerson()
  const query = peopleQuery.toLowerCase()
  // The search ignores case and looks in the name, email and company joined by spaces, so an empty
  // query matches everyone. Sorting happens in place, which is harmless here because filter has
  // already made a new array. In reverse order the comparison is multiplied by -1, so a result of
  // 1 becomes -1.
  const visiblePeople = people
    .filter((one) => matchesFilter(one, peopleFilter))
    .filter(({ name, email, company }) => `${name} ${email} ${company}`.toLowerCase().includes(query))
    .sort((one, other) => one.name.localeCompare(other.name) * (peopleReverse ? -1 : 1))
  const order = peopleReverse ? 'Z-A' : 'A-Z'
  return (
    <div className="study-directory panel">
      <header className="study-bar">
        <h3>{PEOPLE_FILTERS.find(({ id }) => id === peopleFilter)?.name}</h3>
        <span className="count">{visiblePeople.length}</span>
      </header>
      <div className="study-bar">
        <span>Personal address book</span>
        <button
          type="button"
          className="quiet"
          aria-label="Reverse people order"
          onClick={() => setPeopleReverse(!peopleReverse)}
        >
          {order}
        </button>
      </div>
      <div className="study-rows scroller">
        <small className="study-group">{order}</small>
        {visiblePeople.map(({ id, name, company, favorite, group }) => (
          <button
            key={id}
            type="button"
            className="study-person"
            aria-pressed={id === person}
            onClick={() => showPerson(id)}
          >
            <Avatar name={name} />
            <strong>{name}</strong>
            <span>{company}</span>
            {favorite && <Icon name="star" />}
            {group && <Icon name="messages-square" />}
          </button>
        ))}
        {visiblePeople.length === 0 && <p className="note">No contacts match that search.</p>}
      </div>
    </div>
  )
}

/**
 * A group is a person with a list of member ids. That list decides whether the card shows the
 * members or the contact information.
 */
function PersonDetail({ person }: { person: ConceptPerson }) {
  const { people, setModal, setPeople, setPersonOpen } = useConceptStudy()
  const { commands } = useWorkspace()
  const compose = useStore(commands, (state) => state.compose)
  const { id, name, role, company, email, favorite, group } = person
  // The address is written to the sample texts before the compose command runs, and the spread
  // keeps the other compose texts. If no compose command is available, the call is skipped but the
  // address stays written.
  const writeEmail = () => {
    writeSampleTexts({ compose: { ...readSampleTexts().compose, to: email } })
    compose?.()
  }
  return (
    <article className="study-detail panel">
      <header className="study-bar">
        <button type="button" className="quiet study-back" onClick={() => setPersonOpen(false)}>
          <Icon name="arrow-left" />
          All people
        </button>
        <small>CONTACT DETAILS</small>
        <IconButton
          name="star"
          label={favorite ? 'Remove contact from favorites' : 'Add contact to favorites'}
          className={favorite ? 'starred' : ''}
          onClick={() => setPeople(withFavorite(people, id))}
        />
        <IconButton name="pen-line" label="Edit contact" onClick={() => setModal({ kind: 'contact', id })} />
      </header>
      <div className="study-detail-body scroller">
        <div className="study-identity">
          <Avatar name={name} />
          <small>{group ? 'YOUR TEAM' : company}</small>
          <h3>{name}</h3>
          <p>{role}</p>
          <button type="button" className="primary" onClick={writeEmail}>
            <Icon name="mail" />
            Write email
          </button>
          {group && <p>{group.length} members</p>}
        </div>
        {group ? <Members ids={group} /> : <ContactInformation person={person} />}
        <SharedHistory person={person} />
      </div>
    </article>
  )
}

/**
 * Goes through the people instead of the ids, so the rows follow the order of the state and an id
 * without a match gives no row. Choosing a member replaces the group in the details.
 */
function Members({ ids }: { ids: string[] }) {
  const { people } = useConceptStudy()
  const showPerson = useShowPerson()
  return (
    <section className="card">
      <h3>Team members</h3>
      {people
        .filter(({ id }) => ids.includes(id))
        .map(({ id, name, role }) => (
          <button key={id} type="button" className="study-person" onClick={() => showPerson(id)}>
            <Avatar name={name} />
            <strong>{name}</strong>
            <span>{role}</span>
          </button>
        ))}
    </section>
  )
}

/**
 * The form stores an input left blank as '', which is why the fallbacks use || here: ?? would let
 * the empty text through.
 */
function ContactInformation({ person: { email, phone, company } }: { person: ConceptPerson }) {
  return (
    <section className="card">
      <h3>Contact information</h3>
      <dl className="study-facts">
        <dt>Email</dt>
        <dd>{email}</dd>
        <dt>Phone</dt>
        <dd>{phone || 'No phone number'}</dd>
        <dt>Company</dt>
        <dd>{company || 'Personal contact'}</dd>
      </dl>
    </section>
  )
}

/** Recent conversations and upcoming events with a person. */
function SharedHistory({ person }: { person: ConceptPerson }) {
  // The sample content is fixed. One person gets a conversation of their own, everyone else shares
  // another, and the upcoming event is the same for all.
  const { setModal } = useConceptStudy()
  const { navigation } = useWorkspace()
  const select = useMail((mail) => mail.select)
  // Compares ids with the second sample person, so editing that contact's name doesn't change the
  // conversation shown.
  const isFrameConversation = person.id === CONCEPT_SAMPLE_PEOPLE[1]!.id
  const openConversation = () => {
    navigation.show('mail')
    // The ids '3' and '1' must stay in step with the two titles shown on the button below.
    select(isFrameConversation ? '3' : '1')
  }
  const openMeeting = () => {
    navigation.show('calendar')
    // The workbench renders the dialog outside the section content, so it stays open across the
    // switch to the calendar. The id has to match a meeting in the state, or no dialog appears.
    setModal({ kind: 'event-detail', id: 'review' })
  }
  return (
    <>
      <section className="card">
        <h3>Recent conversations</h3>
        <button type="button" className="study-line" onClick={openConversation}>
          <strong>{isFrameConversation ? 'Re: The photo frame is working' : 'Saturday at the lake'}</strong>
          <span>Open a sample conversation</span>
        </button>
      </section>
      <section className="card">
        <h3>Coming up</h3>
        <button type="button" className="study-line" onClick={openMeeting}>
          <strong>Design review</strong>
          <span>Monday, November 2 · 9:30 AM</span>
        </button>
      </section>
    </>
  )
}

/**
 * Both calls are needed: the id selects whose details are rendered, and the flag sets the class
 * that marks them as open. The back button clears just the flag, so the person stays selected.
 */
function useShowPerson(): (id: string) => void {
  const { setPerson, setPersonOpen } = useConceptStudy()
  return (id) => {
    setPerson(id)
    setPersonOpen(true)
  }
}
