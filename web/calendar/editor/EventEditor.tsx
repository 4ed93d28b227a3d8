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
import type { EditingPlace } from './editing-place.ts'
import { formOf, newEvent, shownTimes } from './event-form.ts'
import { MovingBox } from './MovingBox.tsx'
import { openMovedEvent } from './open-event.ts'

interface EventEditorProps extends EditingPlace {
  /** Absent for a new event. */
  event?: EventSummary
  /** It was dragged in a grid. */
  timeChange?: EventMoveDraft
  /** For a new event: when, what, and the calendar that is shown. */
  date: string
  initialMinutes?: number
  initialDuration?: number
  initialTitle?: string
  initialCalendar: string
}

/** Creates, changes and deletes one event, or one date of a series. */
export function EventEditor(props: EventEditorProps) {
  const { event, onClose } = props
  const [scope, setScope] = useState(() => impliedScope(event))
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

type Opened = Awaited<ReturnType<typeof openMovedEvent>>

function StoredEvent(props: EventEditorProps & { event: EventSummary; scope: EventScope }) {
  const { source, account, event, scope, timeChange, zone, onClose, onSaved } = props
  const { data, error, run, retry } = useLatestRequest<Opened>('Event could not load.')
  // A source that was made anew leads to the same event: what is typed stays.
  const open = useEffectEvent(async (signal: AbortSignal): Promise<Opened> => {
    if (!timeChange) return { view: await source.editor(account, event, scope, signal) }
    const opened = await openMovedEvent(source, account, scope, timeChange)
    if (opened.saved && !signal.aborted) onSaved(opened.view.id, false)
    return opened
  })
  useEffect(() => {
    run((signal) => open(signal))
  }, [run])

  if (data && !data.saved) {
    const { view, moved, error: refusal } = data
    return (
      <EventFormDialog
        {...props}
        opened={view}
        initial={formOf(view, zone)}
        moved={moved && shownTimes(view, zone, moved)}
        refusal={refusal}
      />
    )
  }
  if (timeChange && !event.recurring && !error) return <MovingBox />
  return (
    <Dialog area="YOUR CALENDAR" title="Edit event" closeLabel="Close event editor" onClose={onClose}>
      {error ? <Alert onRetry={retry}>{error}</Alert> : <StatusLine busy>Loading event...</StatusLine>}
    </Dialog>
  )
}
