/*
 * Runs HTML through `draftHtml` and compares exact strings, often feeding the result back in,
 * because cleaned HTML has to survive a second run unchanged. The other cases check what is
 * thrown: `INVALID_DRAFT` for size or type, `INVALID_INLINE_IMAGE` when images and files don't
 * match.
 */
import { describe, expect, test } from 'vitest'
import { draftHtml } from './draft-html.ts'

const image = { cid: 'photo@tavro.test' }

describe('draftHtml', () => {
  // Stored drafts are compared with exactly this output. If it ever changes, they can no longer be opened.
  test('always writes the same HTML', () => {
    const html = `<h1>Hi &amp; "bye"</h1><p style="color:RED;color:#FFF"><b>b</b> <i>i</i><br>x &lt; y&nbsp;z</p>\r
<a href="HTTPS://tavro.test/?a=1&b='2'">link</a><ol start="3"><li>one<li>two</ol><hr>
<table style="width:100%"><colgroup><col span=2></colgroup><tr><td colspan=2 colwidth="30,40">c</td></tr></table>
<img alt='a "b"' width=50 src="cid:photo@tavro.test">`
    const clean = draftHtml(html, [image])
    expect(clean).toMatchInlineSnapshot(`
      "Hi &amp; "bye"<p style="color: #ffffff"><strong>b</strong> <em>i</em><br />x &lt; y z</p>
      <a href="HTTPS://tavro.test/?a=1&amp;b='2'">link</a><ol start="3"><li>one</li><li>two</li></ol><hr />
      <table style="width: 100%"><colgroup><col span="2" /></colgroup><tr><td colspan="2" colwidth="30,40">c</td></tr></table>
      <img src="cid:photo@tavro.test" alt="a &quot;b&quot;" width="50" />"
    `)
    expect(draftHtml(clean, [image])).toBe(clean)
  })

  // The last two rows need both sanitizing passes. Dropping `abbr` leaves a paragraph inside a
  // paragraph, which the second pass splits, and `&#13;` only becomes a real carriage return once
  // the first pass has decoded it. The `CID:` image is dropped without an error, since the prefix
  // is matched in lower case.
  test.each([
    ['<script>alert(1)</script><svg><p>x</p></svg>kept', 'kept'],
    ['<p onclick="x" class="y">text<!-- note --></p>', '<p>text</p>'],
    ['<a href="javascript:alert(1)">a</a><a href="/b">b</a><a href="//c">c</a><a>d</a>', 'abcd'],
    ['<a href="mailto:mira@tavro.test">m</a>', '<a href="mailto:mira@tavro.test">m</a>'],
    ['<img src="https://track.test/x.png"><img src="CID:photo@tavro.test"><img src="data:image/png;base64,x">', ''],
    ['<p><abbr><p>inner</p></abbr></p>', '<p></p><p>inner</p><p></p>'],
    ['a&#13;\r\nb\rc', 'a\nb\nc'],
  ])('turns %s into %s, and leaves that unchanged', (html, clean) => {
    expect(draftHtml(html)).toBe(clean)
    expect(draftHtml(clean)).toBe(clean)
  })

  test('limits the size before and after sanitizing', () => {
    const longest = 'x'.repeat(262_144)
    expect(draftHtml(longest)).toBe(longest)
    // The 200,000 characters fit at first, but each `<` becomes `&lt;`, so the result has 800,000
    // bytes.
    for (const html of [`${longest}x`, '<'.repeat(200_000), 5])
      expect(() => draftHtml(html)).toThrow(expect.objectContaining({ status: 400, code: 'INVALID_DRAFT' }))
  })
})

describe('inline images', () => {
  test('keep the attributes that the editor supports', () => {
    const [tag] = ['<img src="cid:photo@tavro.test"']
    // An emoji takes two UTF-16 units, so the limit of 500 keeps 250 of the 300. A width of 1201
    // is one too many and is left out.
    expect(draftHtml(`${tag} width=1201 height=9 alt="${'😀'.repeat(300)}">`, [image])).toBe(
      `${tag} alt="${'😀'.repeat(250)}" />`,
    )
    expect(draftHtml(`${tag} width=1200>${tag}>`, [image])).toBe(`${tag} alt="" width="1200" />${tag} alt="" />`)
  })

  // Checked in both directions: each `cid:` image needs a file, and each embedded file must appear
  // in the HTML.
  test.each([
    ['<img src="cid:other@tavro.test">', [image]],
    ['<img src="cid:photo@tavro.test">', []],
    ['<p>no image</p>', [image]],
    [undefined, [image]],
  ])('%s is rejected with the files %j', (html, files) => {
    expect(() => draftHtml(html, files)).toThrow(expect.objectContaining({ code: 'INVALID_INLINE_IMAGE' }))
  })
})
