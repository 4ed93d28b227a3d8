import type { PublicSession } from '../../shared/accounts/session.ts'
import type {
  CancellationReview,
  MailCalendarSelection,
  MailEventAddAction,
  MeetingUpdateReview,
} from '../../shared/calendar/calendar-mail.ts'
import { accountApi } from './account-api.ts'

/**
 * Adds the calendar files of a message to a calendar account of the same sign-in. Never sends a response to the
 * organizer.
 */
export type MeetingMembers = ReturnType<typeof meetings>

export function meetings(session: PublicSession, accountId: string) {
  const { get, post } = accountApi(session, accountId)
  return {
    /** Reads one calendar file of the message, or all of them if `partId` is empty. */
    calendarMail: (id: string, partId: string, calendarAccountId: string, signal?: AbortSignal) =>
      get('calendar-mail', { id, partId, calendarAccountId }, signal),
    addCalendarMail: (calendarAccountId: string, action: MailEventAddAction) =>
      post('calendar-mail-add', { accountId, calendarAccountId, action }),
    calendarMailCancellation: (calendarAccountId: string, selection: MailCalendarSelection, signal?: AbortSignal) =>
      get('calendar-mail-cancellation', { calendarAccountId, ...selection }, signal),
    cancelCalendarMail: (calendarAccountId: string, selection: MailCalendarSelection, targets: CancellationReview[]) =>
      post('calendar-mail-cancel', { accountId, calendarAccountId, selection, targets }),
    calendarMailUpdatePreview: (calendarAccountId: string, selection: MailCalendarSelection, signal?: AbortSignal) =>
      get('calendar-mail-update-preview', { calendarAccountId, ...selection }, signal),
    updateCalendarMail: (calendarAccountId: string, selection: MailCalendarSelection, targets: MeetingUpdateReview[]) =>
      post('calendar-mail-update', { accountId, calendarAccountId, selection, targets }),
  }
}
