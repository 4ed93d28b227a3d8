import type {
  InvitationAction,
  InvitationResult,
  InvitationView,
  MailCalendarPreview,
  MailEventAddAction,
  MailEventAddResult,
} from './calendar-mail.ts'

export interface CalendarMailAnswers {
  'calendar-mail': MailCalendarPreview
  'calendar-mail-add': MailEventAddResult
  'calendar-invitation': InvitationView
  'calendar-respond': InvitationResult
}

export interface CalendarMailRequests {
  'calendar-mail-add': { accountId: string; calendarAccountId: string; action: MailEventAddAction }
  'calendar-respond': { accountId: string; action: InvitationAction }
}
