/*
 * Renders the notification settings with a real `ConnectionNotifier` and replaced browser globals,
 * to check what users read when notifications can't be turned on.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { ConnectionNotifier } from './connection-notifier.ts'
import { DeliverySettings } from './DeliverySettings.tsx'

/**
 * Only has the fields that these tests need, hence the cast.
 */
const session = { accounts: [{ id: 'b', name: 'Anna' }], calendarAccounts: [] } as unknown as PublicSession

// The globals are shared by all tests here, so a replaced one would otherwise affect the next
// test.
afterEach(() => vi.unstubAllGlobals())

test.each([
  ['refused', 'denied', 'Check site or system settings if the prompt stays blocked, then try again.'],
  ['dismissed', 'default', 'Permission was not granted. Notifications remain off.'],
])('explains what to do if the user has %s the permission request', async (_, permission, expected) => {
  // The permission starts undecided in both cases. Only the answer to the request differs.
  vi.stubGlobal('Notification', { permission: 'default', requestPermission: async () => permission })
  const notifier = new ConnectionNotifier(session, () => {})
  notifier.set({ scope: 'anna' })
  const page = await render(<DeliverySettings notifier={notifier} />)
  await page.getByRole('button', { name: 'Turn notifications on' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent(expected)
})

test('explains that the browser does not support notifications', async () => {
  // Without a secure context, the notifier counts as unsupported, and this text replaces all the
  // choices.
  vi.stubGlobal('isSecureContext', false)
  const page = await render(<DeliverySettings notifier={new ConnectionNotifier(session, () => {})} />)
  await expect.element(page.getByText('Use a supported browser over HTTPS.')).toBeVisible()
})
