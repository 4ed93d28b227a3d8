/*
 * Checks which copies of the application update themselves and which message a failed update leads
 * to. Tables of cases run through a shared test body, and the expected texts are written out here,
 * so a change of wording has to be made in both places.
 */
import { expect, test } from 'vitest'
import { describeUpdateError, updatePolicy } from './update-policy.ts'

/**
 * A copy that updates itself. Rows replace single fields of it, and a row with `env` replaces that
 * whole object.
 */
const installed = { packaged: true, hidden: false, env: {}, platform: 'linux', packageType: 'deb' }
const connectionError = 'Tavro could not reach the update server. Check your connection and try again.'
const verificationError = 'The update could not be verified, so it was not installed.'
const notFound = 'No update is published for this system yet.'

test.each([
  ['that runs from its sources', { packaged: false }, 'Updates are available in installed copies of Tavro.'],
  ['from the Microsoft Store', { windowsStore: true }, 'The Microsoft Store keeps this copy of Tavro up to date.'],
  [
    'with updates turned off',
    { env: { TAVRO_DISABLE_UPDATES: '1' } },
    'Updates are turned off for this copy of Tavro.',
  ],
  [
    'in another kind of package',
    { packageType: 'rpm' },
    'Updates are available in the AppImage and .deb versions of Tavro.',
  ],
  ['in an AppImage', { packageType: undefined, env: { APPIMAGE: '/a' } }, ''],
  ['for Windows', { platform: 'win32', packageType: undefined }, ''],
])('decides whether a copy %s updates itself', (_, changes, reason) => {
  // An empty reason stands for enabled. `automatic` equals `enabled` here only because no row sets
  // `hidden`.
  expect(updatePolicy({ ...installed, ...changes })).toEqual({ enabled: !reason, automatic: !reason, reason })
})

test('checks for updates only on request when it was started in the tray', () => {
  expect(updatePolicy({ ...installed, hidden: true })).toMatchObject({ enabled: true, automatic: false })
})

// The first error has its code only in `cause`. "4040" contains 404, but not as a whole word, so
// it gets the general message.
test.each([
  [new TypeError('fetch failed', { cause: { code: 'ECONNREFUSED' } }), connectionError],
  [new Error('The signature of the release is invalid.'), verificationError],
  [new Error('404 https://updates.example/latest.json'), notFound],
  [new Error('4040 things'), 'Tavro could not check for updates. Try again later.'],
])('explains "%s"', (error, message) => {
  expect(describeUpdateError(error)).toBe(message)
})
