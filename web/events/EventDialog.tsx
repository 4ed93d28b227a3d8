import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { CalendarItem, EventScope, EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import type { CalendarReminderNotice } from '../api/reminder-notices.ts'
import { useStore } from '../lib/use-store.ts'
import { Alert } from '../ui/Alert.tsx'
import { Dialog } from '../ui/Dialog.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useLatestRequest } from '../ui/use-latest-request.ts'
import { useScrollMemory } from '../ui/use-scroll-memory.ts'
import { useTask } from '../ui/use-task.ts'
import { useWorkspace, useWritingOptions } from '../workspace/use-workspace.ts'
import { type AttachableEvent, EventAttachmentsSection } from './attachments/EventAttachmentsSection.tsx'
import { CalendarExportDialog } from './CalendarExportDialog.tsx'
import { allowsEvent, canWriteAccount } from './calendar-rights.ts'
import { EventContents } from './EventContents.tsx'
import { EventBadges, EventFacts, startText } from './EventFacts.tsx'
import { ForwardPanel } from './ForwardPanel.tsx'
import { InvitationResponsePanel } from './InvitationResponsePanel.tsx'
import { ReminderAlertPanel } from './ReminderAlertPanel.tsx'
import { RemovalPanel } from './RemovalPanel.tsx'
import './event-dialog.css'

export type EventDialogAction = 'edit' | 'forward' | 'download'

interface EventDialogProps {
  /** Where the place in long details is remembered; nowhere without it. */
  navigationScope?: string
  source: CalendarSource
  account: string
  event: EventSummary
  /** For their names. */
  calendars: CalendarItem[]
  /** On whose clock its times are told. */
  timeZone: string
  /** The reminder that led here. */
  reminderTarget?: CalendarReminderNotice
  /** Begins as soon as the details are there. */
  initialAction?: EventDialogAction
  onClose(): void
  /** Both take the place of this dialog. */
  onEdit?(): void
  onReminders?(): void
}

/** Everything about one event, and what can be done with it. */
export function EventDialog(props: EventDialogProps) {
  const { navigationScope = '', source, account, event, calendars, timeZone, reminderTarget, initialAction } = props
  const { onClose, onEdit, onReminders } = props
  const { id, uid, recurrenceId } = event
  const { data: detail, error, run, retry } = useLatestRequest<AttachableEvent>('Event details could not load.')
  /** Rises with each change that was made here: the other parts look again. */
  const [version, setVersion] = useState(0)
  const changed = () => setVersion((before) => before + 1)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change is a reason to read again
  useEffect(() => {
    run((signal) => source.event(account, { id, uid, recurrenceId }, signal))
  }, [source, account, id, uid, recurrenceId, run, version])

  const [responding, setResponding] = useState(false)
  const [reminding, setReminding] = useState(false)
  const [forwarding, setForwarding] = useState(false)
  const [downloading, setDownloading] = useState(false)
  const [asksToRemove, setAsksToRemove] = useState(false)
  const [removing, setRemoving] = useState(false)
  const forward = useForwarding(props)
  const { notices } = useWorkspace()
  const busy = responding || reminding || removing || forward.busy

  const body = useRef<HTMLDivElement>(null)
  const place = JSON.stringify([account, id, uid, recurrenceId])
  const isRead = detail !== undefined
  useScrollMemory(body, navigationScope, 'calendar-event-detail-scroll', place, { ready: isRead && !error })

  const isElsewhere = isRead && !detail.isOrigin && detail.participants.length > 0
  const edit = isRead && !isElsewhere ? onEdit : undefined
  const begin = useEffectEvent(() => {
    if (initialAction === 'edit') edit?.()
    if (initialAction === 'forward') setForwarding(forward.allowed)
    if (initialAction === 'download') setDownloading(true)
  })
  useEffect(() => {
    if (isRead) begin()
  }, [isRead])

  const shown = detail ?? event
  const mayRemove =
    isRead &&
    !detail.isOrigin &&
    canWriteAccount(source, account) &&
    allowsEvent(shown, calendars, ({ mayWriteAll, mayWriteOwn }) => mayWriteAll || mayWriteOwn)
  const removal = `Remove from ${account === source.primaryAccountId ? 'my' : 'this'} calendar`
  return (
    <Dialog
      className="event-dialog"
      area="EVENT DETAILS"
      title={shown.title}
      closeLabel="Close event"
      bodyRef={body}
      busy={busy}
      onClose={onClose}
      footer={
        <>
          {isRead && (
            <DetailButtons
              forwarding={forwarding}
              mayForward={forward.allowed}
              disabled={busy}
              onForward={() => setForwarding(!forwarding)}
              onDownload={() => setDownloading(true)}
              onReminders={onReminders}
              onEdit={edit}
            >
              {mayRemove && !asksToRemove && (
                <button type="button" disabled={busy} onClick={() => setAsksToRemove(true)}>
                  {removal}
                </button>
              )}
            </DetailButtons>
          )}
          <button type="button" className="primary" disabled={busy} onClick={onClose}>
            Done
          </button>
        </>
      }
    >
      <EventBadges event={shown} />
      <EventFacts event={shown} calendars={calendars} timeZone={timeZone} reminder={detail?.reminderSummary.label} />
      {reminderTarget && (
        <ReminderAlertPanel
          source={source}
          target={reminderTarget}
          timeZone={timeZone}
          version={version}
          disabled={responding}
          onBusy={setReminding}
          onUpdated={changed}
        />
      )}
      {canWriteAccount(source, account) && (
        <div className="event-answer" inert={reminding}>
          <InvitationResponsePanel
            source={source}
            account={account}
            event={event}
            version={version}
            onBusy={setResponding}
            onUpdated={changed}
          />
        </div>
      )}
      {isElsewhere && (
        <p className="note">
          This meeting is organized elsewhere. You can forward it{onReminders && ' or change your reminders'}; the
          organizer controls its shared details and guest list.
        </p>
      )}
      {isRead && !onEdit && detail.participants.length === 0 && (
        <p className="note">This calendar is read-only for this connection.</p>
      )}
      {forwarding && (
        <ForwardPanel
          event={shown}
          start={startText(shown, timeZone)}
          busy={forward.busy}
          error={forward.error}
          onCancel={() => setForwarding(false)}
          onForward={(scope) => forward.start(shown.title, startText(shown, timeZone), scope)}
        />
      )}
      {asksToRemove && (
        <RemovalPanel
          {...{ source, account, timeZone }}
          event={shown}
          label={removal}
          onBusy={setRemoving}
          onCancel={() => setAsksToRemove(false)}
          onRemoved={() => {
            onClose()
            notices.notify('Event removed.', 'nav')
          }}
        />
      )}
      {error && <Alert onRetry={retry}>{error}</Alert>}
      {isRead && (
        <EventContents detail={detail}>
          <EventAttachmentsSection
            source={source}
            account={account}
            eventId={id}
            detail={edit ? detail : { ...detail, attachmentsWritable: false }}
            disabled={busy}
            onChange={changed}
          />
        </EventContents>
      )}
      {!isRead && !error && <StatusLine busy>Loading event details...</StatusLine>}
      {downloading && (
        <CalendarExportDialog
          source={source}
          account={account}
          calendars={calendars}
          event={event}
          onClose={() => setDownloading(false)}
        />
      )}
    </Dialog>
  )
}

interface DetailButtonsProps extends Pick<EventDialogProps, 'onEdit' | 'onReminders'> {
  forwarding: boolean
  mayForward: boolean
  disabled: boolean
  onForward(): void
  onDownload(): void
  /** What else can be done. */
  children: ReactNode
}

function DetailButtons(props: DetailButtonsProps) {
  const { forwarding, mayForward, disabled, onForward, onDownload, onReminders, onEdit, children } = props
  return (
    <>
      <button
        type="button"
        aria-expanded={forwarding}
        disabled={disabled || !mayForward}
        title={mayForward ? undefined : 'Draft writing is not enabled for this connection'}
        onClick={onForward}
      >
        Forward
      </button>
      <button type="button" disabled={disabled} onClick={onDownload}>
        Download
      </button>
      {onReminders && (
        <button type="button" disabled={disabled} onClick={onReminders}>
          Reminders
        </button>
      )}
      {onEdit && (
        <button type="button" disabled={disabled} onClick={onEdit}>
          Edit event
        </button>
      )}
      {children}
    </>
  )
}

/** Begins a message with the event as a calendar file. */
function useForwarding({ source, account, event, onClose }: EventDialogProps) {
  const write = useStore(useWorkspace().commands, ({ composeWithFile }) => composeWithFile)
  const uploads = useWritingOptions()?.uploadsEnabled === true
  const { busy, error, run } = useTask()
  const { id, uid, recurrenceId } = event
  const start = (title: string, when: string, scope: EventScope) =>
    run(async (signal) => {
      const options = { format: 'ics', id, uid, recurrenceId, scope } as const
      const { text, filename, type } = await source.export(account, options, signal)
      signal.throwIfAborted()
      const words = [title, when, '', 'The appointment is attached as a calendar file.']
      write?.(new File([text], filename, { type }), `Fwd: ${title}`, words.join('\n'))
      onClose()
    }, 'This appointment could not be prepared.')
  return { allowed: write !== undefined && uploads, busy, error, start }
}
