/*
 * Hands the text of a draft over to another mailbox of the user. It first waits for a running save
 * and refuses if the composer is still occupied or the target has an unsaved draft. Then it
 * collects the fields that can travel, takes the record out of the composer and switches accounts.
 * If the switch fails, the same record is put back, so the text isn't lost.
 */
import { typedAddresses } from '../../shared/mail/mail-address.ts'
import { errorMessage } from '../lib/error-message.ts'
import type { Composer } from './composer.ts'
import { senderOf } from './composer-sender.ts'
import { textWithoutSignature } from './composer-signature.ts'
import { isSaveOpen } from './file-work.ts'
import { IN_TAB_DRAFTS } from './in-tab-drafts.ts'

/** Moves the text to another mailbox, where it becomes a new draft. */
export async function changeMailbox(composer: Composer, key: string, identityId: string): Promise<void> {
  // The state is read only after this wait, since a save can change the record. The checks below
  // are still needed, because other work may be going on by then.
  await composer.waitForSave()
  const { record, files, sending } = composer.state
  const { writing } = composer
  const mailbox = writing.state.otherSenders.find((other) => other.key === key)
  if (!record || !mailbox || isSaveOpen(composer) || sending || files.work) {
    composer.set({ status: 'Wait for saving and uploads to finish, then choose the sender again.' })
    return
  }
  // That mailbox would open its own unsaved draft instead of this text.
  if (IN_TAB_DRAFTS.has(key)) {
    // With `saveFailure` at null, the autosave doesn't treat this as a temporary error and clear
    // it after its retry delay.
    composer.set({ error: NOT_MOVED, saveFailure: null })
    return
  }
  const { draft } = record
  const senderBcc = new Set(senderOf(composer)?.bcc.map(({ email }) => email.toLowerCase()))
  const fields = {
    to: draft.to,
    cc: draft.cc,
    bcc: typedAddresses(draft.bcc)
      .filter((address) => !senderBcc.has(address.toLowerCase()))
      .join(', '),
    subject: draft.subject,
    body: textWithoutSignature(composer).body,
  }
  // Conditions that don't apply leave a falsy entry, which `filter(Boolean)` drops before the
  // notices are joined.
  const notices = [
    draft.id && `The copy saved earlier stays in Drafts of ${composer.source?.accountName || 'the other mailbox'}.`,
    draft.attachments.some(({ isDeleted }) => !isDeleted) && 'Attachments were not carried over. Attach them again.',
    draft.html !== undefined && 'Formatting was reset to plain text.',
  ]
  // Remembers where the text came from while the composer has no record. It is reset if the switch
  // fails, because the text is then back in its own mailbox.
  composer.movedFrom = composer.scope
  composer.set({ record: null, busy: true, error: '', saveFailure: null })
  try {
    await composer.whileOpen(writing.switchAccount(key, identityId, fields, notices.filter(Boolean).join(' ')))
  } catch (error) {
    composer.movedFrom = null
    composer.setRecord(record, { busy: false, error: errorMessage(error, NOT_MOVED) })
  }
}

const NOT_MOVED = 'That mailbox could not be used. Your text is kept here.'
