import type { CalendarSource } from '../../api/calendar-source.ts'
import { errorMessage } from '../../lib/error-message.ts'

/** Attaches files to an event that was just made, whatever becomes of each. Tells what did not go; empty when all did. */
export async function attachFiles(source: CalendarSource, account: string, id: string, files: File[]): Promise<string> {
  const names: string[] = []
  let reason: string | undefined
  for (const file of files) {
    try {
      await source.addAttachment(account, id, file)
    } catch (error) {
      names.push(file.name)
      reason ??= errorMessage(error, '')
    }
  }
  if (reason === undefined) return ''
  const text = `The event was saved, but ${names.join(', ')} could not be attached. ${reason} Open the event to try again.`
  return text.replace(/\s+/g, ' ').trim()
}
