/** The e-mail address in "mailto:ada@example.org". */
export function emailOf(calendarAddress: string): string {
  return calendarAddress.replace(/^mailto:/i, '')
}
