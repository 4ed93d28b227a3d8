import { expect, test } from 'vitest'
import type { ComposerDraft } from './composer-draft.ts'
import { mentionsMissingAttachment } from './missing-attachment.ts'
import { uploadSignatureImages } from './signatures/signature-uploads.ts'
import { identity } from './test-composer.ts'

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
  expect(mentionsMissingAttachment(draft, sender)).toBe(true)
})
