import { useEffect, useEffectEvent, useState } from 'react'
import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { isCalendarWritable } from '../../events/calendar-rights.ts'
import { todayInZone } from '../../lib/calendar-dates.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { EventEditor } from './EventEditor.tsx'

interface MailEventEditorProps {
  source: CalendarSource
  account: string
  /** The subject of the message. */
  title: string
  onClose(): void
  onSaved(): void
  /** Called if the editor can't open. */
  onError(message: string): void
}

/** Creates an event from a message, today by default. */
export function MailEventEditor({ source, account, title, onClose, onSaved, onError }: MailEventEditorProps) {
  const [calendars, setCalendars] = useState<CalendarItem[]>()
  const load = useEffectEvent(async (signal: AbortSignal) => {
    const items = await source.calendars(account, signal).catch(() => undefined)
    if (signal.aborted) return
    if (!items) onError('Calendars could not load. Try Add to calendar again.')
    else if (items.some(isCalendarWritable)) setCalendars(items)
    else onError('No writable calendar is available for this account.')
  })
  useEffect(() => {
    const loading = new AbortController()
    load(loading.signal)
    return () => loading.abort()
  }, [])
  if (!calendars)
    return (
      <Dialog area="YOUR CALENDAR" title="New event" closeLabel="Close event editor" onClose={onClose}>
        <StatusLine busy>Loading calendars…</StatusLine>
      </Dialog>
    )
  const zone = localTimeZone()
  return (
    <EventEditor
      {...{ source, account, calendars, zone, onClose, onSaved }}
      date={todayInZone(zone)}
      initialTitle={title}
      initialCalendar=""
    />
  )
}
