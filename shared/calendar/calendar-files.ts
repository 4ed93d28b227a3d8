import type { EventActionResult } from './calendar.ts'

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

/** One entry of a file; `entry` goes back to the server as it came, for the review and for the import. */
export type CalendarImportRecord =
  | {
      entry: Record<string, unknown>
      title: string
      kind: 'Event' | 'Task'
      /** When a task has no start: when it is due. */
      start: string
      recurring: boolean
    }
  | { title: string; error: string }

/** The entry of the same identity that the account has already. */
export interface ExistingEntry {
  id: string
  title: string
  revision: string
}

export type CalendarImportReview = { existing: ExistingEntry | null } | { error: string }

export interface CalendarImportAction {
  entry: Record<string, unknown>
  calendarId: string
  mode: 'create' | 'replace'
  /** Keeps the reminders of the file that are shown; none of them ever becomes mail. */
  reminders: boolean
  /** Needed to replace: as the review told it. */
  existing?: Pick<ExistingEntry, 'id' | 'revision'> | null
}

export interface CalendarFileAnswers {
  /** `skipped` counts the entries that are neither events nor tasks. */
  'calendar-import-file': { records: CalendarImportRecord[]; skipped: number }
  'calendar-import-preview': { items: CalendarImportReview[] }
  'calendar-import': EventActionResult
  'calendar-export': CalendarFileResult
}

export interface CalendarFileRequests {
  'calendar-import-file': { accountId: string; format: 'ics' | 'json'; text: string }
  'calendar-import-preview': { accountId: string; entries: Record<string, unknown>[] }
  'calendar-import': { accountId: string; action: CalendarImportAction }
  'calendar-export': { accountId: string; options: CalendarExportOptions }
}
