/*
 * Runs against the browser's real localStorage to pin how stored notification settings are
 * validated on reading, that written ones come back equal, and that the mailbox id keeps its exact
 * hash.
 */
import { expect, test } from 'vitest'
import { notificationPrefsKey, pushScope, readNotificationPrefs, writeNotificationPrefs } from './preferences.ts'

const defaults = { enabled: false, accounts: [], previews: false, whileActive: false, sound: true }

// Without an accounts array the whole record is discarded, so the second case loses its enabled
// and previews values too. In the last case only bad values fall back: 7 is no string, 1025
// characters exceed the limit of 1024, and 'yes' and 1 are not exactly true.
test.each([
  ['missing preferences', null, defaults],
  ['a record without accounts', '{"enabled":true,"previews":true}', defaults],
  ['a sound setting that the user has not changed', '{"accounts":[],"sound":false}', defaults],
  [
    'a sound that the user has turned off',
    '{"accounts":[],"sound":false,"soundSet":true}',
    { ...defaults, sound: false, soundSet: true },
  ],
  [
    'a mix of valid and invalid values',
    JSON.stringify({
      enabled: true,
      accounts: ['a', 7, 'x'.repeat(1025)],
      calendars: ['c'],
      previews: 'yes',
      closed: 1,
    }),
    { ...defaults, enabled: true, accounts: ['a'], calendars: ['c'] },
  ],
])('reads %s', (_, stored, prefs) => {
  // Entries outlast a single case, and the null case writes nothing that would replace them.
  localStorage.clear()
  if (stored) localStorage.setItem(notificationPrefsKey('s'), stored)
  expect(readNotificationPrefs('s')).toEqual(prefs)
})

test('reads the preferences that were written', () => {
  const prefs = { ...defaults, enabled: true, accounts: ['a'], closed: true as const }
  expect(writeNotificationPrefs('s', prefs)).toBe(true)
  expect(readNotificationPrefs('s')).toEqual(prefs)
})

test('computes the same mailbox id as the server', async () => {
  // printf '["mail","mira@tavro.test"]' | sha256sum
  expect(await pushScope('mail', 'mira@tavro.test')).toBe(
    'c274862533f12ef51d80356f3791792b01e20091f68a03faf03f212a85fa645a',
  )
})
