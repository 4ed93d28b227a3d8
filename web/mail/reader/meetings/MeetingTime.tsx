import { Fragment } from 'react'
import type { TimedRecord } from '../../../lib/event-timing.ts'
import { meetingTimeLine } from './meeting-time-line.ts'

/** The time of a meeting. If there is little space, it wraps between date, time and time zone. */
export function MeetingTime({ event }: { event: TimedRecord }) {
  const parts = meetingTimeLine(event).split(/(?<= ·) /)
  return parts.map((part) => (
    <Fragment key={part}>
      <span className="meeting-time">{part}</span>{' '}
    </Fragment>
  ))
}
