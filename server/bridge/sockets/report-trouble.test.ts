/*
 * Reports four failures to a silenced console.error and compares the collected arguments with the
 * expected lines.
 */
import { expect, test, vi } from 'vitest'
import { reportTrouble } from './report-trouble.ts'

test('the log names what is wrong with a provider of the configuration, and nothing that people have typed', () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  const endpoint = { host: 'imap.firm.test', port: 993, security: 'tls' } as const
  reportTrouble(endpoint, { code: 'ECONNREFUSED' })
  reportTrouble(endpoint, { tlsFailed: true })
  reportTrouble(endpoint, { authenticationFailed: true })
  reportTrouble({ ...endpoint, guard: { allowPrivate: false } }, { code: 'ENOTFOUND' })
  // Only two of four calls appear: a failed login carries neither a code nor tlsFailed, and a
  // guard marks the last host as entered by a user.
  expect(told.mock.calls.flat()).toEqual([
    'The mail server at imap.firm.test:993 refuses connections.',
    'The mail server at imap.firm.test:993 does not encrypt its connections by STARTTLS.',
  ])
  told.mockRestore()
})
