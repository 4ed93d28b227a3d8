/*
 * Compares the HTML that the message document builder and its helpers return with what should be
 * left of small samples. Most tests use `body`, which builds a document as a string and parses it
 * again with `DOMParser`, where no script runs and no image loads. The last test needs computed
 * styles, so it puts its document into a frame. Many expected strings contain styles as the
 * browser serializes them, such as `rgb(255, 0, 0)` for "#f00".
 */
import { expect, test } from 'vitest'
import {
  buildMessageDocument,
  hasRemoteImages,
  messageFrameSandbox,
  safeRemoteImageUrl,
  sanitizeFilePreviewHtml,
} from './message-document.ts'

const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACw='

function body(
  html: string,
  options: { images?: Record<string, string>; remote?: boolean; original?: boolean; scale?: number } = {},
) {
  const images = new Map(Object.entries(options.images ?? {}))
  const source = buildMessageDocument(html, images, options.remote, options.original, options.scale)
  const parsed = new DOMParser().parseFromString(source, 'text/html')
  // `sheet` is the text of the first `style` element only. Tests that need another one have to
  // look it up in `parsed`.
  return { html: parsed.body.innerHTML, sheet: parsed.querySelector('style')!.textContent, parsed }
}

// Each row has a name, the input and the complete body that should remain. The tab in
// "java&#9;script:" is ignored when a browser parses the URL, so a plain search for "javascript:"
// would miss it. In the row about sizes, `margin:-4px 0 0 70px` loses its top and left values, and
// only the two zeros stay.
test.each([
  ['scripts and handlers', '<p onclick="x()">Hi<script>x()</script><svg onload="x()"></svg></p>', '<p>Hi</p>'],
  ['forms', '<form action="https://x.test"><input name="a"><button>Go</button></form>', 'Go'],
  [
    'frames, objects and the like',
    '<iframe src="https://x.test"></iframe><object data="x"></object><embed src="x"><base href="https://x.test"><link rel="stylesheet" href="https://x.test">',
    '',
  ],
  [
    'an overlay',
    '<div style="position:fixed;inset:0;z-index:9;background:url(https://x.test/a.png);color:red">Hi</div>',
    '<div>Hi</div>',
  ],
  ['a script link', '<a href="java&#9;script:x()">Hi</a>', '<a>Hi</a>'],
  ['a relative link', '<a href="/api/session">Hi</a>', '<a>Hi</a>'],
  ['a link with a login', '<a href="https://me:pw@x.test">Hi</a>', '<a>Hi</a>'],
  [
    'hidden text',
    '<p>Hi<span style="mso-hide:all">1</span><span style="display:none">2</span><span style="font-size:0">3</span><i style="max-height:0;overflow:hidden">4</i><i style="opacity:0.0">5</i></p>',
    '<p>Hi</p>',
  ],
  [
    'blocked images',
    '<p>Hi<img src="https://x.test/a.png" alt="A"><img src="data:image/png;base64,AA"></p>',
    '<p>Hi</p>',
  ],
  [
    'sizes outside the limits',
    '<p style="font-size:9px;width:1601px;margin:-4px 0 0 70px;border:1px solid">Hi</p>',
    '<p style="margin-right: 0px; margin-bottom: 0px;">Hi</p>',
  ],
  [
    'the distance between columns if all but one are empty',
    '<table><tr><td></td><td>Hi</td><td></td></tr></table>',
    '<table><tbody><tr><td></td><td>Hi</td><td></td></tr></tbody></table>',
  ],
  [
    'the distance between the parts of a picture',
    '<table><tr><td><img src="cid:a"></td><td><img src="cid:b"></td><td><a><img src="cid:c"></a></td></tr></table>',
    '<table><tbody><tr><td></td><td></td><td><a></a></td></tr></tbody></table>',
  ],
  ['duplicate ids', '<i id="a">1</i><i id="a">2</i>', '<i id="a">1</i><i>2</i>'],
  [
    'list attributes elsewhere',
    '<p start="2" type="1">Hi</p><ol start="2" reversed="" type="i"><li value="1000001">x</li></ol>',
    '<p>Hi</p><ol start="2" reversed="" type="i"><li>x</li></ol>',
  ],
])('drops %s', (_, input, expected) => {
  // The whole body is compared, so an attribute or element too many fails as well.
  expect(body(input).html).toBe(expected)
})

// The counterpart of the hidden text above: `mso-hide` removes a span but not a link, and a font
// size of zero doesn't hide a child that sets its own.
test.each([
  ['a button that is only hidden in Outlook', '<a style="mso-hide:all"><b style="mso-hide:all">Go</b></a>'],
  ['text with its own font size', '<div style="font-size:0"><p style="font:14px Arial">Go</p></div>'],
])('keeps %s', (_, input) => {
  expect(body(input).parsed.body.textContent).toBe('Go')
})

// Each row has a message and a piece that its result must contain. Without the space in the rows
// with `float` and `flex`, the text would read "Class 525 points".
test.each([
  ['<strike>10:00</strike>', 'strike'],
  ['<i style="text-decoration:line-through red">10:00</i>', 'text-decoration-line: line-through'],
  // Other browsers ignore this value, as Safari ignores the color.
  ['<i style="text-decoration:line-through unknown">10:00</i>', 'text-decoration-line: line-through'],
  ['10<i style="vertical-align:super">3</i>', 'vertical-align: super'],
  ['<p style="white-space:pre">a\nb</p>', 'white-space: pre-wrap'],
  ['<p style="white-space:break-spaces">a\nb</p>', 'white-space: pre-wrap'],
  ['<ol style="list-style-type:lower-alpha"><li>a</li></ol>', 'list-style-type: lower-alpha'],
  ['<p style="direction:rtl">שלום</p>', 'direction: rtl'],
  ['<p>Class 5<b style="float:right">25 points</b></p>', 'Class 5 <b>25'],
  ['<p style="display:flex"><i>Class 5</i><b>25 points</b></p>', '5</i>  <b>25'],
  ['<table border="1"><tr><td>Flat<td>Rent<tr><td>4<td>540</table>', 'role="table"'],
  ['<table><tr><td>Flat<td>Rent<tr><td>4<td style="border:1px solid">540</table>', 'role="table"'],
  ['<table border="0"><colgroup width="72"></colgroup><tr><td>Flat<td>Rent<tr><td>4<td>540</table>', 'role="table"'],
  ['<body style="direction:rtl">שלום', 'dir="rtl"'],
  [
    '<style>p { margin: 0 }</style><body dir="auto">שלום<div dir="ltr">Sent from my iPhone</div>',
    '<div dir="rtl">שלום',
  ],
])('keeps the meaning of %s', (html, expected) => {
  expect(body(html).html).toContain(expected)
})

test('original colors include those of fonts, and of the page if it has a background', () => {
  const text = '<font color="#ff0000">Hi</font>'
  // Reads the fourth `style` element, which holds the colors of the page. The index has to change
  // if the builder writes another number of style sheets before it.
  const colorsOf = (attributes: string) => {
    const { parsed } = body(`<body ${attributes}>${text}`, { original: true })
    return parsed.querySelectorAll('style')[3]!.textContent
  }
  expect(body(text, { original: true }).html).toBe('<font style="color: rgb(255, 0, 0);">Hi</font>')
  // The background is recognized although its "#" is missing. `:where` adds no specificity, so any
  // other rule for the color of links wins over this one.
  expect(colorsOf('bgcolor="000000" text="#ffffff" link="#ffff00"')).toBe(
    'body { background-color: rgb(0, 0, 0); color: rgb(255, 255, 255); } :where(a) { color: #ffff00 }',
  )
  expect(colorsOf('style="background:navy;color:white"')).toBe('body { background-color: navy; color: white; }')
  // A transparent background counts as none, and the text color is dropped with it. White text
  // would be invisible on a light page.
  expect(colorsOf('style="background:transparent;color:white"')).toBe('')
})

test('links show their URL in the tooltip, and links within the message stay in it', () => {
  const { parsed } = body(
    '<a href="https://example.org/a b">web</a><a href="mailto:ann@example.org?subject=Hi">mail</a><a href="#part%20two">no</a>' +
      '<a href="#body">part</a><a href="#">top</a><h2><a name="body">Body</a></h2>',
  )
  const links = [...parsed.querySelectorAll('a')].map((link) => [
    link.getAttribute('href'),
    link.title,
    link.dataset.tavroFragment,
  ])
  // "#part%20two" has no target in the message, so it loses its `href`. "#body" matches the name
  // of the last anchor, and "#" is kept with an empty fragment. The last entry is that named
  // anchor, which is no link itself.
  expect(links).toEqual([
    ['https://example.org/a%20b', 'https://example.org/a%20b', undefined],
    ['mailto:ann@example.org?subject=Hi', 'Write to ann@example.org', undefined],
    [null, '', undefined],
    ['#body', '', 'body'],
    ['#', '', ''],
    [null, '', undefined],
  ])
  // `noopener` keeps the opened page from reaching this window, and `noreferrer` from learning its
  // address.
  expect(parsed.querySelector('a')!.rel).toBe('noopener noreferrer')
})

test('URLs and email addresses that are only text become links, unless a part of them is missing', () => {
  const { parsed } = body(
    '<p>See https://x.test/a?b=1&amp;c=2 or ask ann@x.test.</p>https://x.test/b<div>Bye</div>' +
      '<a href="https://x.test/c">https://x.test/d</a> https://x.test/<b>e</b>',
  )
  const links = [...parsed.querySelectorAll('a')].map((link) => [link.textContent, link.getAttribute('href')])
  expect(links).toEqual([
    ['https://x.test/a?b=1&c=2', 'https://x.test/a?b=1&c=2'],
    ['ann@x.test', 'mailto:ann%40x.test'],
    ['https://x.test/b', 'https://x.test/b'],
    ['https://x.test/d', 'https://x.test/c'],
  ])
})

test('shows embedded images, and remote ones only when allowed', () => {
  // The samples are an embedded image with encoded angle brackets around its id, a URL without a
  // scheme, an image of one pixel, and one that is the only content of a link.
  const html =
    '<img src="CID:%3Clogo@x%3E" alt="Logo"><img src="//x.test/a.png"><img src="http://x.test/p.gif" width="1" height="1">' +
    '<a href="https://x.test/"><img src="https://x.test/b.png" alt="Shop now"></a>'
  const blocked = body(html, { images: { 'logo@x': PIXEL } })
  expect([...blocked.parsed.images].map((image) => image.src)).toEqual([PIXEL])
  // The alternative text replaces the blocked image, because the link would otherwise be empty.
  expect(blocked.parsed.querySelector('a')!.textContent).toBe('Shop now')
  // The semicolon matters: it shows that the policy allows no other source after `data:`, so
  // remote images stay blocked even if one is left in the HTML.
  expect(blocked.parsed.head.innerHTML).toContain('img-src data:;')

  const rendered = body(html, { images: { 'logo@x': PIXEL }, remote: true }).parsed
  const sources = ['https://x.test/a.png', 'https://x.test/p.gif', 'https://x.test/b.png']
  expect([...rendered.images].map((image) => image.src)).toEqual([PIXEL, ...sources])
  expect(rendered.images[1]!.referrerPolicy).toBe('no-referrer')
  // This is the image of one pixel, which is marked as not being content.
  expect(rendered.images[2]!.dataset.tavroNonContentImage).toBe('true')
})

test('keeps the harmless part of a style sheet, even if an office program wrapped it in a comment', () => {
  // Mixes rules to keep with ones to drop: a font and an import that would load files, a
  // background image, the selectors `a:hover` and `[title]`, a hidden class, and a media query
  // about orientation.
  const sheet = `<style><!--
    /* Font Definitions */ @font-face { font-family: Calibri; src: url(https://x.test/f.woff) }
    p.MsoNormal, li.MsoNormal { margin: 0in; margin-bottom: .0001pt; font-size: 11px; font-family: Calibri; background: url(https://x.test/a.png) }
    a:hover, [title] { width: 10px } .hide { display: none !important; color: #f00 }
    @media only screen and (max-width:600px) { .wide { width: 100% !important; max-width: 90% !important } }
    @media (orientation: landscape) { p { width: 10px } } @import "https://x.test/a.css";
  --></style><p class="MsoNormal hide">Hi</p>`
  const filtered = body(sheet)
  expect(filtered.html).toContain('<p class="MsoNormal hide">Hi</p>')
  // The bottom margin is merged into the shorthand, as browsers serialize it. The `.hide` rule is
  // gone, because neither its `display` nor, without original colors, its `color` is kept.
  expect(filtered.sheet.replace(/\s+/g, ' ')).toBe(
    'p.MsoNormal, li.MsoNormal { margin: 0in 0in 0.0001pt; font-size: 11px; } ' +
      '@media only screen and (max-width: 600px) { .wide { width: 100% !important; max-width: 90% !important; } }',
  )
  // With original colors, the rule returns with its color, but still without `display: none`, so
  // the paragraph stays visible.
  expect(body(sheet, { original: true }).sheet).toContain('.hide { color: rgb(255, 0, 0); }')
  // Of 250 rules, 200 are kept. Each contains "width" once, so the matches count the rules.
  expect(body(`<style>${'p{width:1px}'.repeat(250)}</style>`).sheet.match(/width/g)).toHaveLength(200)
})

test('converts presentational attributes to styles', () => {
  const html =
    '<table width="600" align="center" bgcolor="ffeedd"><tbody><tr><td valign="top" align="right" width="50%">Hi</td></tr></tbody></table>'
  // `align` becomes automatic margins on the table but an alignment of the text in the cell. The
  // background is missing, because colors need `original`.
  expect(body(html).html).toBe(
    '<table style="width: 600px; margin-inline: auto;"><tbody><tr><td style="width: 50%; text-align: -webkit-right; vertical-align: top;">Hi</td></tr></tbody></table>',
  )
  // The color is given without "#": ff is 255, ee is 238 and dd is 221.
  expect(body(html, { original: true }).html).toContain('background-color: rgb(255, 238, 221)')
})

test('indents the clauses of contracts as in Outlook, but not tables, which may fill the message', () => {
  const clauses = '<p class="Clause">1. Access</p><p class="Clause" style="margin-left:.75in">(a) by foot</p>'
  const { html, sheet } = body(
    `<style>p.Clause { margin-left: 36pt }</style>${clauses}<table style="margin-left:36pt"></table>`,
  )
  // 36pt are 48px, at 96px for 72pt. The second value of `min` keeps the indent from taking up
  // most of a narrow screen.
  expect(sheet).toContain('margin-left: min(48px, 35vw)')
  // .75in are 72px. The table loses its margin completely, although it has the same 36pt as the
  // class.
  expect(html).toContain('<p class="Clause" style="margin-left: min(72px, 35vw);">(a) by foot</p><table></table>')
})

test('keeps the distance between paragraphs that were copied from Word to Outlook', () => {
  const { html } = body('<style>p { margin: 0cm }</style><p style="margin-bottom:8.0pt">Hi</p>')
  // The inline margin has to survive next to the rule that sets all margins of paragraphs to zero.
  expect(html).toContain('<p style="margin-bottom: 8pt;">Hi</p>')
})

test('keeps the direction of a right-to-left page', () => {
  // The direction of the `html` element moves to a `div` within the body, while the class of the
  // body isn't carried over.
  expect(
    body('<!doctype html><html dir="rtl"><head><style>p { width: 9px }</style></head><body class="x"><p>שלום').html,
  ).toBe('<div dir="rtl"><p>שלום</p></div>')
})

test('scales text to the selected size', () => {
  const { parsed } = body('<p style="font-size:10px;line-height:1.5">Hi</p>', { scale: 1.15 })
  // 10px times 1.15 are 11.5px, and 12px are expected. The line height has no unit, so it follows
  // the font size and needs no scaling.
  expect(parsed.querySelector('p')!.getAttribute('style')).toBe('font-size: 12px; line-height: 1.5;')
})

test('a file preview has no links that can be followed', () => {
  const preview = sanitizeFilePreviewHtml(
    '<a href="https://x.test">a</a><a href="mailto:a@x.test">b</a><a href="#">c</a>',
  )
  const links = [...new DOMParser().parseFromString(preview, 'text/html').querySelectorAll('a')]
  // The anchors remain, but without `href` and data attributes. This includes "#", which keeps
  // both in a message.
  expect(links.map((link) => [link.getAttribute('href'), { ...link.dataset }])).toEqual(Array(3).fill([null, {}]))
})

test('recognizes remote images', () => {
  expect(safeRemoteImageUrl(' http://x.test/a b.png ')).toBe('https://x.test/a%20b.png')
  // `map` also passes the index and the array, so an optional second parameter of the function
  // would receive a number here.
  expect(
    ['cid:a', '/a.png', 'data:image/png;base64,AA', 'https://me@x.test/a', 'ftp://x.test'].map(safeRemoteImageUrl),
  ).toEqual(Array(5).fill(null))
  expect(hasRemoteImages('<style>a</style><table><img src="//x.test/a">')).toBe(true)
  // A URL in the text is no image, and an embedded image isn't remote.
  expect(hasRemoteImages('<img src="cid:a"> https://x.test/a.png')).toBe(false)
  // Such names would shadow members of the document (DOM clobbering).
  expect(hasRemoteImages(`<img name="images"><img name="write"><img name="body">${' <br>'.repeat(500)}`)).toBe(false)
})

test('only frames in WebKit browsers may run scripts, which their security policy forbids anyway', () => {
  // The second name is that of Chrome on iOS, which uses WebKit too but has no "Version/" in its
  // user agent.
  for (const name of ['Version/18.0 Safari/605.1.15', 'CriOS/140.0 Mobile/15E148 Safari/604.1'])
    expect(messageFrameSandbox(`Mozilla/5.0 (iPhone) AppleWebKit/605.1.15 ${name}`)).toContain('allow-scripts')
  // This expects that the tests themselves don't run in a WebKit browser.
  expect(messageFrameSandbox(navigator.userAgent)).not.toContain('allow-scripts')
})

test('text without a size is readable, also in newsletters that change the size of "rem"', async () => {
  const frame = document.createElement('iframe')
  frame.srcdoc = buildMessageDocument('<style>html { font-size: 10px }</style>Hi')
  // The listener is added before the frame is inserted, because loading starts then and the event
  // could otherwise be missed.
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve))
  document.body.append(frame)
  await loaded
  // The `html` rule of the message sets 10px, so a size in "rem" would shrink with it. The
  // document is only accessible because the frame has no `sandbox` attribute.
  expect(getComputedStyle(frame.contentDocument!.body).fontSize).toBe('15px')
  frame.remove()
})
