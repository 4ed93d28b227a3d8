/*
 * Asks which part of an event to forward and passes the chosen scope to its parent, which exports
 * the file and opens the composer. The panel sends nothing itself: `busy` and `error` come back
 * from the parent as props, and a failed attempt can be repeated with the same button.
 */
import { useEffect, useRef, useState } from 'react'
import type { EventScope, EventSummary } from '../../shared/calendar/calendar.ts'
import { Alert } from '../ui/Alert.tsx'
import { Field } from '../ui/Field.tsx'
import { Icon } from '../ui/Icon.tsx'
import './forward-panel.css'

interface ForwardPanelProps {
  event: EventSummary
  /** The start time, ready to be displayed. */
  start: string
  /**
   * Locks both buttons and the selection while the file is prepared, so the scope can't change
   * under a running export.
   */
  busy: boolean
  error: string
  onCancel(): void
  onForward(scope: EventScope): void
}

/** Lets the user select an occurrence or the whole series before the composer opens. */
export function ForwardPanel({ event, start, busy, error, onCancel, onForward }: ForwardPanelProps) {
  // Only the initial value. An opened occurrence starts with just itself. An event that doesn't
  // repeat has no selection and is forwarded with the scope "series".
  const [scope, setScope] = useState<EventScope>(event.recurrenceId ? 'occurrence' : 'series')
  const forward = useRef<HTMLButtonElement>(null)
  // Focuses the main button once when the panel appears, so keyboard users can continue right
  // away.
  useEffect(() => forward.current?.focus(), [])
  return (
    <section className="card event-forward" aria-label="Forward appointment">
      <header>
        <h3>Forward appointment</h3>
        <small>Share a calendar file by email</small>
      </header>
      <p className="event-forward-file">
        <span>
          <strong dir="auto">{event.title}</strong>
          <small>{start}</small>
        </span>
        <b>ICS</b>
      </p>
      {event.recurring && (
        <Field label="Include">
          <select value={scope} disabled={busy} onChange={({ target }) => setScope(target.value as EventScope)}>
            <option value="series">Whole series</option>
            {event.recurrenceId && <option value="occurrence">This occurrence</option>}
          </select>
        </Field>
      )}
      <p>Choose recipients and review the email draft before sending.</p>
      {error && <Alert>{error}</Alert>}
      <footer>
        <button type="button" className="button" disabled={busy} onClick={onCancel}>
          Cancel
        </button>
        <button
          ref={forward}
          type="button"
          className="primary"
          aria-busy={busy}
          disabled={busy}
          onClick={() => onForward(scope)}
        >
          <Icon name="mail" />
          {busy ? 'Preparing...' : 'Continue to draft'}
        </button>
      </footer>
    </section>
  )
}
