/*
 * Turns the study's current modal request into a dialog, and turns a submitted form into updates
 * of the shared study state. A request's kind and id pick an existing meeting or person, if there
 * is one, and lead to a read-only meeting view or to one form that serves four kinds of record.
 * Submitting passes the trimmed fields to the save function for that kind, which stores the record
 * and then moves the section's selection and filters to it. The dialogs close by setting the modal
 * state to null, so that state alone decides what is open.
 */
import { type ReactNode, useId, useState } from 'react'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { FAVORITES, RECENT } from './ConceptFiles.tsx'
import { conceptLongDate, conceptTime, newSampleId } from './formats.ts'
import { GuestList } from './GuestList.tsx'
import { CALENDARS, type CalendarName, type ConceptMeeting, type ConceptPerson } from './sample-data.ts'
import { type ConceptModalRequest, type ConceptStudyState, useConceptStudy, withRecord } from './study-state.tsx'

/**
 * One shape covers all four kinds. The form shows the inputs that belong to its kind, while the
 * others keep their initial values and are ignored by that kind's save function.
 */
interface FormFields {
  name: string
  date: string
  time: string
  calendar: CalendarName
  email: string
  phone: string
  company: string
}

/**
 * The kinds that have a form. The records keyed by this type must list each of them, so a new kind
 * of request fails to compile until it has labels and a save function.
 */
type RecordKind = Exclude<ConceptModalRequest['kind'], 'event-detail'>

const NAME_LABELS: Record<RecordKind, string> = {
  contact: 'Full name',
  folder: 'Folder name',
  file: 'File name',
  event: 'Event title',
}

const SUBMIT_LABELS: Record<RecordKind, string> = {
  file: 'Add file',
  folder: 'Create folder',
  event: 'Save',
  contact: 'Save',
}

/** The study's dialog: either the details of a meeting or a form for editing a record. */
export function ConceptModal({ request: { kind, id } }: { request: ConceptModalRequest }) {
  const { meetings, people } = useConceptStudy()
  // The prefix test matches both 'event' and 'event-detail', because the form and the details view
  // each need the stored meeting.
  const meeting = kind.startsWith('event') ? meetings.find((one) => one.id === id) : undefined
  const person = kind === 'contact' ? people.find((one) => one.id === id) : undefined
  // A missing meeting or person is fine here: the form then starts from its defaults. The check
  // also narrows the kind to one that has a form.
  if (kind !== 'event-detail') return <RecordForm kind={kind} id={id} meeting={meeting} person={person} />
  // An id that matches no meeting renders nothing, although the modal request stays set.
  return meeting && <MeetingDetails meeting={meeting} />
}

function StudyDialog({ title, footer, children }: { title: string; footer: ReactNode; children: ReactNode }) {
  const { setModal } = useConceptStudy()
  return (
    <Dialog title={title} closeLabel="Close preview dialog" onClose={() => setModal(null)} footer={footer}>
      {children}
    </Dialog>
  )
}

/**
 * Editing replaces the modal request with one of kind 'event' for the same id, so the form takes
 * the place of this dialog rather than opening on top of it.
 */
function MeetingDetails({ meeting }: { meeting: ConceptMeeting }) {
  const { setModal } = useConceptStudy()
  const { id, title, date, time, duration, calendar, location, note } = meeting
  const footer = (
    <>
      <button type="button" onClick={() => setModal({ kind: 'event', id })}>
        Edit event
      </button>
      <button type="button" className="primary" onClick={() => setModal(null)}>
        Done
      </button>
    </>
  )
  return (
    <StudyDialog title="Event details" footer={footer}>
      <div className="study-meeting-details">
        <small>{calendar.toUpperCase()} CALENDAR</small>
        <h3>{title}</h3>
        <p>
          {conceptLongDate(date)} · {conceptTime(time)}
        </p>
        <p>
          {duration} minutes · {location}
        </p>
        <p>{note}</p>
        <GuestList />
      </div>
    </StudyDialog>
  )
}

interface RecordFormProps {
  kind: RecordKind
  id?: string
  meeting?: ConceptMeeting
  person?: ConceptPerson
}

function RecordForm({ kind, id, meeting, person }: RecordFormProps) {
  const study = useConceptStudy()
  // The submit button is in the dialog's footer, apart from the form element, so it needs this id
  // in its form attribute to submit the form.
  const formId = useId()
  // These initial values are read once, when the form mounts. Later changes to the meeting or
  // person don't reach the inputs. A new event starts on the study's selected day at 10:00 in the
  // Work calendar.
  const [fields, setFields] = useState<FormFields>({
    name: meeting?.title ?? person?.name ?? '',
    date: meeting?.date ?? study.day,
    time: meeting?.time ?? '10:00',
    calendar: meeting?.calendar ?? 'Work',
    email: person?.email ?? '',
    phone: person?.phone ?? '',
    company: person?.company ?? '',
  })
  // Builds the value and change handler that make an input controlled. Each change copies the
  // fields of the current render and replaces one key, so the keys must match those of FormFields.
  const field = (name: keyof FormFields) => ({
    value: fields[name],
    onChange: ({ target }: { target: { value: string } }) => setFields({ ...fields, [name]: target.value }),
  })
  const save = () => {
    const name = fields.name.trim()
    // The required attribute accepts a name made of spaces, but trimming leaves it empty.
    // Returning here keeps the dialog open and stores nothing.
    if (!name) return
    // An existing id is kept, so the record can be matched to the one being edited. Without an id,
    // the record gets a new one.
    SAVE_FUNCTIONS[kind](study, { ...fields, name }, id ?? newSampleId(), person)
    study.setModal(null)
  }
  const footer = (
    <>
      <button type="button" onClick={() => study.setModal(null)}>
        Cancel
      </button>
      <button type="submit" form={formId} className="primary">
        {SUBMIT_LABELS[kind]}
      </button>
    </>
  )
  return (
    <StudyDialog title={dialogTitle(kind, id)} footer={footer}>
      <Form id={formId} onSubmit={save}>
        <Field label={NAME_LABELS[kind]}>
          <input
            data-autofocus
            type="text"
            required
            maxLength={120}
            placeholder={kind === 'file' ? 'Project notes.txt' : undefined}
            {...field('name')}
          />
        </Field>
        {kind === 'event' && (
          <>
            <div className="field-pair">
              <Field label="Date">
                <input type="date" required {...field('date')} />
              </Field>
              <Field label="Time">
                <input type="time" required {...field('time')} />
              </Field>
            </div>
            <Field label="Calendar">
              <select {...field('calendar')}>
                {CALENDARS.map((name) => (
                  <option key={name}>{name}</option>
                ))}
              </select>
            </Field>
          </>
        )}
        {kind === 'contact' && (
          <>
            <Field label="Email">
              <input type="email" {...field('email')} />
            </Field>
            <Field label="Phone">
              <input type="tel" {...field('phone')} />
            </Field>
            <Field label="Company">
              <input type="text" {...field('company')} />
            </Field>
          </>
        )}
        {kind === 'file' && <p className="note">Adds a sample document to this preview library.</p>}
      </Form>
    </StudyDialog>
  )
}

/**
 * Only events and contacts use the id: 'event' with an id gives "Edit event", and without one "New
 * event".
 */
function dialogTitle(kind: RecordKind, id?: string): string {
  if (kind === 'folder') return 'New folder'
  if (kind === 'file') return 'Add sample file'
  return `${id ? 'Edit' : 'New'} ${kind}`
}

type SaveFunction = (study: ConceptStudyState, fields: FormFields, id: string, person?: ConceptPerson) => void

const SAVE_FUNCTIONS: Record<RecordKind, SaveFunction> = {
  event(study, { name, date, time, calendar }, id) {
    const defaults = { duration: 60, location: 'Personal calendar', note: 'Added in this concept preview.' }
    study.setMeetings((meetings) => withRecord(meetings, { id, title: name, date, time, calendar, ...defaults }))
    // Showing the day of the meeting in the day view brings it on screen, even if its date was
    // changed in the form.
    study.setDay(date)
    study.setCalendarView('Day')
    // Selects the meeting's calendar if it was switched off. With nothing selected, saving to Work
    // gives ['Work']; if Work is already selected, the same array is returned and no duplicate is
    // added.
    study.setCalendars((selected) => (selected.includes(calendar) ? selected : [...selected, calendar]))
  },
  contact(study, { name, email, phone, company }, id, person) {
    const role = company ? `Your contact at ${company}` : 'Personal contact'
    // The order of the spread matters: a new contact starts as no favorite, an existing person
    // overrides that and keeps properties the form lacks, such as the group, and the form's values
    // come last.
    const record = { favorite: false, ...person, id, name, email, phone, company, role }
    study.setPeople((people) => withRecord(people, record))
    study.setPerson(id)
    study.setPersonOpen(true)
    // A filter or query that excludes the saved contact would hide it in the directory, so both
    // are reset.
    study.setPeopleFilter('all')
    study.setPeopleQuery('')
  },
  folder: (study, { name }, id) => addEntry(study, { id, name, folder: true, size: '0 items' }),
  file(study, { name }, id) {
    addEntry(study, { id, name, folder: false, size: '24 KB' })
    // Selects the new file once its entry has been added. A new folder is added without changing
    // the selected file.
    study.setFile(id)
  },
}

function addEntry(study: ConceptStudyState, entry: { id: string; name: string; folder: boolean; size: string }): void {
  const { fileLocation } = study
  // Recent and Favorites are views, not folders that can hold an entry. An entry added there gets
  // the parent '', which is the location of "All files"; inside a folder, the parent is that
  // folder's id.
  const parent = [RECENT, FAVORITES].includes(fileLocation) ? '' : fileLocation
  study.setEntries((entries) => [...entries, { ...entry, parent, modified: 'Just now' }])
  // Leaves Recent or Favorites for the place where the entry was stored. Inside a folder the
  // location stays the same.
  study.setFileLocation(parent)
  study.setFileQuery('')
}
