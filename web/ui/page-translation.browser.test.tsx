/*
 * Plays a translating browser against React: each round translates the page, rerenders it and
 * translates again. The final text is right only if React's own text nodes came back in time.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { supportPageTranslation } from './page-translation.ts'

function Count({ count, place }: { count: number; place?: string }) {
  return (
    <p>
      {count > 2 && <b>many, </b>}
      {count} letters{place && ` in ${place}`}
    </p>
  )
}

/** As browsers do it, which mark what they have translated. */
function translate(root: Element): void {
  const texts = document.createNodeIterator(root, NodeFilter.SHOW_TEXT)
  // Collected first, because the iterator would otherwise also visit the new `font` elements.
  const found: Text[] = []
  for (let text = texts.nextNode(); text; text = texts.nextNode()) found.push(text as Text)
  for (const text of found) {
    if (text.parentElement!.closest('font')) continue
    const translated = document.createElement('font')
    translated.textContent = text.data.toUpperCase()
    text.replaceWith(translated)
  }
}

test('a page that the browser translates goes on changing', async () => {
  supportPageTranslation()
  const { container, rerender } = await render(<Count count={1} place="Inbox" />)
  // The first round only changes texts, the second also inserts `b` before a translated text, and
  // the third removes `b` and the text of the place.
  for (const [count, place, expected] of [
    [2, 'Inbox', '2 LETTERS IN INBOX'],
    [3, 'Drafts', 'MANY, 3 LETTERS IN DRAFTS'],
    [1, undefined, '1 LETTERS'],
  ] as const) {
    translate(container)
    // The translation is noticed as soon as it has run.
    await Promise.resolve()
    await rerender(<Count count={count} place={place} />)
    // Changed texts are put back in a mutation callback, which must run before they can be
    // translated again.
    await Promise.resolve()
    translate(container)
    expect(container.textContent).toBe(expected)
  }
})
