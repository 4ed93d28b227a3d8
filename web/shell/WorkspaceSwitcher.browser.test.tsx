/*
 * Checks in a real browser that choosing a section marks the navigation as busy and that the mark
 * goes away again.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { WorkspaceContext } from '../workspace/use-workspace.ts'
import { WorkspaceSwitcher } from './WorkspaceSwitcher.tsx'

test('Orca looks for headings in the new section, since the navigation was busy for a moment', async () => {
  const screen = await render(
    <WorkspaceContext value={testWorkspace()}>
      <WorkspaceSwitcher />
    </WorkspaceContext>,
  )
  const navigation = screen.getByRole('navigation')
  // Waits until the navigation is idle, so that the busy state below can only come from the click.
  await expect.element(navigation).not.toHaveAttribute('aria-busy')
  await screen.getByRole('button', { name: 'Calendar' }).click()
  // Read once without retrying, because the state is brief.
  expect(navigation.element().ariaBusy).toBe('true')
  await expect.element(navigation).not.toHaveAttribute('aria-busy')
})
