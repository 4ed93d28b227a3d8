import { createContext, useContext } from 'react'
import type { MailCalendarItem } from '../../../../shared/calendar/calendar-mail.ts'
import type { CalendarSource } from '../../../api/calendar-source.ts'
import type { MeetingMembers } from '../../../api/meetings.ts'
import { notifyCalendarChanged } from '../../../events/calendar-changed.ts'
import { emailOf } from '../../../lib/calendar-address.ts'
import { type TaskHandle, useAwaitedTask } from '../../../ui/use-task.ts'

/** Which message speaks of meetings, and the calendar account that they are looked up in. */
export interface MeetingPlace {
  messageId: string
  /** The address that the message comes from; empty where the mail server has found that it does not. */
  sender: string
  meetings: MeetingMembers
  calendar: CalendarSource
  account: string
  /** Told of each change that begins and ends: meanwhile the account stays. */
  onBusy(busy: boolean): void
}

export const MeetingContext = createContext<MeetingPlace | null>(null)

export function useMeetingPlace(): MeetingPlace {
  const place = useContext(MeetingContext)
  if (!place) throw new Error('Meeting place missing')
  return place
}

/** What organizers send; answers come from their guests. */
const FROM_ORGANIZER = ['request', 'cancel', 'publish']

/**
 * What to say when somebody else than the organizer has sent an entry. Assistants and calendar services do that rightly,
 * and strangers to call a meeting off.
 */
export function useSenderDoubt({ method, organizer }: MailCalendarItem): string {
  const { sender } = useMeetingPlace()
  const isOrganizer = emailOf(organizer).toLowerCase() === sender.toLowerCase()
  if (!organizer || isOrganizer || !FROM_ORGANIZER.includes(method)) return ''
  const words = sender
    ? `This message comes from ${sender}, not from the organizer.`
    : 'This message may not come from the organizer.'
  return `${words} Make sure that the organizer knows of it before you change your calendar.`
}

/** A task that changes the calendar, which shows it at once. */
export function useCalendarChange(): TaskHandle {
  const task = useAwaitedTask(useMeetingPlace().onBusy)
  const run: TaskHandle['run'] = (work, otherwise) =>
    task.run(async (stop, show) => {
      await work(stop, show)
      notifyCalendarChanged()
    }, otherwise)
  return { ...task, run }
}
