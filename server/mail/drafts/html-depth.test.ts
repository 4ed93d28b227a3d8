/*
 * Runs sanitize-html over generated markup with the options from `refusingDepth`, and checks which
 * shapes fail with status 400 and the code that was passed in.
 */
import sanitizeHtml from 'sanitize-html'
import { expect, test } from 'vitest'
import { refusingDepth } from './html-depth.ts'

// Thirty thousand closed elements have to pass while 1000 unclosed ones fail, so counting tags
// alone can't satisfy these rows.
test.each([
  ['thousands of open elements', '<b>'.repeat(87_000), true],
  ['elements whose ends belong to others', '<b></i>'.repeat(1000), true],
  ['elements that close only their own kind', '<li><p>'.repeat(1000), true],
  ['ends that are none', '<b title="</b>"><!--</b>-->'.repeat(1000), true],
  ['a long quoted conversation', '<blockquote><p>a</p>'.repeat(100) + '</blockquote>'.repeat(100), false],
  ['a great table without end tags', '<table>'.concat('<tr><td>1<td>2'.repeat(5000), '</table>'), false],
  ['many elements side by side', '<b>a</b>'.repeat(30_000), false],
])('%s', (_, html, refused) => {
  const check = () => sanitizeHtml(html, refusingDepth('INVALID_DRAFT'))
  if (refused) expect(check).toThrow(expect.objectContaining({ status: 400, code: 'INVALID_DRAFT' }))
  else expect(check).not.toThrow()
})
