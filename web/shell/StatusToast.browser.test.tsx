/*
 * Checks in a real browser how the status toast behaves for screen readers and for the keyboard
 * focus. The first two tests render the toast in a test workspace and trigger notices through it.
 * The last one uses plain markup with the same class names, so it only exercises the style sheet
 * that the toast imports.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { WorkspaceContext } from '../workspace/use-workspace.ts'
import { StatusToast } from './StatusToast.tsx'

test('screen readers announce that a message was moved to Trash, also for the next one, though the text stays the same', async () => {
  const workspace = testWorkspace()
  const screen = await render(
    <WorkspaceContext value={workspace}>
      <StatusToast />
    </WorkspaceContext>,
  )
  // The live region has to exist before its text changes, because screen readers announce changes
  // within it.
  await expect.element(screen.getByRole('status')).toBeInTheDocument()
  const moveToTrash = () => workspace.notices.offerUndo({ text: 'Moved to Trash.', run: async () => {} })
  moveToTrash()
  const text = screen.getByText('Moved to Trash.')
  await expect.element(text).toBeInTheDocument()
  // Keeps the DOM node itself, whereas `text` searches the page again each time. So the test can
  // tell a replaced element from one that was kept with the same text.
  const first = text.element()
  moveToTrash()
  await expect.poll(() => first.isConnected).toBe(false)
  await expect.element(text).toBeInTheDocument()
})

test('screen readers announce a notice that appears when a dialog is closed, because it becomes readable a little later', async () => {
  const workspace = testWorkspace()
  const screen = await render(
    <WorkspaceContext value={workspace}>
      <StatusToast />
    </WorkspaceContext>,
  )
  // Set up before the notice is sent, so the change can't be missed. Only changes of the attribute
  // count: inserting the new text element doesn't resolve this.
  const becomesReadable = new Promise((resolve) => {
    const observer = new MutationObserver(resolve)
    observer.observe(screen.getByRole('status').element(), { subtree: true, attributeFilter: ['aria-hidden'] })
  })
  workspace.notices.notify('Event saved.')
  await becomesReadable
  await expect.element(screen.getByText('Event saved.')).not.toHaveAttribute('aria-hidden')
})

test('a notice in the footer of a list leaves the focus at the button there, and the number of results to screen readers', async () => {
  const page = (notice: string) => (
    <div id="root">
      <footer className="list-footer">
        <button type="button">Uploads</button>
        <span role="status">3 files</span>
      </footer>
      <div className={notice} data-dock="strip" />
    </div>
  )
  const screen = await render(page('toast'))
  await userEvent.tab()
  // Only the class changes, as when a notice appears, so the footer's elements and the focus
  // remain in place.
  await screen.rerender(page('toast visible'))
  // The browser takes the focus from hidden elements in the next frame.
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  await expect.element(screen.getByRole('button', { name: 'Uploads' })).toHaveFocus()
  // The toast has no role in this markup, so the status found here is the number of files. The
  // search by role skips hidden elements and would fail if the toast hid it from screen readers.
  await expect.element(screen.getByRole('status')).toHaveTextContent('3 files')
})
