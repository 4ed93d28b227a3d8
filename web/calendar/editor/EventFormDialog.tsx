import { useEffect, useEffectEvent, useState } from 'react'
import type { EventAction, EventEditorView, EventSummary, EventTarget } from '../../../shared/calendar/calendar.ts'
import { type AttachableEvent, EventAttachmentsSection } from '../../events/attachments/EventAttachmentsSection.tsx'
import type { CalendarSlot } from '../../lib/calendar-dates.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { EntryDialog } from '../entry/EntryDialog.tsx'
import { useEntryEditor } from '../entry/use-entry-editor.ts'
import { attachFiles } from './attach-files.ts'
import { EventFields } from './EventFields.tsx'
import type { EditingPlace } from './editing-place.ts'
import { type EventForm, formOf, saveAction, targetOf } from './event-form.ts'
import { GuestNotice } from './GuestNotice.tsx'
import { useGuestNotice } from './use-guest-notice.ts'

interface EventFormDialogProps extends EditingPlace {
  /** What the form is filled with. */
  initial: EventForm
  /** Times that the event does not have yet. */
  moved?: CalendarSlot
  /** Why something went wrong before the form was there. */
  refusal?: string
  /** Both absent for a new event. */
  event?: EventSummary
  opened?: EventEditorView
}

export function EventFormDialog(props: EventFormDialogProps) {
  const {
    navigationScope = '',
    source,
    account,
    event,
    opened,
    initial,
    moved,
    refusal,
    zone,
    onClose,
    onSaved,
  } = props
  const [uid] = useState(() => `urn:uuid:${randomUuid()}`)
  const read = () => source.editor(account, event ?? { id: '', uid, recurrenceId: null }, opened?.scope ?? 'series')
  const editor = useEntryEditor<EventEditorView, EventForm, EventAction>({
    ...{ opened, initial, refusal, read },
    formOf: (stored) => formOf(stored, zone),
    changes: moved,
    uncertain: 'EVENT_UNCERTAIN',
    altered: 'EVENT_UNVERIFIED',
    failures: { load: 'Event could not load.', save: 'The event could not be saved.' },
    write: (action) => source.save(account, action),
  })
  const { view, setView, form, busy, save, remove } = editor
  const { values, initialValues } = form
  const target: EventTarget = view ? targetOf(view) : { uid, scope: 'series' }
  const notice = useGuestNotice(form, view, view?.notificationsAvailable ?? source.schedulingAvailable)
  const [files, setFiles] = useState<File[]>([])
  const [attaching, setAttaching] = useState(false)
  /** The event is there, without some of its files. */
  const [savedId, setSavedId] = useState<string>()
  const newId = savedId ?? (event ? undefined : view?.id)

  const submit = () => {
    const action = saveAction(target, values, initialValues, view?.fields)
    return save({ ...action, notifyParticipants: notice.ofChange }, async (id) => {
      const missing = await attachFiles(source, account, id, files)
      if (!missing) return onSaved(id, false)
      setSavedId(id)
      setFiles([])
      throw new Error(missing)
    })
  }
  const deleteEvent = () =>
    remove({ kind: 'delete', ...target, notifyParticipants: notice.ofEnd }, (id) => onSaved(id, true))
  /** A new file makes the event another one for the server. The form still fits it while nobody else changed anything. */
  const filesChanged = async () => {
    const next = await read().catch(() => undefined)
    if (next && JSON.stringify(next.fields) === JSON.stringify(view?.fields)) setView(next)
  }
  return (
    <EntryDialog
      editor={editor}
      thing="event"
      area="YOUR CALENDAR"
      title={titleOf(view)}
      memory={{
        scope: navigationScope,
        area: 'calendar-event-editor-scroll',
        key: event ? JSON.stringify([account, event.id, event.uid, event.recurrenceId, target.scope]) : '',
      }}
      words={{
        save: notice.ofChange ? 'Save and send invitations' : 'Save event',
        remove: 'Delete',
        removeQuestion: deleteQuestion(view),
        confirmRemoval: notice.ofEnd ? 'Delete and notify guests' : undefined,
        reloadQuestion: 'Discard your edits and reload the current event?',
      }}
      choice={notice.isOpen && <GuestNotice notice={notice} />}
      waiting={attaching}
      holdsWork={form.changed || files.length > 0}
      done={savedId !== undefined}
      onSave={submit}
      onRemove={view && deleteEvent}
      onClose={() => (newId ? onSaved(newId, false) : onClose())}
    >
      <EventFields {...props} form={form} view={view}>
        {event ? (
          <StoredFiles {...props} event={event} disabled={busy} onChange={filesChanged} onBusy={setAttaching} />
        ) : (
          <NewFiles source={source} account={account} files={files} onChange={setFiles} />
        )}
      </EventFields>
    </EntryDialog>
  )
}

function titleOf(view?: EventEditorView): string {
  if (!view) return 'New event'
  return view.scope === 'occurrence' ? 'Edit occurrence' : 'Edit event'
}

function deleteQuestion(view?: EventEditorView): string {
  if (view?.scope === 'occurrence') return 'Delete only this occurrence? The rest of the series will remain.'
  return view?.recurring ? 'Delete this entire repeating series?' : 'Delete this event?'
}

interface StoredFilesProps extends Pick<EditingPlace, 'source' | 'account'> {
  event: EventSummary
  disabled: boolean
  onChange(): Promise<void>
  onBusy(busy: boolean): void
}

interface NewFilesProps extends Pick<EditingPlace, 'source' | 'account'> {
  files: File[]
  onChange(files: File[]): void
}

/** Files for an event that is not there yet, where the mail server will take them. */
function NewFiles({ source, account, files, onChange }: NewFilesProps) {
  const [keepsFiles, setKeepsFiles] = useState(false)
  useEffect(() => {
    const load = new AbortController()
    source.keepsFiles(account, load.signal).then(setKeepsFiles, () => {})
    return () => load.abort()
  }, [source, account])
  return keepsFiles && <EventAttachmentsSection {...{ source, account }} pending={files} onPending={onChange} />
}

function StoredFiles({ source, account, event, disabled, onChange, onBusy }: StoredFilesProps) {
  const [detail, setDetail] = useState<AttachableEvent>()
  const read = useEffectEvent((signal: AbortSignal) => source.event(account, event, signal))
  useEffect(() => {
    const load = new AbortController()
    // Without them the event can be edited all the same.
    read(load.signal).then(setDetail, () => {})
    return () => load.abort()
  }, [])
  const changed = (next: AttachableEvent) => {
    setDetail(next)
    return onChange()
  }
  return (
    <EventAttachmentsSection {...{ source, account, detail, disabled, onBusy }} eventId={event.id} onChange={changed} />
  )
}
