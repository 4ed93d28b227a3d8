/*
 * Checks that keyboard and screen reader users keep their place in the toolbar when the message
 * under it changes. Both tests focus a button, render the toolbar again with a new mail state, and
 * expect the same button to keep the focus although its action is no longer possible.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { testMessage, withMail } from '../test-mail.ts'
import { ReaderToolbar } from './ReaderToolbar.tsx'

test('screen readers announce which message is open while the focus is on "Next message", which keeps it at the end of the list', async () => {
  const rows = [testMessage(), testMessage({ id: 'm2', subject: 'Sunday' })]
  const toolbar = (selected: string) => {
    // The first message has a neighbor and the second has none. After the step, "Next message" is
    // therefore at the end of the list, where a truly disabled button would lose the focus.
    const hasNeighbor = () => selected === 'm1'
    const mail = { rows, selected, hasNeighbor, canRoleMove: () => true }
    return withMail(mail, <ReaderToolbar tools={null} menuOpen={false} onMenu={() => {}} onOrganize={() => {}} />)
  }
  const screen = await render(toolbar('m1'))
  const position = screen.getByText('of 2')
  // Without the focus in the button group, a change of position must not be announced.
  await expect.element(position).not.toHaveAttribute('aria-live')
  const next = screen.getByRole('button', { name: 'Next message' })
  const button = next.element() as HTMLElement
  button.focus()
  await screen.rerender(toolbar('m2'))
  await expect.element(position).toHaveAttribute('aria-live', 'polite')
  await expect.element(position).toHaveTextContent('2 of 2: Sunday')
  await expect.element(next).toHaveFocus()
  // A long subject would widen the pane.
  await expect.element(screen.getByText('Sunday')).toHaveStyle({ width: '1px' })
})

test('"Archive" keeps the focus in search results, where the archived message stays open', async () => {
  const message = testMessage()
  const toolbar = (isArchived: boolean) => {
    const yes = () => true
    const permissions = { permittedFlag: yes, canLabel: yes, canTag: yes, hasNeighbor: yes }
    // Archiving turns canRoleMove to false while the message stays selected. This is the case in
    // which the button may only be marked with aria-disabled.
    const mail = { selected: message.id, selectedMessage: message, canRoleMove: () => !isArchived, ...permissions }
    return withMail(mail, <ReaderToolbar tools={null} menuOpen={false} onMenu={() => {}} onOrganize={() => {}} />)
  }
  const screen = await render(toolbar(false))
  const archive = screen.getByRole('button', { name: 'Archive' })
  ;(archive.element() as HTMLElement).focus()
  await screen.rerender(toolbar(true))
  // Browsers remove the focus from a disabled button only in the next frame.
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  // Checked after the wait, because an earlier check would pass even with a disabled button.
  await expect.element(archive).toHaveFocus()
})
