import { expect, test } from 'vitest'
import type { OfficeLaunch } from '../../../shared/files/office.ts'
import { checkedLaunch } from './office-launch.ts'

const launch: OfficeLaunch = {
  name: 'Letter.odt',
  action: 'edit',
  url: 'https://office.test/open?WOPISrc=x',
  accessToken: 'aB-_'.repeat(11).slice(1),
  accessTokenExpires: Date.now() + 60_000,
}

test('a launch leads to the editor', () => {
  expect(checkedLaunch(launch, 'edit', ['https://other.test', 'https://office.test'])).toBe(launch)
})

test.each<[string, Partial<OfficeLaunch>]>([
  ['to plain http', { url: 'http://office.test/open' }],
  ['to somebody else', { url: 'https://office.test.evil.test/open' }],
  ['to another port', { url: 'https://office.test:8443/open' }],
  ['with a user', { url: 'https://me@office.test/open' }],
  ['to a script', { url: 'javascript:alert(1)' }],
  ['to nothing', { url: '/open' }],
  ['for another action', { action: 'view' }],
  ['with a short token', { accessToken: 'a'.repeat(42) }],
  ['with a long token', { accessToken: 'a'.repeat(44) }],
  ['with other letters', { accessToken: `${'a'.repeat(42)}+` }],
  ['that is over', { accessTokenExpires: Date.now() - 1 }],
  ['that ends between two moments', { accessTokenExpires: Date.now() + 60_000.5 }],
])('a launch %s is refused', (_, changes) => {
  expect(() => checkedLaunch({ ...launch, ...changes }, 'edit', ['https://office.test'])).toThrow('invalid launch')
})
