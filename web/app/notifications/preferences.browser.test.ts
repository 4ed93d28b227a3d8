import { expect, test } from 'vitest'
import { notificationPrefsKey, pushScope, readNotificationPrefs, writeNotificationPrefs } from './preferences.ts'

const unchosen = { enabled: false, accounts: [], previews: false, whileActive: false, sound: true }

test.each([
  ['nothing', null, unchosen],
  ['a record without accounts', '{"enabled":true,"previews":true}', unchosen],
  ['a sound that nobody switched off', '{"accounts":[],"sound":false}', unchosen],
  [
    'a sound that was switched off',
    '{"accounts":[],"sound":false,"soundSet":true}',
    { ...unchosen, sound: false, soundSet: true },
  ],
  [
    'bad values among good ones',
    JSON.stringify({
      enabled: true,
      accounts: ['a', 7, 'x'.repeat(1025)],
      calendars: ['c'],
      previews: 'yes',
      closed: 1,
    }),
    { ...unchosen, enabled: true, accounts: ['a'], calendars: ['c'] },
  ],
])('%s is read as what it says', (_, stored, prefs) => {
  localStorage.clear()
  if (stored) localStorage.setItem(notificationPrefsKey('s'), stored)
  expect(readNotificationPrefs('s')).toEqual(prefs)
})

test('what is written is read again', () => {
  const prefs = { ...unchosen, enabled: true, accounts: ['a'], closed: true as const }
  expect(writeNotificationPrefs('s', prefs)).toBe(true)
  expect(readNotificationPrefs('s')).toEqual(prefs)
})

test('a mailbox has the name under which the server pushes to it', async () => {
  // printf '["mail","mira@tavro.test"]' | sha256sum
  expect(await pushScope('mail', 'mira@tavro.test')).toBe(
    'c274862533f12ef51d80356f3791792b01e20091f68a03faf03f212a85fa645a',
  )
})
