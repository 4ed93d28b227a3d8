/*
 * Drives the link panel in a real browser and compares the HTML that the editor writes. Most tests
 * type something after the panel has closed, because this shows both where the caret is and
 * whether the link ends where it should.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { open } from './test-editor.tsx'

test('links accept only complete and harmless addresses', async () => {
  const { text, button, getByLabelText, getByRole, written } = await open('')
  await text.click()
  await button('Edit link').click()
  // The first two have a scheme that isn't accepted, the third contains a user name and password,
  // and the last has a space in its host. A refused address leaves the panel open, so the next one
  // can be filled into the same field.
  for (const address of [
    'ftp://tavro.test/',
    'javascript:alert(1)',
    'https://me:pw@tavro.test/',
    'https://a b.test/',
  ]) {
    await getByLabelText('Link address').fill(address)
    await button('Apply link').click()
    await expect.element(getByRole('alert')).toHaveTextContent('Enter a full https://, http:// or mailto: address.')
  }
  // The spaces around the address are dropped. As no text is selected, the address also becomes
  // the text of the link.
  await getByLabelText('Link address').fill('  https://tavro.test/  ')
  await button('Apply link').click()
  // An address that is merely typed stays plain text, and the text after the link doesn't become
  // part of it.
  await userEvent.keyboard(' and https://typed.test/ ')
  expect(written()).toBe('<p><a href="https://tavro.test/">https://tavro.test/</a> and https://typed.test/&nbsp;</p>')
  await getByRole('link', { name: 'https://tavro.test/' }).click()
  await expect.element(button('Edit link')).toHaveAttribute('aria-pressed', 'true')
  await button('Edit link').click()
  await expect.element(getByLabelText('Link address')).toHaveValue('https://tavro.test/')
  await button('Remove link').click()
  expect(written()).not.toContain('<a')
})

test('typing continues after a line that was made a link', async () => {
  const { text, button, getByLabelText, written } = await open('<p>shop</p><p>open</p>')
  await text.click()
  // Selects from the start of the first line to the start of the second, so the selection includes
  // the line break. Only "shop" may become a link, and the typed text must follow it instead of
  // landing before "open".
  await userEvent.keyboard('{Control>}{Home}{/Control}{Shift>}{ArrowDown}{/Shift}')
  await button('Edit link').click()
  await getByLabelText('Link address').fill('https://tavro.test/')
  await button('Apply link').click()
  await userEvent.keyboard(' now')
  expect(written()).toBe('<p><a href="https://tavro.test/">shop</a> now</p><p>open</p>')
})

test('typing continues after a link that was removed', async () => {
  const { text, button, written } = await open('<p>our <a href="https://tavro.test/">shop</a></p>')
  await text.click()
  // Puts the caret before the "p" of "shop", with nothing selected. The whole link must be
  // removed, and the text typed next must come after the word, not inside it.
  await userEvent.keyboard('{End}{ArrowLeft}')
  await button('Edit link').click()
  await button('Remove link').click()
  await userEvent.keyboard(' now')
  expect(written()).toBe('<p>our shop now</p>')
})

test('Enter applies a link, and typing continues in the text', async () => {
  const { text, button, written } = await open('<p>shop</p>')
  await text.click()
  await userEvent.keyboard('{Control>}a{/Control}')
  await button('Edit link').click()
  // Nothing clicks the address field first, so this also checks that the panel focuses it when it
  // opens.
  await userEvent.keyboard('https://tavro.test/{Enter}')
  await expect.element(text).toHaveFocus()
  await userEvent.keyboard(' now')
  expect(written()).toBe('<p><a href="https://tavro.test/">shop</a> now</p>')
})
