import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { testMessage, withMail } from '../test-mail.ts'
import { MessageHeader } from './MessageHeader.tsx'

test('shows the whole address of the sender, however long the name of the folder is', async () => {
  const folder = 'Schmidt Ltd. ./. Meyer (12 O 345/26), appeal, with attachments and expert opinions'
  const mail = { messageFolderName: () => folder, messageLabels: () => [], mailAccountId: 'a' }
  const expanded = { addresses: false, checks: false }
  const props = { message: testMessage(), expanded, onExpand: () => {}, detailsToggle: { current: null } }
  const screen = await render(withMail(mail, <MessageHeader {...props} />))
  screen.container.style.width = '600px'
  const address = screen.getByText('bo@example.org', { exact: true }).first().element()
  expect(address.scrollWidth).toBeLessThanOrEqual(address.clientWidth)
})
