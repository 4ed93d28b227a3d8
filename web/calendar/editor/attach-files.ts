import type { CalendarSource } from '../../api/calendar-source.ts'
import { errorMessage } from '../../lib/error-message.ts'

/**
 * Attaches files to a new event. Continues after a failure. Returns a message about the files that failed, or an empty
 * text.
 */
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
