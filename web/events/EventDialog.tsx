/*
 * Shows one event in a dialog and starts whatever can be done with it: respond, snooze a reminder,
 * forward, download, remove or edit. The summary from the props is displayed at once, and the
 * loaded details replace it when they arrive; most actions wait for them. Panels inside the dialog
 * report running changes through callbacks, and these flags together lock the footer buttons.
 * After a response, a reminder change or an attachment change, everything is loaded again, and the
 * new `version` makes the reminder and response panels load again too. Forwarding exports the
 * event and hands the file to the composer of the workspace.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { CalendarItem, EventScope, EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import type { CalendarReminderNotice } from '../api/reminder-notices.ts'
import { timeZoneName } from '../lib/local-date-time.ts'
import { useStore } from '../lib/use-store.ts'
import { Alert } from '../ui/Alert.tsx'
import { Dialog } from '../ui/Dialog.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useScrollMemory } from '../ui/use-scroll-memory.ts'
import { useTask } from '../ui/use-task.ts'
import { useWorkspace } from '../workspace/use-workspace.ts'
import { EventAttachmentsSection } from './attachments/EventAttachmentsSection.tsx'
import { CalendarExportDialog } from './CalendarExportDialog.tsx'
import { allowsEvent, canWriteAccount, isAlsoInHiddenCalendar } from './calendar-rights.ts'
import { EventContents } from './EventContents.tsx'
import { EventBadges, EventFacts, startText } from './EventFacts.tsx'
import { ForwardPanel } from './ForwardPanel.tsx'
import { InvitationResponsePanel } from './InvitationResponsePanel.tsx'
import { ReminderAlertPanel } from './ReminderAlertPanel.tsx'
import { RemovalPanel } from './RemovalPanel.tsx'
import { useEventDetail } from './use-event-detail.ts'
import './event-dialog.css'

/**
 * An action requested on opening may turn out to be impossible. Then "edit" does nothing and
 * "forward" leaves its panel closed, but "download" has no such condition.
 */
export type EventDialogAction = 'edit' | 'forward' | 'download'

interface EventDialogProps {
  /** The scope in which the scroll position is remembered. If undefined, it isn't remembered. */
  navigationScope?: string
  source: CalendarSource
  account: string
  event: EventSummary
  /** For the names of the event's calendars. */
  calendars: CalendarItem[]
  /** The time zone its times are shown in. */
  zone: string
  /** The reminder that the user has opened. */
  reminderTarget?: CalendarReminderNotice
  /** Started as soon as the details are loaded. */
  initialAction?: EventDialogAction
  /**
   * Also called without a click on "Done": after the event was removed, and after the composer has
   * taken over a forwarded event.
   */
  onClose(): void
  /** `onEdit` and `onReminders` open another dialog instead of this one. */
  onEdit?(): void
  onReminders?(): void
}

/** Shows all details of an event and its actions. */
export function EventDialog(props: EventDialogProps) {
  const { navigationScope = '', source, account, event, calendars, zone, reminderTarget, initialAction } = props
  const { onClose, onEdit, onReminders } = props
  // The three values are used together, because the occurrences of a series are told apart by
  // `recurrenceId`.
  const { id, uid, recurrenceId } = event
  const [responding, setResponding] = useState(false)
  // Besides locking the footer, this makes the response panel inert, so that a response can't be
  // started while a reminder change is being saved. In the other direction, `responding` disables
  // the reminder panel.
  const [isChangingReminders, setIsChangingReminders] = useState(false)
  // Whether the forward panel is open. Whether the file is being prepared is a separate state,
  // `forward.busy`.
  const [forwarding, setForwarding] = useState(false)
  const [downloading, setDownloading] = useState(false)
  // The confirmation and the removal itself are separate states: an open confirmation only hides
  // the remove button, while a running removal locks the dialog.
  const [isConfirmingRemoval, setIsConfirmingRemoval] = useState(false)
  const [isRemoving, setIsRemoving] = useState(false)
  const forward = useForwarding(props)
  const { notices } = useWorkspace()
  // An open forward panel, export dialog or removal confirmation doesn't count as busy. Only
  // running work does, so the user can still leave the dialog while merely choosing something.
  const busy = responding || isChangingReminders || isRemoving || forward.busy

  // `detail` is undefined until the first load succeeds. `version` goes to the reminder and
  // response panels, whose loading effects depend on it.
  const { detail, error, retry, version, reloadAll } = useEventDetail(source, account, event, busy)

  const body = useRef<HTMLDivElement>(null)
  // JSON keeps the parts apart, which simple joining wouldn't: "a-b" and "c" would give the same
  // joined key as "a" and "b-c".
  const scrollKey = JSON.stringify([account, id, uid, recurrenceId])
  const isLoaded = detail !== undefined
  // The position is only handled once the details are displayed, because the body is shorter while
  // just the summary is there.
  useScrollMemory(body, navigationScope, 'calendar-event-detail-scroll', scrollKey, { ready: isLoaded && !error })

  // A meeting needs at least one participant who isn't an organizer. If `isOrigin` is false, an
  // organizer plus one guest gives true, but an organizer alone or an empty list gives false.
  const isOrganizedElsewhere = isLoaded && !detail.isOrigin && detail.participants.some(({ organizer }) => !organizer)
  // Being undefined has two effects: the edit button isn't rendered, and the attachments are
  // passed on as not writable.
  const edit = isLoaded && !isOrganizedElsewhere ? onEdit : undefined
  // An effect event sees the current `edit` and `forward.allowed` without being a dependency of
  // the effect. As dependencies, a new `onEdit` function on a later render would start the action
  // again.
  const startInitialAction = useEffectEvent(() => {
    if (initialAction === 'edit') edit?.()
    if (initialAction === 'forward') setForwarding(forward.allowed)
    if (initialAction === 'download') setDownloading(true)
  })
  // Depends on `isLoaded` alone, so a reload that keeps the details in place doesn't repeat the
  // initial action.
  useEffect(() => {
    if (isLoaded) startInitialAction()
  }, [isLoaded])

  // Badges, facts and title need only the summary fields, so they can be rendered before the
  // details arrive.
  const displayedEvent = detail ?? event
  // Both the account and the calendars have to permit writing. For a calendar, either of the two
  // rights is enough.
  const canWrite =
    canWriteAccount(source, account) &&
    allowsEvent(displayedEvent, calendars, ({ mayWriteAll, mayWriteOwn }) => mayWriteAll || mayWriteOwn)
  // This only selects an explanatory note. With an empty calendar list nothing is known about the
  // rights, so no note claims that the event is read-only.
  const isReadOnly = isLoaded && !onEdit && !canWrite && calendars.length > 0
  const isPartlyHidden = isAlsoInHiddenCalendar(displayedEvent, calendars)
  // Offered only for events that originate elsewhere, and only after loading, because `isOrigin`
  // is part of the details.
  const canRemove = isLoaded && !detail.isOrigin && canWrite
  // The same text labels the footer button and the confirmation panel. Only the primary account is
  // called "my" calendar.
  const removeLabel = `Remove from ${account === source.primaryAccountId ? 'my' : 'this'} calendar`
  return (
    <Dialog
      className="event-dialog"
      area="EVENT DETAILS"
      title={displayedEvent.title}
      closeLabel="Close event"
      bodyRef={body}
      busy={busy}
      onClose={onClose}
      footer={
        <>
          {isLoaded && (
            <DetailButtons
              forwarding={forwarding}
              canForward={forward.allowed}
              disabled={busy}
              onForward={() => setForwarding(!forwarding)}
              onDownload={() => setDownloading(true)}
              onReminders={onReminders}
              onEdit={edit}
            >
              {canRemove && !isConfirmingRemoval && (
                <button type="button" disabled={busy} onClick={() => setIsConfirmingRemoval(true)}>
                  {removeLabel}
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
      {error && <Alert onRetry={retry}>{error}</Alert>}
      <EventBadges event={displayedEvent} />
      <EventFacts event={displayedEvent} calendars={calendars} zone={zone} reminder={detail?.reminderSummary.label} />
      {reminderTarget && (
        <ReminderAlertPanel
          source={source}
          target={reminderTarget}
          zone={zone}
          version={version}
          disabled={responding}
          onBusy={setIsChangingReminders}
          onUpdated={reloadAll}
        />
      )}
      {canWriteAccount(source, account) && (
        <div className="event-response" inert={isChangingReminders}>
          <InvitationResponsePanel
            source={source}
            account={account}
            event={event}
            version={version}
            onBusy={setResponding}
            onUpdated={reloadAll}
            onReload={reloadAll}
          />
        </div>
      )}
      {isOrganizedElsewhere && (
        <p className="note">
          This meeting is organized elsewhere. You can forward it{onReminders && ' or change your reminders'}; the
          organizer controls its shared details and guest list.
        </p>
      )}
      {isReadOnly && isPartlyHidden && !isOrganizedElsewhere && (
        <p className="note">
          Only the owner can change this event, because it is also in a calendar that is not shared with you.
        </p>
      )}
      {isReadOnly && !isPartlyHidden && detail.participants.length === 0 && (
        <p className="note">This calendar is read-only for this connection.</p>
      )}
      {forwarding && (
        <ForwardPanel
          event={displayedEvent}
          start={startText(displayedEvent, zone)}
          busy={forward.busy}
          error={forward.error}
          onCancel={() => setForwarding(false)}
          onForward={(scope) => forward.start(displayedEvent, scope)}
        />
      )}
      {isConfirmingRemoval && (
        <RemovalPanel
          {...{ source, account, zone }}
          event={displayedEvent}
          label={removeLabel}
          onBusy={setIsRemoving}
          onCancel={() => setIsConfirmingRemoval(false)}
          onRemoved={() => {
            // The notice is raised through the workspace, so it doesn't need this dialog to stay
            // open.
            onClose()
            notices.notify('Event removed.', 'nav')
          }}
        />
      )}
      {isLoaded && (
        <EventContents detail={detail}>
          <EventAttachmentsSection
            source={source}
            account={account}
            eventId={id}
            detail={edit ? detail : { ...detail, attachmentsWritable: false }}
            disabled={busy}
            onChange={reloadAll}
          />
        </EventContents>
      )}
      {!isLoaded && !error && <StatusLine busy>Loading event details...</StatusLine>}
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

/**
 * Both picked callbacks are optional, and leaving one out removes its button.
 */
interface DetailButtonsProps extends Pick<EventDialogProps, 'onEdit' | 'onReminders'> {
  forwarding: boolean
  /**
   * If false, the forward button stays visible but is disabled, with a tooltip that gives the
   * reason.
   */
  canForward: boolean
  disabled: boolean
  /**
   * Toggles the panel, so a second click closes it again.
   */
  onForward(): void
  onDownload(): void
  /** More buttons. */
  children: ReactNode
}

/**
 * The removal button comes in as `children`, because the state of its confirmation belongs to the
 * dialog.
 */
function DetailButtons(props: DetailButtonsProps) {
  const { forwarding, canForward, disabled, onForward, onDownload, onReminders, onEdit, children } = props
  return (
    <>
      <button
        type="button"
        aria-expanded={forwarding}
        disabled={disabled || !canForward}
        title={canForward ? undefined : 'Draft writing is not enabled for this connection'}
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

/** Opens the composer with the event as an attached calendar file. */
function useForwarding({ source, account, event, zone, onClose }: EventDialogProps) {
  // Undefined if the workspace offers no such command. Forwarding is then reported as not allowed.
  const composeWithFile = useStore(useWorkspace().commands, ({ composeWithFile }) => composeWithFile)
  const { busy, error, run } = useTask()
  const { id, uid, recurrenceId } = event
  // The event is exported by the identity from the props, while title and times come from the
  // displayed event, which may already contain the loaded details.
  const start = (displayedEvent: EventSummary, scope: EventScope) =>
    run(async (signal) => {
      // `as const` keeps the type of `format` as the literal "ics" instead of widening it to a
      // string.
      const options = { format: 'ics', id, uid, recurrenceId, scope } as const
      const { text, filename, type } = await source.export(account, options, signal)
      // The export may still finish after the task was cancelled. Without this check, the composer
      // would open for a task that is no longer wanted.
      signal.throwIfAborted()
      // All-day events and events without a time zone get no zone note, because their times aren't
      // tied to a zone. Otherwise the note names the displayed zone, not that of the event,
      // because `startText` has converted the time to it.
      const { title, timeZone, showWithoutTime } = displayedEvent
      // The recipients may be in another time zone.
      const zoneNote = timeZone && !showWithoutTime ? ` (${timeZoneName(zone)})` : ''
      const time = startText(displayedEvent, zone) + zoneNote
      // The empty entry becomes a blank line between the time and the closing sentence.
      const lines = [title, time, '', 'The appointment is attached as a calendar file.']
      const file = new File([text], filename, { type })
      // The dialog stays open, with the forward panel in it, unless the composer reports success.
      if (await composeWithFile?.(file, `Fwd: ${title}`, lines.join('\n'))) onClose()
    }, 'This appointment could not be prepared.')
  return { allowed: composeWithFile !== undefined, busy, error, start }
}
