/*
 * Sends the user's answer to an event right after it was added to the calendar. It loads the
 * invitation for the whole series, checks that it can be answered and then responds. Failures at
 * any of these steps end in the same catch, so the caller gets a text to show instead of a
 * rejected promise.
 */
import type { EventSummary } from '../../../../shared/calendar/calendar.ts'
import type { InvitationStatus } from '../../../../shared/calendar/calendar-mail.ts'
import type { CalendarSource } from '../../../api/calendar-source.ts'
import { responseOutcome } from '../../../events/response-labels.ts'
import { errorMessage } from '../../../lib/error-message.ts'

/** Responds to an invitation that was just added, for all its occurrences. Returns the text to show. */
export async function respondToAdded(
  source: CalendarSource,
  account: string,
  event: EventSummary,
  status: InvitationStatus,
): Promise<string> {
  try {
    const invitation = await source.invitation(account, event, 'series')
    // The first participant is taken as the user. An empty list leaves `own` undefined, which the
    // next line rejects.
    const [own] = invitation.available ? invitation.participants : []
    if (!invitation.available || !own) throw new Error("You can't respond to this event here.")
    if (invitation.reason) throw new Error(invitation.reason)
    const { id, selectionId, uid, revision, scope, recurrenceId } = invitation
    const target = { id, selectionId, uid, revision, scope, recurrenceId }
    const result = await source.respond(account, { ...target, participantId: own.participantId, status })
    return responseOutcome(status, result)
  } catch (error) {
    return `Added to your calendar, but your response was not sent. ${errorMessage(error, 'Your response could not be verified. Reload the invitation.')}`
  }
}
