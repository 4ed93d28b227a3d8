import type { JsonObject } from '../lib/json.ts'
import type { ContactSummary } from './contacts.ts'

/** A property that differs between the merged contacts, so that the user has to choose a value. */
export interface MergeConflict {
  /** The path of the property. Choices refer to it. */
  key: string
  label: string
  /** The id of the contact whose value was chosen. */
  selected: string | null
  options: { contactId: string; value: unknown }[]
}

/** The ids of the contacts whose values were chosen, by the keys of the conflicts. */
export type MergeChoices = Record<string, string>

export interface MergeReview {
  /** Identifies what the user has reviewed. The merge can only be prepared while it is still the same. */
  reviewHash: string
  complete: boolean
  keeperId: string
  contacts: ContactSummary[]
  conflicts: MergeConflict[]
  combined: JsonObject
  referenceCount: number
  /** Other contacts and groups that refer to a contact that will be removed. */
  references: { id: string; name: string; kind: string }[]
}

export type MergePhase =
  'reviewed' | 'pending' | 'updates-confirmed' | 'removing' | 'complete' | 'blocked' | 'abandoned'

export interface MergeView {
  id: string
  revision: string
  phase: MergePhase
  /** In milliseconds. */
  createdAt: number
  updatedAt: number
  keeperId: string
  contacts: ContactSummary[]
  steps: MergeStepView[]
  notice: string
}

export interface MergeStepView {
  id: string
  name: string
  kind: 'update' | 'destroy'
  status: 'confirmed' | 'unconfirmed' | 'rejected' | 'waiting'
}

export interface RemovalReview {
  id: string
  revision: string
  reviewHash: string
  contacts: ContactSummary[]
  checked: RemovalCheck
}

export interface RemovalCheck {
  state: string
  referenceFingerprint: string
}

export interface MergeBackup {
  name: string
  text: string
  count: number
  selectedCount: number
}

/** The contacts to merge. */
export interface MergeSelection {
  ids: string[]
  keeperId: string
  choices?: MergeChoices
}
