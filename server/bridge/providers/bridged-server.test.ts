import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { bridgedServer } from './bridged-server.ts'

const provider = { id: 'mail', password: true, imap: { host: 'imap.mail.test', port: 143 } }

test('derives the security from the port, and allows plaintext only on this computer in development', () => {
  expect(bridgedServer(provider, false).imap?.security).toBe('starttls')
  const plain = { ...provider, imap: { host: '::1', port: 1143, security: 'none' }, allowLoopbackHttp: true }
  expect(bridgedServer(plain, true).imap?.security).toBe('none')
  expect(() => bridgedServer(plain, false)).toThrow('Mail providers require TLS')
})

test.each<[JsonObject, string]>([
  [{ oauth: {} }, 'An IMAP provider cannot set oauth'],
  [{ password: false }, 'An IMAP provider signs in with an app password'],
  [{ imap: { host: 'under_score.test', port: 993 } }, 'needs a valid imap host and port'],
  [{ imap: { host: 'imap.mail.test', port: 1993 } }, 'State imap security'],
  [{ imap: { host: 'imap.mail.test', port: 993, savesSent: true } }, 'imap: unknown setting "savesSent"'],
  [{ imap: { hots: 'imap.mail.test', port: 993 } }, 'imap: unknown setting "hots"'],
  [{ imap: { host: 'imap.mail.test', port: 993, security: 'none' } }, 'Mail providers require TLS'],
  [{ imap: { host: 'a.test', port: 993, tls: { serverName: 'b.test' } } }, 'tls.serverName requires tls.caFile'],
  [{ smtp: { host: 'smtp.mail.test', port: 465, savesSent: 'yes' } }, 'smtp.savesSent must be true or false'],
  [{ sending: true }, 'Sending through an IMAP provider needs an smtp entry'],
])('%j is refused', (changes, message) => {
  expect(() => bridgedServer({ ...provider, ...changes }, true)).toThrow(message)
})
