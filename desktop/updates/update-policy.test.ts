import { expect, test } from 'vitest'
import { describeUpdateError, updatePolicy } from './update-policy.ts'

const installed = { packaged: true, hidden: false, env: {}, platform: 'linux', packageType: 'deb' }
const unreached = 'Tavro could not reach the update server. Check your connection and try again.'
const unproven = 'The update could not be verified, so it was not installed.'
const missing = 'No update is published for this system yet.'

test.each([
  ['run from its sources', { packaged: false }, 'Updates are available in installed copies of Tavro.'],
  ['of a store', { windowsStore: true }, 'The Microsoft Store keeps this copy of Tavro up to date.'],
  ['told not to', { env: { TAVRO_DISABLE_UPDATES: '1' } }, 'Updates are turned off for this copy of Tavro.'],
  ['of another kind', { packageType: 'rpm' }, 'Updates are available in the AppImage and .deb versions of Tavro.'],
  ['in an AppImage', { packageType: undefined, env: { APPIMAGE: '/a' } }, ''],
  ['of Windows', { platform: 'win32', packageType: undefined }, ''],
])('a copy %s', (_, changes, reason) => {
  expect(updatePolicy({ ...installed, ...changes })).toEqual({ enabled: !reason, automatic: !reason, reason })
})

test('a copy that was started in the tray looks for updates only when it is asked to', () => {
  expect(updatePolicy({ ...installed, hidden: true })).toMatchObject({ enabled: true, automatic: false })
})

test.each([
  [new TypeError('fetch failed', { cause: { code: 'ECONNREFUSED' } }), unreached],
  [new Error('The signature of the release does not fit.'), unproven],
  [new Error('404 https://updates.example/latest.json'), missing],
  [new Error('4040 things'), 'Tavro could not check for updates. Try again later.'],
])('%s is told in words', (error, told) => {
  expect(describeUpdateError(error)).toBe(told)
})
