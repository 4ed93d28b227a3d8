/*
 * Lays out the whole study page: navigation, header, section content and the dialog for the
 * current modal request. The current section decides the titles, the header tools, the primary
 * action and the content, with mail handled by its own components and the rest by the study's. On
 * narrow screens the navigation is rendered only while a local flag is set, and several events
 * clear that flag. Buttons here don't open dialogs themselves: they set the modal request in the
 * study state, which this page then renders.
 */
import { type KeyboardEvent, type MouseEvent, useEffect, useState } from 'react'
import { ComposerHost } from '../../compose/ComposerHost.tsx'
import { MailSection } from '../../mail/MailSection.tsx'
import { MailTitle } from '../../mail/MailTitle.tsx'
import { GlobalSearch } from '../../mail/search/GlobalSearch.tsx'
import { useBackgroundClick } from '../../mail/use-background-click.ts'
import { ComposeButton } from '../../shell/ComposeButton.tsx'
import { ContextMenuHost } from '../../shell/context-menu/ContextMenuHost.tsx'
import { StatusToast } from '../../shell/StatusToast.tsx'
import { useNarrow } from '../../shell/use-narrow.ts'
import { WorkspaceSwitcher } from '../../shell/WorkspaceSwitcher.tsx'
import { Avatar } from '../../ui/Avatar.tsx'
import { CLASS } from '../../ui/class-names.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { SearchField } from '../../ui/SearchField.tsx'
import { SegmentedControl } from '../../ui/SegmentedControl.tsx'
import { useSection, useSource } from '../../workspace/use-workspace.ts'
import { ConceptCalendar } from './ConceptCalendar.tsx'
import { ConceptFiles } from './ConceptFiles.tsx'
import { ConceptModal } from './ConceptModal.tsx'
import { ConceptNavigation } from './ConceptNavigation.tsx'
import { ConceptPeople } from './ConceptPeople.tsx'
import { CALENDAR_VIEWS, type ConceptModalRequest, useConceptStudy } from './study-state.tsx'
import '../../shell/workbench-shell.css'

/**
 * Names the sections for the navigation's label and the button that opens it. The visible page
 * heading uses PAGE_TITLES instead, so calendar is "Calendar" in the first and "Schedule" in the
 * second.
 */
const CONCEPT_SECTION_TITLES = { mail: 'Mail', calendar: 'Calendar', contacts: 'Contacts', files: 'Files' }
/**
 * Mail is left out because its heading is the MailTitle component. Code has to rule out mail
 * before it uses a section as a key here.
 */
const PAGE_TITLES = { calendar: 'Schedule', contacts: 'People', files: 'Library' }

/**
 * Takes its keys from PAGE_TITLES, so a section added there needs an action here too.
 */
const NEW_ITEM_ACTIONS: Record<keyof typeof PAGE_TITLES, { label: string; kind: ConceptModalRequest['kind'] }> = {
  calendar: { label: 'New Event', kind: 'event' },
  contacts: { label: 'New Contact', kind: 'contact' },
  files: { label: 'Add File', kind: 'file' },
}

/**
 * Defined outside the component, so the hook receives the same array on each render.
 */
const BACKGROUND_CLASSES = [CLASS.mailWorkspace, CLASS.mailList, CLASS.inboxPane, CLASS.listFooter]

/** The page layout of the study with the current section. */
export function ConceptWorkbench() {
  const section = useSection()
  const { modal } = useConceptStudy()
  const isNarrow = useNarrow()
  // Matters for narrow screens: on wide ones the navigation is rendered whatever this value is.
  const [isOpen, setOpen] = useState(false)
  const backgroundHandlers = useBackgroundClick(BACKGROUND_CLASSES)
  // biome-ignore lint/correctness/useExhaustiveDependencies: closes the navigation when the section changes
  useEffect(() => setOpen(false), [section])
  const title = CONCEPT_SECTION_TITLES[section]
  // Handles Escape from anywhere inside the shell, since key events bubble up to it.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') setOpen(false)
  }
  // Looks for an enclosing button because the target is often an element inside it, such as the
  // icon or the count of an entry. Clicks on headings and empty space leave the navigation open.
  const onNavigationClick = ({ target }: MouseEvent) => {
    if (target instanceof Element && target.closest('button')) setOpen(false)
  }
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: handles keys and clicks that bubble up from the content */}
      <div
        className={isOpen ? 'workbench-shell study-workbench nav-open' : 'workbench-shell study-workbench'}
        data-program={section}
        onKeyDown={onKeyDown}
        {...backgroundHandlers}
      >
        {(!isNarrow || isOpen) && (
          <nav className="wb-nav" aria-label={`${title} navigation`}>
            <div className="wb-brand-row">
              <div role="img" aria-label="Tavro by Corvane Works" className="wb-brand">
                <strong>Tavro</strong>
                <small>by Corvane Works</small>
                <img src="./brand/tavro-mark.svg" alt="" />
              </div>
              {isNarrow && <IconButton name="x" label="Close navigation" onClick={() => setOpen(false)} />}
            </div>
            <WorkspaceSwitcher />
            <ConceptPrimaryAction placement="sidebar" />
            {/* biome-ignore lint/a11y/noStaticElementInteractions: handles clicks on the buttons inside */}
            {/* biome-ignore lint/a11y/useKeyWithClickEvents: pressing a key on a button triggers a click */}
            <div className="wb-nav-scroll" onClick={onNavigationClick}>
              <ConceptNavigation />
            </div>
            <AccountNote />
          </nav>
        )}
        {isNarrow && isOpen && (
          <button
            type="button"
            className="wb-nav-overlay"
            aria-label="Dismiss navigation"
            onClick={() => setOpen(false)}
          />
        )}
        <div className="workbench-main">
          {isNarrow && <div className="wb-mobile-apps">{!isOpen && <WorkspaceSwitcher />}</div>}
          <header className="wb-page-header">
            {isNarrow && (
              <IconButton
                name="panel-left"
                label={`Show ${title.toLowerCase()} navigation`}
                aria-expanded={isOpen}
                onClick={() => setOpen(!isOpen)}
              />
            )}
            <h1>{section === 'mail' ? <MailTitle /> : PAGE_TITLES[section]}</h1>
            <div className="wb-header-tools">
              <ConceptHeaderTools />
            </div>
            {isNarrow && !isOpen && (
              <div className="wb-header-action">
                <ConceptPrimaryAction placement="header" />
              </div>
            )}
          </header>
          <main className="wb-content">
            <MailSection />
            <ConceptSectionContent />
          </main>
        </div>
      </div>
      {modal && <ConceptModal key={`${modal.kind} ${modal.id}`} request={modal} />}
      <ComposerHost />
      <StatusToast />
      <ContextMenuHost />
    </>
  )
}

/**
 * Mail returns nothing here because MailSection, which is rendered just before this component,
 * provides its content.
 */
function ConceptSectionContent() {
  const section = useSection()
  if (section === 'mail') return null
  if (section === 'calendar') return <ConceptCalendar />
  return section === 'contacts' ? <ConceptPeople /> : <ConceptFiles />
}

/** The button that creates a new item in the current section. */
function ConceptPrimaryAction({ placement }: { placement: 'sidebar' | 'header' }) {
  const section = useSection()
  // Hooks have to run in the same order on each render, so this one comes before the early return
  // for mail even though mail doesn't use it.
  const { setModal } = useConceptStudy()
  if (section === 'mail') return <ComposeButton placement={placement} className="wb-primary" />
  // The request has no id, which makes the dialog start a new record. Mail was handled above, so
  // the section is a valid key at this point.
  const { label, kind } = NEW_ITEM_ACTIONS[section]
  return (
    <button type="button" className="hero-compose wb-primary" onClick={() => setModal({ kind })}>
      <Icon name="plus" />
      {label}
    </button>
  )
}

/**
 * Each tool edits the shared study state, which the section's content and navigation read as well.
 * Choosing a view here therefore also changes the pressed entry in the calendar's navigation.
 */
function ConceptHeaderTools() {
  const section = useSection()
  const study = useConceptStudy()
  const { calendarView, setCalendarView, peopleQuery, setPeopleQuery, fileQuery, setFileQuery } = study
  if (section === 'mail') return <GlobalSearch />
  if (section === 'contacts') return <SearchField label="Search people" value={peopleQuery} onChange={setPeopleQuery} />
  if (section === 'files') {
    return (
      <SearchField label="Search sample files" placeholder="Search files" value={fileQuery} onChange={setFileQuery} />
    )
  }
  // Reached only for the calendar, since the other three sections have returned by now. Each
  // view's name serves as both value and label.
  const options = CALENDAR_VIEWS.map((view) => ({ value: view, label: view }))
  return (
    <SegmentedControl
      label="Calendar view"
      options={options}
      value={calendarView}
      onChange={(view) => setCalendarView(view)}
    />
  )
}

/**
 * Passes the initial as the avatar's content: "sam" gives "S". An empty username gives an empty
 * initial rather than an error, because charAt returns '' when there is no character.
 */
function AccountNote() {
  const { username } = useSource()
  return (
    <p className="study-account">
      <Avatar name={username} className="self">
        {username.charAt(0).toUpperCase()}
      </Avatar>
      <strong>Personal workspace</strong>
      <small>Concept preview</small>
    </p>
  )
}
