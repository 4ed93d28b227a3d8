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
  /** No answer is suggested. */
  isNeutral?: boolean
  /** Another one when something else has changed the event: an answer to what was read before would be refused. */
  version?: number
  onBusy(busy: boolean): void
  /** An answer was sent. */
  onUpdated?(): void
}

const ANSWERS: { status: InvitationStatus; label: string }[] = [
  { status: 'accepted', label: 'Accept' },
  { status: 'tentative', label: 'Tentative' },
  { status: 'declined', label: 'Decline' },
]

/** Lets a guest answer an invitation. It shows nothing for events that nobody else invites to. */
export function InvitationResponsePanel(props: InvitationResponsePanelProps) {
  const { source, account, event, isNeutral = false, version, onBusy, onUpdated } = props
  const { id, uid, recurrenceId } = event
  const isOccurrence = event.recurring && recurrenceId !== null
  // Stalwart takes no answer for one day of an all-day series: nobody should have to find that out first.
  const answersDates = isOccurrence && !(source.legacyCalendarAlerts && event.showWithoutTime)
  const [scope, setScope] = useState<EventScope>(answersDates ? 'occurrence' : 'series')
  const [chosenId, setChosenId] = useState('')
  const [notice, setNotice] = useState<{ status: string; words: string }>()
  const reading = useLatestRequest<InvitationView>('Invitation responses could not load.')
  const sending = useAwaitedTask(onBusy)
  const headingId = useId()
  const controls = useRef<HTMLFieldSetElement>(null)

  const { run: read, data: invitation, busy: loading } = reading
  const { setError } = sending
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change by others is a reason to read again
  useEffect(() => {
    setError('')
    read((signal) => source.invitation(account, { id, uid, recurrenceId }, scope, signal))
  }, [setError, read, source, account, id, uid, recurrenceId, scope, version])

  const error = sending.error || reading.error
  const waiting = sending.busy || loading || (invitation?.available && invitation.scope !== scope) === true
  // Not to another answer: one more press of the key would send it.
  useRestoreFocus(controls, waiting, () => () => controls.current)

  if (invitation?.available === false) return null
  const participants = invitation?.participants ?? []
  const own = participants.find(({ participantId }) => participantId === chosenId) ?? participants[0]
  // The next answer may list them in another order.
  if (own && own.participantId !== chosenId) setChosenId(own.participantId)

  // An organizer's update can have taken the answer back since.
  const isOutdated = !waiting && !error && notice?.status !== own?.status

  const respond = (status: InvitationStatus) => {
    if (!invitation || !own || waiting) return
    const { id, selectionId, uid, revision, scope, recurrenceId } = invitation
    const { participantId } = own
    setNotice(undefined)
    sending.run(async () => {
      const action = { id, selectionId, uid, revision, scope, recurrenceId, participantId, status }
      const result = await source.respond(account, action)
      setNotice({ status, words: responseOutcome(status, result) })
      reading.retry()
      notifyCalendarChanged()
      onUpdated?.()
    }, 'Your response could not be verified. Reload the invitation.')
  }
  const reload = () => {
    setError('')
    reading.retry()
  }

  return (
    <section className="card invitation-response" aria-label="Your invitation response">
      <header>
        <h3 id={headingId}>Your response</h3>
        {own && <ResponseBadge status={own.status} />}
      </header>
      {!invitation && !error && <StatusLine busy>Checking invitation...</StatusLine>}
      {invitation && (
        <fieldset ref={controls} tabIndex={-1} disabled={waiting} aria-labelledby={headingId}>
          {isOccurrence && (
            <Field label="Respond to">
              <select
                aria-label="Invitation response scope"
                value={scope}
                onChange={({ target }) => {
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
            chosen={own}
            onChange={(participantId) => {
              setNotice(undefined)
              setChosenId(participantId)
            }}
          />
          {invitation.reason && <p className="note">{invitation.reason}</p>}
          {invitation.canRespond && own?.isSeriesOpen && (
            <p className="note">
              You have not responded to the other dates yet. Choose "Entire series" to respond to all of them.
            </p>
          )}
          {invitation.canRespond && own?.hasOpenOccurrences && (
            <p className="note">A date has changed since you responded. Please respond to it again.</p>
          )}
          <ResponseButtons
            currentStatus={own?.status}
            canRepeat={own?.hasOpenOccurrences}
            isNeutral={isNeutral}
            disabled={!invitation.canRespond || !own || error !== ''}
            onRespond={respond}
          />
        </fieldset>
      )}
      <StatusLine busy={sending.busy}>
        {sending.busy ? 'Sending your response...' : !isOutdated && notice?.words}
      </StatusLine>
      {error && (
        <Alert retryLabel="Reload invitation" disabled={sending.busy || loading} onRetry={reload}>
          {error}
        </Alert>
      )}
    </section>
  )
}

interface AnswerButtonsProps {
  currentStatus?: string
  /** The same answer can be given again. */
  canRepeat?: boolean
  isNeutral: boolean
  disabled: boolean
  onRespond(status: InvitationStatus): void
}

export function ResponseButtons({
  currentStatus,
  canRepeat = false,
  isNeutral,
  disabled,
  onRespond,
}: AnswerButtonsProps) {
  return (
    <div className="invitation-answers">
      {ANSWERS.map(({ status, label }) => (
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

export function ResponseBadge({ status }: { status: string }) {
  return (
    <span className="response-badge" data-status={status}>
      {RESPONSE_LABELS[status] ?? status}
    </span>
  )
}

interface IdentityProps {
  participants: InvitationParticipant[]
  chosen?: InvitationParticipant
  onChange(participantId: string): void
}

/** Somebody can be invited under several addresses. */
function Identity({ participants, chosen, onChange }: IdentityProps) {
  if (!chosen) return null
  if (participants.length === 1) return <p className="note">Responding as {emailOf(chosen.address)}</p>
  return (
    <Field label="Respond as">
      <select
        aria-label="Invitation response identity"
        value={chosen.participantId}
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
