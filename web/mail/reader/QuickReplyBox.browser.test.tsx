import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { testMessage, withMail } from '../test-mail.ts'
import { QuickReplyBox } from './QuickReplyBox.tsx'

test.each([
  ['its sender', [], 'Bo Lind'],
  ['the sender, who is named again', ['BO@example.org'], 'Bo Lind'],
  ['somebody else in the name of the sender', ['eve@example.net'], 'eve@example.net'],
  ['a whole list', ['club@example.org', 'bo@example.org'], 'club@example.org and 1 more'],
])('the field names whom an answer goes to: %s', async (_, replyTo, named) => {
  const message = testMessage()
  message.addresses.replyTo = replyTo
  const screen = await render(withMail({ replyEnabled: true }, <QuickReplyBox message={message} />))
  await expect.element(screen.getByRole('textbox', { name: `Quick reply to ${named}`, exact: true })).toBeVisible()
})
