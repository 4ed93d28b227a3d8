/** One event or task, or a date of it, with `id` and `uid`; or all of a calendar with `calendarId`. */
export interface CalendarExportOptions {
  /** For other calendar programs, or a backup that keeps every field. */
  format: 'ics' | 'json'
  id?: string
  uid?: string
  recurrenceId?: string | null
  scope?: 'series' | 'occurrence'
  calendarId?: string
}

export interface CalendarFileResult {
  text: string
  /** How many different entries the file has. */
  count: number
  filename: string
  type: string
  scope: 'series' | 'occurrence' | 'calendar'
}

export interface CalendarFileAnswers {
  'calendar-export': CalendarFileResult
}

export interface CalendarFileRequests {
  'calendar-export': { accountId: string; options: CalendarExportOptions }
}
