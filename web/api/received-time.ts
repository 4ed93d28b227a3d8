import { localTimeZone } from '../lib/local-date-time.ts'
import type { MailMessage } from './message.ts'

/** The time zone of the formats. Reading it for each message would be too slow. */
let timeZone = localTimeZone()
let formats = createFormats()

function createFormats() {
  return {
    time: new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' }),
    day: new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric', year: 'numeric' }),
  }
}

/** Adopts the device's time zone. Returns whether it has changed. */
export function updateTimeZone(): boolean {
  const before = timeZone
  timeZone = localTimeZone()
  if (timeZone === before) return false
  formats = createFormats()
  return true
}

export function receivedTime(received: Date): { time: string; day: string } {
  if (Number.isNaN(received.getTime())) return { time: '', day: 'Unknown date' }
  return { time: formats.time.format(received), day: formats.day.format(received) }
}

/** Formats when a message was received, for the user's locale. */
export function receivedText({ receivedAt, day, time }: MailMessage): string {
  const received = new Date(receivedAt)
  return Number.isNaN(received.getTime()) ? `${day} ${time}`.trim() : received.toLocaleString()
}
