import { dateOf } from '../../lib/calendar-dates.ts'
/** When a task starts and is due. Both have a time of day, or neither has one. */
export interface TaskTimes {
  start: string | null
  due: string | null
  allDay: boolean
  /** Null is the same time on every clock. */
  timeZone: string | null
}

export type TaskSide = 'start' | 'due'
export type TimeMode = 'none' | 'day' | 'time'

/** What is offered for a side that has no date yet: the selected day, on the clock that is shown. */
export interface ShownDay {
  date: string
  zone: string
}

const USUAL = { start: '09:00:00', due: '17:00:00' }
const OTHER = { start: 'due', due: 'start' } as const

export function modeOf(times: TaskTimes, side: TaskSide): TimeMode {
  if (!times[side]) return 'none'
  return times.allDay ? 'day' : 'time'
}

export function switchTaskTimeMode(times: TaskTimes, side: TaskSide, mode: TimeMode, shown: ShownDay): TaskTimes {
  const other = OTHER[side]
  if (mode === 'none') {
    const rest = { ...times, [side]: null }
    return times[other] ? rest : { ...rest, allDay: false, timeZone: null }
  }
  const allDay = mode === 'day'
  const on = (name: TaskSide, time: string) => `${dateOf(time)}T${allDay ? '00:00:00' : USUAL[name]}`
  const otherTime = times[other]
  const isPlaced = !times.allDay && (times.start || times.due)
  return {
    ...times,
    [side]: on(side, times[side] ?? otherTime ?? shown.date),
    [other]: otherTime && times.allDay !== allDay ? on(other, otherTime) : otherTime,
    allDay,
    timeZone: allDay ? null : isPlaced ? times.timeZone : shown.zone,
  }
}

/** What repeats has to start at some time. */
export function withStart(times: TaskTimes, { date, zone: timeZone }: ShownDay): TaskTimes {
  if (times.start) return times
  if (times.due) return { ...times, start: times.due }
  return { ...times, start: `${date}T${USUAL.start}`, allDay: false, timeZone }
}
