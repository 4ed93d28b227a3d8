/*
 * Tests how signatures survive the ways a message can change: switching between formatted and
 * plain text, inserting at the caret, saving, and making a template. Most cases open a composer
 * with a test identity, change its record or fields directly, and then check the draft, the caret
 * or the notice. Where an editor is needed, a small stub stands in for it, so that a test can tell
 * whether HTML was inserted.
 */
import { expect, test, vi } from 'vitest'
import type { Composer } from './composer.ts'
import { addFormatting, insertSignature, removeFormatting, textWithoutSignature } from './composer-signature.ts'
import { mentionsMissingAttachment } from './missing-attachment.ts'
import { uploadSignatureImages } from './signatures/signature-uploads.ts'
import { identity, openComposer, pass, refused, writingOptions } from './test-composer.ts'

test("adding formatting to an untouched message doesn't save a draft", async () => {
  const { composer, saves } = await openComposer()
  await addFormatting(composer)
  await pass(5000)
  expect([composer.state.record?.draft.html !== undefined, saves]).toEqual([true, []])
  // A real edit must still start a save, so formatting may not leave the message marked as saved
  // for good.
  composer.edit({ subject: 'Plans' })
  await pass(5000)
  expect(saves).toHaveLength(1)
})

test('formatting keeps the caret behind a row that was copied from a spreadsheet', async () => {
  const { composer } = await openComposer()
  const field = document.createElement('textarea')
  field.value = 'Ola\t5'
  composer.fields.body = field
  // Setting the value has put the caret of the field at its end, position 5. The tab before it
  // becomes four spaces, which moves it to 8.
  composer.edit({ body: field.value })
  await addFormatting(composer)
  expect(composer.caret).toBe('Ola    5'.length)
})

test('the signature of a saved draft is formatted again after "Plain text" and "Formatting"', async () => {
  const sender = { ...identity, htmlSignature: '<p><b>Mira</b></p><p>Tavro</p>' }
  const { composer } = await openComposer({}, {}, { ...writingOptions, identities: [sender] })
  const text = { html: '<p>Hi</p><p><b>Mira</b></p><p>Tavro</p>', body: 'Hi\n\nMira\n\nTavro' }
  composer.edit(text)
  // This is the state of a reopened draft: the signature is in the text, but the record doesn't
  // know it.
  composer.setRecord({ ...composer.state.record!, appliedSignature: null })
  removeFormatting(composer)
  expect(composer.state.record?.draft).toMatchObject({ html: undefined, body: 'Hi\n\nMira\nTavro\n' })
  // This works because `removeFormatting` has recorded the signature that it found, so it can be
  // located in the plain text and replaced.
  await addFormatting(composer)
  expect(composer.state.record?.draft.html).toContain(text.html)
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
  composer.writing.workspace.account.set({ writingOptions: { ...writingOptions, identities: [sender] } })
  const body = document.createElement('textarea')
  document.body.append(body)
  // The field must be in the document and focused, since the caret is only carried over to the
  // formatted text if the user is still in the body.
  body.focus()
  composer.fields.body = body
  await insertSignature(composer)
  // A negative caret counts paragraphs from the end. No blank line follows the caret here, so the
  // rest is one paragraph and the result is -1.
  expect(composer.caret).toBe(-1)
  const insertHtml = vi.fn()
  // The first insertion has turned the message into a formatted one, so the second needs an editor
  // that is ready.
  composer.editor = { ready: true, captureImagePosition: () => {}, insertHtml } as unknown as Composer['editor']
  await insertSignature(composer)
  expect(insertHtml).not.toHaveBeenCalled()
  // There is no visible text to compare, so the repetition is noticed through the images of the
  // signature.
  expect(composer.state.notice).toMatch('already present')
})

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
  // Exactly this block is cut from the plain case: 'Dear all' and '\n\nPS' remain. In the edited
  // case the block no longer occurs, so the text stays whole. The formatted case has other tags
  // than the signature, but the same lines.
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
  // The edit below triggers a save, which gets this refusal. The next `attach` must then upload
  // the file once more instead of relying on the first upload, hence two calls.
  failures.push(refused(409, 'ATTACHMENT_CHANGED'))
  composer.edit({ body: 'one' })
  await pass(1200)
  await attach()
  expect(uploadDraftFile).toHaveBeenCalledTimes(2)
})

test('a formatted signature is recognized after the editor has changed its spaces and cells', async () => {
  const note = 'This message and any  attachments are <a href="https://a.test/">confidential</a>.'
  const htmlSignature = `<table><tr><td>--&nbsp;</td><td>Mira<br><br>Pond Street</td></tr></table><p>${note}</p>`
  const { composer } = await openComposer()
  const sender = { ...identity, htmlSignature }
  composer.writing.workspace.account.set({ writingOptions: { ...writingOptions, identities: [sender] } })
  // Compared with the signature, the cells contain paragraphs, the double line break has become a
  // paragraph boundary, and the non-breaking and double spaces are gone.
  const html = `<p>Hello</p><table><tr><td><p>--</p></td><td><p>Mira</p><p>Pond Street</p></td></tr></table>
    <p>${note.replace('  ', ' ')}</p>`
  composer.edit({ html })
  const insertHtml = vi.fn()
  composer.editor = { ready: true, captureImagePosition: () => {}, insertHtml } as unknown as Composer['editor']
  await insertSignature(composer)
  expect(insertHtml).not.toHaveBeenCalled()
  expect(composer.state.notice).toMatch('already present')
  // The signature itself contains the word "attachments", which must not count as the user
  // announcing a file.
  expect(mentionsMissingAttachment(composer.state.record!.draft, sender)).toBe(false)
})
