import type { EventActionResult } from './calendar.ts'

/** Exports one entry or occurrence (`id` and `uid`), or a whole calendar (`calendarId`). */
export interface CalendarExportOptions {
  /** `ics` is for other calendar programs, `json` is a backup with every property. */
  format: 'ics' | 'json'
  id?: string
  uid?: string
  recurrenceId?: string | null
  scope?: 'series' | 'occurrence'
  calendarId?: string
}

export interface CalendarFileResult {
  text: string
  /** The number of entries in the file. A series counts as one. */
  count: number
  filename: string
  type: string
  scope: 'series' | 'occurrence' | 'calendar'
}

/** One entry of a file to import. The page sends `entry` back unchanged, first to review it and then to import it. */
export type CalendarImportRecord =
  | {
      entry: Record<string, unknown>
      title: string
      kind: 'Event' | 'Task'
      /** For a task without a start, its due time. */
      start: string
      recurring: boolean
    }
  | { title: string; error: string }

/** The entry with the same UID that is already in the account. */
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
  /** The entry to replace, as the review returned it. Required for `replace`. */
  existing?: Pick<ExistingEntry, 'id' | 'revision'> | null
}

export interface CalendarFileResponses {
  /** `skipped` is the number of entries that are neither events nor tasks. */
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
