/*
 * Checks that signing in without settings clears a domain's entry only for the address that saved
 * it.
 */
import { expect, test } from 'vitest'
import { findSavedProvider, saveProviderSettings } from './provider-settings.ts'

test('forgets the settings of a mailbox that has moved to a server in the list', () => {
  const settings = { imap: { host: 'imap.firm.com', port: 993 }, smtp: { host: 'smtp.firm.com', port: 465 } }
  saveProviderSettings('ada@firm.com', settings)
  // The entry holds ada's address, so this call leaves it alone.
  saveProviderSettings('ben@firm.com', undefined)
  expect(findSavedProvider('firm.com')).toEqual(settings)
  saveProviderSettings('ada@firm.com', undefined)
  expect(findSavedProvider('firm.com')).toBeUndefined()
})
