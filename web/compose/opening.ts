import type { SenderIdentity, WritingOptions } from '../../shared/mail.ts'
import { wildcardIdentity } from '../../shared/mail-address.ts'
import { messageOf } from '../lib/message-of.ts'
import { clearQuickReplyDraft } from '../mail/quick-replies.ts'
import type { MailController } from '../mail/store/record.ts'
import type { Composer } from './composer.ts'
import { type ComposerDraft, draftFingerprint } from './composer-draft.ts'
import { addFiles } from './composer-files.ts'
import { textToHtml } from './composer-html.ts'
import { IN_TAB_DRAFTS, type InTabDraft } from './in-tab-drafts.ts'
import { withSignatureImages } from './inline-images.ts'
import { buildReplyDraft } from './reply-draft.ts'
import { newSave } from './saving.ts'
import { addressListText, typedAddresses } from './sender.ts'
import { send } from './sending.ts'
import { applySignature } from './signatures/signature-block.ts'
import { hasSignatureImages } from './signatures/signature-html.ts'
import { readSignaturePreferences, signatureWantedFor } from './signatures/signature-preferences.ts'
import { uploadSignatureImages } from './signatures/signature-uploads.ts'

const TITLES = { reply: 'Reply', 'reply-all': 'Reply all', forward: 'Forward message' }

/** Opens and closes with the mail store, and begins anew when that says to write something else. */
export function keepOpened(composer: Composer): () => void {
  let seen: unknown[] = []
  return composer.follow(() => {
    const { composeOpen, composeScope, draftToEdit } = composer.mail
    const now = [composeOpen, composeScope, draftToEdit]
    if (now.every((value, index) => value === seen[index])) return
    seen = now
    if (!composeOpen) composer.end()
    else if (composer.options?.draftsEnabled) open(composer)
    else composer.mail.setComposeOpen(false)
  })
}

function open(composer: Composer): void {
  const { composeScope = '', composeNotice, draftIntent, draftToEdit } = composer.mail
  const record = IN_TAB_DRAFTS.get(composeScope)
  if (record) {
    recover(composer, record)
    return
  }
  const title = draftToEdit ? 'Edit draft' : draftIntent ? TITLES[draftIntent.mode] : 'New message'
  composer.begin({ title, notice: draftIntent || draftToEdit ? '' : composeNotice })
  load(composer)
}

/** Whatever was asked for: text that has not been saved or sent comes first. */
function recover(composer: Composer, record: InTabDraft): void {
  const names = record.pendingFileNames.join(', ')
  composer.begin({
    record,
    title: 'Recovered draft',
    notice: 'Finish or close this recovered draft before starting another message.',
    status: 'Recovered the draft kept in this tab.',
    files: { work: null, queue: [], error: names && `These files were not uploaded. Choose them again: ${names}` },
  })
}

/** Fetches or builds the draft. After a failure it can be tried again, also without the signature that was the reason. */
export async function load(composer: Composer, { unsigned = false } = {}): Promise<void> {
  const { draftToEdit, draftIntent, preparedAttachment } = composer.mail
  composer.restart()
  composer.set({ busy: true, error: '', signature: null })
  try {
    if (draftToEdit) await loadSaved(composer, draftToEdit)
    else await begin(composer, unsigned)
  } catch (error) {
    const signature = draftToEdit ? null : 'failed'
    composer.set({ busy: false, signature, error: messageOf(error, 'The draft could not load.') })
    return
  }
  if (preparedAttachment) await addFiles(composer, [preparedAttachment])
  // Only here: a draft that was recovered in place of the reply must not leave by itself.
  if (draftIntent?.quick?.send) await send(composer)
}

async function loadSaved(composer: Composer, id: string): Promise<void> {
  const draft = await composer.outcome(composer.mail.loadDraft!(id, composer.opening))
  composer.keep(newRecord(draft, draftFingerprint(draft)), { busy: false })
}

async function begin(composer: Composer, unsigned: boolean): Promise<void> {
  const { mail, options } = composer
  const { draftIntent, composeIdentity } = mail
  const empty = newDraft(mail, options!)
  const answer = draftIntent && buildReplyDraft(draftIntent, options!)
  if (answer?.warning) composer.set({ notice: answer.warning })
  const signed = await sign(composer, { ...empty, ...answer?.draft }, unsigned)
  const { draft, caret } = withQuickReply(mail, signed.draft)
  // What the user asked for is kept at once; an untouched new message never is.
  const saved = draftIntent || composeIdentity ? '' : draftFingerprint(draft)
  composer.caret = draftIntent ? caret : null
  const suggestedSender = (options?.identityEditingEnabled && answer?.suggestedSender) || ''
  composer.keep(newRecord(draft, saved, signed.appliedSignature), { busy: false, suggestedSender })
  if (composer.movedFrom) IN_TAB_DRAFTS.delete(composer.movedFrom)
  composer.movedFrom = null
}

function newRecord(draft: ComposerDraft, saved: string, appliedSignature: string | null = null): InTabDraft {
  return { draft, saved, save: newSave(), appliedSignature, pendingFileNames: [] }
}

function newDraft(mail: MailController, { identities, draftMailboxes }: WritingOptions): ComposerDraft {
  const identity = firstSender(identities, mail.composeIdentity)
  const folder = draftMailboxes.find(({ rights }) => rights.mayReadItems && rights.mayAddItems && rights.mayRemoveItems)
  const { cc = '', bcc = '', subject = '', body = '' } = mail.mailtoDraft ?? {}
  const hidden = [...identity.bcc.map(({ email }) => email), ...typedAddresses(bcc)]
  return {
    draftId: crypto.randomUUID(),
    identityId: identity.id,
    replyTo: addressListText(identity.replyTo),
    mailboxId: folder?.id ?? '',
    to: mail.newRecipient,
    cc,
    bcc: [...new Set(hidden)].join(', '),
    subject,
    body,
    attachments: [],
  }
}

function firstSender(identities: SenderIdentity[], wanted: string): SenderIdentity {
  const plain = identities.find((identity) => !wildcardIdentity(identity))
  const identity = identities.find(({ id }) => id === wanted) ?? plain ?? identities[0]
  if (!identity) throw new Error('This mailbox has no sender to write from.')
  return identity
}

async function sign(composer: Composer, draft: ComposerDraft, unsigned: boolean) {
  const { mail, options, opening } = composer
  const mode = mail.draftIntent?.mode
  const preferences = readSignaturePreferences(composer.scope)
  const wanted = !unsigned && signatureWantedFor(preferences, mode)
  const after = mode ? preferences.placement === 'after' : draft.body !== ''
  let identity = options?.identities.find(({ id }) => id === draft.identityId)
  let { attachments } = draft
  if (wanted && identity && hasSignatureImages(identity.htmlSignature)) {
    composer.set({ signature: 'loading' })
    const upload = options?.uploadsEnabled ? mail.uploadDraftFile : undefined
    const signature = await composer.outcome(
      uploadSignatureImages(identity, upload, opening, attachments, options?.limits),
    )
    identity = signature.identity
    attachments = withSignatureImages(composer, attachments, signature)
    composer.set({ signature: null })
  }
  const { appliedSignature, ...text } = applySignature(draft.body, identity, wanted, after, attachments)
  return { draft: { ...draft, ...text, attachments }, appliedSignature }
}

/** Puts what was written under the message in front, and the caret behind it. */
function withQuickReply(
  { draftIntent }: MailController,
  draft: ComposerDraft,
): { draft: ComposerDraft; caret: number } {
  const { key, body } = draftIntent?.quick ?? { key: '', body: '' }
  if (!body.trim()) return { draft, caret: 0 }
  clearQuickReplyDraft(key)
  const html = draft.html === undefined ? undefined : textToHtml(body) + draft.html.replace(/^<p><\/p>/, '')
  return { draft: { ...draft, body: body + draft.body, ...(html !== undefined && { html }) }, caret: body.length }
}
