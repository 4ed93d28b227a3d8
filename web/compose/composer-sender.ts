import type { SenderIdentity } from '../../shared/mail/mail.ts'
import { addressListText, typedAddresses, wildcardIdentity } from '../../shared/mail/mail-address.ts'
import { errorMessage } from '../lib/error-message.ts'
import { type Composer, isLocked } from './composer.ts'
import { isSaveOpen } from './file-work.ts'
import { IN_TAB_DRAFTS } from './in-tab-drafts.ts'
import { matchesIdentityAddress } from './sender.ts'
import { replaceSignature, signatureBlock, signatureText } from './signatures/signature-block.ts'

export function senderOf({ state, options }: Composer): SenderIdentity | undefined {
  return options?.identities.find(({ id }) => id === state.record?.draft.identityId)
}

/** The address to send from. Undefined while it is not one that the sender may use. */
export function sendingAddress(composer: Composer): string | undefined {
  const identity = senderOf(composer)
  if (!identity) return undefined
  const address = wildcardIdentity(identity) ? composer.state.record?.draft.fromEmail : identity.email
  return matchesIdentityAddress(identity, address) ? address : undefined
}

/**
 * Selects another sender of the same mailbox. The signature, Bcc and Reply-To of the sender are replaced unless the
 * user has edited them.
 */
export function changeSender(composer: Composer, id: string): void {
  const { record } = composer.state
  const sender = composer.options?.identities.find((identity) => identity.id === id)
  if (!record || !sender || isLocked(composer.state)) return
  const { draft, appliedSignature } = record
  const oldSender = senderOf(composer)
  const signature =
    draft.html !== undefined
      ? { body: draft.body, applied: null, review: true }
      : replaceSignature(draft.body, appliedSignature, signatureBlock(signatureText(sender)))
  const isUnedited = (field: 'bcc' | 'replyTo') => draft[field] === addressListText(oldSender?.[field] ?? [])
  const keepsAddress = wildcardIdentity(sender) && matchesIdentityAddress(sender, draft.fromEmail)
  const notices = [
    signature.review &&
      'Sender changed. Existing signature text was kept; review it or insert the selected sender’s signature.',
    !isUnedited('bcc') && 'Your edited Bcc recipients were kept. Review them for this sender.',
    !isUnedited('replyTo') && 'Your custom Reply-To was kept. Review it for this sender.',
  ]
  const { error, saveFailure } = composer.state
  const isSolved = saveFailure === 'invalid' || (saveFailure === 'sender' && !record.save.request)
  composer.setRecord(
    {
      ...record,
      appliedSignature: signature.applied,
      draft: {
        ...draft,
        identityId: id,
        body: signature.body,
        bcc: isUnedited('bcc') ? addressListText(sender.bcc) : draft.bcc,
        replyTo: isUnedited('replyTo') ? addressListText(sender.replyTo) : draft.replyTo,
        fromEmail: keepsAddress ? draft.fromEmail : undefined,
      },
    },
    {
      notice: notices.filter(Boolean).join(' '),
      status: 'Unsaved changes',
      prompt: null,
      error: isSolved ? '' : error,
    },
  )
}

/** Moves the text to another mailbox, where it becomes a new draft. */
export async function changeMailbox(composer: Composer, key: string, identityId: string): Promise<void> {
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
    composer.set({ error: NOT_MOVED, saveFailure: null })
    return
  }
  const { draft, appliedSignature } = record
  const senderBcc = new Set(senderOf(composer)?.bcc.map(({ email }) => email.toLowerCase()))
  const unsigned = replaceSignature(draft.body, appliedSignature, '')
  const fields = {
    to: draft.to,
    cc: draft.cc,
    bcc: typedAddresses(draft.bcc)
      .filter((address) => !senderBcc.has(address.toLowerCase()))
      .join(', '),
    subject: draft.subject,
    body: unsigned.review ? draft.body : unsigned.body,
  }
  const notices = [
    draft.id && `The copy saved earlier stays in Drafts of ${composer.source?.accountName || 'the other mailbox'}.`,
    draft.attachments.length > 0 && 'Attachments were not carried over. Attach them again.',
    draft.html !== undefined && 'Formatting was reset to plain text.',
  ]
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
