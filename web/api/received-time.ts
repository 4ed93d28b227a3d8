import { localTimeZone } from '../lib/local-date-time.ts'
import type { MailMessage } from './message.ts'

/** Created with the first message, because finding the time zone takes a while, which the sign-in page doesn't need. */
let formats: ReturnType<typeof createFormats> | undefined

function createFormats() {
  return {
    timeZone: localTimeZone(),
    time: new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' }),
    day: new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric', year: 'numeric' }),
  }
}

/** Adopts the device's time zone. Returns whether it has changed. */
export function updateTimeZone(): boolean {
  if (!formats || formats.timeZone === localTimeZone()) return false
  formats = createFormats()
  return true
}

export function receivedTime(received: Date): { time: string; day: string } {
  if (Number.isNaN(received.getTime())) return { time: '', day: 'Unknown date' }
  formats ??= createFormats()
  return { time: formats.time.format(received), day: formats.day.format(received) }
}

/** Formats when a message was received, for the user's locale. */
export function receivedText({ receivedAt, day, time }: MailMessage): string {
  const received = new Date(receivedAt)
  return Number.isNaN(received.getTime()) ? `${day} ${time}`.trim() : received.toLocaleString()
}
