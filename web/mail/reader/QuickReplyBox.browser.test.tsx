/*
 * Tests the quick reply field in a real browser: whom its label names, and how it treats focus,
 * Escape, text direction and unsaved text. Most tests render the field with a partial mail state,
 * in which `replyEnabled` has to be true for it to appear. The tests that leave the field with
 * Escape also need a reader element that can take the focus.
 */
import { createRef } from 'react'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { WritingOptions } from '../../../shared/mail/mail.ts'
import { hasUnsavedWork } from '../../lib/unsaved-work.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { testMessage, withMail } from '../test-mail.ts'
import { QuickReplyBox } from './QuickReplyBox.tsx'

test.each([
  ['its sender', [], 'Bo Lind'],
  ['the sender, who is also the reply address', ['BO@example.org'], 'Bo Lind'],
  ['a different reply address', ['eve@example.net'], 'eve@example.net'],
  ['several reply addresses', ['club@example.org', 'bo@example.org'], 'club@example.org and 1 more'],
])('the label names the recipient of the reply: %s', async (_, replyTo, recipient) => {
  const message = testMessage()
  message.addresses.replyTo = replyTo
  const screen = await render(withMail({ replyEnabled: true }, <QuickReplyBox message={message} />))
  await expect.element(screen.getByRole('textbox', { name: `Quick reply to ${recipient}`, exact: true })).toBeVisible()
})

test('below mail between two accounts of the user, the label names the other one', async () => {
  const senders = [{ name: 'Bo', email: 'bo@example.org' }]
  const origin = { key: 'work', name: 'Work', username: 'bo', draftsEnabled: true, senders }
  const message = testMessage({ email: 'ann@example.org', from: 'Ann', origin })
  message.addresses.to = ['bo@example.org']
  const options = { identities: [{ email: 'ann@example.org' }] } as WritingOptions
  const workspace = testWorkspace({}, options)
  const screen = await render(withMail({ replyEnabled: true }, <QuickReplyBox message={message} />, workspace))
  await expect.element(screen.getByRole('textbox', { name: 'Quick reply to Ann' })).toBeVisible()
})

test('below a sent message, the label names its recipient instead of the reply address of the user', async () => {
  // The mailbox id matches `sentMailbox` below, so the Reply-To address is ignored. The sender is
  // the user, which leaves no writer, and the label falls back to the To address.
  const message = testMessage({ mailboxIds: { sent: true } })
  Object.assign(message.addresses, { to: ['ann@example.org'], replyTo: ['office@example.org'] })
  const options = { identities: [{ email: 'bo@example.org' }], sentMailbox: { id: 'sent' } } as WritingOptions
  const workspace = testWorkspace({}, options)
  const screen = await render(withMail({ replyEnabled: true }, <QuickReplyBox message={message} />, workspace))
  await expect.element(screen.getByRole('textbox', { name: 'Quick reply to ann@example.org' })).toBeVisible()
})

/** Renders the field in a reader, which gets the focus after Escape. */
function renderInReader() {
  // The field hands this element the focus on Escape. While the ref is empty, Escape would leave
  // the focus where it is.
  const readerScroll = createRef<HTMLElement>()
  const reader = (
    <section ref={readerScroll}>
      <QuickReplyBox message={testMessage()} />
    </section>
  )
  return render(withMail({ replyEnabled: true, readerScroll }, reader))
}

test('a reply in Hebrew is written from right to left', async () => {
  const screen = await render(withMail({ replyEnabled: true }, <QuickReplyBox message={testMessage()} />))
  const field = screen.getByRole('textbox')
  await field.fill('תודה!')
  // The direction comes from `dir="auto"`, which follows the first letter with a strong direction.
  expect(getComputedStyle(field.element()).direction).toBe('rtl')
})

test('Escape leaves the field, unless it belongs to an input method', async () => {
  const screen = await renderInReader()
  const field = screen.getByRole('textbox')
  await userEvent.click(field)
  // Dispatched by hand to set `isComposing`, as if Escape closed the suggestions of an input
  // method. It has to bubble, because React listens at the root and not at the field.
  field.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true }))
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(field).not.toHaveFocus()
})

test('while it is being typed, nothing may reload the message', async () => {
  const screen = await renderInReader()
  await userEvent.type(screen.getByRole('textbox'), 'Thanks')
  // Text alone is not enough: the field must also be active. Escape moves the focus out, which
  // ends the active state although "Thanks" is kept.
  expect(hasUnsavedWork()).toBe(true)
  await userEvent.keyboard('{Escape}')
  // Polls because the flag changes in an effect, after the blur has led to another render.
  await expect.poll(hasUnsavedWork).toBe(false)
})

test('the text is still there after the message was moved, which changes its id at IMAP providers', async () => {
  // The Message-ID stays the same while `id` changes. The new id remounts the field and discards
  // its state, so the text can only come back from the stored draft.
  const message = testMessage({ messageIds: ['pond@example.org'] })
  const box = (id: string) => withMail({ replyEnabled: true }, <QuickReplyBox message={{ ...message, id }} />)
  const screen = await render(box('inbox-1'))
  await userEvent.type(screen.getByRole('textbox'), 'Thanks')
  await screen.rerender(box('archive-1'))
  await expect.element(screen.getByRole('textbox')).toHaveValue('Thanks')
})

test('a click on the hint leaves the focus in the field', async () => {
  const screen = await render(withMail({ replyEnabled: true }, <QuickReplyBox message={testMessage()} />))
  const field = screen.getByRole('textbox')
  await userEvent.click(field)
  // Without the mouse handler of the box, pressing on this plain text would take the focus from
  // the field.
  await userEvent.click(screen.getByText('Ctrl+Enter sends.'))
  await expect.element(field).toHaveFocus()
})
