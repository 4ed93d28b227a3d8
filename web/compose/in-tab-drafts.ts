import type { SavedDraft } from '../../shared/mail/drafts.ts'
import { connectionKey, connectionKeyOf, type DraftScope } from '../api/draft-scope.ts'
import type { UnconfirmedWrite } from '../api/unconfirmed-write.ts'
import { type ComposerDraft, type DraftRequest, draftFingerprint } from './composer-draft.ts'

/** When to send a message. */
export interface SendTime {
  sendLater: boolean
  /** The value of a local date and time field. */
  sendAt: string
  timeZone: string
}

/** A draft that is open in the composer. */
export interface InTabDraft {
  draft: ComposerDraft
  /** The fingerprint of the last text that the server has confirmed. Empty if the draft must be saved in any case. */
  saved: string
  /** When it was saved, unless it was loaded from the server. */
  savedAt?: number
  /** Keeps a save request whose outcome is unknown. */
  save: UnconfirmedWrite<DraftRequest, SavedDraft>
  /** The signature that the composer has inserted into the plain body. */
  appliedSignature: string | null
  /** The names of files that have not been uploaded yet. */
  pendingFileNames: string[]
  /** Where the caret was, as described for `Composer.caret`. */
  caret?: number | null
  sendTime?: SendTime
}

/** One draft per account, kept until the page is closed. Mail is never written to the browser's storage. */
export const IN_TAB_DRAFTS = new Map<DraftScope, InTabDraft>()

/** Whether a message is open in one of the accounts of a mailbox. */
export function hasInTabDraft(mailbox: { serverId: string; username: string }): boolean {
  return [...IN_TAB_DRAFTS.keys()].some((scope) => connectionKeyOf(scope) === connectionKey(mailbox))
}

export function isSaved({ draft, saved, save }: InTabDraft): boolean {
  return !save.request && draftFingerprint(draft) === saved
}

/**
 * Warns before the page is closed while a draft is unsaved, even if its session has ended and it waits here for the
 * next one.
 */
export function warnOfUnsavedDrafts(event: BeforeUnloadEvent): void {
  if (![...IN_TAB_DRAFTS.values()].every(isSaved)) event.preventDefault()
}

const signOuts = new Map<string, number>()

/** Changes when the mailbox is signed out. Work that was started before must then be dropped. */
export function composerGeneration(scope: DraftScope): number {
  return signOuts.get(connectionKeyOf(scope)) ?? 0
}

/** Called when signing out, so that the next user doesn't see unsent text. */
export function forgetInTabDrafts(serverId: string, username: string): void {
  const identity = connectionKey({ serverId, username })
  signOuts.set(identity, (signOuts.get(identity) ?? 0) + 1)
  for (const scope of IN_TAB_DRAFTS.keys()) if (connectionKeyOf(scope) === identity) IN_TAB_DRAFTS.delete(scope)
}
