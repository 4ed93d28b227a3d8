import { visibleLine } from '../../shared/lib/plain-text.ts'

/** The e-mail address in "mailto:ada@example.org", as it reads. */
export function emailOf(calendarAddress: string): string {
  return visibleLine(calendarAddress.replace(/^mailto:/i, '')).trim()
}
