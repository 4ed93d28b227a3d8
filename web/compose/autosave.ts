import { isEmailAddress, typedAddresses } from '../../shared/mail/mail-address.ts'
import type { Composer, ComposerState } from './composer.ts'
import { type ComposerDraft, draftFingerprint } from './composer-draft.ts'
import { senderOf, sendingAddress } from './composer-sender.ts'
import { isTextChanging } from './file-work.ts'
import { isSaved } from './in-tab-drafts.ts'
import { save } from './save-draft.ts'

const AUTOSAVE_DELAY_MS = 1000
/** After a temporary error, such as a lost connection. */
const RETRY_DELAY_MS = 15_000

/** Saves changes when the user pauses, and retries after temporary errors. */
export function autosave(composer: Composer): void {
  const { environment } = composer.writing.workspace
  composer.effect(
    () => {
      const { record, busy, sending, error } = composer.state
      return [record?.draft, record?.saved, busy, sending, error, isTextChanging(composer)]
    },
    () => composer.clock.after(environment.isSuspended() ? 0 : AUTOSAVE_DELAY_MS, () => saveChanges(composer)),
  )
  // Separate from the effect above, so that typing doesn't postpone the retry.
  composer.effect(
    () => [composer.state.error !== '' && composer.state.saveFailure === 'temporary'],
    (canRetry) => (canRetry ? composer.clock.after(RETRY_DELAY_MS, () => allowRetry(composer)) : undefined),
  )
  // Signing in again creates a new source for the same account.
  composer.effect(
    () => [composer.source],
    () => allowRetry(composer, 'signedOut'),
  )
}

/** After such an error, changes aren't saved until this is called. */
export function allowRetry(composer: Composer, failure: ComposerState['saveFailure'] = 'temporary'): void {
  if (composer.state.saveFailure === failure) composer.set({ error: '', saveFailure: null })
}

export function saveChanges(composer: Composer): void {
  const { record, status } = composer.state
  if (shouldSave(composer)) save(composer, autosavedDraft(composer))
  // A letter was typed and deleted again.
  else if (record && isSaved(record) && status === 'Unsaved changes')
    composer.set({ status: record.draft.id ? 'Saved to Drafts' : '' })
}

function shouldSave(composer: Composer): boolean {
  const { record, busy, sending, error } = composer.state
  if (!record || busy || sending || error || isTextChanging(composer) || record.draft.submissionPending) return false
  if (draftFingerprint(record.draft) === record.saved) return false
  if (record.save.request) return true
  const isSenderUnfinished = senderOf(composer) !== undefined && sendingAddress(composer) === undefined
  return !isSenderUnfinished && draftFingerprint(autosavedDraft(composer)) !== record.saved
}

/** Unfinished addresses are reported when the user saves, closes or sends the message. */
function autosavedDraft({ state: { record, closing } }: Composer): ComposerDraft {
  return closing ? record!.draft : withoutUnfinishedAddresses(record!.draft)
}

/** The server would reject unfinished addresses together with the text. */
export function withoutUnfinishedAddresses(draft: ComposerDraft): ComposerDraft {
  const { to, cc, bcc, replyTo } = draft
  return {
    ...draft,
    to: finishedAddresses(to),
    cc: finishedAddresses(cc),
    bcc: finishedAddresses(bcc),
    replyTo: finishedAddresses(replyTo),
  }
}

function finishedAddresses(text: string): string {
  const addresses = typedAddresses(text)
  const finished = addresses.filter(isEmailAddress)
  return finished.length === addresses.length ? text : finished.join(', ')
}
