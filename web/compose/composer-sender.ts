/*
 * Determines which identity and address a message is sent from, and moves a message to another
 * identity. The draft stores only the id of its identity, which is looked up in the current
 * writing options, so an identity that is no longer offered yields undefined. Changing the sender
 * compares the draft with the old identity first, then replaces the unedited parts in a single
 * update of the record.
 */
import type { SenderIdentity } from '../../shared/mail/mail.ts'
import { addressListText, wildcardIdentity } from '../../shared/mail/mail-address.ts'
import { type Composer, isLocked } from './composer.ts'
import { matchesIdentityAddress } from './sender.ts'
import { replaceSignature, signatureBlock, signatureText } from './signatures/signature-block.ts'

export function senderOf({ state, options }: Composer): SenderIdentity | undefined {
  return options?.identities.find(({ id }) => id === state.record?.draft.identityId)
}

/** The address to send from. Undefined while it is not one that the sender may use. */
export function sendingAddress(composer: Composer): string | undefined {
  const identity = senderOf(composer)
  if (!identity) return undefined
  // A wildcard identity has no single address, so the draft carries the chosen one. Either way the
  // address must still match the identity.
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
  // A formatted body is left alone. Its applied signature becomes null, meaning unknown, and the
  // notice asks the user to check the text.
  const signature =
    draft.html !== undefined
      ? { body: draft.body, applied: null, review: true }
      : replaceSignature(draft.body, appliedSignature, signatureBlock(signatureText(sender)))
  // Without an old sender, the default is an empty list, so any Bcc or Reply-To in the draft
  // counts as edited and is kept.
  const isUnedited = (field: 'bcc' | 'replyTo') => draft[field] === addressListText(oldSender?.[field] ?? [])
  const keepsAddress = wildcardIdentity(sender) && matchesIdentityAddress(sender, draft.fromEmail)
  const notices = [
    signature.review &&
      'Sender changed. Existing signature text was kept; review it or insert the selected sender’s signature.',
    !isUnedited('bcc') && 'Your edited Bcc recipients were kept. Review them for this sender.',
    !isUnedited('replyTo') && 'Your custom Reply-To was kept. Review it for this sender.',
  ]
  const { error, saveFailure } = composer.state
  // Another sender settles an invalid draft, but a sender failure only if no save request is still
  // kept. Other errors stay visible.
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
