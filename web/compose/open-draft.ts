import type { DraftRecord } from '../../shared/mail/drafts.ts'
import type { SenderIdentity, WritingOptions } from '../../shared/mail/mail.ts'
import { addressListText, typedAddresses, wildcardIdentity } from '../../shared/mail/mail-address.ts'
import { ApiError } from '../api/request.ts'
import { errorMessage } from '../lib/error-message.ts'
import type { QuickReply } from '../workspace/workspace-commands.ts'
import type { Composer, ComposerState } from './composer.ts'
import { type ComposerDraft, draftFingerprint } from './composer-draft.ts'
import { addFiles } from './composer-files.ts'
import { expandTabs, textToHtml } from './composer-html.ts'
import { IN_TAB_DRAFTS, type InTabDraft } from './in-tab-drafts.ts'
import { withSignatureImages } from './inline-images.ts'
import { buildReplyDraft } from './reply-draft.ts'
import { newSave } from './save-draft.ts'
import { checkUntilConfirmed, send, UNCONFIRMED } from './send-message.ts'
import { applySignature } from './signatures/signature-block.ts'
import { hasSignatureImages } from './signatures/signature-html.ts'
import { readSignaturePreferences, signatureWantedFor } from './signatures/signature-preferences.ts'
import { uploadSignatureImages } from './signatures/signature-uploads.ts'
import type { ComposeIntent } from './writing.ts'

const TITLES = { reply: 'Reply', 'reply-all': 'Reply all', forward: 'Forward message', copy: 'New message' }

/** Opens the composer when the user wants to write something, and closes it when the intent is gone. */
export function followIntent(composer: Composer): void {
  const { writing } = composer
  composer.effect(
    () => [writing.state.intent],
    (intent) => {
      if (!intent) composer.end()
      else if (composer.options?.draftsEnabled) open(composer)
      else writing.close()
    },
  )
}

function open(composer: Composer): void {
  const { notice = '', reply, draftId } = composer.intent
  const record = IN_TAB_DRAFTS.get(composer.source?.draftScope ?? '')
  if (record) {
    recover(composer, record)
    return
  }
  const title = draftId ? 'Edit draft' : reply ? TITLES[reply.mode] : 'New message'
  composer.begin({ title, notice, ...movedSendTime(composer) })
  load(composer)
}

/** Returns when a message that was moved from another mailbox is to be sent, or a notice if that isn't possible here. */
function movedSendTime({ movedFrom, options, intent }: Composer): Partial<ComposerState> | undefined {
  const sendTime = movedFrom ? IN_TAB_DRAFTS.get(movedFrom)?.sendTime : undefined
  if (!sendTime?.sendLater || options?.maxDelayedSend) return sendTime
  return { notice: `${intent.notice ?? ''} Messages from this mailbox cannot be sent later.`.trim() }
}

/** Opens an unsaved draft instead of what the user wants to write, so that its text isn't lost. */
function recover(composer: Composer, record: InTabDraft): void {
  const names = record.pendingFileNames.join(', ')
  const error = record.draft.submissionPending ? UNCONFIRMED : ''
  composer.begin({
    ...record.sendTime,
    record,
    title: 'Recovered draft',
    notice: 'Finish or close this recovered draft before starting another message.',
    status: 'Recovered the draft kept in this tab.',
    error,
    files: {
      work: null,
      queue: [],
      errorCount: 0,
      error: names && `These files were not uploaded. Choose them again: ${names}`,
    },
  })
  // Unless the text was begun, the first empty field is focused, but not after an error.
  composer.caret = record.caret || (error ? 0 : null)
  // The sign-in may have ended while the message was being sent.
  void checkUntilConfirmed(composer)
}

/**
 * Loads the saved draft or creates a new one. Can be called again after an error, for example to leave out a signature
 * that could not load.
 */
export async function load(composer: Composer, { unsigned = false } = {}): Promise<void> {
  const { draftId, reply, files = [] } = composer.intent
  composer.restart()
  composer.set({ busy: true, error: '', signature: null })
  try {
    if (draftId) await loadSaved(composer, draftId)
    else await createDraft(composer, unsigned)
  } catch (error) {
    const signature = draftId ? null : 'failed'
    composer.set({ busy: false, signature, error: errorMessage(error, 'The draft could not load.') })
    return
  }
  if (files.length) await addFiles(composer, files)
  // Not earlier: an unfinished draft that was recovered instead of the reply must not be sent.
  if (reply?.quick?.send) await send(composer)
}

async function loadSaved(composer: Composer, id: string): Promise<void> {
  const draft = await composer.whileOpen(loadCurrent(composer, id))
  composer.setRecord(newRecord(draft, draftFingerprint(draft)), { busy: false })
}

/** Also finds a draft that another device has just saved again, which gives it another id. */
async function loadCurrent({ source, signal, intent }: Composer, id: string): Promise<DraftRecord> {
  try {
    return await source!.loadDraft!(id, signal)
  } catch (error) {
    const { permanentDraftId } = intent
    if (!permanentDraftId || !hasCode(error, 'DRAFT_CHANGED')) throw error
    return source!.loadCurrentDraft!(permanentDraftId).catch((error) => {
      throw hasCode(error, 'INVALID_ID') ? new Error('This draft was sent or deleted on another device.') : error
    })
  }
}

function hasCode(error: unknown, code: string): boolean {
  return error instanceof ApiError && error.code === code
}

async function createDraft(composer: Composer, unsigned: boolean): Promise<void> {
  const { intent, options } = composer
  const { reply, identityId } = intent
  const empty = newDraft(intent, options!)
  const replyDraft = reply && buildReplyDraft(reply, options!)
  if (replyDraft?.warning) composer.set({ notice: replyDraft.warning })
  const signed = await addSignature(composer, { ...empty, ...replyDraft?.draft }, unsigned)
  const { draft, caret } = withQuickReply(reply?.quick, signed.draft)
  // Text that was typed elsewhere is saved immediately. An untouched message isn't, as an empty reply would hide
  // earlier ones.
  const hasText = identityId !== undefined || Boolean(reply?.quick?.body.trim())
  const saved = hasText ? '' : draftFingerprint(draft)
  composer.caret = reply ? caret : null
  const suggestedSender = (options?.identityCreationEnabled && replyDraft?.suggestedSender) || ''
  composer.setRecord(newRecord(draft, saved, signed.appliedSignature), { busy: false, suggestedSender })
  if (composer.movedFrom) IN_TAB_DRAFTS.delete(composer.movedFrom)
  composer.movedFrom = null
}

function newRecord(draft: ComposerDraft, saved: string, appliedSignature: string | null = null): InTabDraft {
  return { draft, saved, save: newSave(), appliedSignature, pendingFileNames: [] }
}

function newDraft(
  { identityId, fields }: ComposeIntent,
  { identities, draftMailboxes }: WritingOptions,
): ComposerDraft {
  const identity = initialSender(identities, identityId)
  const folder = draftMailboxes.find(({ rights }) => rights.mayReadItems && rights.mayAddItems && rights.mayRemoveItems)
  const { to = '', cc = '', bcc = '', subject = '', body = '' } = fields ?? {}
  const bccAddresses = [...identity.bcc.map(({ email }) => email), ...typedAddresses(bcc)]
  return {
    draftId: crypto.randomUUID(),
    identityId: identity.id,
    replyTo: addressListText(identity.replyTo),
    mailboxId: folder?.id ?? '',
    to,
    cc,
    bcc: [...new Set(bccAddresses)].join(', '),
    subject,
    body,
    attachments: [],
  }
}

function initialSender(identities: SenderIdentity[], preferredId?: string): SenderIdentity {
  const fixedIdentity = identities.find((identity) => !wildcardIdentity(identity))
  const identity = identities.find(({ id }) => id === preferredId) ?? fixedIdentity ?? identities[0]
  if (!identity) throw new Error('This mailbox has no address to send from.')
  return identity
}

async function addSignature(composer: Composer, draft: ComposerDraft, unsigned: boolean) {
  const { source, options, signal, intent } = composer
  const mode = intent.reply?.mode
  const preferences = readSignaturePreferences(composer.scope)
  const needsSignature = !unsigned && signatureWantedFor(preferences, mode)
  const isAfterQuote = mode ? preferences.placement === 'after' : draft.body !== ''
  let identity = options?.identities.find(({ id }) => id === draft.identityId)
  let { attachments } = draft
  if (needsSignature && identity && hasSignatureImages(identity.htmlSignature)) {
    composer.set({ signature: 'loading' })
    const upload = options?.uploadsEnabled ? source?.uploadDraftFile : undefined
    const signature = await composer.whileOpen(
      uploadSignatureImages(identity, upload, signal, attachments, options?.limits),
    )
    identity = signature.identity
    attachments = withSignatureImages(composer, attachments, signature)
    composer.set({ signature: null })
  }
  const { appliedSignature, ...text } = applySignature(draft.body, identity, needsSignature, isAfterQuote, attachments)
  return { draft: { ...draft, ...text, attachments }, appliedSignature }
}

/** Inserts the quick reply at the top, and returns the caret position after it. */
function withQuickReply(quick: QuickReply | undefined, draft: ComposerDraft): { draft: ComposerDraft; caret: number } {
  if (!quick?.body.trim()) return { draft, caret: 0 }
  const { body } = quick
  quick.onTaken()
  const withText = { ...draft, body: body + draft.body }
  if (draft.html === undefined) return { draft: withText, caret: body.length }
  const html = textToHtml(body) + draft.html.replace(/^<p><\/p>/, '')
  return { draft: { ...withText, html }, caret: expandTabs(body).length }
}
