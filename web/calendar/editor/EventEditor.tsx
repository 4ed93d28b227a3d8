/*
 * Decides what must happen before the event form can open. A new event gets its initial values at
 * once. A stored event first needs a scope, which is either implied by the event or chosen by the
 * user, and is then loaded. If it was moved or resized in the time grid, the move is tried first,
 * and the form opens only if that did not save the event.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { EventScope, EventSummary } from '../../../shared/calendar/calendar.ts'
import { defaultCalendarId, hasOwnReminders } from '../../events/calendar-rights.ts'
import { impliedScope, ScopeQuestion } from '../../events/ScopeQuestion.tsx'
import { defaultSlot } from '../../lib/calendar-dates.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import type { EventMoveDraft } from '../event-move.ts'
import { EventFormDialog } from './EventFormDialog.tsx'
import type { EditorProps } from './editor-props.ts'
import { displayTimes, newEvent, toForm } from './event-form.ts'
import { MoveProgress } from './MoveProgress.tsx'
import { openMovedEvent } from './open-moved-event.ts'

interface EventEditorProps extends EditorProps {
  /** Undefined for a new event. */
  event?: EventSummary
  /** Set if the event was moved or resized in the time grid. */
  timeChange?: EventMoveDraft
  /** Initial values for a new event. */
  date: string
  initialMinutes?: number
  initialDuration?: number
  initialTitle?: string
  initialCalendar: string
}

/** Creates, changes and deletes an event or an occurrence of it. */
export function EventEditor(props: EventEditorProps) {
  const { event, onClose } = props
  // Empty if the user has to choose. `setScope` then fills it, and the next render goes on to the
  // stored event.
  const [scope, setScope] = useState(() => impliedScope(event))
  // Comes before the scope check, because a new event has no scope to ask about.
  if (!event) return <NewEvent {...props} />
  if (scope) return <StoredEvent {...props} event={event} scope={scope} />
  return (
    <Dialog area="YOUR CALENDAR" title="Edit event" closeLabel="Close event editor" onClose={onClose}>
      <ScopeQuestion
        question="This is a repeating event. What would you like to change?"
        onChoose={setScope}
        onCancel={onClose}
      />
    </Dialog>
  )
}

function NewEvent(props: EventEditorProps) {
  const { source, account, calendars, zone, date, initialMinutes, initialDuration, initialTitle, initialCalendar } =
    props
  // Computed once on mount, so later renders with other props don't replace the values the form
  // started with.
  const [initial] = useState(() =>
    newEvent(defaultSlot(date, initialMinutes, initialDuration), {
      title: initialTitle,
      zone,
      calendarId: defaultCalendarId(calendars, initialCalendar),
      hasDefaults: hasOwnReminders(source, account),
    }),
  )
  return <EventFormDialog {...props} initial={initial} />
}

/**
 * A plain load fills in only `view`. The other fields come from a move.
 */
type OpenedEvent = Awaited<ReturnType<typeof openMovedEvent>>

function StoredEvent(props: EventEditorProps & { event: EventSummary; scope: EventScope }) {
  const { source, account, event, scope, timeChange, zone, onClose, onSaved } = props
  const { data: openedEvent, error, run, retry } = useLatestRequest<OpenedEvent>('Event could not load.')
  // An effect event, so that a new `source` object doesn't reload the event and discard the user's changes.
  const open = useEffectEvent(async (signal: AbortSignal): Promise<OpenedEvent> => {
    if (!timeChange) return { view: await source.editor(account, event, scope, signal) }
    // This call gets no signal, so an abort doesn't stop the move. It only keeps `onSaved` below
    // from being called.
    const moveResult = await openMovedEvent(source, account, scope, timeChange)
    if (moveResult.isSaved && !signal.aborted) onSaved(moveResult.view.id, false)
    return moveResult
  })
  useEffect(() => {
    run((signal) => open(signal))
  }, [run])

  // After a plain load, `isSaved` is undefined, so the form opens. After a saved move there is
  // nothing to edit, and the progress display below stays until the parent reacts to `onSaved`.
  if (openedEvent && !openedEvent.isSaved) {
    const { view, movedTimes, error: initialError } = openedEvent
    return (
      <EventFormDialog
        {...props}
        initialView={view}
        initial={toForm(view, zone)}
        movedTimes={movedTimes && displayTimes(view, zone, movedTimes)}
        initialError={initialError}
      />
    )
  }
  // Used only for a moved event that doesn't repeat. For a repeating event, the dialog stays in
  // place after the scope question, and an error needs the dialog for its retry button.
  if (timeChange && !event.recurring && !error) return <MoveProgress />
  return (
    <Dialog area="YOUR CALENDAR" title="Edit event" closeLabel="Close event editor" onClose={onClose}>
      {error ? <Alert onRetry={retry}>{error}</Alert> : <StatusLine busy>Loading event...</StatusLine>}
    </Dialog>
  )
}
