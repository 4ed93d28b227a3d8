/*
 * Plays the browser and React in turn: each round translates the page, lets React update it and
 * translates it again. The awaits between these steps let the mutation observer link or restore
 * the text nodes first.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { supportPageTranslation } from './page-translation.ts'

function Count({ count, place }: { count: number; place?: string }) {
  return (
    <p>
      {count > 2 && <b>many, </b>}
      {count} messages{place && ` in ${place}`}
    </p>
  )
}

/** Translates texts as browsers do. They mark translated texts with `font` elements. */
function translate(root: Element): void {
  const texts = document.createNodeIterator(root, NodeFilter.SHOW_TEXT)
  const textNodes: Text[] = []
  for (let text = texts.nextNode(); text; text = texts.nextNode()) textNodes.push(text as Text)
  for (const text of textNodes) {
    if (text.parentElement!.closest('font')) continue
    const translated = document.createElement('font')
    translated.textContent = text.data.toUpperCase()
    text.replaceWith(translated)
  }
}

test('a page that the browser has translated can still be updated', async () => {
  supportPageTranslation()
  const { container, rerender } = await render(<Count count={1} place="Inbox" />)
  // The rounds cover a changed text, an element that is inserted before a translated text, and the
  // removal of the text node with the place.
  for (const [count, place, expected] of [
    [2, 'Inbox', '2 MESSAGES IN INBOX'],
    [3, 'Drafts', 'MANY, 3 MESSAGES IN DRAFTS'],
    [1, undefined, '1 MESSAGES'],
  ] as const) {
    translate(container)
    // Mutation observers are notified after the current task.
    await Promise.resolve()
    await rerender(<Count count={count} place={place} />)
    // The observer puts back the text nodes whose data React has changed. Otherwise, translate
    // would skip the outdated words, because they are still inside `font`.
    await Promise.resolve()
    translate(container)
    expect(container.textContent).toBe(expected)
  }
})
