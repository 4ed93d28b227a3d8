/*
 * Types the routes that handle calendar data found in mail and responses to invitations, pairing
 * answers and posted bodies by route name.
 */
import type {
  CancellationPreview,
  CancellationResult,
  CancellationReview,
  InvitationAction,
  InvitationResult,
  InvitationView,
  MailCalendarPreview,
  MailCalendarSelection,
  MailEventAddAction,
  MailEventAddResult,
} from './calendar-mail.ts'

export interface CalendarMailAnswers {
  'calendar-mail': MailCalendarPreview
  'calendar-mail-add': MailEventAddResult
  'calendar-mail-cancellation': CancellationPreview
  'calendar-mail-cancel': CancellationResult
  'calendar-invitation': InvitationView
  'calendar-respond': InvitationResult
}

export interface CalendarMailRequests {
  'calendar-mail-add': { accountId: string; calendarAccountId: string; action: MailEventAddAction }
  'calendar-mail-cancel': {
    accountId: string
    /**
     * Separate from `accountId`, so the two fields can name different accounts.
     */
    calendarAccountId: string
    selection: MailCalendarSelection
    /**
     * One request can carry several targets, and the type also permits an empty list.
     */
    targets: CancellationReview[]
  }
  'calendar-respond': { accountId: string; action: InvitationAction }
}
