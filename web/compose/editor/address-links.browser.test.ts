/*
 * Types, deletes and composes text in and next to links, and checks that a link follows the
 * address it shows without swallowing its surroundings. Ordinary keys come from `userEvent`, while
 * input methods are imitated with commands of the Chrome DevTools protocol, whose effects are
 * awaited.
 */
import { expect, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { open } from './test-editor.tsx'

// The keys are pressed at the end of the link. In the first row, 26 becomes 27 in text and target,
// and the full stop stays outside. In the last row, "shop" shows no address, so the target stays.
test.each([
  ['https://a.test/26', 'https://a.test/26', '{Backspace}7.', '<a href="https://a.test/27">https://a.test/27</a>.'],
  ['https://a.test/(6)', 'https://a.test/(6)', '{ArrowLeft}7', '<a href="https://a.test/(67)">https://a.test/(67)</a>'],
  ['http://www.a.test/', 'www.a.test', '/b', '<a href="http://www.a.test/b">www.a.test/b</a>'],
  ['https://www.a.test/26', 'a.test/26', '{Backspace}7', '<a href="https://www.a.test/27">a.test/27</a>'],
  ['mailto:ann@a.test', 'ann@a.test', '{Backspace}x', '<a href="mailto:ann@a.tesx">ann@a.tesx</a>'],
  ['https://a.test/26', 'shop', '{Backspace}', '<a href="https://a.test/26">sho</a>'],
])('a link to %s that shows "%s" leads to what it shows after "%s"', async (href, label, keys, html) => {
  const { text, written } = await open(`<p><a href="${href}">${label}</a></p>`)
  await text.click()
  await userEvent.keyboard(`{End}${keys}`)
  expect(written()).toBe(`<p>${html}</p>`)
})

test('a link leads to the address that it shows after a word in it was composed on Android', async () => {
  const { text, written } = await open('<p><a href="https://a.test/26/b">https://a.test/26/b</a></p>')
  await text.click()
  await userEvent.keyboard('{Home}')
  const compose = (word: string, range = {}) =>
    cdp().send('Input.imeSetComposition', { text: word, selectionStart: 2, selectionEnd: 2, ...range })
  await compose('2', { replacementStart: 15, replacementEnd: 17 })
  await compose('27')
  await cdp().send('Input.insertText', { text: '27' })
  await vi.waitFor(() => expect(written()).toBe('<p><a href="https://a.test/27/b">https://a.test/27/b</a></p>'))
})

test('a Japanese sentence that continues right after a link does not change its address', async () => {
  const link = '<a href="https://a.test/26">https://a.test/26</a>'
  const { text, written } = await open(`<p>${link}</p>`)
  await text.click()
  await userEvent.keyboard('{End}')
  // Each call replaces the composed text so far, and `insertText` then commits it.
  for (const word of ['を', 'をご覧'])
    await cdp().send('Input.imeSetComposition', { text: word, selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: 'をご覧' })
  await vi.waitFor(() => expect(written()).toBe(`<p>${link}をご覧</p>`))
  await userEvent.keyboard('。')
  expect(written()).toBe(`<p>${link}をご覧。</p>`)
})

test('links that touch after the space between them was deleted stay separate', async () => {
  const links = ['https://a.test/', 'https://b.test/'].map((address) => `<a href="${address}">${address}</a>`)
  const { text, written } = await open(`<p>${links.join(' ')}</p>`)
  await text.click()
  await userEvent.keyboard(`{End}${'{ArrowLeft}'.repeat(15)}{Backspace}`)
  expect(written()).toBe(`<p>${links.join('')}</p>`)
})
