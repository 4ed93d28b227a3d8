/*
 * Checks that the header never cuts off the sender's address, neither next to a long folder name
 * nor on a narrow screen. The tests compare measured widths in a real browser, because truncation
 * by CSS leaves the text in the page unchanged.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { testMessage, withMail } from '../test-mail.ts'
import { MessageHeader } from './MessageHeader.tsx'

async function showHeader(width: string, folder: string, message = testMessage()) {
  const mail = { messageFolderName: () => folder, messageLabels: () => [], mailAccountId: 'a' }
  const expanded = { addresses: false, checks: false }
  const props = { message, expanded, onExpand: () => {}, detailsToggle: { current: null } }
  const screen = await render(withMail(mail, <MessageHeader {...props} />))
  // The header has to adapt to the width of its container, so the size of the browser window
  // doesn't matter here.
  screen.container.style.width = width
  return screen
}

test('shows the whole address of the sender, however long the name of the folder is', async () => {
  const screen = await showHeader(
    '600px',
    'Schmidt Ltd. ./. Meyer (12 O 345/26), appeal, with attachments and expert opinions',
  )
  const address = screen.getByText('bo@example.org', { exact: true }).first().element()
  // Text that is cut off makes the scroll width larger than the visible width.
  expect(address.scrollWidth).toBeLessThanOrEqual(address.clientWidth)
})

// Without a name, the address takes its place as well, so it can appear twice. The tests measure
// the first match.
test.each(['National Railways', ''])('shows the whole address of the sender on phones (name: "%s")', async (name) => {
  const email = 'booking.confirmation@notifications.national-railways.example'
  const screen = await showHeader('328px', 'Inbox', testMessage({ from: name || email, email }))
  const address = screen.getByText(email, { exact: true }).first().element()
  expect(address.scrollWidth).toBeLessThanOrEqual(address.clientWidth)
  // Nothing else in the header may stick out of the 328 pixels either.
  expect(screen.container.scrollWidth).toBe(328)
})
