import { useEffect, useEffectEvent, useState } from 'react'
import type { CalendarItem, EventSummary } from '../../../../shared/calendar/calendar.ts'
import type { MailCalendarPreview } from '../../../../shared/calendar/calendar-mail.ts'
import { EventDialog } from '../../../events/EventDialog.tsx'
import { localTimeZone } from '../../../lib/local-date-time.ts'
import { pollWhileVisible } from '../../../lib/poll-while-visible.ts'
import { reuseIfEqual } from '../../../lib/reuse-if-equal.ts'
import { useStore } from '../../../lib/use-store.ts'
import { Alert } from '../../../ui/Alert.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { StatusLine } from '../../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../../ui/use-latest-request.ts'
import { useWorkspace } from '../../../workspace/use-workspace.ts'
import { useMail } from '../../use-mail.ts'
import { MeetingCard } from './MeetingCard.tsx'
import { useMeetingContext } from './meeting-context.ts'

const CHECK_INTERVAL_MS = 60_000

/** Shows a card for each entry in the calendar files of a message. */
export function MeetingMessageCards() {
  const { messageId, meetings, calendar, account } = useMeetingContext()
  const preview = useLatestRequest<MailCalendarPreview>('The calendar file could not load.')
  const calendars = useLatestRequest<CalendarItem[]>('')
  const [opened, setOpened] = useState<EventSummary>()
  /**
   * Incremented with each change, so that the cards reload their data. The server would reject changes based on the old
   * data.
   */
  const [version, setVersion] = useState(0)
  const updateCards = () => setVersion((count) => count + 1)

  const { environment, navigation } = useWorkspace()
  const isShown = useStore(navigation, ({ section }) => section === 'mail')
  const isOpen = useMail((mail) => mail.mailOpen)
  const { run: readPreview } = preview
  const { run: readCalendars } = calendars
  useEffect(() => {
    // The user may return from the calendar, where they have responded or deleted the event.
    if (!isShown) return
    setVersion((count) => count + 1)
    readPreview((signal) => meetings.calendarMail(messageId, '', account, signal))
    if (account) readCalendars((signal) => calendar.calendars(account, signal))
  }, [readPreview, readCalendars, meetings, messageId, calendar, account, isShown])

  const reload = () => {
    preview.retry()
    updateCards()
  }
  const checkForChanges = useEffectEvent(async () => {
    if (!isShown || !account || !preview.data) return
    const hasChanged = await meetings.calendarMail(messageId, '', account).then(
      (current) => reuseIfEqual(preview.data, current) !== preview.data,
      () => false,
    )
    if (hasChanged) reload()
  })
  // The organizer may move the meeting while the message is open. On phones, it also stays loaded behind the list.
  useEffect(() => {
    if (isOpen) checkForChanges()
    return pollWhileVisible(environment, CHECK_INTERVAL_MS, checkForChanges)
  }, [environment, isOpen])

  const close = () => {
    setOpened(undefined)
    // The user may have responded in the dialog.
    reload()
  }

  // Stalwart returns the entries of a file in no particular order.
  const items = preview.data?.items.toSorted((a, b) => a.event.start.localeCompare(b.event.start))
  const failure = preview.error && (
    <Alert retryLabel="Retry calendar preview" onRetry={reload}>
      {preview.error}
    </Alert>
  )
  return (
    <>
      {preview.data ? (
        failure
      ) : (
        <article className="meeting-card">
          <p className="meeting-kind">
            <Icon name="calendar-days" />
            Calendar attachment
          </p>
          <h3>Calendar attachments</h3>
          {failure || <StatusLine busy>Reading meeting details...</StatusLine>}
        </article>
      )}
      {items?.map((item, index) => (
        <MeetingCard
          // biome-ignore lint/suspicious/noArrayIndexKey: the entries of a message never change
          key={`${item.event.uid}:${index}`}
          item={item}
          version={version}
          onOpen={setOpened}
          onUpdated={reload}
          onResponded={updateCards}
        />
      ))}
      {opened && (
        <EventDialog
          source={calendar}
          account={account}
          event={opened}
          calendars={calendars.data ?? []}
          zone={localTimeZone()}
          onClose={close}
        />
      )}
    </>
  )
}
