/*
 * Checks that the duration becomes a polite live region only after a key has changed the slot.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { Calendar } from '../calendar-store.ts'
import { CalendarContext } from '../use-calendar.ts'
import { SlotPicker } from './SlotPicker.tsx'

test('screen readers announce the time that is chosen with the keyboard', async () => {
  // An empty calendar is enough, because only creating an event calls it.
  const page = await render(
    <CalendarContext value={{} as Calendar}>
      <SlotPicker day="2033-05-04" />
    </CalendarContext>,
  )
  const highlight = page.getByText('60 min')
  await expect.element(highlight).not.toHaveAttribute('aria-live')
  // Tab focuses the button, then Shift+Down adds 30 minutes to the initial 60.
  await userEvent.keyboard('{Tab}{Shift>}{ArrowDown}{/Shift}')
  await expect.element(page.getByText('90 min')).toHaveAttribute('aria-live', 'polite')
})
