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
  MeetingUpdatePreview,
  MeetingUpdateResult,
  MeetingUpdateReview,
} from './calendar-mail.ts'

export interface CalendarMailResponses {
  'calendar-mail': MailCalendarPreview
  'calendar-mail-add': MailEventAddResult
  'calendar-mail-update-preview': MeetingUpdatePreview
  'calendar-mail-update': MeetingUpdateResult
  'calendar-mail-cancellation': CancellationPreview
  'calendar-mail-cancel': CancellationResult
  'calendar-invitation': InvitationView
  'calendar-respond': InvitationResult
}

export interface CalendarMailRequests {
  'calendar-mail-add': { accountId: string; calendarAccountId: string; action: MailEventAddAction }
  'calendar-mail-update': {
    accountId: string
    calendarAccountId: string
    selection: MailCalendarSelection
    targets: MeetingUpdateReview[]
  }
  'calendar-mail-cancel': {
    accountId: string
    calendarAccountId: string
    selection: MailCalendarSelection
    targets: CancellationReview[]
  }
  'calendar-respond': { accountId: string; action: InvitationAction }
}
