import type { EventScope, EventSummary } from './calendar.ts'

export type InvitationStatus = 'accepted' | 'tentative' | 'declined'

/** One of the user's own calendar identities among the guests of an event. */
export interface InvitationParticipant {
  participantId: string
  name: string
  address: string
  status: string
  /** A date was changed since, and this answer does not count for it yet. */
  hasOpenDates?: true
  /** One date alone is asked about here, and the series has no answer yet. */
  isSeriesOpen?: true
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

/** What the calendar files of a message say, beside what the calendar says of it. */
export interface MailCalendarPreview {
  name: string
  items: MailCalendarItem[]
}

export interface MailCalendarItem {
  /** Names the entry in what is done with it later. */
  sourceRevision: string
  canAdd: boolean
  /** The user is invited and, once the event is added, can answer. */
  canAnswer: boolean
  event: EventSummary
  /** "request", "cancel", "publish" and so on. */
  method: string
  organizer: string
  description: string
  descriptionContentType: 'text/plain' | 'text/html'
  locations: string[]
  participants: { name: string; address: string; status: string }[]
  task: boolean
  match: MailCalendarMatch | null
  /** Why something is not offered; often empty. */
  reason: string
}

/** The entry in the user's calendar that a mailed one is about. */
export interface MailCalendarMatch {
  accountId: string
  event: EventSummary
  canRespond: boolean
  /** The message says nothing that the entry does not. */
  isCurrent: boolean
}

/** One entry of a message, as it was previewed. */
export interface MailCalendarSelection {
  messageId: string
  /** One calendar file of the message; empty for all. */
  partId: string
  sourceRevision: string
}

export interface MailEventAddAction extends MailCalendarSelection {
  calendarId: string
}

export interface MailEventAddResult {
  event: EventSummary
  alreadyPresent: boolean
}

/** "destroy" removes a stored entry, "exclude" one date of a series, "truncate" a date and all later ones. */
export type CancellationKind = 'destroy' | 'exclude' | 'truncate'

/** A stored entry that a cancellation changes, as it was reviewed. */
export interface CancellationReview {
  id: string
  revision: string
  kind: CancellationKind
  /** The date that is cancelled, or the first of them. */
  recurrenceId: string | null
}

export interface CancellationPreview {
  scope: EventScope | 'future'
  alreadyRemoved: boolean
  targets: (CancellationReview & { event: EventSummary })[]
}

export interface CancellationResult {
  removed: number
  unchanged: boolean
}

export interface MeetingUpdateReview {
  id: string
  revision: string
}

export interface MeetingUpdatePreview {
  /** The calendar already says all that the message does. */
  unchanged: boolean
  targets: (MeetingUpdateReview & {
    unchanged: boolean
    recurrenceId: string | null
    before: EventSummary
    after: EventSummary
    /** The names of the members that change. */
    changes: string[]
    responseRequested: boolean
  })[]
}

export interface MeetingUpdateResult {
  updated: number
  unchanged: boolean
}
