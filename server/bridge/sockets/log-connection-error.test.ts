/*
 * Replaces console.error with a silent spy and compares what arrives there, in order, with the
 * expected lines.
 */
import { expect, test, vi } from 'vitest'
import { logConnectionError } from './log-connection-error.ts'

test('logs errors at configured providers, but none at hosts that users have entered', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const endpoint = { host: 'imap.firm.test', port: 993, security: 'tls' } as const
  logConnectionError(endpoint, { code: 'ECONNREFUSED' })
  // There is no code here, so tlsFailed alone has to produce the STARTTLS line.
  logConnectionError(endpoint, { tlsFailed: true })
  logConnectionError(endpoint, { authenticationFailed: true })
  logConnectionError(endpoint, { code: 'EPROTOCOL', response: '421 4.7.0 Too many connections', responseCode: 421 })
  logConnectionError({ ...endpoint, guard: { allowPrivate: false } }, { code: 'ENOTFOUND' })
  // Five calls leave three lines: a failed login has no code to describe, and the guarded endpoint
  // is skipped despite its code.
  expect(log.mock.calls.flat()).toEqual([
    'The mail server at imap.firm.test:993 refuses connections.',
    'The mail server at imap.firm.test:993 does not support STARTTLS.',
    'The mail server at imap.firm.test:993 rejects connections: 421 4.7.0 Too many connections.',
  ])
  log.mockRestore()
})
