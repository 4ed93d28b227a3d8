import { dateOf } from '../../lib/calendar-dates.ts'
/** When a task starts and is due. Either both dates have a time of day, or neither. */
export interface TaskTimes {
  start: string | null
  due: string | null
  allDay: boolean
  /** Null for the same local time in every time zone. */
  timeZone: string | null
}

export type TaskSide = 'start' | 'due'
export type TimeMode = 'none' | 'day' | 'time'

/** Defaults for tasks without dates: the selected day and the displayed time zone. */
export interface TimeDefaults {
  date: string
  zone: string
}

const DEFAULT_TIMES = { start: '09:00:00', due: '17:00:00' }
const OTHER_SIDE = { start: 'due', due: 'start' } as const

export function modeOf(times: TaskTimes, side: TaskSide): TimeMode {
  if (!times[side]) return 'none'
  return times.allDay ? 'day' : 'time'
}

export function switchTaskTimeMode(
  times: TaskTimes,
  side: TaskSide,
  mode: TimeMode,
  defaults: TimeDefaults,
): TaskTimes {
  const other = OTHER_SIDE[side]
  if (mode === 'none') {
    const rest = { ...times, [side]: null }
    return times[other] ? rest : { ...rest, allDay: false, timeZone: null }
  }
  const allDay = mode === 'day'
  const atDefaultTime = (name: TaskSide, time: string) => `${dateOf(time)}T${allDay ? '00:00:00' : DEFAULT_TIMES[name]}`
  const otherTime = times[other]
  const hasTimeOfDay = !times.allDay && (times.start || times.due)
  return {
    ...times,
    [side]: atDefaultTime(side, times[side] ?? otherTime ?? defaults.date),
    [other]: otherTime && times.allDay !== allDay ? atDefaultTime(other, otherTime) : otherTime,
    allDay,
    timeZone: allDay ? null : hasTimeOfDay ? times.timeZone : defaults.zone,
  }
}

/** Changes one of the times. iPhones store the due time also as the start, which then moves along. */
export function moveTaskTime(times: TaskTimes, side: TaskSide, time: string): Partial<TaskTimes> {
  return side === 'due' && times.start === times.due ? { start: time, due: time } : { [side]: time }
}

/** Repeating tasks need a start. */
export function withStart(times: TaskTimes, { date, zone }: TimeDefaults): TaskTimes {
  if (times.start) return times
  if (times.due) return { ...times, start: times.due }
  return { ...times, start: `${date}T${DEFAULT_TIMES.start}`, allDay: false, timeZone: zone }
}
