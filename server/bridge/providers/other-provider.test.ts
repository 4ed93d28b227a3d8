import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { customDefinition, customRecord, customServer, importedCertificate } from './other-provider.ts'
import { providerPolicy } from './provider-policy.ts'

/** Valid from 2020 to 2120. */
const certificate = [
  '-----BEGIN CERTIFICATE-----',
  'MIHRMIGEAgEBMAUGAytlcDAUMRIwEAYDVQQDDAkxMjcuMC4wLjEwIBcNMjAwMTAx',
  'MDAwMDAwWhgPMjEyMDAxMDEwMDAwMDBaMBQxEjAQBgNVBAMMCTEyNy4wLjAuMTAq',
  'MAUGAytlcAMhAJEF7mcRl/815YXQh82gNUrs8uGynHHWFswQMUIzbzw5MAUGAytl',
  'cANBAOfELbPy5ErmIxH7CkTixSr+rA1/vD9XPYa6MWPQYRk/AdX2Qj4aJaiPbFoo',
  '0DIF0VIWXgJSgwnHixj2KxKD6wM=',
  '-----END CERTIFICATE-----',
].join('\n')

const hosted = providerPolicy({ other: { enabled: true, denyDomains: ['bad.com'] } }, false, false)
const personal = { privateHosts: true, localBridge: true }
const desktop = providerPolicy({ other: { enabled: true, personal } }, false, true)

const settings = {
  imap: { host: 'IMAP.provider.com.', port: 993 },
  smtp: { host: 'smtp.provider.com', port: 587 },
}
const bridge = {
  network: 'loopback',
  certificate,
  imap: { host: '127.0.0.1', port: 1143 },
  smtp: { host: '127.0.0.1', port: 1025, security: 'tls' },
}
const at = (host: string) => ({ imap: { host, port: 993 }, smtp: { host, port: 465 } })

test('creates a server entry whose connections stay on the public internet', () => {
  const server = customServer(customDefinition(settings, 'ada@provider.com', hosted), hosted)
  expect(server).toMatchObject({
    id: expect.stringMatching(/^custom-[0-9a-f]{24}$/),
    label: 'imap.provider.com',
    custom: true,
    imap: { host: 'imap.provider.com', security: 'tls', guard: { allowPrivate: false } },
    smtp: { security: 'starttls', guard: { allowPrivate: false } },
  })
  expect(customRecord(server)).toEqual({ ...settings, imap: { host: 'imap.provider.com', port: 993 } })
})

test.each([
  ['imap.zoho.eu', 'smtp.zoho.eu', true],
  ['imappro.zohocloud.ca', 'smtppro.zohocloud.ca', true],
  ['imap.googlemail.com', 'smtp.gmail.com', true],
  ['imap.provider.com', 'smtp.zoho.eu', false],
  ['imap.gmx.net', 'mail.gmx.net', false],
])('whether %s stores mail that is sent with %s: %s', (imap, smtp, savesSent) => {
  const hosts = { imap: { host: imap, port: 993 }, smtp: { host: smtp, port: 465 } }
  expect(customServer(customDefinition(hosts, 'ada@provider.com', hosted), hosted).smtp).toMatchObject({ savesSent })
})

test('a user name that differs from the address has a server entry of its own', () => {
  const [mine, others] = ['ab12', 'cd34'].map((login) => {
    return customServer(customDefinition({ ...settings, login }, 'ada@provider.com', hosted), hosted)
  })
  expect(mine).toMatchObject({ login: 'ab12' })
  expect(mine!.id).not.toBe(others!.id)
  expect(customServer(customDefinition(customRecord(mine!), 'ada@provider.com', hosted), hosted)).toEqual(mine)
})

test('identifies a local bridge by its certificate, and restores the same entry from saved settings', () => {
  const server = customServer(customDefinition(bridge, 'ada@proton.me', desktop), desktop)
  expect(server).toMatchObject({
    network: 'loopback',
    imap: {
      security: 'starttls',
      guard: { classes: ['loopback'] },
      tls: { fingerprint: expect.stringMatching(/^[0-9A-F:]{95}$/) },
    },
    smtp: { security: 'tls' },
  })
  expect(customServer(customDefinition(customRecord(server), 'ada@proton.me', desktop), desktop)).toEqual(server)
  const { certificate: _, ...unproved } = bridge
  expect(() => customDefinition(unproved, 'ada@proton.me', desktop)).toThrow('CERTIFICATE')
})

test.each([
  ['a private key', `${certificate}\n-----BEGIN PRIVATE KEY-----`, '2030-01-01'],
  ['two certificates', `${certificate}\n${certificate}`, '2030-01-01'],
  ['no certificate inside', certificate.replace(/M/g, 'A'), '2030-01-01'],
  ['an expired date', certificate, '2200-01-01'],
])('refuses an imported certificate with %s', (_, file, date) => {
  expect(() => importedCertificate(file, Date.parse(date))).toThrow('CERTIFICATE')
})

test.each<[string, JsonObject, string, typeof hosted, string]>([
  ['other providers are off', settings, 'ada@provider.com', providerPolicy(undefined, false, false), 'DISABLED'],
  ['no address', settings, 'ada', hosted, 'INVALID'],
  ['a host of the internal network', at('10.0.0.1'), 'ada@provider.com', hosted, 'INVALID'],
  ['a name of the internal network', at('mail.corp'), 'ada@provider.com', hosted, 'INVALID'],
  ['this computer on a hosted server', bridge, 'ada@provider.com', hosted, 'INVALID'],
  ['another port', { ...settings, smtp: { host: 'a.com', port: 25 } }, 'ada@provider.com', hosted, 'INVALID'],
  ['a denied address domain', settings, 'ada@mail.bad.com', hosted, 'DOMAIN'],
  ['a denied host', at('imap.bad.com'), 'ada@provider.com', hosted, 'DOMAIN'],
  ['a provider without passwords', at('outlook.office365.com'), 'ada@provider.com', hosted, 'UNSUPPORTED'],
  ['localhost as a private host', { ...at('localhost'), network: 'private' }, 'ada@provider.com', desktop, 'INVALID'],
  ['a public address as a private host', { ...at('8.8.8.8'), network: 'private' }, 'ada@home.com', desktop, 'INVALID'],
  ['an invalid host name', { ...at('a..b'), network: 'private' }, 'ada@home.com', desktop, 'INVALID'],
])('%s is refused', (_, input, email, policy, code) => {
  expect(() => customDefinition(input, email, policy)).toThrow(expect.objectContaining({ code }))
})

test('allows private addresses in the desktop application', () => {
  const home = { ...at('192.168.1.5'), network: 'private' }
  expect(customServer(customDefinition(home, 'ada@home.com', desktop), desktop).imap?.guard).toEqual({
    classes: ['public', 'private'],
  })
})
