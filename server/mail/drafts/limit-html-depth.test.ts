/*
 * Runs sanitize-html with the options from `limitHtmlDepth` on generated markup, to show that open
 * elements count towards the limit and closed ones don't.
 */
import sanitizeHtml from 'sanitize-html'
import { expect, test } from 'vitest'
import { limitHtmlDepth } from './limit-html-depth.ts'

// The limit is 500: `<b></i>` fails at the 501st `b` because a stray end tag closes nothing, while
// the quoted conversation peaks at 101 open elements.
test.each([
  ['thousands of open elements', '<b>'.repeat(87_000), true],
  ['elements with end tags of others', '<b></i>'.repeat(1000), true],
  ['elements that only close others of the same type', '<li><p>'.repeat(1000), true],
  ['end tags in attributes and comments', '<b title="</b>"><!--</b>-->'.repeat(1000), true],
  ['a long quoted conversation', '<blockquote><p>a</p>'.repeat(100) + '</blockquote>'.repeat(100), false],
  ['a large table without end tags', '<table>'.concat('<tr><td>1<td>2'.repeat(5000), '</table>'), false],
  ['many elements side by side', '<b>a</b>'.repeat(30_000), false],
])('%s', (_, html, isRejected) => {
  const check = () => sanitizeHtml(html, limitHtmlDepth('INVALID_DRAFT'))
  if (isRejected) expect(check).toThrow(expect.objectContaining({ status: 400, code: 'INVALID_DRAFT' }))
  else expect(check).not.toThrow()
})
