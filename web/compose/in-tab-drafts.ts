import type { SavedDraft } from '../../shared/mail/drafts.ts'
import { connectionKey, type DraftScope, identityOf } from '../api/draft-scope.ts'
import type { OpenWrite } from '../api/open-write.ts'
import { type ComposerDraft, type DraftRequest, draftFingerprint } from './composer-draft.ts'

/** What the composer works on. */
export interface InTabDraft {
  draft: ComposerDraft
  /** The fingerprint of what the server confirmed last; empty when the draft must be saved in any case. */
  saved: string
  /** When that was, if it was here. */
  savedAt?: number
  /** Holds the save whose outcome is open. */
  save: OpenWrite<DraftRequest, SavedDraft>
  /** The signature that the composer itself put into the body; null when it put none there. */
  appliedSignature: string | null
  /** Files that were chosen and are not uploaded. */
  pendingFileNames: string[]
}

/** One draft for each account, for as long as the page lives. Mail is never written to the browser's storage. */
export const IN_TAB_DRAFTS = new Map<DraftScope, InTabDraft>()

export function isSaved({ draft, saved, save }: InTabDraft): boolean {
  return !save.request && draftFingerprint(draft) === saved
}

/** When a sign-in ends, its draft waits here unseen for the next one: leaving the page would lose it. */
export function warnOfWaitingDrafts(event: BeforeUnloadEvent): void {
  if (![...IN_TAB_DRAFTS.values()].every(isSaved)) event.preventDefault()
}

const signOuts = new Map<string, number>()

/** Another number than before says that the mailbox was signed out in between: what was under way is nobody's now. */
export function composerGeneration(scope: DraftScope): number {
  return signOuts.get(identityOf(scope)) ?? 0
}

/** Unsent text must not wait for whoever signs in next. */
export function forgetInTabDrafts(serverId: string, username: string): void {
  const identity = connectionKey({ serverId, username })
  signOuts.set(identity, (signOuts.get(identity) ?? 0) + 1)
  for (const scope of IN_TAB_DRAFTS.keys()) if (identityOf(scope) === identity) IN_TAB_DRAFTS.delete(scope)
}
