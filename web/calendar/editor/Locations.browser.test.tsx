/*
 * Renders two rooms and checks which hint about the visibility of locations appears, if any.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { Locations } from './Locations.tsx'

// The last column is the expected hint, and undefined means that there must be none.
test.each([
  ['two rooms with Stalwart', true, '', undefined],
  ['details with Stalwart', true, 'Third floor', /not their details/],
  ['two rooms with other servers', false, '', /the name of the first location/],
])('says what guests see of %s', async (_, sharesAllNames, description, hint) => {
  const locations = ['Room A', 'Room B'].map((name) => ({ id: name, name, description }))
  const page = await render(<Locations locations={locations} sharesAllNames={sharesAllNames} onChange={() => {}} />)
  await expect.element(page.getByLabelText('Event location 2')).toHaveValue('Room B')
  // Both possible hints begin with these words, so a single locator finds either of them and can
  // also show that neither is present.
  const hints = page.getByText('Guests and phones only see')
  if (hint) await expect.element(hints).toHaveTextContent(hint)
  else expect(hints.query()).toBeNull()
})
