/*
 * Turns a request in the writing store into a draft in the composer. A record kept in this tab
 * wins; otherwise a saved draft is fetched, or a new one is built in layers: empty fields, reply,
 * signature, then quick reply text. The layers depend on this order, because each works on the
 * body that the one before left. Loading can be repeated after a failure, and only a successful
 * load goes on to attach a file or send.
 */
import type { SenderIdentity, WritingOptions } from '../../shared/mail/mail.ts'
import { addressListText, wildcardIdentity } from '../../shared/mail/mail-address.ts'
import { messageOf } from '../lib/message-of.ts'
import type { QuickReply } from '../workspace/hand-overs.ts'
import type { Composer } from './composer.ts'
import { type ComposerDraft, draftFingerprint } from './composer-draft.ts'
import { addFiles } from './composer-files.ts'
import { textToHtml } from './composer-html.ts'
import { IN_TAB_DRAFTS, type InTabDraft } from './in-tab-drafts.ts'
import { withSignatureImages } from './inline-images.ts'
import { buildReplyDraft } from './reply-draft.ts'
import { newSave } from './saving.ts'
import { typedAddresses } from './sender.ts'
import { send } from './sending.ts'
import { applySignature } from './signatures/signature-block.ts'
import { hasSignatureImages } from './signatures/signature-html.ts'
import { readSignaturePreferences, signatureWantedFor } from './signatures/signature-preferences.ts'
import { uploadSignatureImages } from './signatures/signature-uploads.ts'
import type { Opening } from './writing.ts'

const TITLES = { reply: 'Reply', 'reply-all': 'Reply all', forward: 'Forward message', copy: 'New message' }

/** Opens and closes as the writing store says, and begins anew when that says to write something else. */
export function keepOpened(composer: Composer): () => void {
  const { writing } = composer
  // The request that was handled last. It is compared by reference, so a notification that leaves
  // the same object in place doesn't begin the draft again.
  let seen: Opening | null = null
  const follow = () => {
    const { opening } = writing.state
    if (opening === seen) return
    // Set before acting, so that a notification raised by the calls below finds this request
    // already handled.
    seen = opening
    if (!opening) composer.end()
    else if (composer.options?.draftsEnabled) open(composer)
    else writing.close()
  }
  // Handles a request that was made before the subscription; later ones arrive through it.
  follow()
  return writing.subscribe(follow)
}

function open(composer: Composer): void {
  const { notice = '', answer, draftId } = composer.opened
  const record = IN_TAB_DRAFTS.get(composer.source?.draftScope ?? '')
  // This path doesn't reach load, so the requested draft, file and quick reply stay untouched
  // while the old text is on screen.
  if (record) {
    recover(composer, record)
    return
  }
  const title = draftId ? 'Edit draft' : answer ? TITLES[answer.mode] : 'New message'
  composer.begin({ title, notice })
  // Not awaited: load puts a failure to fetch or build the draft into the composer's state instead
  // of throwing it.
  load(composer)
}

/** Whatever was asked for: text that has not been saved or sent comes first. */
function recover(composer: Composer, record: InTabDraft): void {
  // Only the names of pending files are in the record, so the user has to choose them again.
  // Without names this is an empty string, and the error below stays empty too.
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
  const { draftId, answer, file } = composer.opened
  composer.restart()
  // Also clears the error and the signature state of an earlier attempt.
  composer.set({ busy: true, error: '', signature: null })
  try {
    if (draftId) await loadSaved(composer, draftId)
    else await begin(composer, unsigned)
  } catch (error) {
    // Only begin signs, so a saved draft doesn't report a failed signature.
    const signature = draftId ? null : 'failed'
    composer.set({ busy: false, signature, error: messageOf(error, 'The draft could not load.') })
    // Skips the file and the sending. Both are read from the request again when load is repeated.
    return
  }
  // Awaited, so that a quick reply isn't sent before addFiles has finished.
  if (file) await addFiles(composer, [file])
  // Only here: a draft that was recovered in place of the reply must not leave by itself.
  if (answer?.quick?.send) await send(composer)
}

async function loadSaved(composer: Composer, id: string): Promise<void> {
  const draft = await composer.outcome(composer.source!.loadDraft!(id, composer.opening))
  // The fingerprint of the draft as it was fetched, so it counts as saved until something changes.
  composer.keep(newRecord(draft, draftFingerprint(draft)), { busy: false })
}

async function begin(composer: Composer, unsigned: boolean): Promise<void> {
  const { opened, options } = composer
  const { answer, identityId } = opened
  const empty = newDraft(opened, options!)
  const reply = answer && buildReplyDraft(answer, options!)
  if (reply?.warning) composer.set({ notice: reply.warning })
  // Fields of the reply replace the empty ones; those it lacks, such as the new draftId, stay.
  const signed = await sign(composer, { ...empty, ...reply?.draft }, unsigned)
  const { draft, caret } = withQuickReply(answer?.quick, signed.draft)
  // What was typed elsewhere is kept at once; an untouched message never is, or an empty reply would hide the real one.
  const typed = identityId !== undefined || Boolean(answer?.quick?.body.trim())
  const saved = typed ? '' : draftFingerprint(draft)
  composer.caret = answer ? caret : null
  const suggestedSender = (options?.identityCreationEnabled && reply?.suggestedSender) || ''
  composer.keep(newRecord(draft, saved, signed.appliedSignature), { busy: false, suggestedSender })
  // The entry under the old key goes only after the new record is kept. If signing fails, it is
  // still there.
  if (composer.movedFrom) IN_TAB_DRAFTS.delete(composer.movedFrom)
  composer.movedFrom = null
}

function newRecord(draft: ComposerDraft, saved: string, appliedSignature: string | null = null): InTabDraft {
  return { draft, saved, save: newSave(), appliedSignature, pendingFileNames: [] }
}

function newDraft({ identityId, fields }: Opening, { identities, draftMailboxes }: WritingOptions): ComposerDraft {
  const identity = firstSender(identities, identityId)
  // The first folder that allows reading, adding and removing; without one, mailboxId stays empty.
  const folder = draftMailboxes.find(({ rights }) => rights.mayReadItems && rights.mayAddItems && rights.mayRemoveItems)
  const { to = '', cc = '', bcc = '', subject = '', body = '' } = fields ?? {}
  const hidden = [...identity.bcc.map(({ email }) => email), ...typedAddresses(bcc)]
  return {
    draftId: crypto.randomUUID(),
    identityId: identity.id,
    replyTo: addressListText(identity.replyTo),
    mailboxId: folder?.id ?? '',
    to,
    cc,
    bcc: [...new Set(hidden)].join(', '),
    subject,
    body,
    attachments: [],
  }
}

function firstSender(identities: SenderIdentity[], wanted?: string): SenderIdentity {
  const plain = identities.find((identity) => !wildcardIdentity(identity))
  // The wanted sender may be a wildcard; without it, a fixed address is preferred. An empty list
  // throws, which load shows as its error.
  const identity = identities.find(({ id }) => id === wanted) ?? plain ?? identities[0]
  if (!identity) throw new Error('This mailbox has no sender to write from.')
  return identity
}

async function sign(composer: Composer, draft: ComposerDraft, unsigned: boolean) {
  const { source, options, opening, opened } = composer
  const mode = opened.answer?.mode
  const preferences = readSignaturePreferences(composer.scope)
  const wanted = !unsigned && signatureWantedFor(preferences, mode)
  // A new message has no mode: its signature goes behind prefilled text, if there is some. Answers
  // follow the preference.
  const after = mode ? preferences.placement === 'after' : draft.body !== ''
  let identity = options?.identities.find(({ id }) => id === draft.identityId)
  let { attachments } = draft
  if (wanted && identity && hasSignatureImages(identity.htmlSignature)) {
    composer.set({ signature: 'loading' })
    const upload = options?.uploadsEnabled ? source?.uploadDraftFile : undefined
    const signature = await composer.outcome(
      uploadSignatureImages(identity, upload, opening, attachments, options?.limits),
    )
    // The identity returned by the upload replaces the original, so the signature applied below
    // belongs to the uploaded images.
    identity = signature.identity
    attachments = withSignatureImages(composer, attachments, signature)
    composer.set({ signature: null })
  }
  const { appliedSignature, ...text } = applySignature(draft.body, identity, wanted, after, attachments)
  return { draft: { ...draft, ...text, attachments }, appliedSignature }
}

/** Puts what was written under the message in front, and the caret behind it. */
function withQuickReply(quick: QuickReply | undefined, draft: ComposerDraft): { draft: ComposerDraft; caret: number } {
  // Text of only spaces is not reported as taken. Since signing comes earlier, a failure there
  // leaves the quick reply available for another attempt.
  if (!quick?.body.trim()) return { draft, caret: 0 }
  const { body } = quick
  quick.taken()
  const html = draft.html === undefined ? undefined : textToHtml(body) + draft.html.replace(/^<p><\/p>/, '')
  // With "Thanks" in front, the caret is at 6, before the signature or quote that follows.
  return { draft: { ...draft, body: body + draft.body, ...(html !== undefined && { html }) }, caret: body.length }
}
