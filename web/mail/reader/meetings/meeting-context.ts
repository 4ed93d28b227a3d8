import { createContext, useContext } from 'react'
import type { MailCalendarItem } from '../../../../shared/calendar/calendar-mail.ts'
import type { CalendarSource } from '../../../api/calendar-source.ts'
import type { MeetingMembers } from '../../../api/meetings.ts'
import { notifyCalendarChanged } from '../../../events/calendar-changed.ts'
import { type TaskHandle, useAwaitedTask } from '../../../ui/use-task.ts'
import { isSentByOrganizer } from './organizer.ts'

/** The message that contains the meetings, and the calendar account that is used for them. */
export interface MeetingContextValue {
  messageId: string
  /** The address of the sender. Empty if the mail server has found that it is forged. */
  sender: string
  meetings: MeetingMembers
  calendar: CalendarSource
  account: string
  /** Called when a change starts and ends. The account can't be switched in the meantime. */
  onBusy(busy: boolean): void
}

export const MeetingContext = createContext<MeetingContextValue | null>(null)

export function useMeetingContext(): MeetingContextValue {
  const context = useContext(MeetingContext)
  if (!context) throw new Error('Meeting context missing')
  return context
}

/** Sent by organizers. Replies come from participants. */
const FROM_ORGANIZER = ['request', 'cancel', 'publish']

/**
 * Returns a warning if the entry wasn't sent by the organizer. That may be legitimate, as for assistants and calendar
 * services, or somebody trying to cancel a meeting.
 */
export function useSenderWarning({ method, organizer }: MailCalendarItem): string {
  const { sender } = useMeetingContext()
  if (!organizer || isSentByOrganizer(sender, organizer) || !FROM_ORGANIZER.includes(method)) return ''
  const text = sender
    ? `This message comes from ${sender}, not from the organizer.`
    : 'This message may not come from the organizer.'
  return `${text} Make sure that the organizer knows of it before you change your calendar.`
}

/** A task that changes the calendar, and then refreshes it. */
export function useCalendarChange(): TaskHandle {
  const task = useAwaitedTask(useMeetingContext().onBusy)
  const run: TaskHandle['run'] = (work, fallbackError) =>
    task.run(async (signal, setProgress) => {
      await work(signal, setProgress)
      notifyCalendarChanged()
    }, fallbackError)
  return { ...task, run }
}
