import { localTimeZone } from '../lib/local-date-time.ts'
import type { MailMessage } from './message.ts'

/** Of the zone that the device was in when it was last looked at: to ask for each message would take too long. */
let zone = localTimeZone()
let formats = formatsHere()

function formatsHere() {
  return {
    clock: new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' }),
    calendar: new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric', year: 'numeric' }),
  }
}

/** True when the device has come to another time zone since the last look. From then on times are told on its clock. */
export function updateTimeZone(): boolean {
  const before = zone
  zone = localTimeZone()
  if (zone === before) return false
  formats = formatsHere()
  return true
}

export function receivedTime(received: Date): { time: string; day: string } {
  if (Number.isNaN(received.getTime())) return { time: '', day: 'Unknown date' }
  return { time: formats.clock.format(received), day: formats.calendar.format(received) }
}

/** When a message came, in the reader's own way of writing dates. */
export function receivedText({ receivedAt, day, time }: MailMessage): string {
  const received = new Date(receivedAt)
  return Number.isNaN(received.getTime()) ? `${day} ${time}`.trim() : received.toLocaleString()
}
