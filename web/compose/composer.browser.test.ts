/*
 * Drives the message composer through writing, saving, recovering, moving and sending, against a
 * mail server simulated inside the tests. openComposer builds a workspace, a Writing and a started
 * composer; a test then edits the draft, lets fake time pass with pass(), and checks the requests
 * collected in saves and the composer's state. Timing matters: an edit is saved about a second
 * later and a simulated save takes 100 ms, so waiting 1050 ms lands inside a save and 1200 ms
 * after it. Drafts kept in the tab, the undo delay and the record of an unfinished sending outlive
 * a composer, so tests that change them must reset them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SavedDraft } from '../../shared/mail/drafts.ts'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import { draftScope } from '../api/draft-scope.ts'
import type { MailMessage } from '../api/message.ts'
import { ApiError } from '../api/request.ts'
import type { LiveSource, MailFolder } from '../api/source.ts'
import { pageClock } from '../lib/clock.ts'
import { pageId } from '../lib/crash-detection.ts'
import type { Environment } from '../lib/environment.ts'
import { addBackgroundWork } from '../lib/unsaved-work.ts'
import { pastedAddresses } from '../ui/address-input.ts'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { changeMailbox } from './change-mailbox.ts'
import type { Composer } from './composer.ts'
import type { ComposerDraft, DraftRequest } from './composer-draft.ts'
import { addFiles } from './composer-files.ts'
import { changeSender } from './composer-sender.ts'
import { addFormatting, insertSignature, removeFormatting, textWithoutSignature } from './composer-signature.ts'
import { createComposer } from './create-composer.ts'
import { forgetInTabDrafts, IN_TAB_DRAFTS, isSaved } from './in-tab-drafts.ts'
import { mentionsMissingAttachment } from './missing-attachment.ts'
import { moveToTrash } from './move-to-trash.ts'
import { load } from './open-draft.ts'
import { pasteFiles } from './paste-files.ts'
import { saveAsCopy } from './save-as-copy.ts'
import { close } from './save-draft.ts'
import { send, sendWithout, undoSend } from './send-message.ts'
import { uploadSignatureImages } from './signatures/signature-uploads.ts'
import { writeUndoSendSeconds } from './undo-send.ts'
import { reportUnsent, unfinishedMessage } from './unfinished-sending.ts'
import { type ComposeIntent, Writing } from './writing.ts'

/**
 * Tests that share this key also share whatever is stored under it, such as the in-tab draft and
 * the undo delay. Its first two parts are what forgetInTabDrafts() is given to find the drafts of
 * a user.
 */
const SCOPE = draftScope('mail', 'mira', 'a')
const identity = {
  id: 'i',
  name: 'Mira',
  email: 'mira@tavro.test',
  replyTo: [],
  bcc: [],
  textSignature: '',
  htmlSignature: '',
}
const rights = { mayReadItems: true, mayAddItems: true, mayRemoveItems: true }
/**
 * Both limits are 1000 bytes, so two files of 900 bytes can't be attached together. Tests spread
 * this object to replace the identities or to forbid drafts.
 */
const writingOptions = {
  draftsEnabled: true,
  sendingEnabled: true,
  uploadsEnabled: true,
  identities: [identity],
  draftMailboxes: [{ id: 'drafts', name: 'Drafts', rights }],
  limits: { uploadBytes: 1000, attachmentsBytes: 1000, objectsPerSet: null },
} as unknown as WritingOptions

// Autosaves, retries and countdowns run for seconds up to half an hour. With fake timers they pass
// at once, and a test can stop at an exact moment, for example halfway through a save.
beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  // The map belongs to the module, not to a composer. A draft left in it would make the next
  // composer with the same scope open as "Recovered draft" instead of empty.
  IN_TAB_DRAFTS.clear()
})

/**
 * The method is optional in LiveSource, so undefined has to be removed before the type can be used
 * for a mock. The sendStatus mocks use it too, because the answers have the same shape.
 */
type Sending = NonNullable<LiveSource['sendDraft']>

/** Opens a composer with a server that fails on request. */
async function openComposer(
  intent: ComposeIntent = {},
  members: Partial<LiveSource> = {},
  options = writingOptions,
  environment: Partial<Environment> = {},
) {
  // Requests are recorded when they arrive, before their outcome is known, so a save that fails is
  // counted as well.
  const saves: DraftRequest[] = []
  // A queue with one entry per save, taken in order. An undefined entry lets that save succeed,
  // which makes it possible to fail the one after it.
  const failures: (Error | undefined)[] = []
  const mail = {
    async saveDraft(draft: DraftRequest) {
      saves.push(draft)
      // The outcome is chosen only after this delay, so a failure that is pushed while a save is
      // already running still applies to that save.
      await new Promise((resolve) => setTimeout(resolve, 100))
      const failure = failures.shift()
      if (failure) throw failure
      // The id counts requests, including failed ones: if the first save fails and the second
      // succeeds, the draft gets the id r2. Tests use this to prove how many saves came before a
      // sending.
      return { ...draft, id: `r${saves.length}`, requiresNewRevision: false } as unknown as SavedDraft
    },
    sendDraft: vi.fn(async () => ({ status: 'accepted' as const })),
    sendStatus: vi.fn(async () => ({ status: 'accepted' as const })),
    ...members,
  }
  // The members come last in the mail object, so a test can replace any of the three methods. With
  // its own saveDraft, the saves array and the failures queue here stay unused.
  const writing = new Writing(testWorkspace({ draftScope: SCOPE, ...mail }, options, environment))
  // createComposer() receives nothing but this Writing, so the intent has to be set on it first.
  writing.set({ intent })
  const composer = createComposer(writing)
  const stop = composer.start()
  // Starting may load a draft asynchronously. Advancing by 0 ms lets pending promises and due
  // timers finish without bringing an autosave closer.
  await pass(0)
  return { composer, saves, failures, mail, stop }
}

test("adding formatting to an untouched message doesn't save a draft", async () => {
  const { composer, saves } = await openComposer()
  await addFormatting(composer)
  await pass(5000)
  // Five seconds are enough for several autosaves, so the empty list shows that the change from
  // text to HTML alone doesn't count as an edit. The subject below does, and leads to a single
  // save.
  expect([composer.state.record?.draft.html !== undefined, saves]).toEqual([true, []])
  composer.edit({ subject: 'Plans' })
  await pass(5000)
  expect(saves).toHaveLength(1)
})

test('formatting keeps the caret behind a row that was copied from a spreadsheet', async () => {
  const { composer } = await openComposer()
  const field = document.createElement('textarea')
  field.value = 'Ola\t5'
  composer.fields.body = field
  // Assigning the value of a textarea puts its caret at the end, here position 5. Formatting turns
  // the tab into four spaces, so the same place is then 3 + 4 + 1 = 8.
  composer.edit({ body: field.value })
  await addFormatting(composer)
  expect(composer.caret).toBe('Ola    5'.length)
})

test('the signature of a saved draft is formatted again after "Plain text" and "Formatting"', async () => {
  const sender = { ...identity, htmlSignature: '<p><b>Mira</b></p><p>Tavro</p>' }
  const { composer } = await openComposer({}, {}, { ...writingOptions, identities: [sender] })
  // The plain body separates the two signature paragraphs with an empty line, as text derived from
  // HTML does. The signature's own plain form has a single line break, which is how the
  // expectation below can tell that it was recognized.
  const text = { html: '<p>Hi</p><p><b>Mira</b></p><p>Tavro</p>', body: 'Hi\n\nMira\n\nTavro' }
  composer.edit(text)
  // Without this value, the composer can't look up which signature it inserted, and has to find it
  // in the text by comparing it with that of the sender.
  composer.setRecord({ ...composer.state.record!, appliedSignature: null })
  removeFormatting(composer)
  expect(composer.state.record?.draft).toMatchObject({ html: undefined, body: 'Hi\n\nMira\nTavro\n' })
  await addFormatting(composer)
  expect(composer.state.record?.draft.html).toContain(text.html)
})

/**
 * These two helpers are constants, yet openComposer above may use pass(), because it is called
 * only when the tests run, after the whole module has been evaluated.
 */
const refused = (status: number, code: string) => new ApiError(status, code, code)
/**
 * The asynchronous variant also runs promise callbacks between the timers. A save needs that,
 * since its steps alternate between awaiting and waiting.
 */
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

// The columns are the error code, the status, and what happens to the stored request after a first
// failure and after an uncertain one. A kept request can be repeated exactly. A session, token or
// rate error says nothing about an earlier attempt that may have reached the server, so it must
// not discard that request. A rejected draft is dropped in both cases.
test.each([
  ['SAVE_UNCERTAIN', 409, 'kept', 'kept'],
  ['CONNECTION_FAILED', 503, 'kept', 'kept'],
  ['SESSION_EXPIRED', 401, 'dropped', 'kept'],
  ['INVALID_CSRF', 403, 'dropped', 'kept'],
  ['RATE_LIMITED', 429, 'dropped', 'kept'],
  ['DRAFT_REJECTED', 400, 'dropped', 'dropped'],
])(
  'the request of a save that fails with %s (%i) is %s after a first attempt, and %s after an uncertain one',
  async (code, status, first, again) => {
    const { composer, failures } = await openComposer()
    const outcome = () => (composer.state.record?.save.request ? 'kept' : 'dropped')
    composer.edit({ body: 'one' })
    failures.push(refused(status, code))
    await pass(1200)
    expect(composer.state.error).toBe(code)
    expect(outcome()).toBe(first)

    // The second round leaves an uncertain request behind, and the third fails with the code of
    // the row. Only then does the last column apply.
    failures.push(refused(409, 'SAVE_UNCERTAIN'))
    // An error stops the normal autosave. Clearing it lets the next save start about a second
    // later instead of after the longer wait for a retry.
    composer.set({ error: '' })
    await pass(1200)
    failures.push(refused(status, code))
    composer.set({ error: '' })
    await pass(1200)
    expect(outcome()).toBe(again)
  },
)

test('an uncertain save is repeated unchanged before newer text is saved', async () => {
  const { composer, saves, failures } = await openComposer()
  failures.push(refused(503, 'CONNECTION_FAILED'))
  composer.edit({ body: 'one' })
  await pass(1200)
  // The server may already have stored "one", so this newer text has to wait until that request
  // has been answered.
  composer.edit({ body: 'one two' })
  composer.set({ error: '' })
  await pass(3000)
  expect(saves.map(({ body }) => body)).toEqual(['one', 'one', 'one two'])
  expect(saves[1]).toEqual(saves[0])
  // The second request succeeded and returned r2, and the newer text builds on that revision.
  // Without the repetition, there would be no id to continue from.
  expect(saves[2]).toMatchObject({ id: 'r2' })
  expect(isSaved(composer.state.record!)).toBe(true)
})

test('saving is retried after a lost connection, even while the user keeps typing', async () => {
  const { composer, saves, failures } = await openComposer()
  failures.push(refused(503, 'CONNECTION_FAILED'))
  composer.edit({ body: 'one' })
  await pass(1200)
  // Typing goes on every 500 ms for 20 seconds, so a retry that each edit postponed would never
  // come.
  for (let wordCount = 0; wordCount < 40; wordCount++) {
    composer.edit({ body: `${composer.state.record!.draft.body} more` })
    await pass(500)
    // After 21 rounds, 10.5 seconds have passed since the first wait, and nothing has been
    // repeated yet. The retry has a pause of its own and isn't triggered by each edit.
    if (wordCount === 20) expect(saves).toHaveLength(1)
  }
  await pass(3000)
  expect(composer.state).toMatchObject({ error: '', status: 'Saved to Drafts' })
  expect(saves.at(-1)?.body).toBe(composer.state.record?.draft.body)
})

test('after a lost response, the current text is sent, not the one before', async () => {
  const { composer, saves, failures, mail } = await openComposer()
  failures.push(refused(503, 'CONNECTION_FAILED'))
  composer.edit({ subject: 'Pond', body: 'one' })
  await pass(1200)
  composer.edit({ body: 'one two' })
  send(composer)
  await pass(1000)
  // Sending first settles the lost save by repeating it, then saves the current text, and only
  // then sends. The third request yields r3, while the draftId stays the same across revisions.
  expect(saves.map(({ body }) => body)).toEqual(['one', 'one', 'one two'])
  expect(mail.sendDraft).toHaveBeenCalledExactlyOnceWith({ id: 'r3', draftId: saves[0]?.draftId })
})

test('the text is saved without unfinished addresses, which are reported when the composer is closed', async () => {
  const { composer, saves, failures } = await openComposer()
  // An address that is still being typed isn't worth a draft on its own, so three seconds pass
  // without a request.
  composer.edit({ to: 'astr' })
  await pass(3000)
  expect(saves).toHaveLength(0)
  composer.edit({ to: 'jonas@tavro.test; astr', body: 'The pond is frozen.' })
  await pass(5000)
  expect(saves.map(({ to, body }) => [to, body])).toEqual([['jonas@tavro.test', 'The pond is frozen.']])
  // Only the request leaves out the unfinished part. The field keeps "astr", since the user may be
  // about to complete it.
  expect(composer.state).toMatchObject({ error: '', record: { draft: { to: 'jonas@tavro.test; astr' } } })

  composer.edit({ subject: 'Pond' })
  await pass(1050)
  // A save of the new subject is running at this point and takes the undefined entry, so it
  // succeeds. The refusal is left for the save that closing starts, which sends the recipients in
  // full.
  failures.push(undefined, refused(400, 'INVALID_RECIPIENTS'))
  close(composer)
  await pass(3000)
  expect(saves.at(-1)?.to).toBe('jonas@tavro.test; astr')
  // The composer has to stay open after the refusal, because the unfinished address would
  // otherwise be lost without the user noticing.
  expect(composer.state).toMatchObject({ open: true, error: 'INVALID_RECIPIENTS' })
})

test('a message with an unfinished recipient can be thrown away, also after an earlier error', async () => {
  const membership = vi.fn(async () => [{}])
  const mailboxes = async () => [{ id: 'trash', role: 'trash', myRights: { mayAddItems: true } }] as MailFolder[]
  const { composer, saves } = await openComposer({}, { membership, mailboxes } as unknown as Partial<LiveSource>)
  composer.edit({ to: 'jonas@tavro.test, astr', body: 'The pond is frozen.' })
  const { notices } = composer.writing.workspace
  // The error belongs to something else and must neither stop the move nor remain next to its
  // success message.
  notices.showError('An earlier message could not be moved.')
  moveToTrash(composer)
  await pass(3000)
  expect(notices.state).toMatchObject({ error: '', undo: { text: 'Moved to Trash.' } })
  // The unsaved text is saved once before the move, without the unfinished recipient. Saving it in
  // full, as closing does, could be refused and keep the message from being thrown away.
  expect(saves.map(({ to }) => to)).toEqual(['jonas@tavro.test'])
  expect(membership).toHaveBeenCalledOnce()
  expect(composer.state.open).toBe(false)
})

test('an untouched reply to an address without a dot is not saved', async () => {
  const reply = {
    mode: 'reply' as const,
    message: { ...message, addresses: { ...message.addresses, from: ['root@server'] } },
  }
  const { composer, saves } = await openComposer({ reply })
  // The address comes from the message and not from the user. Even if it doesn't look finished, it
  // must not make the draft count as edited.
  expect(composer.state.record?.draft.to).toBe('root@server')
  await pass(5000)
  expect(saves).toHaveLength(0)
})

test('a message can be sent while it is being saved', async () => {
  const { composer, mail } = await openComposer()
  composer.edit({ subject: 'Pond', body: 'one' })
  await pass(1050)
  composer.edit({ body: 'one two' })
  send(composer)
  // This edit comes after the sending has started and must not slip into the message.
  composer.edit({ body: 'too late' })
  await pass(500)
  // The running save returns r1 and the one with "one two" returns r2. An id of r3 would mean that
  // the late text had been saved and sent too.
  expect(mail.sendDraft).toHaveBeenCalledExactlyOnceWith({ id: 'r2', draftId: expect.any(String) })
})

test('closing the composer during a save waits until it has finished', async () => {
  const { composer, saves } = await openComposer()
  composer.edit({ body: 'one' })
  await pass(1050)
  close(composer)
  // The text is already on its way, and closing now would hide a failure of that save. The
  // remaining 50 ms fit into the 100 ms below, and no second request is needed.
  expect(composer.state.open).toBe(true)
  await pass(100)
  expect(composer.state.open).toBe(false)
  expect(saves).toHaveLength(1)
})

test('pending files prevent the composer from closing after a save', async () => {
  const { composer } = await openComposer()
  composer.edit({ body: 'one' })
  await pass(1050)
  // These are names of files whose upload hasn't finished. They are set during the save, so
  // closing has to check them when the save is over.
  composer.setRecord({ ...composer.state.record!, pendingFileNames: ['pond.png'] })
  close(composer)
  await pass(200)
  // Resetting closing matters as much as staying open: the user must be able to go on and close
  // again later.
  expect(composer.state).toMatchObject({ open: true, closing: false })
  expect(composer.state.files.error).toMatch('Some files have not uploaded.')
})

test('a draft is shown as saved after a letter was typed and deleted again', async () => {
  const { composer, saves } = await openComposer()
  for (const body of ['one', 'onex', 'one']) {
    composer.edit({ body })
    // The wait applies to the first and last text only. "onex" is replaced before an autosave can
    // start, and the last text equals the saved one, so nothing is left to send.
    if (body === 'one') await pass(2000)
  }
  expect(composer.state.status).toBe('Saved to Drafts')
  expect(saves).toHaveLength(1)
})

test('a save waits while another tab is saving the draft', async () => {
  const { composer, saves, failures } = await openComposer()
  failures.push(refused(409, 'DRAFT_BUSY'))
  composer.edit({ body: 'one' })
  await pass(5000)
  // The refusal is treated as a reason to wait and not as an error: the second request is made
  // without any action by the user.
  expect(saves).toHaveLength(2)
  expect(composer.state).toMatchObject({ error: '', status: 'Saved to Drafts' })
})

test('a draft that was changed elsewhere can be saved as a copy', async () => {
  const { composer, saves, failures } = await openComposer()
  failures.push(refused(409, 'DRAFT_CHANGED'))
  composer.edit({ body: 'one' })
  await pass(1200)
  expect(saves).toHaveLength(1)
  expect(composer.state).toMatchObject({ canCopy: true, error: 'DRAFT_CHANGED' })
  // The caret of this field is at its end, position 3. Making the copy must remember it, so that
  // writing can continue at the same place.
  composer.fields.body = Object.assign(document.createElement('textarea'), { value: 'one' })
  saveAsCopy(composer)
  await pass(200)
  expect(composer.caret).toBe('one'.length)
  // A new draftId separates the copy from the draft that was changed elsewhere, which stays as it
  // is.
  expect(saves[1]?.draftId).not.toBe(saves[0]?.draftId)
  expect(composer.state).toMatchObject({ title: 'New draft copy', error: '', status: 'Saved to Drafts' })
})

test('such a copy keeps its images, which the other draft no longer provides', async () => {
  const uploadDraftFile = async ({ name, type, size }: File) => ({ blobId: 'b', uploadId: 'u', name, type, size })
  const sender = { ...identity, htmlSignature: `<img src="data:image/gif;base64,${btoa('GIF89a-pond-')}">` }
  const saves: DraftRequest[] = []
  const saveDraft = async (draft: DraftRequest) => {
    saves.push(draft)
    // The first save has no id and succeeds; the second carries the id r and meets the conflict.
    if (draft.id) throw refused(409, 'DRAFT_CHANGED')
    // A file that is only a reference to the other draft is refused for a new one. The copy can
    // therefore succeed only if it uploads its images again.
    if (draft.attachments.some(({ uploadId }) => !uploadId)) throw refused(409, 'ATTACHMENT_CHANGED')
    // A save exchanges the upload for a reference to the stored part. From then on, the composer
    // holds a sourceId and no uploadId for the file.
    const attachments = draft.attachments.map(({ uploadId: _, ...file }) => ({ ...file, sourceId: 'r', partId: '2' }))
    return { ...draft, attachments, id: 'r', requiresNewRevision: false } as unknown as SavedDraft
  }
  const options = { ...writingOptions, identities: [sender] }
  const { composer } = await openComposer({}, { uploadDraftFile, saveDraft }, options)
  // The image of the signature is attached asynchronously. The edit below spreads the list of
  // attachments, so it would lose the image if it ran earlier.
  await expect.poll(() => composer.state.record?.draft.attachments).toHaveLength(1)
  const photo = new File(['GIF89a-wall'], 'wall.gif', { type: 'image/gif' })
  // The local file is stored under the same name as the cid of the attachment. That lets the
  // composer find its bytes again when the reference no longer works.
  composer.localImages.set('wall', photo)
  const image = { ...(await uploadDraftFile(photo)), cid: 'wall' }
  composer.edit({ attachments: [...composer.state.record!.draft.attachments, image] })
  for (const body of ['one', 'two']) {
    composer.edit({ body })
    await pass(1200)
  }
  expect(saves.at(-1)?.attachments).toMatchObject([{ sourceId: 'r' }, { sourceId: 'r' }])
  await saveAsCopy(composer)
  // Both images have an upload again, the one from the signature and the one from the text. The
  // second keeps its cid, so the text still refers to it.
  expect(saves.at(-1)?.attachments).toMatchObject([{ uploadId: 'u' }, { uploadId: 'u', cid: 'wall' }])
})

// Each row gives the files that the other draft still has. If plan.txt is left, the copy takes it
// over and asks for bill.txt; if the draft is gone, both names are listed.
test.each([
  ['was edited', ['plan.txt'], /again: bill.txt$/],
  ['no longer exists', [], /again: plan.txt, bill.txt$/],
])('if the other draft %s, such a copy has its files, and names those that are missing', async (_, kept, missing) => {
  const file = { blobId: 'b', partId: '2', type: 'text/plain', size: 3 }
  const attachments = kept.map((name) => ({ ...file, name, sourceId: 'new' }))
  const loadDraft = async () => {
    if (!kept.length) throw refused(409, 'DRAFT_CHANGED')
    return { id: 'new', attachments } as unknown as SavedDraft
  }
  const { composer, saves, failures } = await openComposer({}, { loadDraft, loadCurrentDraft: loadDraft })
  failures.push(refused(409, 'DRAFT_CHANGED'))
  // The references point to the revision "old", while the loaded draft has the id "new". The
  // expected attachments show that the copy uses the newer reference.
  composer.edit({ attachments: ['plan.txt', 'bill.txt'].map((name) => ({ ...file, name, sourceId: 'old' })) })
  await pass(1200)
  saveAsCopy(composer)
  await pass(200)
  expect(saves.at(-1)?.attachments).toEqual(attachments)
  expect(composer.state.files.error).toMatch(missing)
})

test('a draft that another device has just saved again opens with the text of that device', async () => {
  // The revision in the list is outdated, but the draft itself still exists. Opening falls back to
  // the permanent id, which finds the current revision.
  const loadDraft = async () => Promise.reject(refused(409, 'DRAFT_CHANGED'))
  const loadCurrentDraft = async (draftId: string) =>
    ({ id: 'new', draftId, body: 'At home', attachments: [] }) as never
  const { composer } = await openComposer({ draftId: 'old', permanentDraftId: 'd' }, { loadDraft, loadCurrentDraft })
  expect(composer.state).toMatchObject({ error: '', record: { draft: { id: 'new', body: 'At home' } } })
})

test('people learn that the draft they open was sent or deleted on another device', async () => {
  const loadDraft = async () => Promise.reject(refused(409, 'DRAFT_CHANGED'))
  // Here the lookup by permanent id fails as well, so there is nothing to open, and the two error
  // codes are replaced by a sentence.
  const loadCurrentDraft = async () => Promise.reject(refused(400, 'INVALID_ID'))
  const { composer } = await openComposer({ draftId: 'old', permanentDraftId: 'd' }, { loadDraft, loadCurrentDraft })
  expect(composer.state.error).toBe('This draft was sent or deleted on another device.')
})

test('a text that was too long is saved after it was changed', async () => {
  const { composer, saves, failures } = await openComposer()
  failures.push(refused(400, 'INVALID_DRAFT'))
  composer.edit({ body: 'too long' })
  // Repeating the same text would be refused again. Unlike a lost connection, this error waits for
  // an edit: after five seconds there is still one request.
  await pass(5000)
  expect([composer.state.error, saves.length]).toEqual(['INVALID_DRAFT', 1])
  composer.edit({ body: 'long' })
  await pass(5000)
  expect([composer.state.error, saves.at(-1)?.body]).toEqual(['', 'long'])
})

test('editing a message that was sent from another device explains that', async () => {
  const { composer, failures } = await openComposer()
  composer.edit({ body: 'one' })
  await pass(1200)
  // An earlier save has succeeded here. That is the difference from the copy test above, where the
  // first save meets the same code and the code itself remains as the error.
  failures.push(refused(409, 'DRAFT_CHANGED'))
  composer.edit({ body: 'one two' })
  await pass(1200)
  expect(composer.state).toMatchObject({ canCopy: true, error: expect.stringMatching(/^This message was sent/) })
})

test("a message whose sending was never confirmed can be saved as a copy once it certainly isn't being sent", async () => {
  // Only the first call has a prepared answer. The later calls of send() have to ask for the
  // status instead of submitting the message a second time.
  const sendDraft = vi.fn<Sending>().mockRejectedValueOnce(refused(503, 'CONNECTION_FAILED'))
  const sendStatus = vi.fn<Sending>().mockResolvedValue({ status: 'unknown' })
  const { composer, saves } = await openComposer({}, { sendDraft, sendStatus })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  send(composer)
  await pass(2000)
  await send(composer)
  // An unknown status could mean that the message is still on its way. Offering a copy now might
  // lead to two messages for the recipient.
  expect(composer.state.canCopy).toBe(false)
  sendStatus.mockResolvedValue({ status: 'unknown', isOver: true })
  await send(composer)
  saveAsCopy(composer)
  await pass(200)
  expect(saves.at(-1)?.draftId).not.toBe(saves[0]?.draftId)
  // The copy must not inherit the pending submission, or it would count as being sent from the
  // start.
  expect(composer.state.record?.draft).toMatchObject({ body: 'one', submissionPending: undefined })
})

test('a signature that is just an image is inserted only once, and the user goes on writing below it', async () => {
  const uploadDraftFile = vi.fn(async (file: File) => ({
    blobId: 'b',
    uploadId: 'u',
    name: file.name,
    type: file.type,
    size: file.size,
  }))
  const { composer } = await openComposer({}, { uploadDraftFile })
  const sender = { ...identity, htmlSignature: `<img src="data:image/gif;base64,${btoa('GIF89a-pond-')}">` }
  // The signature is added to the account only now. The composer was opened without it, so the
  // first insertion below is really made by insertSignature().
  composer.writing.workspace.account.set({ writingOptions: { ...writingOptions, identities: [sender] } })
  const body = document.createElement('textarea')
  // An element can take the focus only while it is part of the document.
  document.body.append(body)
  body.focus()
  composer.fields.body = body
  await insertSignature(composer)
  expect(composer.caret).toBe(-1)
  const insertHtml = vi.fn()
  // A ready editor would receive the signature through insertHtml, so a second insertion would be
  // seen here. An image has no text to compare, so it must be recognized in another way.
  composer.editor = { ready: true, captureImagePosition: () => {}, insertHtml } as unknown as Composer['editor']
  await insertSignature(composer)
  expect(insertHtml).not.toHaveBeenCalled()
  expect(composer.state.notice).toMatch('already present')
})

// In the plain row, the inserted signature is "\n\nMira\nTavro\n". Taking it out of the body
// leaves "Dear all" and "\n\nPS". The formatted row differs from the sender's HTML in its tags and
// has an extra line break, but still counts as the same signature. "Mira K." was changed by the
// user and stays.
test.each([
  ['plain', '', { body: 'Dear all\n\nMira\nTavro\n\n\nPS' }, { body: 'Dear all\n\nPS', html: undefined }],
  [
    'formatted',
    '<div><b>Mira</b></div><div>Tavro</div>',
    { html: '<p>Dear all</p><p><strong>Mira</strong></p><p>Tavro<br></p><p>PS</p>' },
    { body: 'Dear all\n\nPS', html: '<p>Dear all</p><p>PS</p>' },
  ],
  ['edited', '', { body: 'Dear all\n\nMira K.' }, { body: 'Dear all\n\nMira K.', html: undefined }],
])('a template that is made from a message has no %s signature', async (_, htmlSignature, text, expected) => {
  const sender = { ...identity, textSignature: 'Mira\nTavro', htmlSignature }
  const { composer } = await openComposer({}, {}, { ...writingOptions, identities: [sender] })
  expect(composer.state.record?.appliedSignature).toBe('\n\nMira\nTavro\n')
  composer.edit(text)
  expect(textWithoutSignature(composer)).toEqual(expected)
})

test('a logo is uploaded again after the server has lost its upload', async () => {
  const uploadDraftFile = vi.fn(async ({ name, type, size }: File) => ({
    blobId: 'b',
    uploadId: 'u',
    name,
    type,
    size,
  }))
  const { composer, failures } = await openComposer({}, { uploadDraftFile })
  const signed = { htmlSignature: `<img src="data:image/gif;base64,${btoa('GIF89a-pond-')}">` }
  const attach = () => uploadSignatureImages(signed, uploadDraftFile, composer.signal)
  await attach()
  // The refusal says that an attachment is no longer available. An earlier upload of the logo must
  // not be reused after that, so the second attach() has to call the server again.
  failures.push(refused(409, 'ATTACHMENT_CHANGED'))
  composer.edit({ body: 'one' })
  await pass(1200)
  await attach()
  expect(uploadDraftFile).toHaveBeenCalledTimes(2)
})

test('an upload continues after a rate limit, and after a failed save', async () => {
  // The wait is given in seconds: 1800 are 30 minutes, or 1,800,000 ms.
  const busy = Object.assign(refused(429, 'RATE_LIMITED'), { retryAfter: 1800 })
  const upload = { blobId: 'b', uploadId: 'u', name: 'film.mov', type: 'video/quicktime', size: 3 }
  const uploadDraftFile = vi.fn().mockRejectedValueOnce(busy).mockResolvedValue(upload)
  const { composer, saves, failures } = await openComposer({}, { uploadDraftFile })
  await addFiles(composer, [new File(['abc'], 'film.mov', { type: 'video/quicktime' })])
  expect(composer.state.files).toMatchObject({
    work: null,
    error: expect.stringMatching(/until .+ will continue then/),
  })
  // This is 5 seconds before the end of the wait, so there must still be only the one rejected
  // attempt.
  await pass(1_795_000)
  expect(uploadDraftFile).toHaveBeenCalledTimes(1)
  // The save starts about a second after the edit and fails while the upload is still waiting. The
  // next minute has to bring both the upload and the repeated save.
  failures.push(refused(0, 'CONNECTION_FAILED'))
  composer.edit({ body: 'The film' })
  await pass(60_000)
  expect(saves.at(-1)).toMatchObject({ body: 'The film', attachments: [upload] })
  expect(composer.state.files).toMatchObject({ queue: [], error: '' })
})

test('an image that was deleted from the text takes up no room for other files', async () => {
  const upload = { blobId: 'b', uploadId: 'u', name: 'film.mov', type: 'video/quicktime', size: 900 }
  const { composer } = await openComposer({}, { uploadDraftFile: async () => upload })
  // Together with the new file, this would be 1800 bytes and exceed the limit of 1000. An image
  // marked as deleted stays in the list but doesn't count.
  composer.edit({ attachments: [{ ...upload, uploadId: 'i', name: 'wrong.png', type: 'image/png', isDeleted: true }] })
  await addFiles(composer, [new File(['a'.repeat(900)], 'film.mov', { type: 'video/quicktime' })])
  expect(composer.state.files.error).toBe('')
  expect(composer.state.record!.draft.attachments).toContainEqual(upload)
})

test('a picture that waits for the end of a word is in the text although the draft was saved meanwhile', async () => {
  const upload = { blobId: 'b', uploadId: 'u', name: 'hull.gif', type: 'image/gif', size: 12 }
  const saveDraft = async (draft: DraftRequest) => {
    const attachments = draft.attachments.map(({ uploadId: _, ...file }) => ({ ...file, sourceId: 'r1', partId: '2' }))
    return { ...draft, id: 'r1', requiresNewRevision: false, attachments } as unknown as SavedDraft
  }
  const { composer } = await openComposer({}, { uploadDraftFile: async () => upload, saveDraft })
  composer.edit({ html: '<p>The hul</p>' })
  // While composing is true, the user is in the middle of a word that an input method hasn't
  // finished. Inserting an image then would disturb the input, so it has to wait.
  const editor = { composing: true, insertImage: vi.fn(() => true) }
  composer.editor = editor as unknown as Composer['editor']
  addFiles(composer, [new File(['GIF89a-hull-'], 'hull.gif', { type: 'image/gif' })], 'image')
  // waitFor() also advances the fake timers between its attempts, so the upload and the autosave
  // can finish. The save has now replaced the uploadId, and the waiting insertion must still find
  // its file.
  await vi.waitFor(() => expect(composer.state.record?.draft.attachments).toMatchObject([{ sourceId: 'r1' }]))
  editor.composing = false
  await vi.waitFor(() => expect(editor.insertImage).toHaveBeenCalled())
  // The cid connects the attachment with the image in the text. Without it, the picture would be
  // just an attached file.
  expect(composer.state.record?.draft.attachments).toMatchObject([{ cid: expect.any(String) }])
})

test('text that is typed during a long upload is saved meanwhile', async () => {
  const upload = { blobId: 'b', uploadId: 'u', name: 'film.mov', type: 'video/quicktime', size: 3 }
  // The upload takes 60 seconds and reports progress every second. The text is typed after 5
  // seconds and must not wait for the other 55.
  const uploadDraftFile = async (_file: File, _signal?: AbortSignal, onProgress?: (bytes: number) => void) => {
    for (let second = 0; second < 60; second++) {
      await new Promise((resolve) => setTimeout(resolve, 1000))
      onProgress?.(second / 60)
    }
    return upload
  }
  const { composer, saves } = await openComposer({}, { uploadDraftFile })
  addFiles(composer, [new File(['abc'], 'film.mov', { type: 'video/quicktime' })])
  await pass(5000)
  composer.edit({ body: 'The film' })
  await pass(5000)
  expect(saves).toMatchObject([{ body: 'The film', attachments: [] }])
  await pass(60_000)
  // The second save happens after the upload has finished and continues from r1, so the early save
  // and the one with the file belong to the same draft.
  expect(saves).toHaveLength(2)
  expect(saves[1]).toMatchObject({ id: 'r1', body: 'The film', attachments: [upload] })
})

test('files that are added one after another during a save are all uploaded', async () => {
  const uploadDraftFile = async ({ name, type, size }: File) => ({ blobId: 'b', uploadId: name, name, type, size })
  const { composer } = await openComposer({}, { uploadDraftFile })
  composer.edit({ body: 'one' })
  await pass(1050)
  expect(composer.state.busy).toBe(true)
  // Both calls happen in the same moment while the save is busy. The second has to join the queue
  // and must neither replace the first file nor be turned away.
  for (const name of ['plan.txt', 'bill.txt']) addFiles(composer, [new File(['abc'], name, { type: 'text/plain' })])
  await pass(1000)
  expect(composer.state.record?.draft.attachments).toMatchObject([{ name: 'plan.txt' }, { name: 'bill.txt' }])
})

test('a file that was added during a save with a lost response is uploaded automatically', async () => {
  const upload = { blobId: 'b', uploadId: 'u', name: 'plan.txt', type: 'text/plain', size: 3 }
  const { composer, failures } = await openComposer({}, { uploadDraftFile: async () => upload })
  failures.push(refused(409, 'SAVE_UNCERTAIN'))
  composer.edit({ body: 'one' })
  await pass(1050)
  // The file is queued about 50 ms before the save fails. The failure must not leave it waiting
  // for the user to add it again.
  addFiles(composer, [new File(['abc'], 'plan.txt', { type: 'text/plain' })])
  await pass(1000)
  expect(composer.state.files).toMatchObject({ queue: [], error: '' })
  expect(composer.state.record?.draft.attachments).toMatchObject([{ name: 'plan.txt' }])
})

// The same picture is on the clipboard in each row, and only the accompanying text decides. A
// table means that the cells are wanted and the picture is a by-product. HTML with a single image
// means the picture itself, and a text that equals the file name means a copied file.
test.each([
  ['cells', { 'text/plain': 'Boots\t20', 'text/html': '<style>td {}</style><table><tr><td>Boots<td>20</table>' }, []],
  ['a picture of a web page', { 'text/html': '<img src="https://a.test/a.png" alt="A pond">' }, ['a.png']],
  ['a file of a folder', { 'text/plain': 'a.png' }, ['a.png']],
])('pasting %s attaches only the intended files', async (_, texts, expected) => {
  const uploadDraftFile = vi.fn(async ({ name, type, size }: File) => ({
    uploadId: 'u',
    blobId: 'b',
    name,
    type,
    size,
  }))
  const { composer } = await openComposer({}, { uploadDraftFile })
  const body = document.createElement('textarea')
  body.ariaLabel = 'Message body'
  body.addEventListener('paste', (event) => pasteFiles(composer, event))
  const clipboardData = new DataTransfer()
  for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text)
  clipboardData.items.add(new File(['x'], 'a.png', { type: 'image/png' }))
  body.dispatchEvent(new ClipboardEvent('paste', { clipboardData }))
  await pass(100)
  expect(composer.state.record?.draft.attachments.map(({ name }) => name)).toEqual(expected)
})

test('a response after signing out changes nothing, and no text is kept', async () => {
  const { composer } = await openComposer()
  composer.edit({ body: 'secret' })
  await pass(1050)
  // The save is still running, so its response arrives after the drafts have been forgotten.
  forgetInTabDrafts('mail', 'mira')
  await pass(5000)
  // The unchanged status shows that the late response was ignored. If it were processed, the
  // record could be put back into the map, together with the text.
  expect(composer.state.status).toBe('Saving to Drafts…')
  expect(IN_TAB_DRAFTS.size).toBe(0)
})

/**
 * The tests further up use this message too; their callbacks run only after the module has been
 * evaluated. The cast allows a message with just the fields that a reply or a forward needs.
 */
const message = {
  subject: 'Ladder',
  body: ['Long or short?'],
  addresses: { from: ['jonas@tavro.test'], to: [identity.email], cc: [], bcc: [], replyTo: [] },
  messageIds: [],
  references: [],
  inReplyTo: [],
  files: [],
  forwardAttachments: [],
} as unknown as MailMessage

// Quoted text and a filled-in recipient don't count as work of the user, but the text of a quick
// reply does. That text is saved once, and closing must not save it a second time.
test.each([
  ['reply', '', 0],
  ['forward', '', 0],
  ['reply', 'The long one.', 1],
] as const)('an untouched %s with the quick reply %j is saved %i times', async (mode, body, times) => {
  const { composer, saves } = await openComposer({
    reply: { mode, message, quick: { body, send: false, onTaken: () => {} } },
  })
  await pass(5000)
  close(composer)
  await pass(5000)
  expect(composer.state.open).toBe(false)
  expect(saves).toHaveLength(times)
})

test('a missing attachment is asked about only once per text', async () => {
  const sendDraft = vi.fn<Sending>().mockResolvedValue({ status: 'accepted' })
  const { composer } = await openComposer({}, { sendDraft })
  composer.edit({ to: 'jonas@tavro.test', body: 'The plan is attached.' })
  const prompts = async (run: () => unknown) => {
    run()
    await pass(2000)
    return composer.state.prompt
  }
  // The rejection is prepared now but used only by the third step, since the two questions come
  // before any request.
  sendDraft.mockRejectedValueOnce(refused(422, 'INVALID_RECIPIENTS'))
  expect(await prompts(() => send(composer))).toBe('subject')
  expect(await prompts(() => sendWithout(composer, 'subject'))).toBe('attachment')
  expect(await prompts(() => sendWithout(composer, 'attachment'))).toBe(null)
  expect(composer.state.error).toBe('INVALID_RECIPIENTS')
  // The text is the same, so both answers still apply after the failed attempt. The second call of
  // sendDraft goes out without a question.
  expect(await prompts(() => send(composer))).toBe(null)
  expect(sendDraft).toHaveBeenCalledTimes(2)
})

test("the status of a message is checked after the connection is back, and it isn't sent twice", async () => {
  // After a lost response, the message may have been sent. Therefore the composer asks for the
  // status, here once in vain and then with success.
  const sendDraft = vi.fn<Sending>().mockRejectedValueOnce(refused(503, 'CONNECTION_FAILED'))
  const sendStatus = vi.fn<Sending>().mockRejectedValueOnce(refused(503, 'CONNECTION_FAILED'))
  sendStatus.mockResolvedValue({ status: 'accepted' })
  const { composer } = await openComposer({}, { sendDraft, sendStatus })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  send(composer)
  await pass(20_000)
  expect(composer.state).toMatchObject({ open: true, error: expect.stringMatching(/could not be confirmed/) })
  // A later check happens without any action by the user: the composer is still open after 20
  // seconds and closed after 35.
  await pass(15_000)
  expect(composer.state.open).toBe(false)
  expect(sendDraft).toHaveBeenCalledTimes(1)
})

test('after sending, people see that it worked, not an earlier error', async () => {
  const { composer } = await openComposer()
  const { notices } = composer.writing.workspace
  notices.showError('Tavro could not connect.')
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  send(composer)
  await pass(1000)
  expect(notices.state).toMatchObject({ error: '', notice: 'Submitted to your mail server.' })
})

test('people can still undo what they did during the countdown', async () => {
  const { composer, mail } = await openComposer()
  const { notices } = composer.writing.workspace
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 5)
  send(composer)
  await pass(3000)
  // The notices hold a single undo. At this point, it belongs to the archived message and no
  // longer to the sending.
  notices.offerUndo({ text: 'Archived.', run: async () => {} })
  await pass(5000)
  // The delay is stored for the scope, not for the composer, so it would also apply to later
  // tests. It is reset before the expectations, so that a failing one can't skip it.
  writeUndoSendSeconds(SCOPE, 0)
  expect(mail.sendDraft).toHaveBeenCalledOnce()
  expect(notices.state.undo?.text).toBe('Archived.')
})

test('a message whose countdown was interrupted by an expired sign-in opens again', async () => {
  const { composer, mail, stop } = await openComposer()
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  writeUndoSendSeconds(SCOPE, 0)
  // Stopping and starting again resembles signing in anew. The countdown must not survive it,
  // because nobody would see that a message is about to leave.
  stop()
  composer.start()
  await pass(10_000)
  expect(mail.sendDraft).not.toHaveBeenCalled()
  // The window is hidden during the countdown. It has to appear again with the text, since the
  // message was neither sent nor closed by the user.
  expect([composer.state.title, composer.writing.state.isHidden]).toEqual(['Recovered draft', false])
})

test('a message without a recipient is rejected immediately, not after the countdown', async () => {
  const sendDraft = vi.fn().mockRejectedValue(refused(400, 'INVALID_RECIPIENTS'))
  const { composer } = await openComposer({}, { sendDraft })
  composer.edit({ subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  writeUndoSendSeconds(SCOPE, 0)
  // Only half a second of the 10 has passed, so the answer can't have waited for the countdown.
  expect(composer.state).toMatchObject({ open: true, sending: false, error: 'INVALID_RECIPIENTS' })
})

test('people who look away during the countdown learn that the server has canceled the message', async () => {
  const warning = 'The server canceled this submission.'
  const { composer } = await openComposer({}, { sendDraft: async () => ({ status: 'canceled', warning }) })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  send(composer)
  // A minute later, the warning is still there. Unlike a short notice, it has to wait until it is
  // seen.
  await pass(60_000)
  expect(composer.writing.workspace.notices.state.warnings).toEqual([{ text: warning }])
})

test('a message has the date of sending, even if it was written before lunch', async () => {
  const { composer, saves, mail } = await openComposer()
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  // The first save happens after about a second and returns r1. For the remaining time, the text
  // stays unchanged.
  await pass(40 * 60_000)
  send(composer)
  await pass(1000)
  // The id r2 proves a second save although nothing was edited. The date is part of the saved
  // message, so sending r1 would give it the time of 40 minutes ago.
  expect(mail.sendDraft).toHaveBeenCalledExactlyOnceWith({ id: 'r2', draftId: saves[0]?.draftId })
})

test('a message has the date of sending, even if the computer slept while sending could be undone', async () => {
  const { composer, saves, mail } = await openComposer()
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(5000)
  // This moves the clock by eight hours without running any timers, as after sleep. The countdown
  // then ends on a revision that was saved before the jump, so another save is needed to renew the
  // date.
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  await pass(6000)
  writeUndoSendSeconds(SCOPE, 0)
  expect(mail.sendDraft).toHaveBeenCalledExactlyOnceWith({ id: 'r2', draftId: saves[0]?.draftId })
})

test('a message leaves on time from a background tab, where Safari slows down all timers', async () => {
  // No timer of this clock runs earlier than after 8 seconds. A countdown that took each tick for
  // one second would need 30 × 8 = 240 seconds. One that compares times can end with the tick at
  // 32 seconds, within the 34 below.
  const clock = { after: (delay: number, run: () => void) => pageClock.after(Math.max(delay, 8000), run) }
  const { composer, mail } = await openComposer({}, {}, writingOptions, { clock })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 30)
  send(composer)
  await pass(34_000)
  writeUndoSendSeconds(SCOPE, 0)
  expect(mail.sendDraft).toHaveBeenCalledOnce()
})

test('a phone saves or sends the message as soon as the page is in the background', async () => {
  // The environment hands over its callback through onSuspend. Keeping it in a variable lets the
  // test decide when the page goes to the background.
  let suspend = () => {}
  const onSuspend = (run: () => void) => {
    suspend = run
    return () => {}
  }
  const { composer, saves, failures, mail } = await openComposer({}, {}, writingOptions, { onSuspend })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  suspend()
  // There is no waiting before this line: the request has to be made during the callback itself,
  // because a suspended page may get no further timers.
  expect(saves).toHaveLength(1)
  await pass(500)
  // A moment ago, there was no connection.
  failures.push(refused(503, 'CONNECTION_FAILED'))
  composer.edit({ body: 'one two' })
  await pass(1200)
  // The earlier failure must not hold this save back. It is made at once, without waiting for the
  // retry.
  suspend()
  expect(saves.map(({ body }) => body)).toEqual(['one', 'one two', 'one two'])
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  expect(mail.sendDraft).not.toHaveBeenCalled()
  suspend()
  // No fake time passes here, so only the callback can have ended the countdown, which had 9.5
  // seconds left.
  await pass(0)
  writeUndoSendSeconds(SCOPE, 0)
  expect(mail.sendDraft).toHaveBeenCalledOnce()
})

test.each([
  ['is only a draft', 'not-started', 1],
  ['was sent', 'accepted', 0],
] as const)('after a page was closed while sending, a message that %s gives %i warnings', async (_, status, count) => {
  const { composer } = await openComposer()
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  writeUndoSendSeconds(SCOPE, 0)
  const key = 'tavro.sending.v1'
  // The stored record names the page that is sending. With another id in its place, it looks as if
  // it came from a page that no longer exists.
  const closedPage = localStorage.getItem(key)!.replace(pageId, 'closed')
  undoSend(composer)
  await pass(9000)
  // The page may only have stopped because it is being reloaded.
  expect(localStorage.getItem(key)).toContain(pageId)
  await pass(1000)
  expect(localStorage.getItem(key)).not.toContain(pageId)

  localStorage.setItem(key, closedPage)
  // At its start, Writing finds the record of the closed page and asks the server what became of
  // the message. Only "not-started" is worth a warning.
  const sendStatus = vi.fn(async () => ({ status }))
  const workspace = testWorkspace({ draftScope: SCOPE, sendStatus })
  const stop = new Writing(workspace).start()
  await vi.waitFor(() => expect(sendStatus).toHaveBeenCalled())
  await pass(0)
  stop()
  const { warnings } = workspace.notices.state
  expect(warnings).toHaveLength(count)
  // Ignoring the warning removes the record, so it won't return at the next start. For a sent
  // message there is no warning, and the record must be gone already.
  warnings[0]?.ignore?.()
  expect(localStorage.getItem(key)).not.toContain('closed')
})

test('a message that another mailbox sends after "Undo" is not reported at the next start', async () => {
  const { composer, mail } = await openComposer()
  const message = { to: 'jonas@tavro.test', subject: 'Pond', body: 'one' }
  composer.edit(message)
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  writeUndoSendSeconds(SCOPE, 0)
  undoSend(composer)
  await pass(0)
  const other = draftScope('mail', 'ben', 'b')
  const source = { ...composer.source!, draftScope: other }
  // The composer now works for the other mailbox, while the delayed removal of the first record is
  // still due.
  composer.writing.set({ intent: {}, chosenAccount: { source, options: writingOptions } })
  await pass(0)
  composer.edit(message)
  send(composer)
  await pass(500)
  expect(mail.sendDraft).toHaveBeenCalledOnce()
  expect(unfinishedMessage.read(other)).toBeNull()
  await pass(10_000)
  // The removal has to use the scope in which the countdown began. With the current scope of the
  // composer, the record of the first mailbox would remain and cause a warning later.
  expect(unfinishedMessage.read(SCOPE)).toBeNull()
})

test('people are not sent to Drafts for a message that was never saved', async () => {
  // The record has no draft in it, which means that the page was closed before the first save.
  // Pointing to the Drafts folder would send people looking for something that isn't there.
  unfinishedMessage.write(SCOPE, { pageId: 'closed' })
  const workspace = testWorkspace({ draftScope: SCOPE, sendStatus: vi.fn() })
  const stop = new Writing(workspace).start()
  await vi.waitFor(() => expect(workspace.notices.state.warnings[0]?.text).toContain('write it again'))
  stop()
  // The record is stored outside the composer, and afterEach doesn't clear it.
  unfinishedMessage.write(SCOPE, null)
})

test('the warning about an unsent message disappears when the user sends it', async () => {
  const { composer } = await openComposer()
  const { workspace } = composer.writing
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  // A record of the current page isn't reported, as its sending may still be going on. With
  // another page id, it counts as left behind.
  unfinishedMessage.write(SCOPE, { ...unfinishedMessage.read(SCOPE), pageId: 'closed' })
  undoSend(composer)
  const source = { ...composer.source!, sendStatus: async () => ({ status: 'not-started' as const }) }
  await reportUnsent(workspace, source, new AbortController().signal)
  expect(workspace.notices.state.warnings).toHaveLength(1)
  writeUndoSendSeconds(SCOPE, 0)
  send(composer)
  await pass(500)
  expect(workspace.notices.state.warnings).toEqual([])
})

test('a message is remembered while it is being sent, even if the one before was sent a moment ago', async () => {
  // The first round sends at once, the second starts a countdown of 30 seconds one second later.
  // Both use the same scope, and thus the same place for the record.
  for (const undoSeconds of [0, 30]) {
    const { composer } = await openComposer()
    composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
    writeUndoSendSeconds(SCOPE, undoSeconds)
    send(composer)
    await pass(1000)
  }
  writeUndoSendSeconds(SCOPE, 0)
  // This is 16 seconds into the second countdown, although the delay is already reset: a running
  // countdown keeps the length it started with. The cleanup after the first message must not have
  // removed the record of the second.
  await pass(15_000)
  expect(unfinishedMessage.read(SCOPE)).not.toBeNull()
  await pass(15_000)
  // After 31 seconds, the second message has been sent and its record is gone.
  expect(unfinishedMessage.read(SCOPE)).toBeNull()
})

test('a quick reply is sent even if another message is started while the one before is still being sent', async () => {
  const { composer, mail } = await openComposer()
  const { commands } = composer.writing.workspace
  // openComposer starts only the composer. The commands for replying and composing are registered
  // by Writing itself.
  const stop = composer.writing.start()
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  writeUndoSendSeconds(SCOPE, 0)
  // An import that runs in the background doesn't matter, since the user stays in the mailbox.
  const release = addBackgroundWork(() => {})
  // The first message still has more than 9 seconds to wait. Starting the reply has to send it
  // right away, and the compose command that follows at once must not push out the reply.
  commands.state.reply!({ mode: 'reply', message, quick: { body: 'two', send: true, onTaken: () => {} } })
  commands.state.compose!()
  // Two seconds are too short for the first countdown, so two calls show that it was cut short and
  // that the reply was sent as well.
  await pass(2000)
  release()
  stop()
  expect(mail.sendDraft).toHaveBeenCalledTimes(2)
})

test('in a shared mailbox, messages are written, answered and forwarded from the own account', async () => {
  const ownAccount = { draftScope: SCOPE, writingOptions: async () => writingOptions } as LiveSource
  const file = { sourceId: 'm', partId: '2', blobId: 'b', name: 'plan.pdf', type: 'application/pdf', size: 5 }
  const message = {
    id: 'm',
    mailboxIds: { sent: true },
    hasAttachment: true,
    forwardAttachments: [file],
  } as Partial<MailMessage> as MailMessage
  // The shared mailbox allows no drafts, which is why the messages have to be written in the
  // account of the user.
  const nothing = { ...writingOptions, draftsEnabled: false }
  const shared = {
    ownAccount,
    writingOptions: async () => nothing,
    message: async () => message,
    attachment: async () => ({ name: file.name, blob: new Blob(['Hello']) }),
  }
  const workspace = testWorkspace(shared, nothing)
  const writing = new Writing(workspace)
  const stop = writing.start()
  workspace.commands.state.reply!({ mode: 'reply', message })
  await pass(0)
  // An id of the other account can also be that of the own Sent folder.
  expect(writing.state.intent?.reply?.message.mailboxIds).toEqual({})
  workspace.commands.state.reply!({ mode: 'forward', message })
  await pass(0)
  expect(workspace.notices.state.notice).toBe('Loading the attached files…')
  const { intent, chosenAccount } = writing.state
  expect(chosenAccount?.source).toBe(ownAccount)
  expect(intent?.files).toMatchObject([{ name: 'plan.pdf', size: 5 }])
  // Attachments of the shared mailbox can't be referenced from another account. They are
  // downloaded and handed over as files, and the references are removed so that nothing is
  // attached twice.
  expect(intent?.reply?.message.forwardAttachments).toEqual([])
  writing.close()
  workspace.commands.state.composeWithFile!(new File([], 'talk.ics'), 'Fwd: Talk', '')
  await pass(0)
  expect(writing.state).toMatchObject({
    intent: { fields: { subject: 'Fwd: Talk' } },
    chosenAccount: { source: ownAccount },
  })
  stop()
})

test('in the combined inbox, people can reply without a connection, and after another device has moved the message', async () => {
  const message = { id: 'home m', subject: 'Saturday' } as MailMessage
  // The source offers just the options from last time and no way to load new ones or the message.
  // The reply must manage with these and with the message from the list.
  const source = { lastWritingOptions: () => writingOptions } as Partial<LiveSource> as LiveSource
  // The combined inbox has ids of its own, here "home m". They have to be translated into the id
  // that the owning account knows.
  const owner = () => ({ source, id: 'm' })
  const ownMessage = () => ({ ...message, id: 'm' })
  const newMessageAccount = () => ({ source, options: writingOptions })
  const unified = { owner, ownMessage, newMessageAccount } as unknown as LiveSource['unified']
  const workspace = testWorkspace({ unified }, writingOptions)
  const writing = new Writing(workspace)
  const stop = writing.start()
  workspace.commands.state.reply!({ mode: 'reply', message })
  await pass(0)
  expect(writing.state.intent?.reply?.message).toMatchObject({ id: 'm', subject: 'Saturday' })
  stop()
})

test('people learn that the draft of a reply is not in the Drafts folder of the shared mailbox', async () => {
  const ownAccount = { draftScope: SCOPE, accountName: 'Mira' } as LiveSource
  const { composer } = await openComposer({}, { ownAccount })
  composer.edit({ body: 'one' })
  close(composer)
  await pass(500)
  expect(composer.writing.workspace.notices.state.notice).toBe('Saved to Drafts of Mira.')
})

test('a draft whose sender was removed can be sent after choosing another one', async () => {
  const draft = { id: 'd', draftId: 'd', identityId: '', to: 'jonas@tavro.test', cc: '', bcc: '', replyTo: '' }
  const loadDraft = async () => ({ ...draft, subject: 'Pond', body: 'one', attachments: [] }) as unknown as SavedDraft
  const { composer, mail } = await openComposer({ draftId: 'd' }, { loadDraft })
  // No sender can be found for this draft, so sending stops before any request, and sending is
  // reset to let the user try again.
  await send(composer)
  expect(composer.state).toMatchObject({ error: 'Choose a sender.', sending: false })
  // Choosing a sender also removes the error, since it asked for exactly that.
  changeSender(composer, identity.id)
  expect(composer.state.error).toBe('')
  send(composer)
  await pass(2000)
  expect(mail.sendDraft).toHaveBeenCalledOnce()
})

test('a message can be sent from the new address of a group that was renamed meanwhile', async () => {
  const renamed = { ...writingOptions, identities: [{ ...identity, id: 'new', email: 'office@tavro.test' }] }
  const { composer, saves, failures } = await openComposer({}, { writingOptions: async () => renamed })
  // The composer still knows the old identities, while the server already answers with the renamed
  // one. The id "new" can be chosen only after the options have been loaded again, which the
  // refused save has to bring about.
  composer.writing.set({ chosenAccount: { source: composer.source!, options: writingOptions } })
  failures.push(refused(403, 'DRAFT_PERMISSION'))
  composer.edit({ body: 'one' })
  await pass(1200)
  changeSender(composer, 'new')
  await pass(1200)
  expect(saves.at(-1)).toMatchObject({ identityId: 'new', body: 'one' })
  expect(composer.state.error).toBe('')
})

test('all rejected recipients are reported, even when the status is checked later', async () => {
  const reason = 'no such user'
  const [sendDraft, sendStatus] = [vi.fn<Sending>(), vi.fn<Sending>()]
  const { composer } = await openComposer({}, { sendDraft, sendStatus })
  const { notices } = composer.writing.workspace
  composer.edit({ to: 'ben@pond.test, cy@pond.test', subject: 'Pond' })
  sendDraft.mockRejectedValueOnce(refused(503, 'CONNECTION_FAILED'))
  send(composer)
  await pass(2000)
  // The second send() only asks for the status, and that is where the rejection arrives. It ends
  // the pending submission, so the third send() may submit the message anew.
  sendStatus.mockRejectedValueOnce(new ApiError(409, 'SEND_REJECTED', 'Nobody was reached.'))
  await send(composer)
  expect(composer.state).toMatchObject({
    error: 'Nobody was reached.',
    record: { draft: { submissionPending: false } },
  })

  const names = ['ben', 'cy', 'dan', 'eve', 'fay', 'gil', 'hal']
  const refusedRecipients = names.map((name) => ({ email: `${name}@pond.test`, reason }))
  sendDraft.mockResolvedValueOnce({ status: 'accepted', refused: refusedRecipients })
  send(composer)
  await pass(2000)
  expect(composer.state.open).toBe(false)
  const [warning] = notices.state.warnings
  // Seven recipients were refused. The first is named with the reason, the last without it, and
  // none may be cut from the end of the list.
  expect(warning?.text).toMatch(/It does not reach ben@pond\.test \(no such user\), .*, and hal@pond\.test\.$/)
})

test('a quick reply does not send an unfinished draft that was open before', async () => {
  const before = await openComposer()
  before.composer.edit({ to: 'jonas@tavro.test', subject: 'Not yet', body: 'Half a thou' })
  const quick = { body: 'The long one.', send: true, onTaken: () => {} }
  const reply = { mode: 'reply' as const, message, quick }
  // The second composer finds the unsaved text of the first in the tab. It has to show that draft,
  // and the instruction to send must not be applied to it.
  const met = await openComposer({ reply })
  await pass(5000)
  expect(met.composer.state).toMatchObject({ title: 'Recovered draft', record: { draft: { subject: 'Not yet' } } })
  expect(met.mail.sendDraft).not.toHaveBeenCalled()

  // Without a draft to recover, the same intent is sent, which shows that only the recovered text
  // prevented it.
  IN_TAB_DRAFTS.clear()
  const free = await openComposer({ reply })
  await pass(5000)
  expect(free.mail.sendDraft).toHaveBeenCalledOnce()
  expect(free.saves.at(-1)?.body).toMatch(/^The long one\./)
})

test("text can't be moved to a mailbox that has an unsaved draft", async () => {
  const key = draftScope('mail', 'jonas', 'b')
  const { composer } = await openComposer()
  composer.writing.set({ otherSenders: [{ key, name: 'Jonas', username: 'jonas', identities: [] }] })
  const switchAccount = vi.spyOn(composer.writing, 'switchAccount')
  composer.edit({ body: 'mine' })
  await pass(2000)
  // The target mailbox now has an unsaved draft in this tab. Moving the text there would overwrite
  // it, so the change has to be refused before switchAccount() is called.
  IN_TAB_DRAFTS.set(key, composer.state.record!)
  await changeMailbox(composer, key, 'j')
  expect(switchAccount).not.toHaveBeenCalled()
  expect(composer.state).toMatchObject({
    error: 'That mailbox could not be used. Your text is kept here.',
    record: { draft: { body: 'mine' } },
  })
})

test('a message takes no formatted signature to another mailbox', async () => {
  const sender = { ...identity, textSignature: 'Mira\nTavro', htmlSignature: '<p>Mira</p><p>Tavro</p>' }
  const { composer } = await openComposer({}, {}, { ...writingOptions, identities: [sender] })
  const key = draftScope('mail', 'jonas', 'b')
  composer.writing.set({ otherSenders: [{ key, name: 'Jonas', username: 'jonas', identities: [] }] })
  const switchAccount = vi.spyOn(composer.writing, 'switchAccount').mockResolvedValue()
  // The signature stands between the text and the quotation. Only its two paragraphs may
  // disappear, and the quotation has to arrive as plain text with its marks.
  const html = '<p>Dear all</p><p>Mira</p><p>Tavro</p><p>Ben wrote:</p><blockquote><p>Hi</p></blockquote>'
  composer.edit({ html, body: 'Dear all\n\nMira\n\nTavro\n\nBen wrote:\n\n> Hi' })
  await pass(2000)
  await changeMailbox(composer, key, 'j')
  expect(switchAccount.mock.calls[0]?.[2].body).toBe('Dear all\n\nBen wrote:\n\n> Hi')
})

test('text is not lost if the mailbox that it is moved to never opens', async () => {
  const key = draftScope('mail', 'jonas', 'b')
  const { composer } = await openComposer()
  composer.writing.set({ otherSenders: [{ key, name: 'Jonas', username: 'jonas', identities: [] }] })
  // This promise never settles, like a mailbox that can't be opened. The text must therefore be
  // kept before the switch and not after it.
  vi.spyOn(composer.writing, 'switchAccount').mockReturnValue(new Promise(() => {}))
  composer.edit({ body: 'mine' })
  await pass(2000)
  changeMailbox(composer, key, 'j')
  await pass(0)
  composer.end()
  // Not even when another message is written there.
  composer.scope = key
  await load(composer)
  // The draft is still stored under the mailbox it came from, so it can be recovered there.
  expect(IN_TAB_DRAFTS.get(SCOPE)?.draft.body).toBe('mine')
})

// Upper and lower case don't matter, but only whole words count: "unattached" is no mention.
// Quoted and forwarded text is left out, since others wrote it. The signature is left out even if
// its line breaks and spaces differ from the body, but a mention above it still counts.
test.each([
  ['The plan is attached.', '', true],
  ['See the ENCLOSURE', '', true],
  ['Thanks!\n\nOn Monday Jonas wrote:\n> it is attached', '', false],
  ['Thanks!\n\n---------- Forwarded message ----------\nThe attachment', '', false],
  ['Thanks!\n\nNo attachments, please.\r\nMira', 'No attachments, please. \nMira', false],
  ['Is it attached?\n\nNo attachments, please.', 'No attachments, please.', true],
  ['We are unattached.', '', false],
])('%j with the signature %j mentions a missing attachment: %s', (body, textSignature, expected) => {
  const draft = { body, attachments: [] } as unknown as Parameters<typeof mentionsMissingAttachment>[0]
  expect(mentionsMissingAttachment(draft, { textSignature, htmlSignature: '' })).toBe(expected)
})

test('the logo of a signature is not a mentioned attachment', async () => {
  const upload = async ({ type, size }: File) => ({ uploadId: 'u', blobId: 'b', name: 'logo.png', type, size })
  const sender = { ...identity, htmlSignature: `<img src="data:image/gif;base64,${btoa('GIF89a-pond-')}">` }
  const { images } = await uploadSignatureImages(sender, upload, new AbortController().signal)
  expect(images).toHaveLength(1)
  const draft = { body: 'The invoice is attached.', attachments: images } as unknown as ComposerDraft
  // The draft has an attachment, yet the question is still needed: the logo came with the
  // signature and can't be the invoice.
  expect(mentionsMissingAttachment(draft, sender)).toBe(true)
})

test('a formatted signature is recognized after the editor has changed its spaces and cells', async () => {
  // The note contains the word "attachments" and two spaces in a row. The last expectation would
  // fail if the signature weren't recognized and left out of the search.
  const note = 'This message and any  attachments are <a href="https://a.test/">confidential</a>.'
  const htmlSignature = `<table><tr><td>--&nbsp;</td><td>Mira<br><br>Pond Street</td></tr></table><p>${note}</p>`
  const { composer } = await openComposer()
  const sender = { ...identity, htmlSignature }
  composer.writing.workspace.account.set({ writingOptions: { ...writingOptions, identities: [sender] } })
  // An editor stores the same content differently: paragraphs inside the cells, no line breaks
  // between them, an ordinary or missing space. The comparison has to see through this.
  const html = `<p>Hello</p><table><tr><td><p>--</p></td><td><p>Mira</p><p>Pond Street</p></td></tr></table>
    <p>${note.replace('  ', ' ')}</p>`
  composer.edit({ html })
  const insertHtml = vi.fn()
  composer.editor = { ready: true, captureImagePosition: () => {}, insertHtml } as unknown as Composer['editor']
  await insertSignature(composer)
  expect(insertHtml).not.toHaveBeenCalled()
  expect(composer.state.notice).toMatch('already present')
  expect(mentionsMissingAttachment(composer.state.record!.draft, sender)).toBe(false)
})

// A lone address, or text without one, gives undefined. Otherwise names, quotes and invisible
// characters are dropped, full-width signs become ordinary ones, and duplicates are found
// regardless of case, with the first spelling kept. Addresses with a stray space or a doubled sign
// stay in the list, so the user can see and correct them. An @ within a sentence or a display name
// isn't taken for an address.
test.each([
  ['jonas@tavro.test', undefined],
  ['the whole family', undefined],
  ['mailto:jonas@tavro.test?subject=Pond', 'jonas@tavro.test'],
  ['"Lindqvist, Jonas" <jonas@tavro.test>; \'mira@tavro.test\' <mira@tavro.test>', 'jonas@tavro.test, mira@tavro.test'],
  ['jonas@tavro.test\tJonas\r\n<mira@tavro.test>\r\n', 'jonas@tavro.test, mira@tavro.test'],
  ['Write to jonas@tavro.test.', 'jonas@tavro.test'],
  ['Jonas@tavro.test\nMira@tavro.test\njonas@tavro.test', 'jonas@tavro.test, Mira@tavro.test'],
  ['jonas@\u200btav\u00adro.test\u2060', 'jonas@tavro.test'],
  ['邮箱：jonas@tavro.test，mira＠tavro.test。', 'jonas@tavro.test, mira@tavro.test'],
  ['jonas@tavro.test、mira@tavro.test', 'jonas@tavro.test, mira@tavro.test'],
  ["„jonas@tavro.test“ 'mira@tavro.test' o’neil@tavro.test?", "jonas@tavro.test, mira@tavro.test, o'neil@tavro.test"],
  ['メールはjonas@tavro.testまで', 'jonas@tavro.test'],
  ['用户@例子.中国', undefined],
  ['jonas@ tavro.test\nmira @tavro.test\nada@@tavro.test', 'jonas@ tavro.test, mira @tavro.test, ada@@tavro.test'],
  ['Lunch @ 12.30 with jonas@tavro.test', 'jonas@tavro.test'],
  ['Help @ Shop.com <help@tavro.test>; "Jonas @tavro.test" <jonas@tavro.test>', 'help@tavro.test, jonas@tavro.test'],
])('pasting %j into an address field inserts %j', (text, expected) => {
  expect(pastedAddresses(text)).toBe(expected)
})

test('pasting the address of a copied image into an address field does not block the page', () => {
  // The text has 200,000 characters and no @. A search that starts again at every character and
  // runs to the end would take time proportional to the square of the length and freeze the page.
  expect(pastedAddresses(`data:image/png;base64,${'A'.repeat(200_000)}`)).toBeUndefined()
})
