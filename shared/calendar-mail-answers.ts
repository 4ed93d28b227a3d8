import type { InvitationAction, InvitationResult, InvitationView } from './calendar-mail.ts'

export interface CalendarMailAnswers {
  'calendar-invitation': InvitationView
  'calendar-respond': InvitationResult
}

export interface CalendarMailRequests {
  'calendar-respond': { accountId: string; action: InvitationAction }
}
