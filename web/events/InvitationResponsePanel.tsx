/*
 * Loads the invitation behind an event for the chosen scope and sends the answer of one
 * participant. Each response carries the identifiers and the revision of the loaded invitation, so
 * the invitation is loaded again after every successful response and whenever `version` changes.
 * Reading and sending are separate tasks with their own errors; either error disables the response
 * buttons. The confirmation text remembers the status it was made for and disappears when the
 * loaded status no longer matches.
 */
import { useEffect, useId, useRef, useState } from 'react'
import type { EventScope, EventSummary } from '../../shared/calendar/calendar.ts'
import type { InvitationParticipant, InvitationStatus, InvitationView } from '../../shared/calendar/calendar-mail.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { emailOf } from '../lib/calendar-address.ts'
import { Alert } from '../ui/Alert.tsx'
import { Field } from '../ui/Field.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useLatestRequest } from '../ui/use-latest-request.ts'
import { useRestoreFocus } from '../ui/use-restore-focus.ts'
import { useAwaitedTask } from '../ui/use-task.ts'
import { notifyCalendarChanged } from './calendar-changed.ts'
import { RESPONSE_LABELS, responseOutcome } from './response-labels.ts'
import './invitation-response-panel.css'

interface InvitationResponsePanelProps {
  source: CalendarSource
  account: string
  event: EventSummary
  /** Whether to show all buttons alike, instead of highlighting "Accept". */
  isNeutral?: boolean
  /**
   * Changes when the event was changed elsewhere. The invitation is loaded again, because a response to the old version
   * would be rejected.
   */
  version?: number
  /**
   * Reports only the sending of a response. Loading the invitation doesn't lock the parent.
   */
  onBusy(busy: boolean): void
  /** Called after a response was sent. */
  onUpdated?(): void
  /** Called when the user reloads the invitation. Its time next to the buttons may be outdated, too. */
  onReload?(): void
}

/**
 * The buttons are rendered in this order.
 */
const RESPONSES: { status: InvitationStatus; label: string }[] = [
  { status: 'accepted', label: 'Accept' },
  { status: 'tentative', label: 'Tentative' },
  { status: 'declined', label: 'Decline' },
]

/** Lets a participant respond to an invitation. Renders nothing for events that aren't invitations. */
export function InvitationResponsePanel(props: InvitationResponsePanelProps) {
  const { source, account, event, isNeutral = false, version, onBusy, onUpdated, onReload } = props
  const { id, uid, recurrenceId } = event
  const isOccurrence = event.recurring && recurrenceId !== null
  // Stalwart rejects responses to a single day of an all-day series, so this isn't offered.
  const canRespondToOccurrence = isOccurrence && !(source.legacyCalendarAlerts && event.showWithoutTime)
  const [scope, setScope] = useState<EventScope>(canRespondToOccurrence ? 'occurrence' : 'series')
  // Holds an id instead of the participant, because each load brings new participant objects.
  const [selectedId, setSelectedId] = useState('')
  // The status is stored with the text, so that the confirmation can be compared with the
  // participant after a reload.
  const [notice, setNotice] = useState<{ status: string; text: string }>()
  const reading = useLatestRequest<InvitationView>('Invitation responses could not load.')
  const sending = useAwaitedTask(onBusy)
  const headingId = useId()
  const controls = useRef<HTMLFieldSetElement>(null)

  const { run: read, data: invitation, busy: loading } = reading
  const { setError } = sending
  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads after changes elsewhere
  useEffect(() => {
    // An error of an earlier response refers to the previous state of the invitation, and would
    // keep the buttons disabled after the reload.
    setError('')
    read((signal) => source.invitation(account, { id, uid, recurrenceId }, scope, signal))
  }, [setError, read, source, account, id, uid, recurrenceId, scope, version])

  // An error of sending hides one of reading, because it concerns what the user has just done.
  const error = sending.error || reading.error
  // After a change of scope, the invitation of the old scope is still there until the new one
  // arrives. With "series" selected and an "occurrence" invitation loaded, this counts as waiting,
  // so no response can go out for the wrong scope.
  const isWaiting = sending.busy || loading || (invitation?.available && invitation.scope !== scope) === true
  // Focus the group instead of another button, because one more key press would send that response.
  useRestoreFocus(controls, isWaiting, () => () => controls.current)

  // Compares with false, because undefined means that nothing is loaded yet and the panel should
  // show its progress. The return has to stay below all hooks, which must run on every render.
  if (invitation?.available === false) return null
  const participants = invitation?.participants ?? []
  // The first participant is used initially, and also if the selected one is no longer in the
  // list.
  const participant = participants.find(({ participantId }) => participantId === selectedId) ?? participants[0]
  // Keep the selection, because the server may return the participants in a different order next time.
  if (participant && participant.participantId !== selectedId) setSelectedId(participant.participantId)

  // An update by the organizer may have reset the response since.
  const isOutdated = !isWaiting && !error && notice?.status !== participant?.status

  // The steps after `source.respond` run only if it succeeds. If it throws, the error shows up
  // with a button for reloading, and no confirmation is set.
  const respond = (status: InvitationStatus) => {
    if (!invitation || !participant || isWaiting) return
    // These names hide the outer ones on purpose of consistency: the response must describe the
    // invitation as it was loaded, including its revision, not the current props.
    const { id, selectionId, uid, revision, scope, recurrenceId } = invitation
    const { participantId } = participant
    setNotice(undefined)
    sending.run(async () => {
      const action = { id, selectionId, uid, revision, scope, recurrenceId, participantId, status }
      const result = await source.respond(account, action)
      setNotice({ status, text: responseOutcome(status, result) })
      // The response may have changed the invitation, so a further response needs the newly loaded
      // data.
      reading.retry()
      notifyCalendarChanged()
      onUpdated?.()
    }, 'Your response could not be verified. Reload the invitation.')
  }
  // Loading again doesn't clear the error of sending, which would otherwise stay visible and keep
  // the buttons disabled.
  const reload = () => {
    setError('')
    reading.retry()
    onReload?.()
  }

  return (
    <section className="card invitation-response" aria-label="Your invitation response">
      <header>
        <h3 id={headingId}>Your response</h3>
        {participant && <ResponseBadge status={participant.status} />}
      </header>
      {!invitation && !error && <StatusLine busy>Checking invitation...</StatusLine>}
      {invitation && (
        <fieldset ref={controls} tabIndex={-1} disabled={isWaiting} aria-labelledby={headingId}>
          {isOccurrence && (
            <Field label="Respond to">
              <select
                aria-label="Invitation response scope"
                value={scope}
                onChange={({ target }) => {
                  // The confirmation belongs to the old scope. Without clearing it, it could
                  // reappear if the new scope happens to have the same status.
                  setNotice(undefined)
                  setScope(target.value as EventScope)
                }}
              >
                <option value="occurrence">Only this occurrence</option>
                <option value="series">Entire series</option>
              </select>
            </Field>
          )}
          <Identity
            participants={participants}
            selected={participant}
            onChange={(participantId) => {
              // As with the scope, a confirmation for one identity must not be shown for another
              // that has the same status.
              setNotice(undefined)
              setSelectedId(participantId)
            }}
          />
          {invitation.reason && <p className="note">{invitation.reason}</p>}
          {invitation.canRespond && participant?.isSeriesOpen && (
            <p className="note">
              You have not responded to the other dates yet. Choose "Entire series" to respond to all of them.
            </p>
          )}
          {invitation.canRespond && participant?.hasOpenDates && (
            <p className="note">A date has changed since you responded. Please respond to it again.</p>
          )}
          <ResponseButtons
            currentStatus={participant?.status}
            canRepeat={participant?.hasOpenDates}
            isNeutral={isNeutral}
            disabled={!invitation.canRespond || !participant || error !== ''}
            onRespond={respond}
          />
        </fieldset>
      )}
      <StatusLine busy={sending.busy}>
        {sending.busy ? 'Sending your response...' : !isOutdated && notice?.text}
      </StatusLine>
      {error && (
        <Alert retryLabel="Reload invitation" disabled={sending.busy || loading} onRetry={reload}>
          {error}
        </Alert>
      )}
    </section>
  )
}

interface ResponseButtonsProps {
  /**
   * Undefined if there is no participant. Then no button is marked as pressed.
   */
  currentStatus?: string
  /** Whether the current response can be sent again. */
  canRepeat?: boolean
  /**
   * Otherwise "Accept" is highlighted, but only as long as the status is "needs-action".
   */
  isNeutral: boolean
  disabled: boolean
  onRespond(status: InvitationStatus): void
}

/**
 * The button of the current status is pressed and normally disabled. With "accepted", only
 * "Tentative" and "Decline" can be clicked, unless `canRepeat` allows accepting again, for example
 * after a date has changed.
 */
export function ResponseButtons({
  currentStatus,
  canRepeat = false,
  isNeutral,
  disabled,
  onRespond,
}: ResponseButtonsProps) {
  return (
    <div className="invitation-response-buttons">
      {RESPONSES.map(({ status, label }) => (
        <button
          key={status}
          type="button"
          className={!isNeutral && status === 'accepted' && currentStatus === 'needs-action' ? 'primary' : 'button'}
          aria-pressed={currentStatus === status}
          disabled={disabled || (currentStatus === status && !canRepeat)}
          onClick={() => onRespond(status)}
        >
          {label}
        </button>
      ))}
    </div>
  )
}

/**
 * A status without a label is shown as it is.
 */
export function ResponseBadge({ status }: { status: string }) {
  return (
    <span className="response-badge" data-status={status}>
      {RESPONSE_LABELS[status] ?? status}
    </span>
  )
}

interface IdentityProps {
  participants: InvitationParticipant[]
  selected?: InvitationParticipant
  onChange(participantId: string): void
}

/** Selects the address to respond with, if the user was invited with several. */
function Identity({ participants, selected, onChange }: IdentityProps) {
  // Nothing is selected only if the list of participants is empty.
  if (!selected) return null
  // With a single address there is nothing to choose, so it is only named.
  if (participants.length === 1) return <p className="note">Responding as {emailOf(selected.address)}</p>
  return (
    <Field label="Respond as">
      <select
        aria-label="Invitation response identity"
        value={selected.participantId}
        onChange={({ target }) => onChange(target.value)}
      >
        {participants.map(({ participantId, address }) => (
          <option key={participantId} value={participantId}>
            {emailOf(address)}
          </option>
        ))}
      </select>
    </Field>
  )
}
