import type { SenderIdentity } from '../../shared/mail/mail.ts'
import { addressListText, wildcardIdentity } from '../../shared/mail/mail-address.ts'
import { messageOf } from '../lib/message-of.ts'
import { type Composer, isLocked } from './composer.ts'
import { isSaveOpen } from './file-work.ts'
import { IN_TAB_DRAFTS } from './in-tab-drafts.ts'
import { matchesIdentityAddress, typedAddresses } from './sender.ts'
import { replaceSignature, signatureBlock, signatureText } from './signatures/signature-block.ts'

export function senderOf({ state, options }: Composer): SenderIdentity | undefined {
  return options?.identities.find(({ id }) => id === state.record?.draft.identityId)
}

/** The address that the message comes from; nothing while it is not one that the sender may use. */
export function sendingAddress(composer: Composer): string | undefined {
  const identity = senderOf(composer)
  if (!identity) return undefined
  const address = wildcardIdentity(identity) ? composer.state.record?.draft.fromEmail : identity.email
  return matchesIdentityAddress(identity, address) ? address : undefined
}

/** Takes another sender of the same mailbox. What belongs to the sender follows, unless the user has changed it. */
export function changeSender(composer: Composer, id: string): void {
  const { record } = composer.state
  const sender = composer.options?.identities.find((identity) => identity.id === id)
  if (!record || !sender || isLocked(composer.state)) return
  const { draft, appliedSignature } = record
  const before = senderOf(composer)
  const formatted = draft.html !== undefined
  const signed = formatted
    ? { body: draft.body, applied: null, review: true }
    : replaceSignature(draft.body, appliedSignature, signatureBlock(signatureText(sender)))
  const follows = (field: 'bcc' | 'replyTo') => draft[field] === addressListText(before?.[field] ?? [])
  const keepsAddress = wildcardIdentity(sender) && matchesIdentityAddress(sender, draft.fromEmail)
  const notices = [
    signed.review &&
      'Sender changed. Existing signature text was kept; review it or insert the selected sender’s signature.',
    !follows('bcc') && 'Your edited Bcc recipients were kept. Review them for this sender.',
    !follows('replyTo') && 'Your custom Reply-To was kept. Review it for this sender.',
  ]
  const { error, saveFailed } = composer.state
  const solved = saveFailed === 'unfit' || (error.startsWith('Finish the sender') && !record.save.request)
  composer.keep(
    {
      ...record,
      appliedSignature: signed.applied,
      draft: {
        ...draft,
        identityId: id,
        body: signed.body,
        bcc: follows('bcc') ? addressListText(sender.bcc) : draft.bcc,
        replyTo: follows('replyTo') ? addressListText(sender.replyTo) : draft.replyTo,
        fromEmail: keepsAddress ? draft.fromEmail : undefined,
      },
    },
    { notice: notices.filter(Boolean).join(' '), status: 'Unsaved changes', prompt: null, error: solved ? '' : error },
  )
}

/** Goes on with the text in another mailbox, in the place of this draft. */
export async function changeMailbox(composer: Composer, key: string, identityId: string): Promise<void> {
  await composer.endOfSave()
  const { record, files, sending } = composer.state
  const { writing } = composer
  const mailbox = writing.state.otherSenders.find((other) => other.key === key)
  if (!record || !mailbox || isSaveOpen(composer) || sending || files.work) {
    composer.set({ status: 'Wait for saving and uploads to finish, then choose the sender again.' })
    return
  }
  // The draft that waits there would be shown in the place of this text.
  if (IN_TAB_DRAFTS.has(key)) {
    composer.set({ error: KEPT_HERE, saveFailed: null })
    return
  }
  const { draft, appliedSignature } = record
  const own = new Set(senderOf(composer)?.bcc.map(({ email }) => email.toLowerCase()))
  const unsigned = replaceSignature(draft.body, appliedSignature, '')
  const carried = {
    to: draft.to,
    cc: draft.cc,
    bcc: typedAddresses(draft.bcc)
      .filter((address) => !own.has(address.toLowerCase()))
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
  composer.set({ record: null, busy: true, error: '', saveFailed: null })
  try {
    await composer.outcome(writing.switchAccount(key, identityId, carried, notices.filter(Boolean).join(' ')))
  } catch (error) {
    composer.movedFrom = null
    composer.keep(record, { busy: false, error: messageOf(error, KEPT_HERE) })
  }
}

const KEPT_HERE = 'That mailbox could not be used. Your text is kept here.'
