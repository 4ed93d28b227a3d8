/*
 * Checks that removing the footer also removes a text selection that was inside it.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { testMessage, withMail } from '../test-mail.ts'
import { ReaderFooter } from './ReaderFooter.tsx'

test('after "Archive", the caret of a screen reader does not stay in the empty reading pane', async () => {
  const yes = () => true
  const mail = { message: testMessage(), canRoleMove: yes, permittedFlag: yes, canLabel: yes, canTag: yes }
  const pane = (isOpen: boolean) =>
    withMail(mail, <section>{isOpen && <ReaderFooter onOrganize={() => {}} />}</section>)
  const screen = await render(pane(true))
  // Puts a collapsed selection inside the button text, as a screen reader does with its caret.
  getSelection()!.collapse(screen.getByText('Archive').element(), 0)
  await screen.rerender(pane(false))
  // No range may remain, not even one moved to a parent element.
  expect(getSelection()!.rangeCount).toBe(0)
})
