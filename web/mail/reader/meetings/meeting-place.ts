import { createContext, useContext } from 'react'
import type { CalendarSource } from '../../../api/calendar-source.ts'
import type { MeetingMembers } from '../../../api/source.ts'
import { tellEventAdded } from '../../../events/event-added.ts'
import { type TaskInPage, useAwaitedTask } from '../../../ui/use-task.ts'

/** Which message speaks of meetings, and the calendar account that they are looked up in. */
interface MeetingPlace {
  messageId: string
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

/** A task that changes the calendar, which shows it at once. */
export function useCalendarChange(): TaskInPage {
  const task = useAwaitedTask(useMeetingPlace().onBusy)
  const run: TaskInPage['run'] = (work, otherwise) =>
    task.run(async (stop, show) => {
      await work(stop, show)
      tellEventAdded()
    }, otherwise)
  return { ...task, run }
}
