import { Fragment } from 'react'
import type { TimedRecord } from '../../../lib/event-timing.ts'
import { meetingTimeLine } from './meeting-time-line.ts'

/** When a meeting is; where there is little room, the line breaks between day, time and zone. */
export function MeetingTime({ event }: { event: TimedRecord }) {
  const parts = meetingTimeLine(event).split(/(?<= ·) /)
  return parts.map((part) => (
    <Fragment key={part}>
      <span className="meeting-time">{part}</span>{' '}
    </Fragment>
  ))
}
