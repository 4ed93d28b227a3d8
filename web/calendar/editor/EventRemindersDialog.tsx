/*
 * Lets the user replace the reminders of an event, either for one occurrence or for a wider scope.
 * The scope is settled first, because the reminders are read and saved for exactly that scope. The
 * form starts with "keep", which can't be saved, so a request is sent only after a real choice.
 * Loading and saving have separate states, which are merged into one busy flag and one error for
 * the dialog.
 */
import { useEffect, useEffectEvent, useId, useState } from 'react'
import type { EventScope, EventSummary, ReminderChoice, ReminderView } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { impliedScope, ScopeQuestion } from '../../events/ScopeQuestion.tsx'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { Form } from '../../ui/Form.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'
import { ReminderPicker } from './ReminderPicker.tsx'

interface EventRemindersDialogProps {
  source: CalendarSource
  account: string
  event: EventSummary
  onClose(): void
  onSaved(): void
}

const DIALOG_TITLE = { area: 'YOUR CALENDAR', title: 'Event reminders' }

/** Changes only the user's own reminders of an event. */
export function EventRemindersDialog(props: EventRemindersDialogProps) {
  // If the event doesn't imply a scope, this stays empty and the question is shown until the user
  // answers it. ScopedReminders mounts only afterwards, so nothing is loaded for an undecided
  // scope.
  const [scope, setScope] = useState(() => impliedScope(props.event))
  if (scope) return <ScopedReminders {...props} scope={scope} />
  return (
    <Dialog {...DIALOG_TITLE} closeLabel="Close reminders" onClose={props.onClose}>
      <ScopeQuestion question="Change reminders for which events?" onChoose={setScope} onCancel={props.onClose} />
    </Dialog>
  )
}

/**
 * Used both as the starting value and as the one that a reload returns to. It means that nothing
 * has been chosen yet.
 */
const UNCHANGED: { reminder: ReminderChoice } = { reminder: { mode: 'keep' } }

function ScopedReminders(props: EventRemindersDialogProps & { scope: EventScope }) {
  const { source, account, event, scope, onClose, onSaved } = props
  const request = useLatestRequest<ReminderView>('Reminders could not load.')
  const { data: view, run: read } = request
  const form = useForm(UNCHANGED)
  const { busy: saving, error: saveError, run, setError } = useTask()
  const formId = useId()
  // Reads the latest props without making them dependencies of the effect, so a parent that
  // renders again with a new event object doesn't cause another request.
  const loadReminders = useEffectEvent((signal: AbortSignal) => source.reminders(account, event, scope, signal))
  useEffect(() => {
    read((signal) => loadReminders(signal))
  }, [read])

  const busy = saving || request.busy
  const error = saveError || request.error
  const { reminder } = form.values
  // A time before the start also needs whole minutes. With "before", 15 is ready, but 2.5 or the
  // NaN of an empty number field isn't. "default" and "none" are ready as soon as they are
  // selected.
  const isReady = reminder.mode !== 'keep' && (reminder.mode !== 'before' || Number.isInteger(reminder.minutes))

  const save = async () => {
    // Ensures that there is a loaded view to take the revision from, and that "keep" or incomplete
    // minutes are never sent.
    if (!view || !isReady) return
    const { id, selectionId, uid, revision, recurrenceId } = view
    // The ids, the revision and the scope are taken from the loaded view and not from the props,
    // so the request refers to the state that the user has seen.
    const action = { id, selectionId, uid, revision, scope: view.scope, recurrenceId, reminder }
    // Without a truthy result onSaved isn't called, so the dialog stays open and the user's choice
    // is kept for another attempt.
    const isSaved = await run(() => source.saveReminders(account, action), 'Reminders could not be saved.')
    if (isSaved) onSaved()
  }
  // The save error has its own state, so it is cleared separately from the request. Resetting the
  // form returns to "keep", and the picker uses the form's reset count as its key, so it also
  // forgets that a custom time was selected.
  const reload = () => {
    setError('')
    form.reset(UNCHANGED)
    request.retry()
  }
  const question = 'Discard your unsaved reminder choice?'
  // Leaving goes through the form, which can hold the action back as a pending leave. The footer
  // then shows the confirmation instead of its buttons. Reloading takes the same route, because it
  // discards the choice too.
  const close = () => form.leave(onClose, { question, discard: 'Discard and close' })
  return (
    <Dialog
      {...DIALOG_TITLE}
      closeLabel="Close reminders"
      busy={busy}
      hasUnsavedWork={form.changed}
      onClose={close}
      footer={
        form.pendingLeave ? (
          <DiscardConfirmation form={form} disabled={busy} />
        ) : (
          <>
            <button type="button" disabled={busy} onClick={close}>
              Cancel
            </button>
            {view && (
              <button type="submit" form={formId} className="primary" aria-busy={saving} disabled={busy || !isReady}>
                {saving ? 'Saving...' : 'Save reminders'}
              </button>
            )}
          </>
        )
      }
    >
      {!view && !error && <StatusLine busy>Loading reminders...</StatusLine>}
      {view && (
        <Form id={formId} onSubmit={save}>
          <h3 dir="auto">{view.title}</h3>
          <p className="note">{scopeHint(view, event)}</p>
          {!view.canOverride && (
            <p className="note">
              This series uses calendar defaults. Change reminders for the entire series before customizing an
              occurrence.
            </p>
          )}
          <fieldset disabled={busy || !view.canOverride}>
            <ReminderPicker
              key={form.resetCount}
              {...{ source, account }}
              value={reminder}
              current={view.reminderSummary}
              defaultsAvailable={view.defaultsAvailable}
              onChange={(choice) => form.change({ reminder: choice })}
            />
          </fieldset>
        </Form>
      )}
      {error && (
        <Alert
          retryLabel={view && 'Reload reminders'}
          disabled={busy}
          onRetry={() => form.leave(reload, { question, discard: 'Discard and reload' })}
        >
          {error}
        </Alert>
      )}
    </Dialog>
  )
}

/**
 * Every scope other than a single occurrence is told apart by the event itself: a recurring one
 * gets the hint about series defaults, a single one the hint about its participants.
 */
function scopeHint({ scope }: ReminderView, { recurring }: EventSummary): string {
  if (scope === 'occurrence') return 'Only this occurrence.'
  return recurring
    ? 'The series defaults. Existing occurrence-specific reminders stay as saved.'
    : 'Only your reminders change. The event and its participants stay as saved.'
}
