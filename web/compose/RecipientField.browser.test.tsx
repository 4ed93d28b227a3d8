import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { WorkspaceContext } from '../workspace/use-workspace.ts'
import { RecipientField } from './RecipientField.tsx'

test('the caret stays where the user clicks to correct an address', async () => {
  const props = { label: 'To', name: 'Recipient', value: 'sam@pond.test', readOnly: false, others: '', onChange() {} }
  const screen = await render(
    <WorkspaceContext value={testWorkspace()}>
      <RecipientField {...props} />
    </WorkspaceContext>,
  )
  const field = screen.getByRole('textbox').element() as HTMLInputElement
  // Firefox sets the caret before it sends the event.
  field.setSelectionRange(5, 5)
  field.focus()
  await expect.poll(() => field.value).toBe('sam@pond.test, ')
  expect(field.selectionStart).toBe(5)
})
