import { expect, test, vi } from 'vitest'
import { officeHostConfig } from '../../office-settings.ts'
import { officeActionUrl } from './action-url.ts'
import { OfficeDiscovery, selectOfficeAction } from './office-discovery.ts'
import { parseOfficeDiscovery } from './parse-discovery.ts'

/**
 * The path of publicUrl and base must agree, since the default document URL is derived from the
 * first and then compared with the second.
 */
const server = { publicUrl: 'https://mail.test/tavro/', base: '/tavro/' }
const discoveryUrl = 'https://office.test/hosting/discovery'
const settings = officeHostConfig({ discoveryUrl }, server)!

const action = (more: string, at = 'https://office.test/edit?') => `<action urlsrc="${at}" ${more}/>`
/**
 * The nesting matters: an action counts only as the fourth open element, below the root, a
 * net-zone and an app.
 */
const discoveryDocument = (actions: string, zone = 'external-https') =>
  `<wopi-discovery><net-zone name="${zone}"><app name="writer">${actions}</app></net-zone></wopi-discovery>`
const parse = (document: string) => parseOfficeDiscovery(document, settings)

test('derives the URLs of the editor and the documents from the settings', () => {
  expect(settings).toEqual({
    discoveryUrl,
    editorOrigins: ['https://office.test'],
    publicBaseUrl: 'https://mail.test/tavro/wopi/files/',
  })
  expect(officeHostConfig(false, server)).toBeUndefined()
})

test.each([
  ['a misspelled setting', { discoverUrl: discoveryUrl }, 'unknown setting "discoverUrl"'],
  ['an editor without https', { discoveryUrl: 'http://office.test/' }, 'discoveryUrl must'],
  ['an origin with a path', { discoveryUrl, editorOrigins: ['https://office.test/x'] }, 'editorOrigins must'],
  ['an editor on the pages of Tavro', { discoveryUrl: 'https://mail.test/hosting/discovery' }, 'its own host name'],
  ['the URL of another route', { discoveryUrl, publicBaseUrl: 'https://mail.test/wopi/files/' }, 'HTTPS and the app'],
])('rejects %s at startup', (_, input, message) => {
  // A string given to toThrow matches any part of the message, so the common prefix "Invalid
  // office configuration:" can be left out.
  expect(() => officeHostConfig(input, server)).toThrow(message)
})

test('disables an editor on another port of Tavro, and logs that', () => {
  const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Port 9980 makes this a different origin but the same host name, so the setting is logged and
  // ignored instead of throwing.
  expect(officeHostConfig({ discoveryUrl: 'https://mail.test:9980/hosting/discovery' }, server)).toBeUndefined()
  expect(consoleError.mock.calls).toEqual([[expect.stringContaining('its own host name')]])
  consoleError.mockRestore()
})

test('ignores internal URLs, and requires locks for editing', () => {
  // The address "x" is no valid URL and would make parsing throw, so this also shows that the zone
  // is checked before the address.
  const inside =
    '<net-zone name="internal-https"><app name="x"><action name="edit" ext="docx" urlsrc="x"/></app></net-zone>'
  const actions = parse(
    discoveryDocument(action('name="view" ext="DOCX"') + action('name="edit" ext="odt" requires="locks"')).replace(
      '<wopi-discovery>',
      `<wopi-discovery>${inside}`,
    ),
  )
  expect(selectOfficeAction(actions, 'Report.docx', 'view', [])).toMatchObject({ extension: 'docx', requires: [] })
  // Viewing may fall back to an action for editing, but never the reverse.
  expect(selectOfficeAction(actions, 'Report.docx', 'edit', ['locks', 'update'])).toBeUndefined()
  expect(selectOfficeAction(actions, 'a.odt', 'edit', [])).toBeUndefined()
  // Parsing adds locks and update to each action for editing. The locks that the XML already names
  // appear once, since duplicates are removed.
  expect(selectOfficeAction(actions, 'a.odt', 'edit', ['locks', 'update'])?.requires).toEqual(['locks', 'update'])
  expect(selectOfficeAction(actions, 'odt', 'edit', ['locks', 'update'])).toBeUndefined()
})

test('also uses actions for editing to view documents', () => {
  const urlsrc = 'https://office.test/browser/55317ef/cool.html?'
  const elements = [
    action('default="true" ext="odt" name="edit"', urlsrc),
    action('default="true" ext="ott" name="view"', urlsrc),
    action('ext="pdf" name="view_comment"', urlsrc),
  ]
  const actions = parse(discoveryDocument(elements.join(''), 'external-http'))
  const urlsFor = (file: string) =>
    (['view', 'edit'] as const).map((name) => selectOfficeAction(actions, file, name, ['locks', 'update'])?.urlTemplate)
  expect(urlsFor('a.odt')).toEqual([urlsrc, urlsrc])
  expect(urlsFor('a.ott')).toEqual([urlsrc, undefined])
  // The name view_comment is neither view nor edit, so this action is skipped without rejecting
  // the document.
  expect(urlsFor('a.pdf')).toEqual([undefined, undefined])
})

test('uses the default action if there are two for the same file type', () => {
  const plain = action('name="view" ext="xlsx"', 'https://office.test/old?')
  const preferred = action('name="view" ext="xlsx" default="true"', 'https://office.test/new?')
  // Both orders are tried because the parser keeps one action per extension and name while
  // reading: the default must replace an earlier entry and survive a later one.
  for (const both of [plain + preferred, preferred + plain])
    expect(parse(discoveryDocument(both))).toMatchObject([{ urlTemplate: 'https://office.test/new?' }])
  expect(() => parse(discoveryDocument(plain + plain.replace('old', 'other')))).toThrow('unsupported discovery data')
})

test.each([
  [
    'a URL of another host',
    discoveryDocument(action('name="view" ext="odt"') + action('name="view" ext="ods"', 'https://evil.test/')),
  ],
  [
    'a URL with an access token',
    discoveryDocument(action('name="view" ext="odt"', 'https://office.test/?Access_Token=1')),
  ],
  [
    'a document type',
    `<!DOCTYPE wopi-discovery [<!ENTITY a "b">]>${discoveryDocument(action('name="view" ext="odt"'))}`,
  ],
  ['another root', discoveryDocument(action('name="view" ext="odt"')).replaceAll('wopi-discovery', 'discovery')],
  ['incomplete XML', discoveryDocument(action('name="view" ext="odt"')).slice(0, -4)],
  ['only internal URLs', discoveryDocument(action('name="view" ext="odt"'), 'internal-https')],
  ['endless nesting', `<wopi-discovery>${'<a>'.repeat(20)}${'</a>'.repeat(20)}</wopi-discovery>`],
])('rejects %s', (_, document) => {
  // One bad action rejects the whole document, even next to a valid one. The nesting case reaches
  // a depth of 21, above the limit of 16.
  expect(() => parse(document)).toThrow('unsupported discovery data')
})

test.each([
  ['without https', 'http://office.test/edit?', 'uses the address http://office.test. Enable HTTPS'],
  ['under another name', 'https://docs.test/edit?', 'uses the address https://docs.test, which is missing in editorO'],
])('logs the cause for an editor %s', (_, urlsrc, cause) => {
  const parseAction = () => parse(discoveryDocument(action('name="edit" ext="odt"', urlsrc)))
  // The cause is only in logMessage, while the failure's own message stays general.
  expect(parseAction).toThrow(expect.objectContaining({ logMessage: expect.stringContaining(cause) }))
})

test('adds the language and the document to the URL of the editor', () => {
  // DISABLE_CHAT is no language placeholder, so it is removed together with its separator.
  const template = 'https://office.test/edit?<ui=UI_LLCC&><rs=DC_LLCC&><chat=DISABLE_CHAT&>'
  const wopiSrc = 'https://mail.test/wopi/files/abc'
  const filled = (language: string) =>
    Object.fromEntries(new URL(officeActionUrl(template, { language, wopiSrc })).searchParams)
  expect(filled('de-DE')).toEqual({ ui: 'de-DE', rs: 'de-DE', WOPISrc: wopiSrc })
  // The underscore makes this an invalid language tag, so both language parameters are dropped
  // instead of being passed on.
  expect(filled('de_DE')).toEqual({ WOPISrc: wopiSrc })
})

test('reads the discovery document once, and again after it has expired', async () => {
  let now = 0
  let requests = 0
  // Creates a new response for each request, since a body can be read only once.
  let respond = () => new Response(discoveryDocument(action('name="view" ext="odt"')))
  const fetcher = async () => {
    requests++
    return respond()
  }
  const discovery = new OfficeDiscovery(settings, fetcher, () => now)
  // The second call joins the pending request of the first, and the later one is answered from the
  // cache.
  await Promise.all([discovery.get(), discovery.get()])
  await discovery.get()
  expect(requests).toBe(1)
  // Far beyond the lifetime of 10 minutes. The expired actions are dropped before the request, so
  // its failure reaches the caller.
  now = 13 * 60 * 60_000
  respond = () => new Response('', { status: 404 })
  await expect(discovery.get()).rejects.toMatchObject({
    ...{ status: 503, code: 'OFFICE_EDITOR_UNAVAILABLE' },
    logMessage: `Documents cannot be opened: the editor responds with status 404. Its discovery URL is ${discoveryUrl}.`,
  })
  // One byte above the limit of 1,048,576. The failed read before it left nothing cached or
  // pending, so this call sends a new request.
  respond = () => new Response('x'.repeat(1_048_577))
  await expect(discovery.get()).rejects.toMatchObject({ status: 502, code: 'OFFICE_DISCOVERY_INVALID' })
})
