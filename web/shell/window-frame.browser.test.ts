import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { installDesktopWindowFrame } from './window-frame.ts'

afterEach(() => vi.unstubAllGlobals())

test('a window without a frame gets its buttons from the page, but not in full screen', async () => {
  let maximized = false
  vi.stubGlobal('fetch', async (_: string, { body }: RequestInit = {}) => {
    if (body === '{"action":"maximize"}') maximized = !maximized
    return Response.json({ maximized })
  })
  const remove = installDesktopWindowFrame()
  await page.getByRole('button', { name: 'Maximize' }).click()
  await expect.element(page.getByRole('button', { name: 'Restore' })).toBeVisible()

  // A dialog takes the mouse from the rest of the page.
  const dialog = document.body.appendChild(document.createElement('dialog'))
  dialog.showModal()
  await page.getByRole('button', { name: 'Restore' }).click()
  dialog.close()
  dialog.remove()
  await page.getByRole('button', { name: 'Maximize' }).click()

  const root = document.documentElement
  for (const full of [true, false]) {
    root.toggleAttribute('data-desktop-full-screen', full)
    window.dispatchEvent(new Event('tavro-desktop-layout'))
    expect(page.getByRole('group', { name: 'Window' }).query() === null).toBe(full)
    expect(root.classList.contains('desktop-window-controls-on')).toBe(!full)
  }
  remove()
  expect(page.getByRole('group', { name: 'Window' }).query()).toBeNull()
})

test('where the system draws the frame, the page draws none', async () => {
  const asked = vi.fn(async () => new Response('Not found', { status: 404 }))
  vi.stubGlobal('fetch', asked)
  installDesktopWindowFrame()
  await vi.waitFor(() => expect(asked).toHaveBeenCalledOnce())
  await new Promise((resolve) => setTimeout(resolve))
  expect(document.querySelector('.desktop-title-bar')).toBeNull()
})
