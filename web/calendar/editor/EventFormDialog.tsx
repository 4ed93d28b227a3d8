import { useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import type {
  EventAction,
  EventActionResult,
  EventEditorView,
  EventSummary,
  EventTarget,
} from '../../../shared/calendar.ts'
import { OpenWrite, settledUnless } from '../../api/open-write.ts'
import { type AttachableEvent, EventAttachmentsSection } from '../../events/attachments/EventAttachmentsSection.tsx'
import type { CalendarSlot } from '../../lib/calendar-dates.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Form } from '../../ui/Form.tsx'
import { LeaveQuestion } from '../../ui/LeaveQuestion.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { useTask } from '../../ui/use-task.ts'
import { attachFiles } from './attach-files.ts'
import { EventFields } from './EventFields.tsx'
import type { EditingPlace } from './editing-place.ts'
import { type EventForm, formOf, saveAction, targetOf } from './event-form.ts'
import './event-editor.css'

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

const isKnown = settledUnless('EVENT_UNCERTAIN')

export function EventFormDialog(props: EventFormDialogProps) {
  const { navigationScope = '', source, account, event, opened, initial, moved, refusal, onClose, onSaved } = props
  const [view, setView] = useState(opened)
  const [uid] = useState(() => `urn:uuid:${randomUuid()}`)
  const target: EventTarget = view ? targetOf(view) : { uid, scope: 'series' }
  const form = useForm(initial, moved)
  const { busy, error, run } = useTask(refusal)
  const [attempt] = useState(() => new OpenWrite<EventAction, EventActionResult>(isKnown))
  const isOpen = attempt.request !== undefined
  const [files, setFiles] = useState<File[]>([])
  const [attaching, setAttaching] = useState(false)
  /** The event is there, without some of its files. */
  const [savedId, setSavedId] = useState<string>()
  const [deleting, setDeleting] = useState(false)
  const formId = useId()
  const body = useRef<HTMLDivElement>(null)
  const place = event ? JSON.stringify([account, event.id, event.uid, event.recurrenceId, target.scope]) : ''
  useScrollMemory(body, place && navigationScope, 'calendar-event-editor-scroll', place, { ready: !busy && !error })

  const save = () =>
    run(async () => {
      const action = saveAction(target, form.values, form.shown, view?.fields.isDraft ?? false)
      const { id } = await attempt.send(action, (request) => source.save(account, request))
      const missing = await attachFiles(source, account, id, files)
      if (!missing) return onSaved(id, false)
      setFiles([])
      setSavedId(id)
      throw new Error(missing)
    }, 'The event could not be saved.')
  const remove = async () => {
    const { notifyParticipants } = form.values
    await run(async () => {
      const { id } = await source.save(account, { kind: 'delete', ...target, notifyParticipants })
      onSaved(id, true)
    }, 'The event could not be saved.')
    setDeleting(false)
  }
  const reload = () =>
    run(async () => {
      const next = await source.editor(account, event!, target.scope)
      attempt.forget()
      setView(next)
      form.show(formOf(next))
    }, 'Event could not load.')
  const holdsWork = !savedId && (form.changed || files.length > 0)
  const close = () => {
    if (savedId) onSaved(savedId, false)
    else form.leave(onClose, { question: 'Discard unsaved changes?', discard: 'Discard edits' }, holdsWork)
  }
  const askToReload = () =>
    form.leave(reload, {
      question: 'Discard your edits and reload the current event?',
      discard: 'Discard edits',
    })

  /** A new file makes the event another one for the server. The form still fits it while nobody else changed anything. */
  const filesChanged = async () => {
    const next = await source.editor(account, event!, target.scope).catch(() => undefined)
    if (next && JSON.stringify(next.fields) === JSON.stringify(view?.fields)) setView(next)
  }
  const { values } = form
  const incomplete = !values.title.trim() || values.calendarIds.length === 0
  const footer = () => {
    if (savedId)
      return (
        <button type="button" className="primary" onClick={close}>
          Done
        </button>
      )
    if (deleting)
      return (
        <Confirmation label="Delete event" question={deleteQuestion(view)}>
          <button type="button" disabled={busy} onClick={() => setDeleting(false)}>
            Keep editing
          </button>
          <button type="button" className="danger" disabled={busy} onClick={remove}>
            Delete permanently
          </button>
        </Confirmation>
      )
    if (form.leaving) return <LeaveQuestion form={form} disabled={busy} />
    return (
      <>
        {view && (
          <button
            type="button"
            className="danger aside"
            disabled={busy || attaching || isOpen}
            onClick={() => setDeleting(true)}
          >
            Delete
          </button>
        )}
        <button type="button" disabled={busy} onClick={close}>
          Cancel
        </button>
        <button
          type="submit"
          form={formId}
          className="primary"
          aria-busy={busy}
          disabled={busy || attaching || incomplete || (view !== undefined && !form.changed)}
        >
          {busy ? 'Saving...' : values.notifyParticipants ? 'Save and send invitations' : 'Save event'}
        </button>
      </>
    )
  }
  return (
    <Dialog
      title={<EditorTitle>{titleOf(view)}</EditorTitle>}
      closeLabel="Close event editor"
      className="event-editor"
      bodyRef={body}
      busy={busy}
      holdsWork={holdsWork}
      onClose={close}
      footer={footer()}
    >
      <Form id={formId} onSubmit={save}>
        <fieldset disabled={busy || isOpen || savedId !== undefined} className="form">
          <EventFields {...props} form={form} view={view}>
            {event ? (
              <StoredFiles {...props} event={event} disabled={busy} onChange={filesChanged} onBusy={setAttaching} />
            ) : (
              <EventAttachmentsSection source={source} account={account} pending={files} onPending={setFiles} />
            )}
          </EventFields>
        </fieldset>
      </Form>
      {error && (
        <Alert
          action={
            event && (
              <button type="button" disabled={busy} onClick={askToReload}>
                Reload event
              </button>
            )
          }
        >
          {error} {isOpen && <small>These details are kept until the previous attempt is checked.</small>}
        </Alert>
      )}
    </Dialog>
  )
}

export function EditorTitle({ children }: { children: string }) {
  return (
    <>
      <small className="dialog-area">YOUR CALENDAR</small>
      {children}
    </>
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
