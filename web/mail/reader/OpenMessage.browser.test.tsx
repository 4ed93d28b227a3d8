/*
 * Checks that the text selection is removed when one opened message replaces another.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { testMessage, withMail } from '../test-mail.ts'
import { OpenMessage } from './OpenMessage.tsx'

test('the caret of a screen reader does not stay when the next message is opened', async () => {
  const mail = { messageFolderName: () => 'Inbox', messageLabels: () => [] }
  const header = { addresses: false, checks: false }
  const rest = { header, onHeader: () => {}, detailsToggle: null, toolsSlot: null }
  // The key makes React unmount the first article instead of updating it, as happens when another
  // message is opened.
  const open = (id: string) =>
    withMail(mail, <OpenMessage key={id} message={testMessage({ id, body: [id] })} {...rest} />)
  const screen = await render(open('First'))
  getSelection()!.collapse(screen.getByText('First').element(), 0)
  await screen.rerender(open('Second'))
  await expect.element(screen.getByText('Second')).toBeVisible()
  // Zero ranges means that no caret is left at all, not even a collapsed one.
  expect(getSelection()!.rangeCount).toBe(0)
})
