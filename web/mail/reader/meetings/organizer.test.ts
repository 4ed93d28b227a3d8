/*
 * Checks the special treatment of iCloud invitations, whose organizer is a relay address: the
 * label falls back to the participant's name, and Apple's shared sender is accepted only together
 * with such a relay address.
 */
import { expect, test } from 'vitest'
import { isSentByOrganizer, organizerLabel } from './organizer.ts'

const ORGANIZER = 'mailto:2_geytsmbyge@imip.me.com'

test('invitations from iCloud show the name of the organizer, without a warning', () => {
  const participants = [{ name: 'Marc', address: ORGANIZER, status: 'accepted' }]
  expect(organizerLabel({ organizer: ORGANIZER, participants })).toBe('Marc')
  expect(isSentByOrganizer('noreply@email.apple.com', ORGANIZER)).toBe(true)
  expect(isSentByOrganizer('noreply@email.apple.com', 'mailto:marc@fernhill.example')).toBe(false)
  expect(isSentByOrganizer('cy@shop.example', ORGANIZER)).toBe(false)
})
