/*
 * Looks for an account that can hold a new event and then hands over to EventEditor. The accounts
 * are tried one after another in the given order, with a loading dialog in the meantime. If none
 * has a writable calendar, or if loading fails for a reason other than missing rights, onError is
 * called and the editor doesn't open.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import { ApiError } from '../../api/request.ts'
import { isCalendarWritable } from '../../events/calendar-rights.ts'
import { todayInZone } from '../../lib/calendar-dates.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { EventEditor } from './EventEditor.tsx'
import type { EditorProps } from './editor-props.ts'

export type CalendarAccount = Pick<EditorProps, 'source' | 'account'>

interface MailEventEditorProps {
  /** The first one with a writable calendar is used. */
  accounts: (CalendarAccount | undefined)[]
  /** The subject of the message. */
  title: string
  onClose(): void
  onSaved(): void
  /** Called if the editor can't open. */
  onError(message: string): void
}

/** Creates an event from a message, today by default. */
export function MailEventEditor({ accounts, title, onClose, onSaved, onError }: MailEventEditorProps) {
  const [opened, setOpened] = useState<CalendarAccount & { calendars: CalendarItem[] }>()
  const load = useEffectEvent(async (signal: AbortSignal) => {
    for (const { source, account } of accounts.filter((one) => one !== undefined)) {
      try {
        const calendars = await source.calendars(account, signal)
        // The component may have been unmounted during the request. Its result must then neither
        // open the editor nor lead to an error message.
        if (signal.aborted) return
        // Returning here ends the search, so later accounts aren't asked. An account with only
        // read-only calendars is passed over.
        if (calendars.some(isCalendarWritable)) return setOpened({ source, account, calendars })
      } catch (error) {
        if (signal.aborted) return
        // The owner of this account may share only mail.
        const isForbidden = error instanceof ApiError && error.status === 403
        // A 403 rules out just this account, and the loop goes on. Any other failure ends the
        // search, since a later account would otherwise be used merely because an earlier one was
        // unreachable for a moment.
        if (!isForbidden) return onError('Calendars could not load. Try Add to calendar again.')
      }
    }
    onError('No writable calendar is available for this account.')
  })
  useEffect(() => {
    const loading = new AbortController()
    load(loading.signal)
    return () => loading.abort()
  }, [])
  if (!opened)
    return (
      <Dialog area="YOUR CALENDAR" title="New event" closeLabel="Close event editor" onClose={onClose}>
        <StatusLine busy>Loading calendars…</StatusLine>
      </Dialog>
    )
  // The same zone determines today's date and is passed to the editor, so both agree around
  // midnight.
  const zone = localTimeZone()
  return (
    <EventEditor
      {...{ ...opened, zone, onClose, onSaved }}
      date={todayInZone(zone)}
      initialTitle={title}
      initialCalendar=""
    />
  )
}
