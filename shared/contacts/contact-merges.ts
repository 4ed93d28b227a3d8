import type { JsonObject } from '../lib/json.ts'
import type { ContactSummary } from './contacts.ts'

/** A disagreement between the contacts that are merged: the user says whose value stays. */
export interface MergeConflict {
  /** The path of the value; a choice is made under this name. */
  key: string
  label: string
  /** The contact whose value was chosen. */
  selected: string | null
  options: { contactId: string; value: unknown }[]
}

/** By the keys of the conflicts, the ids of the contacts whose values stay. */
export type MergeChoices = Record<string, string>

export interface MergeReview {
  /** Names all that was shown: what is prepared has to be the same. */
  reviewHash: string
  complete: boolean
  keeperId: string
  contacts: ContactSummary[]
  conflicts: MergeConflict[]
  combined: JsonObject
  referenceCount: number
  /** Other contacts and groups that point at one that goes. */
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

/** The contacts that a merge is about. */
export interface MergeSelection {
  ids: string[]
  keeperId: string
  choices?: MergeChoices
}
