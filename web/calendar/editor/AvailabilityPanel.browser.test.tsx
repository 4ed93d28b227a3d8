/*
 * Renders the availability panel in a browser and checks its live region before and after a check.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { AvailabilityPanel } from './AvailabilityPanel.tsx'
import type { EventForm } from './event-form.ts'

test('screen readers announce whether a guest is free, but nothing while the address is being typed', async () => {
  // The panel calls only `availability` on the source, so the stub needs nothing else.
  const source = { availability: async () => ({ status: 'free', periods: [] }) } as unknown as CalendarSource
  const fields = {
    start: '2033-05-04T14:00:00',
    end: '2033-05-04T15:00:00',
    attendees: [{ email: 'sofia@example.com' }],
  } as EventForm
  const page = await render(<AvailabilityPanel source={source} account="own" zone="Europe/Kyiv" fields={fields} />)
  const status = page.getByRole('status')
  await expect.element(status).toHaveAttribute('aria-live', 'off')
  await page.getByText('Check availability').click()
  await expect.element(status).toHaveTextContent('Free for this time')
  // With a result, the attribute is gone and the status role's own polite announcements apply.
  await expect.element(status).not.toHaveAttribute('aria-live')
})
