/*
 * Checks in a real browser how the recipient field treats the caret on focus and which input
 * attributes it sets.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { WorkspaceContext } from '../workspace/use-workspace.ts'
import { RecipientField } from './RecipientField.tsx'

/**
 * No account is passed, so the field renders as a plain textbox without suggestions, which the
 * role query relies on.
 */
async function renderField(): Promise<HTMLInputElement> {
  const props = { label: 'To', name: 'Recipient', value: 'sam@pond.test', readOnly: false, others: '', onChange() {} }
  const screen = await render(
    <WorkspaceContext value={testWorkspace()}>
      <RecipientField {...props} />
    </WorkspaceContext>,
  )
  return screen.getByRole('textbox').element() as HTMLInputElement
}

test('the caret stays where the user clicks to correct an address', async () => {
  const field = await renderField()
  // Firefox sets the caret before it sends the event.
  field.setSelectionRange(5, 5)
  // The separator is added in a microtask after the focus event, hence the polling. Position 5
  // lies inside the 13 characters of the address and must survive the new text.
  field.focus()
  await expect.poll(() => field.value).toBe('sam@pond.test, ')
  expect(field.selectionStart).toBe(5)
})

test('iPhones do not replace parts of an address with words', async () => {
  expect((await renderField()).getAttribute('autocorrect')).toBe('off')
})
