/*
 * Checks that a launch is accepted only for a configured https origin, the requested action, and a
 * well-formed token that hasn't expired. The cases start from one valid launch and each change a
 * single field, so a rejection can be traced to that field.
 */
import { expect, test } from 'vitest'
import type { OfficeLaunch } from '../../../shared/files/office.ts'
import { checkLaunch } from './office-launch.ts'

const launch: OfficeLaunch = {
  name: 'Letter.odt',
  action: 'edit',
  url: 'https://office.test/open?WOPISrc=x',
  accessToken: 'aB-_'.repeat(11).slice(1),
  accessTokenExpires: Date.now() + 60_000,
}

test('accepts a launch of the editor', () => {
  // The match is the second origin, so the whole list must be searched. `toBe` expects the same
  // object, not a copy.
  expect(checkLaunch(launch, 'edit', ['https://other.test', 'https://office.test'])).toBe(launch)
})

test.each<[string, Partial<OfficeLaunch>]>([
  ['to plain http', { url: 'http://office.test/open' }],
  ['to another host', { url: 'https://office.test.evil.test/open' }],
  ['to another port', { url: 'https://office.test:8443/open' }],
  ['with a username in the URL', { url: 'https://me@office.test/open' }],
  ['to a script', { url: 'javascript:alert(1)' }],
  ['to a relative URL', { url: '/open' }],
  ['for another action', { action: 'view' }],
  ['with a short token', { accessToken: 'a'.repeat(42) }],
  ['with a long token', { accessToken: 'a'.repeat(44) }],
  ['with an invalid character in the token', { accessToken: `${'a'.repeat(42)}+` }],
  ['that has expired', { accessTokenExpires: Date.now() - 1 }],
  ['with a fraction in the expiry time', { accessTokenExpires: Date.now() + 60_000.5 }],
])('rejects a launch %s', (_, changes) => {
  expect(() => checkLaunch({ ...launch, ...changes }, 'edit', ['https://office.test'])).toThrow('invalid launch')
})
