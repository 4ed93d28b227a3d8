/*
 * Tests how raw message records become the messages that the page shows, from list rows to bodies,
 * files and previews. The shared records describe one message in two folders, and tests override
 * the fields they need. Others pass HTML straight to the text converter, or use huge input to
 * limit the length of the result or the time it takes.
 */
import { expect, test } from 'vitest'
import type { MailFilePart, MessageRecord } from '../../shared/mail/mail.ts'
import { htmlToPlainText } from '../safe-html/message-text.ts'
import { previewTextOf } from '../safe-html/preview-text.ts'
import { normalizeFullMessage } from './normalize-full-message.ts'
import { normalizeMessage, normalizeMessageWithThread } from './normalize-message.ts'
import type { MailFolder } from './source.ts'

const summary = {
  id: 'm1',
  threadId: 't1',
  mailboxIds: { in: true, home: true },
  keywords: {},
  from: [{ name: 'Mara', email: 'mara@example.org' }],
  to: [{ name: 'Jon', email: 'jon@example.org' }, { email: 'kim@example.org' }],
  subject: 'Hello',
  receivedAt: '2026-03-10T08:00:00Z',
  preview: 'Hi',
  hasAttachment: false,
  messageId: null,
}
/**
 * Home has no role, so it counts as a label, while the inbox doesn't.
 */
const folders = [
  { id: 'in', name: 'Inbox', role: 'inbox' },
  { id: 'home', name: 'Home', role: null },
] as MailFolder[]
/**
 * The size is one byte more than a kilobyte, which shows that sizes are rounded up to 2 KB. The
 * quotation mark in the name has to be escaped in attributes.
 */
const photo: MailFilePart = { partId: '3', blobId: 'b3', type: 'image/png', size: 1025, cid: 'photo', name: 'a"b.png' }
const text: MailFilePart = { partId: '1', type: 'text/plain' }
const html: MailFilePart = { partId: '2', type: 'text/html' }

/**
 * The given parts come last, so a test can also replace the default body values.
 */
function record(parts: Partial<MessageRecord>) {
  const bodyValues = { 1: { value: 'Plain' }, 2: { value: '<p>Rich <b>text</b></p>' } }
  return normalizeFullMessage({ ...summary, bodyValues, ...parts }, folders)
}

test('a list row has names and folders, and no warning about its missing body', () => {
  expect(normalizeMessage(summary, folders)).toMatchObject({
    from: 'Mara',
    email: 'mara@example.org',
    recipients: ['Jon <jon@example.org>', 'kim@example.org'],
    folder: 'Inbox, Home',
    labels: ['Home'],
    unread: true,
    body: [],
    html: undefined,
    incompleteBody: false,
  })
  const bare = { ...summary, from: null, subject: '', receivedAt: '', keywords: { $seen: true } }
  const expected = { from: 'Unknown sender', subject: '(No subject)', time: '', day: 'Unknown date', folder: 'Mail' }
  expect(normalizeMessage(bare, [])).toMatchObject({ ...expected, unread: false })
})

test('an image is listed as a file unless the HTML shows it', () => {
  const bodyValues = { 1: { value: 'Plain' }, 2: { value: 'Look: <img src="cid:photo">' } }
  const rich = record({ textBody: [text], htmlBody: [html], attachments: [photo], bodyValues })
  expect(rich).toMatchObject({ body: ['Plain'], files: [], inlineImages: [{ cid: 'photo', partId: '3' }] })
  const email = record({ textBody: [text], htmlBody: [html], attachments: [photo] })
  expect(email).toMatchObject({ inlineImages: [], files: [{ partId: '3' }] })
  // The override character reverses what follows, so this PNG file would look like agnp.jpg.
  const disguised = { ...photo, name: 'a\u202egpj.png' }
  const plain = record({ textBody: [text], htmlBody: [], attachments: [disguised] })
  expect(plain).toMatchObject({ html: undefined, inlineImages: [], files: [{ name: 'a_gpj.png', size: '2 KB' }] })
})

// Each referenced picture ends up in exactly one of the two lists. For a general type the name
// decides, but a declared SVG image stays a file despite its PNG name.
test.each([
  [{ type: 'image/jpg' }, true],
  [{ type: 'application/octet-stream', name: 'image001' }, true],
  [{ type: 'application/octet-stream', name: 'Logo.PNG' }, true],
  [{ type: 'application/octet-stream', name: 'Logo.bmp' }, false],
  [{ type: 'image/svg+xml', name: 'Logo.png' }, false],
])('shows a referenced picture with %o in the text: %s', (part, isShown) => {
  const bodyValues = { 2: { value: '<img src="cid:photo">' } }
  const message = record({ htmlBody: [html], attachments: [{ ...photo, ...part }], bodyValues })
  expect([message.inlineImages.length, message.files.length]).toEqual(isShown ? [1, 0] : [0, 1])
})

test('files without a name are called after their type, and other versions of the text are not files', () => {
  const versions = ['text/x-amp-html', 'text/vnd.google.email-reaction+json']
  const types = [...versions, 'message/rfc822', 'message/delivery-status', 'application/x-thing']
  const attachments = types.map((type, index) => ({ partId: `${index}`, type }))
  const { files } = record({ htmlBody: [html], attachments })
  expect(files.map(({ name }) => name)).toEqual(['Message.eml', 'Delivery report.txt', 'Attachment'])
})

test('small images in the body are shown in place, and all media are listed as files', () => {
  const bodyValues = { 1: { value: 'See https://a.example/?a&b="c".' } }
  // The photo is in both bodies, yet listed once. The link ends before the quotation mark, and its
  // ampersand is escaped in the address and in the text.
  const message = record({ textBody: [text, photo], htmlBody: [text, photo], bodyValues })
  expect(message.html).toContain('<img src="cid:photo" alt="a&quot;b.png">')
  expect(message.html).toContain('See <a href="https://a.example/?a&amp;b=">https://a.example/?a&amp;b=</a>"c".')
  expect(message.body).toEqual([bodyValues[1].value, '[Image: a"b.png (available in attachments)]'])
  expect(message.files).toHaveLength(1)
  // One byte over 1 MiB is too large to show in place, so the HTML gets the placeholder. The
  // record itself says that it has no attachment, but the body image changes that to true.
  const large = record({ htmlBody: [html, { ...photo, size: 1_048_577 }] })
  expect(large.html).toContain('[Image: a"b.png (available in attachments)]')
  expect(large).toMatchObject({ hasAttachment: true, inlineImages: [], files: [{ partId: '3' }] })
})

test('removes the marks that Apple Mail leaves for attachments', () => {
  const bodyValues = { 1: { value: 'The plan:\n\ufffc\nBye' } }
  expect(record({ textBody: [text], bodyValues }).body).toEqual(['The plan:\n\nBye'])
})

// Truncated text is still there, so the body isn't incomplete. Part 9 has no value at all.
test('reports truncated and missing body parts', () => {
  const cut = record({ textBody: [text], bodyValues: { 1: { value: 'Pl', isTruncated: true } } })
  expect(cut).toMatchObject({ truncated: true, incompleteBody: false })
  expect(record({ textBody: [{ ...text, partId: '9' }] })).toMatchObject({ body: [], incompleteBody: true })
})

test('converts HTML to text with links, but without hidden content', () => {
  const source =
    '<style>p{}</style><p>Visit <a href="https://example.org/x">us</a></p><script>steal()</script><ul><li>One</li></ul>'
  expect(htmlToPlainText(source)).toBe('Visit us (https://example.org/x)\n- One')
  const address = '<span style="display:block">Main Street 12</span><span style="display:block">10115 Berlin</span>'
  expect(htmlToPlainText(address)).toBe('Main Street 12\n10115 Berlin')
  // Indentation in the source of the table must vanish, but white space in the preformatted text
  // is kept. Cells of a row are separated by a tab.
  const indented = `<table>
    <tr>\n      <td>\n        Boots\n      </td>\n      <td> 20 € </td>\n    </tr>
    <tr>\n      <td>\n        Thank<br>\n        you\n      </td>\n    </tr>\n  </table><pre>if\n  so\n\tno</pre>`
  expect(htmlToPlainText(indented)).toBe('Boots\t20 €\nThank\nyou\n\nif\n  so\n\tno')
  expect(
    htmlToPlainText(
      'Hello,<div>see <b>this</b><table><tr><td><p>a</p></td><td><img style="display:block">b</td></tr></table></div>',
    ),
  ).toBe('Hello,\nsee this\na\tb')
  expect(
    htmlToPlainText(
      '<center>Hotel Seeblick</center><section>Hauptstr. 5</section>10<b style="vertical-align:super">3</b>',
    ),
  ).toBe('Hotel Seeblick\nHauptstr. 5\n10³')
  expect(htmlToPlainText('<ol style="list-style-type: upper-roman"><li>One</li></ol>')).toBe('I. One')
  expect(htmlToPlainText('<ol><li style="list-style-type: lower-alpha">One</li></ol>')).toBe('a. One')
  // The inner list is indented by the three characters of its parent's marker, and the item with
  // only an image is left out. The value 7 overrides the count, and 27 in letters is aa, which
  // follows z for 26.
  const list =
    '<ol start="3"> <li><p>row</p><ul><li>far</li><li><img></li></ul></li> <li value="7">rest</li></ol><ol type="a" start="27"><li>x</li></ol>'
  expect(htmlToPlainText(list)).toBe('3. row\n   - far\n7. rest\n\naa. x')
  expect(htmlToPlainText('10<sup>3</sup> m<sup>−2</sup> H<sub>2</sub>O 1<sup>st</sup>')).toBe('10³ m⁻² H₂O 1st')
  expect(htmlToPlainText('10<sup>n+1</sup> E<sub><i>a</i></sub> 5<sup>e</sup>')).toBe('10ⁿ⁺¹ Eₐ 5e')
  // Symbol fonts draw other signs for ordinary characters, so the characters must be translated.
  // The inner element has its own font, and its J stays a letter.
  const symbols =
    '204 <font face="Wingdings" size=3>&#224;</font> 302 <span style="font-family:Wingdings">\uf0fc<b style="font:7pt Arial">J</b></span>'
  expect(htmlToPlainText(symbols)).toBe('204 → 302 ✓J')
  expect(htmlToPlainText('5 <span style="font-family:Symbol">m</span>g <i style="font-family:Symbol">mg</i>')).toBe(
    '5 μg mg',
  )
  expect(previewTextOf('<!DOCTYPE html><html><body><p>Spring  sale</p></body></html>')).toBe('Spring sale')
  expect(previewTextOf('<html><head></head></html>')).toBe('Open message to read')
  expect(previewTextOf('<style>p{}</style><p>One</p><script>two()</script>')).toBe('One')
  expect(previewTextOf('1 < 2')).toBe('1 < 2')
  // The input is reachable as a property of the form and hides the form's own matches method, so
  // the converter can't rely on calling it there.
  expect(previewTextOf('<html><form><input name="matches">One</form>')).toBe('One')
  expect(previewTextOf('<!--[if mso]><table><![endif]--><body>Hello<!--[if mso]></table><![endif]-->')).toBe('Hello')
})

test('keeps the talks of a timetable with merged cells in their rooms', () => {
  // Workshop spans two rows and the first Lunch two columns. The covered cells leave an empty
  // field between tabs, so Money and the second Lunch stay in the third column.
  const rows = ['<td>10:00<td rowspan="2">Workshop<td>Law', '<td>11:00<td>Money', '<td colspan="2">Lunch<td>Lunch']
  const text = '10:00\tWorkshop\tLaw\n11:00\t\tMoney\nLunch\t\tLunch'
  expect(htmlToPlainText(`<table><tr>${rows.join('<tr>')}</table>`)).toBe(text)
})

test('keeps marks and rooms in their columns if cells have several lines', () => {
  // Line breaks inside these cells become spaces, because a new line would start at the first
  // column.
  const rows = ['<td>9:00<td>Maths<br>Room 12<td><p>Art<p>Room 5', '<td>10:00<td>Music<td>French']
  expect(htmlToPlainText(`<table><tr>${rows.join('<tr>')}</table>`)).toBe(
    '9:00\tMaths Room 12\tArt Room 5\n10:00\tMusic\tFrench',
  )
  // In this form, the break in the second column is kept.
  const form = '<table><tr><td>Name<td>Ann<tr><td>Message<td>Hello,<br>call me</table>'
  expect(htmlToPlainText(form)).toBe('Name\tAnn\nMessage\tHello,\ncall me')
})

test('omits invisible text of newsletters', () => {
  // The nested element can have a size of its own, so its text is kept.
  const html = '<div style="display:none">Sale!</div><p style="font-size:0"><b class="big">Hello</b></p>'
  expect(htmlToPlainText(html)).toBe('Hello')
})

test("deeply nested lists and quotations don't produce a huge text", () => {
  // A prefix for each of the 250 levels would add at least 250 × 120,000 = 30 million characters.
  const quotation = `${'<blockquote type="cite">'.repeat(250)}<pre>${'a\n'.repeat(120_000)}</pre>`
  expect(htmlToPlainText(quotation).length).toBeLessThan(5_000_000)
  // One space per level would already give 250 × 60,000 = 15 million characters.
  const list = `${'<ol start="1.2345678901234567e-300"><li>'.repeat(250)}${'a<br>'.repeat(60_000)}`
  expect(htmlToPlainText(list).length).toBeLessThan(5_000_000)
})

test('a conversation row carries at most 500 members', () => {
  const members = Array.from({ length: 700 }, (_, index) => ({ ...summary, id: `m${index}` }))
  const row = normalizeMessageWithThread({ ...summary, threadSize: 701, threadMembers: members }, folders)
  expect(row.threadMembers).toHaveLength(500)
  expect(row.threadMembers?.[0]).toMatchObject({ id: 'm0', threadMember: true })
  expect(normalizeMessageWithThread({ ...summary, threadSize: 0 }, folders)).not.toHaveProperty('threadSize')
})

test('removes characters that make a name or an address look like another one', () => {
  // With its override character, this address would be shown backwards, with its domain in front
  // and a different one at the end. In names and subjects a space replaces the character, but in
  // addresses it is removed.
  const from = [{ name: 'Ann\u202e', email: '\u202emoc.knab@evil.example' }]
  const to = [{ name: '\u2067Me', email: 'me@tavro.test' }]
  const { addresses, ...message } = normalizeMessage({ ...summary, from, to, subject: '\u202e1 yaP' }, folders)
  expect(message).toMatchObject({ from: 'Ann ', email: 'moc.knab@evil.example', subject: ' 1 yaP' })
  expect([addresses.from, message.recipients]).toEqual([['moc.knab@evil.example'], [' Me <me@tavro.test>']])
})

test('a long text in many raised elements does not block the page', () => {
  // Going through the whole text once per level would mean 400 × 500,000 = 200 million characters.
  // The plain digits in the result show that such a text isn't raised.
  const start = performance.now()
  expect(htmlToPlainText('<sup>'.repeat(400) + '1 '.repeat(250_000))).toMatch(/^1 1/)
  expect(performance.now() - start).toBeLessThan(2000)
})

test('long lines that would block the page are cut or get line break opportunities', () => {
  // Thai is written without spaces between words. The text has 3,000 characters, so pieces below
  // 1,100 require at least two breaks, and removing these must give the original.
  const thai = 'สวัสดี'.repeat(500)
  const { subject, preview } = normalizeMessage({ ...summary, subject: 'x'.repeat(1e6), preview: thai }, folders)
  expect(subject).toHaveLength(1000)
  expect(preview.replaceAll('\u200b', '')).toBe(thai)
  expect(Math.max(...preview.split('\u200b').map((piece) => piece.length))).toBeLessThan(1100)
  // A break before a combining mark would separate it from its letter.
  expect(preview).not.toMatch(/\u200b\p{M}/u)
})
