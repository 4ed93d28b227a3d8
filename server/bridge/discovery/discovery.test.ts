/*
 * Checks the search for mail servers without a network: `fakeNetwork` answers DNS queries and
 * downloads from plain objects and records each name and address asked for. The tests compare both
 * the provider that is found and the requests that were needed for it. Two more tests call the
 * parser and the download directly, with documents and hosts that must be refused.
 */
import { expect, test, vi } from 'vitest'
import { parseAutoconfig } from './autoconfig.ts'
import { type DiscoveryOptions, discoverProvider } from './discover-provider.ts'
import { fetchSmall } from './fetch-small.ts'
import type { SrvRecord } from './srv-records.ts'

const server = (kind: string, type: string, host: string, port: number, socketType: string) =>
  `<${kind}Server type="${type}"><hostname>${host}</hostname><port>${port}</port><socketType>${socketType}</socketType></${kind}Server>`
const published = (...servers: string[]) =>
  `<?xml version="1.0"?><clientConfig><emailProvider><displayName> Firm &lt;b&gt; Mail </displayName>${servers.join('')}</emailProvider></clientConfig>`
/**
 * Only the third incoming and the last outgoing server are expected to be chosen. The others have
 * STARTTLS on port 143, need the user's name in the host, or combine port 587 with SSL.
 */
const BOTH = published(
  server('incoming', 'imap', 'old.firm.com', 143, 'STARTTLS'),
  server('incoming', 'imap', '%USER%.firm.com', 993, 'SSL'),
  server('incoming', 'imap', 'imap.%EMAILDOMAIN%', 993, 'ssl'),
  server('outgoing', 'smtp', 'smtp.firm.com', 587, 'SSL'),
  server('outgoing', 'smtp', '<![CDATA[smtp.firm.com]]>', 587, 'STARTTLS'),
)
const record = (name: string, port: number, priority = 0, weight = 0): SrvRecord => ({ name, port, priority, weight })

/** Replaces the network with what a domain publishes, and records all requests. */
function fakeNetwork(records: Record<string, SrvRecord[]>, documents: Record<string, string> = {}) {
  const requests: string[] = []
  const options: DiscoveryOptions = {
    async resolveSrv(name) {
      requests.push(name)
      // The first label selects the records, so `_imaps._tcp.firm.com` reads the key `_imaps`. A
      // missing key fails as an unknown name does in DNS.
      const record = records[name.split('.', 1)[0]!]
      if (!record) throw new Error('ENOTFOUND')
      return record
    },
    async fetchText(url) {
      requests.push(url)
      // A key matches anywhere in the address, so that `well-known` can stand for the second place
      // where settings are looked for.
      return Object.entries(documents).find(([host]) => url.includes(host))?.[1]
    },
  }
  return { requests, find: (email: string) => discoverProvider(email, options) }
}

test('needs no network for known providers, and looks up no names of internal networks', async () => {
  const { requests, find } = fakeNetwork({})
  expect(await find('ada@gmail.com')).toMatchObject({ source: 'preset', presetId: 'gmail', imap: { port: 993 } })
  expect(await find('ada@hotmail.com')).toMatchObject({ source: 'unsupported', provider: 'microsoft' })
  for (const address of ['ada@printer.local', 'ada', 'ada@10.0.0.1'])
    expect(await find(address)).toEqual({ source: 'none' })
  expect(requests).toEqual([])
})

test('prefers the best DNS record, and never sends the address itself', async () => {
  // Priority 5 beats 10, and weight 1 then beats 0, which leaves `A.firm.com.`; it is expected in
  // lower case and without its final dot. The record named `.` has priority 0 and would win if it
  // were not dropped.
  const imaps = [record('b.firm.com', 993, 10), record('A.firm.com.', 993, 5, 1), record('c.firm.com', 993, 5, 0)]
  const { requests, find } = fakeNetwork({
    _imaps: [record('.', 993), ...imaps],
    _submissions: [record('smtp.firm.com', 465)],
    _submission: [record('plain.firm.com', 587)],
  })
  expect(await find('ada.secret@Firm.com')).toEqual({
    source: 'srv',
    label: 'firm.com',
    guide: 'other',
    imap: { host: 'a.firm.com', port: 993 },
    smtp: { host: 'smtp.firm.com', port: 465 },
  })
  // The complete list of requests also shows that no settings were downloaded, since DNS named
  // both servers.
  expect(requests.join()).toBe('_imaps._tcp.firm.com,_submissions._tcp.firm.com,_submission._tcp.firm.com')
})

test('completes the DNS records with the settings that a domain publishes', async () => {
  const documents = { 'autoconfig.firm.com': `<!DOCTYPE x>${BOTH}`, 'well-known': BOTH }
  const imap = { host: 'imap.firm.com', port: 993 }
  const smtp = { host: 'smtp.firm.com', port: 587 }
  expect(await fakeNetwork({}, documents).find('ada@firm.com')).toEqual({
    source: 'autoconfig',
    label: 'Firm b Mail',
    guide: 'other',
    imap,
    smtp,
  })
  // DNS gives only the IMAP server here. The SMTP server comes from the document, yet the source
  // stays `srv`.
  const withImap = fakeNetwork({ _imaps: [record('mx.firm.com', 993)] }, documents)
  expect(await withImap.find('ada@firm.com')).toMatchObject({ source: 'srv', imap: { host: 'mx.firm.com' }, smtp })
  const atPreset = fakeNetwork({ _imaps: [record('imap.gmail.com', 993)] })
  expect(await atPreset.find('ada@firm.com')).toMatchObject({ label: 'Gmail', guide: 'gmail', smtp: null })
  const atMicrosoft = fakeNetwork({ _imaps: [record('outlook.office365.com', 993)] })
  expect(await atMicrosoft.find('ada@firm.com')).toMatchObject({ source: 'unsupported', provider: 'microsoft' })
})

// Each document breaks one limit of the parser. Cutting five characters leaves the last closing
// tag unfinished, and 65,536 spaces make an otherwise valid document too long.
test.each([
  ['too deep', published('<a>'.repeat(12) + '</a>'.repeat(12))],
  ['broken', BOTH.slice(0, -5)],
  ['too long', BOTH + ' '.repeat(65_536)],
  ['full of entity definitions', `<!ENTITY a "b">${BOTH}`],
])('ignores a document that is %s', (_, document) => {
  expect(parseAutoconfig(document, 'firm.com')).toBeUndefined()
})

test('sends no request to a host that resolves to a private network', async () => {
  const send = vi.fn()
  // One private address among the results is enough for a refusal, even though a public one comes
  // first.
  const lookup = async () => [
    { address: '93.184.216.34', family: 4 },
    { address: '10.0.0.5', family: 4 },
  ]
  const fetched = (url: string) => fetchSmall(url, { lookup, send: send as never })
  for (const url of ['https://firm.com/x', 'http://firm.com/x', 'https://firm.com:8443/x', 'https://10.0.0.5/x'])
    expect(await fetched(url)).toBeUndefined()
  expect(send).not.toHaveBeenCalled()
})
