/*
 * Tests the window frame in a real browser against a stubbed `fetch` that plays the desktop app.
 * The first test follows the controls through maximizing, a modal dialog, full screen and removal.
 * The second one covers an app that doesn't answer window requests.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { installDesktopWindowFrame } from './window-frame.ts'

afterEach(() => vi.unstubAllGlobals())

test('adds window controls to a frameless window, except in full screen', async () => {
  let maximized = false
  // Keeps the window's state like the app would: a maximize request toggles it, and every request
  // is answered with the current state.
  vi.stubGlobal('fetch', async (_: string, { body }: RequestInit = {}) => {
    if (body === '{"action":"maximize"}') maximized = !maximized
    return Response.json({ maximized })
  })
  const remove = installDesktopWindowFrame()
  await page.getByRole('button', { name: 'Maximize' }).click()
  await expect.element(page.getByRole('button', { name: 'Restore' })).toBeVisible()

  // A modal dialog makes the rest of the page inert.
  const dialog = document.body.appendChild(document.createElement('dialog'))
  dialog.showModal()
  await page.getByRole('button', { name: 'Restore' }).click()
  dialog.close()
  dialog.remove()
  // This click works only if the controls have left the dialog and are back in the page.
  await page.getByRole('button', { name: 'Maximize' }).click()

  const root = document.documentElement
  // Full screen comes first, so that the second round proves that the controls return.
  for (const isFullScreen of [true, false]) {
    root.toggleAttribute('data-desktop-full-screen', isFullScreen)
    window.dispatchEvent(new Event('tavro-desktop-layout'))
    expect(page.getByRole('group', { name: 'Window' }).query() === null).toBe(isFullScreen)
    expect(root.classList.contains('desktop-window-controls-on')).toBe(!isFullScreen)
  }
  remove()
  expect(page.getByRole('group', { name: 'Window' }).query()).toBeNull()
})

test('adds nothing if the system draws the window frame', async () => {
  const fetchMock = vi.fn(async () => new Response('Not found', { status: 404 }))
  vi.stubGlobal('fetch', fetchMock)
  installDesktopWindowFrame()
  await vi.waitFor(() => expect(fetchMock).toHaveBeenCalledOnce())
  // Lets the pending promise callbacks run first. Otherwise the title bar would be missing simply
  // because the response had not been handled yet.
  await new Promise((resolve) => setTimeout(resolve))
  expect(document.querySelector('.desktop-title-bar')).toBeNull()
})
