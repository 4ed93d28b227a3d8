import type { EventScope, EventSummary } from './calendar.ts'

export type InvitationStatus = 'accepted' | 'tentative' | 'declined'

/** The user as a guest of an event. Several of their addresses may be invited. */
export interface InvitationParticipant {
  participantId: string
  name: string
  address: string
  status: string
  /** Some occurrences were changed after the user responded, and have no response yet. */
  hasOpenDates?: true
  /** The invitation is shown for one occurrence, and the user has not responded to the series yet. */
  isSeriesOpen?: true
}

export type InvitationView =
  | { available: false }
  | {
      available: true
      /** The id of the series, also if the response is for one occurrence. */
      id: string
      /** The id of the listed event or occurrence. */
      selectionId: string
      uid: string
      revision: string
      scope: EventScope
      recurrenceId: string | null
      participants: InvitationParticipant[]
      organizer: string
      canRespond: boolean
      /** Why the user cannot respond; empty if they can. */
      reason: string
    }

export interface InvitationAction {
  /** The id of the series, also if the response is for one occurrence. */
  id: string
  /** The id of the listed event or occurrence. */
  selectionId: string
  uid: string
  revision: string
  scope: EventScope
  recurrenceId: string | null
  participantId: string
  status: InvitationStatus
}

export type InvitationResult = { id: string; notification: 'requested' } | { id: string; unchanged: true }

/** The calendar entries in a message, each with the entry in the user's calendar that it matches. */
export interface MailCalendarPreview {
  name: string
  items: MailCalendarItem[]
}

export interface MailCalendarItem {
  /** Identifies the entry in later requests. */
  sourceRevision: string
  canAdd: boolean
  /** The user is invited, and can respond as soon as the event is in their calendar. */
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
  /** Why an action is not available; often empty. */
  reason: string
}

/** The entry in the user's calendar that an entry in a message refers to. */
export interface MailCalendarMatch {
  accountId: string
  event: EventSummary
  canRespond: boolean
  /** The calendar already has everything that the message says, or a newer version. */
  isCurrent: boolean
}

/** Identifies one entry in the preview of a message. */
export interface MailCalendarSelection {
  messageId: string
  /** The calendar file in the message; empty for all of them. */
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

/**
 * "destroy" removes a stored entry, "exclude" one occurrence of a series, "truncate" an occurrence and all later ones.
 */
export type CancellationKind = 'destroy' | 'exclude' | 'truncate'

/** A stored entry that a cancellation changes, as the user has reviewed it. */
export interface CancellationReview {
  id: string
  revision: string
  kind: CancellationKind
  /** The occurrence that is canceled, or the first of several. */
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
  /** The calendar already has everything that the message says. */
  unchanged: boolean
  targets: (MeetingUpdateReview & {
    unchanged: boolean
    recurrenceId: string | null
    before: EventSummary
    after: EventSummary
    /** The names of the properties that change. */
    changes: string[]
    responseRequested: boolean
  })[]
}

export interface MeetingUpdateResult {
  updated: number
  unchanged: boolean
}
