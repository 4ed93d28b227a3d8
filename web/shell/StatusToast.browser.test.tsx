import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { WorkspaceContext } from '../workspace/use-workspace.ts'
import { StatusToast } from './StatusToast.tsx'

test('screen readers announce each message that was moved to Trash, though the text stays the same', async () => {
  const workspace = testWorkspace()
  const screen = await render(
    <WorkspaceContext value={workspace}>
      <StatusToast />
    </WorkspaceContext>,
  )
  const moveToTrash = () => workspace.notices.offerUndo({ text: 'Moved to Trash.', run: async () => {} })
  moveToTrash()
  const text = screen.getByText('Moved to Trash.')
  await expect.element(text).toBeInTheDocument()
  const first = text.element()
  moveToTrash()
  await expect.poll(() => first.isConnected).toBe(false)
  await expect.element(text).toBeInTheDocument()
})
