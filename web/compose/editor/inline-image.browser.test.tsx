/*
 * Checks what the view of an image shows for the different outcomes of its preview, such as a
 * picture, a reason why there is none, or a notice that its file is gone. It also checks the
 * displayed width, and that an image stays selected while its attributes are edited.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { gif, open, Parent, picture, visibleImages } from './test-editor.tsx'

test("an image that is restored after its file was removed says that it won't be sent", async () => {
  const images = [picture('a')]
  const html = '<p>x</p><img src="cid:a@tavro.invalid" alt="">'
  const { handle, button, getByText, written, rerender } = await open(html, { images })
  handle.removeImage(images[0]!.cid!)
  // Without the image in the list, `keepOnly` replaces its preview with an error that has no key.
  // The view offers a retry only if there is a key.
  await rerender(<Parent ref={{ current: null }} html={html} images={[]} onChange={() => {}} />)
  await button('Undo formatting or typing').click()
  await expect.element(getByText('This image is no longer part of the message')).toBeVisible()
  await expect.element(button('Retry image preview')).not.toBeInTheDocument()
  expect(written()).not.toContain('<img')
})

test("an image that can't be shown gives the reason and can be retried", async () => {
  // Each image fails at a different step. The file of a passes the checks of `previewOf`, but the
  // browser can't decode it. The size of b differs from its file. There is no local file for c, so
  // it is requested with `loadImage`, which rejects.
  const images = [picture('a'), { ...picture('b'), size: 5 }, { ...picture('c'), sourceId: 'm', partId: '2' }]
  const html = images.map(({ cid }) => `<img src="cid:${cid}">`).join('')
  const loadImage = vi.fn().mockRejectedValue(new Error('The server is away.'))
  const localImages = new Map(['a', 'b'].map((cid) => [`${cid}@tavro.invalid`, gif]))
  const { text, getByText, getByRole } = await open(html, { images, localImages, loadImage })
  for (const words of ['This image could not be decoded.', 'This file is not a supported', 'The server is away.'])
    await expect.element(getByText(words)).toBeVisible()
  await getByRole('button', { name: 'Retry image preview' }).last().click()
  // Retrying applies to all failed images, but a and b have local files. Only c calls `loadImage`,
  // once at first and once now.
  await expect.poll(() => loadImage.mock.calls.length).toBe(2)
  expect(text.element().querySelectorAll('figure')).toHaveLength(3)
})

test('a small image is shown in its real size', async () => {
  const html = '<img src="cid:a@tavro.invalid" alt="Logo" width="16">'
  const { getByRole } = await open(html, await visibleImages('a'))
  await expect.element(getByRole('img', { name: 'Logo' })).toBeVisible()
  expect(getByRole('img', { name: 'Logo' }).element().getBoundingClientRect().width).toBe(16)
})

test('the description and size of a selected image can be changed while it stays selected', async () => {
  const { text, getByRole, getByLabelText, written } = await open('<img src="cid:a@tavro.invalid" alt="">', {
    images: [picture('a')],
  })
  await userEvent.click(text.element().querySelector('figure')!)
  await getByLabelText('Image description').fill('A pier')
  // The field for the width is there only if the image is still selected after its description has
  // changed.
  await getByRole('combobox', { name: 'Image display width' }).selectOptions('240 px')
  expect(written()).toBe('<img src="cid:a@tavro.invalid" alt="A pier" width="240">')
})
