import type { EventScope } from './calendar.ts'

export type InvitationStatus = 'accepted' | 'tentative' | 'declined'

/** One of the user's own calendar identities among the guests of an event. */
export interface InvitationParticipant {
  participantId: string
  name: string
  address: string
  status: string
}

export type InvitationView =
  | { available: false }
  | {
      available: true
      /** The series, also when one occurrence is answered. */
      id: string
      selectionId: string
      uid: string
      revision: string
      scope: EventScope
      recurrenceId: string | null
      participants: InvitationParticipant[]
      organizer: string
      canRespond: boolean
      /** Why it cannot be answered; empty when it can. */
      reason: string
    }

export interface InvitationAction {
  id: string
  selectionId: string
  uid: string
  revision: string
  scope: EventScope
  recurrenceId: string | null
  participantId: string
  status: InvitationStatus
}

export type InvitationResult = { id: string; notification: 'requested' } | { id: string; unchanged: true }
