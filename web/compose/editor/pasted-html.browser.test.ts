import { expect, test } from 'vitest'
import { pastedHtml } from './pasted-html.ts'

test('restores the ordinary spaces that Safari has replaced', () => {
  const html = 'see<span class="Apple-converted-space">&nbsp;</span><b>this</b>'
  expect(pastedHtml(html, 'see this', [])).toBe('see <b>this</b>')
})
