import { expect, test, vi } from 'vitest'
import { logConnectionError } from './log-connection-error.ts'

test('the log names what is wrong with a provider of the configuration, and nothing that people have typed', () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  const endpoint = { host: 'imap.firm.test', port: 993, security: 'tls' } as const
  logConnectionError(endpoint, { code: 'ECONNREFUSED' })
  logConnectionError(endpoint, { tlsFailed: true })
  logConnectionError(endpoint, { authenticationFailed: true })
  logConnectionError({ ...endpoint, guard: { allowPrivate: false } }, { code: 'ENOTFOUND' })
  expect(told.mock.calls.flat()).toEqual([
    'The mail server at imap.firm.test:993 refuses connections.',
    'The mail server at imap.firm.test:993 does not encrypt its connections by STARTTLS.',
  ])
  told.mockRestore()
})
