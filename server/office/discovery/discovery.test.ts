import { expect, test, vi } from 'vitest'
import { officeHostConfig } from '../../office-settings.ts'
import { officeActionUrl } from './action-url.ts'
import { OfficeDiscovery, selectOfficeAction } from './office-discovery.ts'
import { parseOfficeDiscovery } from './parse-discovery.ts'

const server = { publicUrl: 'https://mail.test/tavro/', base: '/tavro/' }
const discoveryUrl = 'https://office.test/hosting/discovery'
const settings = officeHostConfig({ discoveryUrl }, server)!

const action = (more: string, at = 'https://office.test/edit?') => `<action urlsrc="${at}" ${more}/>`
const inZone = (actions: string, zone = 'external-https') =>
  `<wopi-discovery><net-zone name="${zone}"><app name="writer">${actions}</app></net-zone></wopi-discovery>`
const parse = (document: string) => parseOfficeDiscovery(document, settings)

test('the settings say where the editor is, and where it finds the documents', () => {
  expect(settings).toEqual({
    discoveryUrl,
    editorOrigins: ['https://office.test'],
    publicBaseUrl: 'https://mail.test/tavro/wopi/files/',
  })
  expect(officeHostConfig(false, server)).toBeUndefined()
})

test.each([
  ['a misspelt setting', { discoverUrl: discoveryUrl }, 'unknown setting "discoverUrl"'],
  ['an editor without https', { discoveryUrl: 'http://office.test/' }, 'discoveryUrl must'],
  ['an origin with a path', { discoveryUrl, editorOrigins: ['https://office.test/x'] }, 'editorOrigins must'],
  ['an editor on the pages of Tavro', { discoveryUrl: 'https://mail.test/hosting/discovery' }, 'its own host name'],
  [
    'an address of another route',
    { discoveryUrl, publicBaseUrl: 'https://mail.test/wopi/files/' },
    'HTTPS and the app',
  ],
])('%s stops the start', (_, given, message) => {
  expect(() => officeHostConfig(given, server)).toThrow(message)
})

test('an editor at another port of Tavro gets no documents, and keeps nobody from their mail', () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(officeHostConfig({ discoveryUrl: 'https://mail.test:9980/hosting/discovery' }, server)).toBeUndefined()
  expect(logged.mock.calls).toEqual([[expect.stringContaining('its own host name')]])
  logged.mockRestore()
})

test('an editor offers what people reach from outside, and wants locks for changes', () => {
  const inside =
    '<net-zone name="internal-https"><app name="x"><action name="edit" ext="docx" urlsrc="x"/></app></net-zone>'
  const offered = parse(
    inZone(action('name="view" ext="DOCX"') + action('name="edit" ext="odt" requires="locks"')).replace(
      '<wopi-discovery>',
      `<wopi-discovery>${inside}`,
    ),
  )
  expect(selectOfficeAction(offered, 'Report.docx', 'view', [])).toMatchObject({ extension: 'docx', requires: [] })
  expect(selectOfficeAction(offered, 'Report.docx', 'edit', ['locks', 'update'])).toBeUndefined()
  expect(selectOfficeAction(offered, 'a.odt', 'edit', [])).toBeUndefined()
  expect(selectOfficeAction(offered, 'a.odt', 'edit', ['locks', 'update'])?.requires).toEqual(['locks', 'update'])
  expect(selectOfficeAction(offered, 'odt', 'edit', ['locks', 'update'])).toBeUndefined()
})

test('what an editor only offers to change can be looked at as well', () => {
  const urlsrc = 'https://office.test/browser/55317ef/cool.html?'
  const office = [
    action('default="true" ext="odt" name="edit"', urlsrc),
    action('default="true" ext="ott" name="view"', urlsrc),
    action('ext="pdf" name="view_comment"', urlsrc),
  ]
  const offered = parse(inZone(office.join(''), 'external-http'))
  const ways = (name: string) =>
    (['view', 'edit'] as const).map((way) => selectOfficeAction(offered, name, way, ['locks', 'update'])?.urlTemplate)
  expect(ways('a.odt')).toEqual([urlsrc, urlsrc])
  expect(ways('a.ott')).toEqual([urlsrc, undefined])
  expect(ways('a.pdf')).toEqual([undefined, undefined])
})

test('of two ways to open a file the default one is taken, wherever it stands', () => {
  const plain = action('name="view" ext="xlsx"', 'https://office.test/old?')
  const preferred = action('name="view" ext="xlsx" default="true"', 'https://office.test/new?')
  for (const both of [plain + preferred, preferred + plain])
    expect(parse(inZone(both))).toMatchObject([{ urlTemplate: 'https://office.test/new?' }])
  expect(() => parse(inZone(plain + plain.replace('old', 'other')))).toThrow('unsupported discovery data')
})

test.each([
  [
    'an address elsewhere',
    inZone(action('name="view" ext="odt"') + action('name="view" ext="ods"', 'https://evil.test/')),
  ],
  ['an address that names a token', inZone(action('name="view" ext="odt"', 'https://office.test/?Access_Token=1'))],
  ['a document type', `<!DOCTYPE wopi-discovery [<!ENTITY a "b">]>${inZone(action('name="view" ext="odt"'))}`],
  ['another root', inZone(action('name="view" ext="odt"')).replaceAll('wopi-discovery', 'discovery')],
  ['a broken text', inZone(action('name="view" ext="odt"')).slice(0, -4)],
  ['nothing for people outside', inZone(action('name="view" ext="odt"'), 'internal-https')],
  ['endless nesting', `<wopi-discovery>${'<a>'.repeat(20)}${'</a>'.repeat(20)}</wopi-discovery>`],
])('%s refuses the whole discovery', (_, document) => {
  expect(() => parse(document)).toThrow('unsupported discovery data')
})

test.each([
  ['without https', 'http://office.test/edit?', 'has its pages at http://office.test, and has to be told that people'],
  ['under another name', 'https://docs.test/edit?', 'has its pages at https://docs.test, which is missing in editorO'],
])('an editor that is set up %s is told to whoever can mend it', (_, urlsrc, cause) => {
  const reading = () => parse(inZone(action('name="edit" ext="odt"', urlsrc)))
  expect(reading).toThrow(expect.objectContaining({ logMessage: expect.stringContaining(cause) }))
})

test('the address of the editor gets the language and the document', () => {
  const template = 'https://office.test/edit?<ui=UI_LLCC&><rs=DC_LLCC&><chat=DISABLE_CHAT&>'
  const wopiSrc = 'https://mail.test/wopi/files/abc'
  const filled = (language: string) =>
    Object.fromEntries(new URL(officeActionUrl(template, { language, wopiSrc })).searchParams)
  expect(filled('de-DE')).toEqual({ ui: 'de-DE', rs: 'de-DE', WOPISrc: wopiSrc })
  expect(filled('de_DE')).toEqual({ WOPISrc: wopiSrc })
})

test('what the editor offers is asked once for all, and not believed for longer than it holds', async () => {
  let now = 0
  let asked = 0
  let answer = () => new Response(inZone(action('name="view" ext="odt"')))
  const fetcher = async () => {
    asked++
    return answer()
  }
  const discovery = new OfficeDiscovery(settings, fetcher, () => now)
  await Promise.all([discovery.get(), discovery.get()])
  await discovery.get()
  expect(asked).toBe(1)
  now = 13 * 60 * 60_000
  answer = () => new Response('', { status: 404 })
  await expect(discovery.get()).rejects.toMatchObject({
    ...{ status: 503, code: 'OFFICE_EDITOR_UNAVAILABLE' },
    logMessage: `Documents cannot be opened: the editor answers with status 404. It was asked at ${discoveryUrl}.`,
  })
  answer = () => new Response('x'.repeat(1_048_577))
  await expect(discovery.get()).rejects.toMatchObject({ status: 502, code: 'OFFICE_DISCOVERY_INVALID' })
})
