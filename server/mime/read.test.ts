/*
 * Checks how mail is read: first the decoders for encoded words, charsets, addresses, parameters,
 * dates and header fields, then the tree of parts, and finally previews and the removal of
 * headers. Many tests are tables of raw input and expected result, with malformed input for which
 * a usable fallback is expected instead of an error. One sample message is parsed from its source
 * and also rebuilt from an IMAP structure, and both trees must agree. The limits on levels, parts,
 * fields and addresses are pinned with exact numbers, so changing a limit means changing its test
 * too.
 */
import { expect, test } from 'vitest'
import { parseAddresses } from './addresses.ts'
import { bodyLists, hasAttachment } from './body-lists.ts'
import { bodyPart } from './body-part.ts'
import { type BodyStructure, fromBodyStructure } from './body-structure.ts'
import { decodeQuotedPrintable, decodeText, decodeTransfer, decodeWords } from './charset.ts'
import { headerProperty } from './header-properties.ts'
import { asDate, parseHeaders } from './headers.ts'
import { parseParameters } from './parameters.ts'
import { findPart, type MimeNode, parseMessage, partBytes, partsOf } from './parse.ts'
import { boundedValue, previewText } from './preview.ts'
import { withoutHeader } from './without-header.ts'

/**
 * Adds no line break after the last line, so a message built with it ends directly with its last
 * text.
 */
const lines = (...text: string[]) => Buffer.from(text.join('\r\n'))

// White space between two adjacent encoded words is dropped, but the underscore in "a_" is a real
// space. The euro sign is split into the bytes E2 82 and AC, so neighbouring words must be joined
// as bytes before the charset is applied. With an unknown charset, C3 A4 is read as UTF-8, while a
// lone E4, which is invalid there, still becomes "ä".
test.each([
  ['=?UTF-8?Q?a_?= =?UTF-8?Q?b?=', 'a b'],
  ['=?utf-8?B?4oI=?= \r\n =?utf-8?B?rA==?=', '€'],
  ['=?x-none?Q?=C3=A4?= and =?x-none?Q?=E4?=', 'ä and ä'],
  ['=?iso-8859-1*de?Q?Gr=FC=DFe?=', 'Grüße'],
  ['=?iso-2022-jp?B?GyRCQFAbKEI=?= =?iso-2022-jp?B?GyRCRXQbKEI=?=', '石灯'],
  ['1 =? 2 ?= 3', '1 =? 2 ?= 3'],
])('decodes the encoded words %j to %j', (written, text) => {
  expect(decodeWords(written)).toBe(text)
})

// A label only counts as a problem if it is unknown; bytes beyond ASCII under an ASCII label do
// not. Without a label, the charset in the HTML meta element decides, so C1 becomes a Cyrillic
// letter. In the last row, E2 82 is the start of a character that was cut off, and it is dropped
// silently.
test.each([
  ['cp1252', [0x80], { text: '€', problem: false }],
  ['Latin-1', [0xe4], { text: 'ä', problem: false }],
  ['US-ASCII', [0xc3, 0xa4], { text: 'ä', problem: false }],
  ['x-none', [0xe4], { text: 'ä', problem: true }],
  ['ANSI_X3.4-1968', [0x63, 0xe9], { text: 'cé', problem: false }],
  [
    null,
    [...Buffer.from('<meta http-equiv=x content="text/html; charset=koi8-r">'), 0xc1],
    expect.objectContaining({ text: expect.stringMatching(/а$/) }),
  ],
  [null, [0xc3, 0xa4, 0xe2, 0x82], { text: 'ä', problem: false }],
])('decodes text in %s', (label, bytes, decoded) => {
  expect(decodeText(Uint8Array.from(bytes), label)).toEqual(decoded)
})

test('removes soft line breaks and trailing spaces from quoted-printable text', () => {
  // The two literal spaces after "b" disappear, but the one written as =20 stays. =ZZ is no valid
  // escape and is kept as it is.
  const written = 'a=\r\nb  \r\nc=20\r\n=ZZ=3D  '
  expect(decodeQuotedPrintable(Buffer.from(written)).toString()).toBe('ab\r\nc \r\n=ZZ=')
})

// Groups are flattened and lose their names, and a comment after an address does not become its
// name. An encoded name may contain a comma or parentheses, so it must be decoded after the list
// is split. A quote that is never closed takes in the rest of the list, giving one entry instead
// of two.
test.each([
  [
    'Friends: a@b, c@d;',
    [
      [null, 'a@b'],
      [null, 'c@d'],
    ],
  ],
  ['undisclosed-recipients:;', []],
  ['a@b (Alice)', [[null, 'a@b']]],
  [
    '"Doe, John" <j@b>, =?utf-8?Q?J=C3=BCrgen?= <k@b>',
    [
      ['Doe, John', 'j@b'],
      ['Jürgen', 'k@b'],
    ],
  ],
  ['=?utf-8?Q?Doe,_John_(Sales)?= <j@b>', [['Doe, John (Sales)', 'j@b']]],
  // Without the quotes, it would be the address of somebody else.
  ['"ann@example.org, "@evil.example', [[null, '"ann@example.org, "@evil.example']]],
  ['"never closed <a@b>, c@d', [[null, expect.any(String)]]],
])('parses the addresses in %j', (raw, addresses) => {
  expect(parseAddresses(raw).map(({ name, email }) => [name, email])).toEqual(addresses)
})

// In the first row, only section 0 is percent-encoded and section 1 is literal. An extended
// "name*" wins over a plain "name", whereas of two plain ones the first wins. The type and the
// parameter names become lower case, but the values keep their case.
test.each([
  ["attachment; filename*0*=UTF-8''%E2%82%AC; filename*1=.txt", 'attachment', { filename: '€.txt' }],
  ["text/plain; name=a.txt; name*=UTF-8''b.txt", 'text/plain', { name: 'b.txt' }],
  ['TEXT/Plain; Charset=X; name="a;\\"b"; name=second', 'text/plain', { charset: 'X', name: 'a;"b' }],
])('parses the parameters of %j', (raw, value, params) => {
  const read = parseParameters(raw)
  expect([read.value, Object.fromEntries(read.params)]).toEqual([value, params])
})

// Results are in UTC: 10:52 EST is five hours behind, hence 15:52. Seconds may be absent, a year
// of two digits is accepted, and an unreadable date gives null.
test.each([
  ['Tue, 1 Jul 2003 10:52:37 +0200', '2003-07-01T08:52:37Z'],
  ['1 Jul 03 10:52 EST (winter)', '2003-07-01T15:52:00Z'],
  ['yesterday', null],
])('parses the date %j', (raw, time) => {
  expect(asDate(raw)).toBe(time)
})

test('returns header fields in all valid forms', () => {
  // The name with a space is invalid, so that field is dropped together with its continuation
  // line. "To" comes after the empty line and belongs to the body.
  const fields = parseHeaders('Subject: one\nBad name: x\n more\nsubject: =?utf-8?Q?tw=C3=B6?=\n  words\n\nTo: x')
  const read = (property: string) => headerProperty(fields, property)
  expect(fields).toHaveLength(2)
  // Without ":all", the last field of that name is returned. The raw form keeps the leading space
  // and the encoding, but its line break becomes CRLF.
  expect(read('header:Subject')).toBe(' =?utf-8?Q?tw=C3=B6?=\r\n  words')
  expect(read('header:SUBJECT:asText:all')).toEqual(['one', 'twö  words'])
  expect([read('header:To'), read('header:To:all')]).toEqual([null, []])
  // "constructor" exists on every ordinary object, so a lookup of forms that also searched the
  // prototype would wrongly find it.
  expect(['asFoo', 'asText:x', 'constructor'].map((form) => read(`header:Subject:${form}`))).toEqual(
    Array(3).fill(undefined),
  )
  expect(parseHeaders('A: b\n'.repeat(2_500))).toHaveLength(2_001)
})

/**
 * Contains lines that only resemble boundaries: "Hi --a" does not start with one and "--ab"
 * continues with another letter, whereas "--a" followed by blanks is a real one. The attached
 * message uses the boundary "r" again and never closes it, so "--m--" of the outer level has to
 * end it.
 */
const message = lines(
  'Content-Type: multipart/mixed; boundary=m',
  '',
  'preamble',
  '--m',
  'Content-Type: multipart/related; boundary=r',
  '',
  '--r',
  'Content-Type: multipart/alternative; boundary=a',
  '',
  '--a',
  '',
  'Hi --a',
  '--ab',
  '--a \t',
  'Content-Type: text/html; charset=iso-8859-1',
  'Content-Transfer-Encoding: quoted-printable',
  '',
  'Gr=FC=DFe',
  '--a--',
  '--r',
  'Content-Type: image/png; name=pic.png',
  'Content-Transfer-Encoding: base64',
  'Content-ID: <pic@x>',
  '',
  'AAEC',
  '--r--',
  '--m',
  'Content-Type: message/rfc822',
  'Content-Disposition: attachment; filename=old.eml',
  '',
  'Content-Type: multipart/mixed; boundary=r',
  '',
  '--r',
  '',
  'inner',
  '--m--',
  'epilogue',
)

test('returns the same parts from the source of a message and from the IMAP structure', () => {
  const root = parseMessage(message)
  // Multiparts have no ID and size 0. Other sizes count decoded bytes without the line break
  // before the next boundary: "Gr=FC=DFe" is 5 and "AAEC" is 3.
  expect(partsOf(root).map(({ partId, type, size }) => [partId, type, size])).toEqual([
    [null, 'multipart/mixed', 0],
    [null, 'multipart/related', 0],
    [null, 'multipart/alternative', 0],
    ['1.1.1', 'text/plain', 12],
    ['1.1.2', 'text/html', 5],
    ['1.2', 'image/png', 3],
    ['2', 'message/rfc822', 57],
  ])
  expect(partBytes(message, findPart(root, '1.1.1')!).toString()).toBe('Hi --a\r\n--ab')
  const lists = bodyLists<MimeNode>(root)
  const ids = (list: MimeNode[]) => list.map(({ partId }) => partId)
  expect([lists.textBody, lists.htmlBody, lists.attachments].map(ids)).toEqual([['1.1.1'], ['1.1.2'], ['1.2', '2']])
  // The picture inside the related part does not count as an attachment, although it is in the
  // list of attachments. The attached message makes the result true for the root.
  expect([hasAttachment(root), hasAttachment(root.subParts![0]!)]).toEqual([true, false])
  expect(hasAttachment(parseMessage(lines('Content-Type: image/jpeg', '', 'photo')))).toBe(true)

  const fromImap = fromBodyStructure(structureOf(root))
  // Leaves out the size, since an IMAP structure gives the encoded one. The next check covers the
  // conversion from 4 base64 characters to 3 bytes.
  const comparable = (node: MimeNode) =>
    bodyPart(node, (id) => `b${id}`, ['partId', 'blobId', 'type', 'name', 'cid', 'charset', 'disposition', 'subParts'])
  expect(comparable(fromImap)).toEqual(comparable(root))
  expect(findPart(fromImap, '1.2')!.size).toBe(3)
})

/**
 * Deliberately varies the form of the values, with upper-case types, a mixed-case "FileName" and
 * angle brackets around the ID, so that the trees only match if these are normalized. The 4 is the
 * encoded length of the sample picture.
 */
function structureOf({ type, params, subParts, disposition, name, cid, size, encoding }: MimeNode): BodyStructure {
  return {
    type: type.toUpperCase(),
    parameters: Object.fromEntries(params),
    ...(disposition && { disposition, dispositionParameters: name ? { FileName: name } : {} }),
    ...(cid && { id: `<${cid}>` }),
    ...(subParts ? { childNodes: subParts.map(structureOf) } : { encoding, size: encoding === 'base64' ? 4 : size }),
  }
}

// A multipart that cannot be divided is treated as a single text. In a digest, a part without a
// type is a message instead of plain text, and a part that is never closed extends to the end.
test.each([
  ['no boundary', ['Content-Type: multipart/mixed', '', 'x'], ['1 text/plain']],
  ['an invalid type', ['Content-Type: text; charset=x', '', 'x'], ['1 text/plain']],
  ['no boundary line', ['Content-Type: multipart/mixed; boundary=b', '', 'x'], ['1 text/plain']],
  [
    'an unclosed part',
    ['Content-Type: multipart/digest; boundary=b', '', '--b', '', 'Subject: x'],
    ['null multipart/digest', '1 message/rfc822'],
  ],
  ['only a header', ['Subject: x'], ['1 text/plain']],
])('a message with %s', (_, source, parts) => {
  expect(partsOf(parseMessage(lines(...source))).map(({ partId, type }) => `${partId} ${type}`)).toEqual(parts)
})

test('accepts at most 20 levels and 1,000 parts', () => {
  const error = 'Message structure exceeds the supported limits'
  // The "x" after the number keeps one boundary from being the beginning of another, as b1 would
  // be of b10.
  const nested = (levels: number) => {
    const open = Array.from(
      { length: levels },
      (_, level) => `Content-Type: multipart/mixed; boundary=b${level}x\n\n--b${level}x\n`,
    )
    return Buffer.from(`${open.join('')}\nx`)
  }
  const withParts = (parts: number) =>
    Buffer.from(`Content-Type: multipart/mixed; boundary=b\n\n${'--b\n\nx\n'.repeat(parts)}--b--`)
  // The innermost text is a part too, so 20 levels give 21 parts. Likewise, the root counts
  // towards the 1,000.
  expect(partsOf(parseMessage(nested(20)))).toHaveLength(21)
  expect(partsOf(parseMessage(withParts(999)))).toHaveLength(1_000)
  expect(() => parseMessage(nested(21))).toThrow(error)
  // Recursion without a check on the way down could overflow the stack here and throw a different
  // error.
  expect(() => parseMessage(nested(50_000))).toThrow(error)
  expect(() => parseMessage(withParts(1_000))).toThrow(error)
  const deep = Array.from({ length: 21 }).reduce<BodyStructure>(
    (inner) => ({ type: 'multipart/mixed', childNodes: [inner] }),
    { type: 'text/plain' },
  )
  expect(() => fromBodyStructure(deep)).toThrow(error)
})

test('decodes base64 texts that were joined after encoding', () => {
  // "Jérôme" has 8 bytes, so its base64 ends with padding in the middle of the input. A decoder
  // that stopped there would lose the exclamation mark.
  const joined = ['Tom', ' & ', 'Jérôme'].map((text) => Buffer.from(text).toString('base64')).join('\r\n')
  expect(decodeTransfer(Buffer.from(`${joined}==\r\nIQ==\r\n`), 'base64').toString()).toBe('Tom & Jérôme!')
})

test('limits the number of addresses and tokens', () => {
  expect(parseAddresses('Ada M. Pond <a@b.c>, '.repeat(2_500))).toHaveLength(2_000)
  // The second address is not reached, because the commas use up the limit on tokens.
  expect(parseAddresses(`a@b.c${','.repeat(1_000_000)}d@e.f`)).toHaveLength(1)
})

test('parses a long row of dashes quickly, even if the boundary consists of dashes', () => {
  const head = `Content-Type: multipart/mixed; boundary="${'-'.repeat(1000)}"\n\n`
  const start = performance.now()
  // The size also proves that no boundary was found, as a multipart would have size 0. The time
  // limit would catch a search that starts again at each dash.
  expect(parseMessage(Buffer.concat([Buffer.from(head), Buffer.alloc(20_000_000, '-')])).size).toBe(20_000_000)
  expect(performance.now() - start).toBeLessThan(2000)
})

test('creates previews without markup', () => {
  // The comment contains a ">", the style element mixes cases, and the script is never closed. The
  // entity for "ô" is not in the table and therefore stays as written.
  const html =
    '<head><title>x</title></head><STYLE>p{}</style><!-- a > b --><p>Tom&nbsp;&amp; J&#xe9;r&ocirc;me &#0;</p>\r\n<script>x'
  expect(previewText(html, 'text/html')).toBe('Tom & Jér&ocirc;me')
  // Each emoji takes two UTF-16 units, so the limit of 256 counts characters.
  expect(previewText('😀'.repeat(300), 'text/plain')).toBe('😀'.repeat(256))
  // After the conversion to LF, the text has 1 + 1 + 2 + 3 = 7 bytes. Limits 4 and 5 give the same
  // result, as a part of the euro sign is not kept.
  expect(boundedValue('a\r\nß€', 4)).toEqual({ value: 'a\nß', isTruncated: true })
  expect(boundedValue('a\r\nß€', 5)).toEqual({ value: 'a\nß', isTruncated: true })
  expect(boundedValue('a\r\nß€', 7)).toEqual({ value: 'a\nß€', isTruncated: false })
})

test('removes only the Bcc headers', () => {
  // Covers a name in capitals with a space before the colon, a folded value, a byte that is not
  // valid UTF-8, and a similar line in the body that must remain.
  const source = Buffer.from('To: a\r\nBCC : b,\r\n\tc\r\nBcc: d\r\nX: \xe4\r\n\r\nBcc: stays\r\n', 'latin1')
  expect(withoutHeader(source, 'Bcc').toString('latin1')).toBe('To: a\r\nX: \xe4\r\n\r\nBcc: stays\r\n')
})

test.each(['\n\n', '\r\n\r\n'])('finds the end of headers of any length at %j', (emptyLine) => {
  // Moves the empty line across offset 65,536, where a search in blocks of 64 KiB could miss one
  // that is split between two blocks.
  for (let length = 65_530; length < 65_540; length++) {
    const source = Buffer.from(`X: ${'x'.repeat(length)}${emptyLine}text\n\n\r\n`)
    expect(partBytes(source, parseMessage(source)).toString()).toBe('text\n\n\r\n')
  }
})
