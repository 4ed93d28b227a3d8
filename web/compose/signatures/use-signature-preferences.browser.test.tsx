/*
 * Renders two forms for one account and changes a different preference in each.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { readSignaturePreferences } from './signature-preferences.ts'
import { useSignaturePreferences } from './use-signature-preferences.ts'

function Form({ field }: { field: 'replies' | 'forwards' }) {
  const { preferences, change } = useSignaturePreferences('account')
  return (
    <button type="button" aria-pressed={preferences[field]} onClick={() => change({ [field]: !preferences[field] })}>
      {field}
    </button>
  )
}

test("two open forms don't overwrite each other's changes", async () => {
  const screen = await render(
    <>
      <Form field="replies" />
      <Form field="forwards" />
    </>,
  )
  // This click renders only the first form again. The second still shows the old values, so its
  // change must be merged with what is stored now, not with what it last rendered.
  await screen.getByRole('button', { name: 'replies' }).click()
  await screen.getByRole('button', { name: 'forwards' }).click()
  expect(readSignaturePreferences('account')).toMatchObject({ replies: false, forwards: false, newMessages: true })
})
