import { visibleLine } from '../../shared/lib/plain-text.ts'

/**
 * Returns the email address in "mailto:ada@example.org", without characters that would make it look like another one.
 */
export function emailOf(calendarAddress: string): string {
  return visibleLine(calendarAddress.replace(/^mailto:/i, '')).trim()
}
