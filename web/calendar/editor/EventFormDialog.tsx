/*
 * Shows the form that creates an event or edits an existing one. useEntryEditor loads the view,
 * holds the form values and runs the save and delete requests, while this dialog tells it how to
 * read, how to write and which target an action addresses. Files take two paths. For a new event
 * they wait in state until the save has returned an id, and for an existing event StoredFiles
 * handles them directly, after which the dialog reads the event again to pick up its new revision.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { EventAction, EventEditorView, EventSummary, EventTarget } from '../../../shared/calendar/calendar.ts'
import { type AttachableEvent, EventAttachmentsSection } from '../../events/attachments/EventAttachmentsSection.tsx'
import type { CalendarSlot } from '../../lib/calendar-dates.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { EntryDialog } from '../entry/EntryDialog.tsx'
import { useEntryEditor } from '../entry/use-entry-editor.ts'
import { attachFiles } from './attach-files.ts'
import { EventFields } from './EventFields.tsx'
import type { EditorProps } from './editor-props.ts'
import { createSaveAction, type EventForm, toForm, toTarget } from './event-form.ts'
import { GuestNotificationField } from './GuestNotificationField.tsx'
import { useGuestNotification } from './use-guest-notification.ts'

interface EventFormDialogProps extends EditorProps {
  /** The initial values of the form. */
  initial: EventForm
  /** New times that haven't been saved yet. */
  movedTimes?: CalendarSlot
  /** An error that occurred before the dialog opened. */
  initialError?: string
  /** Both undefined for a new event. */
  event?: EventSummary
  initialView?: EventEditorView
}

export function EventFormDialog(props: EventFormDialogProps) {
  const {
    navigationScope = '',
    source,
    account,
    event,
    initialView,
    initial,
    movedTimes,
    initialError,
    zone,
    onClose,
    onSaved,
  } = props
  // The lazy initializer creates the uid once per dialog, so rendering again or repeating a save
  // still addresses the same new event. A uid made during rendering would give each attempt a
  // different identity.
  const [uid] = useState(() => `urn:uuid:${randomUuid()}`)
  // A new event has no summary to look up, so the generated uid identifies it instead. The scope
  // of the first view also applies to later reads, and without such a view the whole series is
  // read.
  const read = () =>
    source.editor(account, event ?? { id: '', uid, recurrenceId: null }, initialView?.scope ?? 'series')
  const editor = useEntryEditor<EventEditorView, EventForm, EventAction>({
    initialView,
    initialValues: initial,
    initialChanges: movedTimes,
    initialError,
    unconfirmedCode: 'EVENT_UNCERTAIN',
    alteredCode: 'EVENT_UNVERIFIED',
    errorTexts: { load: 'Event could not load.', save: 'The event could not be saved.' },
    toForm: (view) => toForm(view, zone),
    read,
    write: (action) => source.save(account, action),
  })
  const { view, setView, form, busy, save, remove } = editor
  const { values, initialValues } = form
  // Until there is a view, actions address the generated uid as a whole series. After that the
  // target comes from the view, so replacing the view in updateRevision also changes what the next
  // save or deletion refers to.
  const target: EventTarget = view ? toTarget(view) : { uid, scope: 'series' }
  // The view's own answer wins even if it is false. The general setting of the source only counts
  // while there is no view or the view leaves the answer undefined.
  const guestNotification = useGuestNotification(form, view, view?.notificationsAvailable ?? source.schedulingAvailable)
  const [files, setFiles] = useState<File[]>([])
  const [isAttaching, setIsAttaching] = useState(false)
  /** Set if the event was saved but some of its files couldn't be attached. */
  const [savedId, setSavedId] = useState<string>()
  // Set if the dialog was opened for a new event that exists by now, either because attaching its
  // files failed after the save or because a view of it has been read. Closing the dialog then
  // calls onSaved instead of onClose, so the caller learns of the event.
  const newId = savedId ?? (event ? undefined : view?.id)

  const submit = () => {
    const action = createSaveAction(target, values, initialValues, view?.fields)
    // The callback gets the id of the saved event, which the waiting files need. That's why
    // attaching can't start before or alongside the save.
    return save({ ...action, notifyParticipants: guestNotification.notifiesOnSave }, async (id) => {
      const attachmentError = await attachFiles(source, account, id, files)
      // The second argument tells the caller whether the event was deleted. It's false here and
      // true in deleteEvent.
      if (!attachmentError) return onSaved(id, false)
      // At this point the event is stored and only the attaching has failed. The id marks the
      // dialog as finished, and the emptied list no longer counts as unsaved work. The error is
      // thrown last so that both updates are made before the callback fails.
      setSavedId(id)
      setFiles([])
      throw new Error(attachmentError)
    })
  }
  const deleteEvent = () =>
    remove({ kind: 'delete', ...target, notifyParticipants: guestNotification.notifiesOnDelete }, (id) =>
      onSaved(id, true),
    )
  /** Attaching a file changes the event's revision. The form can still be saved if nothing else has changed. */
  const updateRevision = async () => {
    // A failed read is treated like a changed event: the old view stays and nothing is thrown. The
    // fields are compared as JSON text, and the new view is only taken over if they are equal. If
    // the title was changed elsewhere in the meantime, for example, the form keeps its old view
    // instead of adopting a revision whose contents the user hasn't seen.
    const current = await read().catch(() => undefined)
    if (current && JSON.stringify(current.fields) === JSON.stringify(view?.fields)) setView(current)
  }
  return (
    <EntryDialog
      editor={editor}
      entryName="event"
      area="YOUR CALENDAR"
      title={titleOf(view)}
      scrollMemory={{
        scope: navigationScope,
        area: 'calendar-event-editor-scroll',
        key: event ? JSON.stringify([account, event.id, event.uid, event.recurrenceId, target.scope]) : '',
      }}
      labels={{
        save: guestNotification.notifiesOnSave ? 'Save and send invitations' : 'Save event',
        remove: 'Delete',
        removalQuestion: deleteQuestion(view),
        removalLabel: guestNotification.notifiesOnDelete ? 'Delete and notify guests' : undefined,
        reloadPrompt: 'Discard your edits and reload the current event?',
      }}
      options={guestNotification.isRelevant && <GuestNotificationField notification={guestNotification} />}
      isWaiting={isAttaching}
      hasUnsavedWork={form.changed || files.length > 0}
      isFinished={savedId !== undefined}
      onSave={submit}
      onRemove={view && deleteEvent}
      onClose={() => (newId ? onSaved(newId, false) : onClose())}
    >
      <EventFields {...props} form={form} view={view}>
        {event ? (
          <StoredFiles {...props} event={event} disabled={busy} onChange={updateRevision} onBusy={setIsAttaching} />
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

/**
 * The scope is checked before the recurrence, so an occurrence of a series gets the narrower
 * question and not the one about deleting the entire series.
 */
function deleteQuestion(view?: EventEditorView): string {
  if (view?.scope === 'occurrence') return 'Delete only this occurrence? The rest of the series will remain.'
  return view?.recurring ? 'Delete this entire repeating series?' : 'Delete this event?'
}

interface StoredFilesProps extends Pick<EditorProps, 'source' | 'account'> {
  event: EventSummary
  disabled: boolean
  /**
   * The promise settles once the dialog has read the event again, so a caller can wait for the new
   * revision.
   */
  onChange(): Promise<void>
  onBusy(busy: boolean): void
}

interface NewFilesProps extends Pick<EditorProps, 'source' | 'account'> {
  files: File[]
  onChange(files: File[]): void
}

/** Selects files for a new event, if the mail server can store them. */
function NewFiles({ source, account, files, onChange }: NewFilesProps) {
  // False until the source has confirmed it, so the section doesn't appear and then vanish on
  // servers that can't store files.
  const [keepsFiles, setKeepsFiles] = useState(false)
  useEffect(() => {
    const controller = new AbortController()
    // The empty handler leaves the section hidden if the check fails, and it prevents an unhandled
    // rejection. A new event can still be saved without files.
    source.keepsFiles(account, controller.signal).then(setKeepsFiles, () => {})
    return () => controller.abort()
  }, [source, account])
  return keepsFiles && <EventAttachmentsSection {...{ source, account }} pending={files} onPending={onChange} />
}

function StoredFiles({ source, account, event, disabled, onChange, onBusy }: StoredFilesProps) {
  const [detail, setDetail] = useState<AttachableEvent>()
  // As an effect event, this uses the latest props without being a dependency of the effect below.
  // A new event object from the parent therefore doesn't load the attachments again.
  const read = useEffectEvent((signal: AbortSignal) => source.event(account, event, signal))
  useEffect(() => {
    const controller = new AbortController()
    // The event can be edited even if its attachments didn't load.
    read(controller.signal).then(setDetail, () => {})
    return () => controller.abort()
  }, [])
  // Shows the new attachments first and then has the dialog update its revision. The promise is
  // passed on so that the section can wait for it.
  const updateDetail = (next: AttachableEvent) => {
    setDetail(next)
    return onChange()
  }
  return (
    <EventAttachmentsSection
      source={source}
      account={account}
      eventId={event.id}
      detail={detail}
      disabled={disabled}
      onChange={updateDetail}
      onBusy={onBusy}
    />
  )
}
