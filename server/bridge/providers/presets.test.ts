import { expect, test } from 'vitest'
import { bridgedServer } from './bridged-server.ts'
import { GUIDES, PRESETS, presetByDomain, presetServer, providerGuide, unsupportedByHost } from './presets.ts'

test('every preset is a valid entry with a known guide', () => {
  for (const preset of PRESETS) {
    const server = bridgedServer(presetServer(preset), false)
    expect(GUIDES).toContain(providerGuide(server))
  }
})

test('finds providers by complete domains and by their hosts', () => {
  expect(presetByDomain('GMail.com')?.id).toBe('gmail')
  expect(presetByDomain('mail.gmail.com')).toBeUndefined()
  expect(unsupportedByHost('smtp.Office365.com')?.id).toBe('microsoft')
  expect(unsupportedByHost('notoutlook.com')).toBeUndefined()
})

test.each<[{ provider?: string; host: string }, string]>([
  [{ provider: 'outlook', host: 'imap.gmail.com' }, 'outlook'],
  [{ provider: 'unknown', host: 'smtp.gmail.com' }, 'gmail'],
  [{ host: 'imap.zoho.eu' }, 'zoho'],
  [{ host: 'eu.outlook.com' }, 'outlook'],
  [{ host: 'imap.mail.test' }, 'other'],
])('the guide for %j is %s', ({ provider, host }, guide) => {
  expect(providerGuide({ provider, imap: { host, port: 993, security: 'tls' } })).toBe(guide)
})
