/*
 * Runs the response panel in a browser against a fake source whose state the test changes between
 * steps. It follows one invitation through a response, a reset from outside and a rejected
 * response.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { EventScope, EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { InvitationResponsePanel } from './InvitationResponsePanel.tsx'

const guest = (participantId: string) => ({ participantId, name: '', address: `mailto:${participantId}@tavro.test` })

test('keeps the selected identity when the server changes the order, and shows the confirmation until the response changes', async () => {
  // Plays the part of the server state. The fake reads it on each call, so a change becomes
  // visible only after the panel loads again.
  const statuses = { ann: 'needs-action', office: 'needs-action' }
  let order = ['ann', 'office'] as (keyof typeof statuses)[]
  const source = {
    invitation: async (_account: string, _event: unknown, scope: EventScope) => ({
      available: true,
      canRespond: true,
      reason: '',
      scope,
      participants: order.map((id) => ({ ...guest(id), status: statuses[id] })),
    }),
    respond: vi.fn(async () => {
      statuses.ann = 'accepted'
      order = ['office', 'ann']
      return { id: 'e', notification: 'requested' }
    }),
  } as unknown as CalendarSource
  // With a recurrence id on a repeating event, the panel starts with the scope "occurrence" and
  // shows the scope selection.
  const event = { id: 'e', uid: 'u', recurrenceId: '2032-05-11T10:00:00', recurring: true } as EventSummary
  const panel = (version: number) => (
    <InvitationResponsePanel source={source} account="a" event={event} version={version} onBusy={() => {}} />
  )
  const screen = await render(panel(0))
  const identity = screen.getByLabelText('Invitation response identity')
  const accept = screen.getByRole('button', { name: 'Accept' })
  await accept.click()
  await expect.element(screen.getByText('Accepted. Your calendar server')).toBeVisible()
  await expect.element(accept).toHaveAttribute('aria-pressed', 'true')
  // Ann is second in the list by now, so falling back to the first participant would show
  // "office".
  await expect.element(identity).toHaveValue('ann')

  // Simulates a reset by the organizer. The new version triggers the reload, and "accepted" no
  // longer matches the status.
  statuses.ann = 'needs-action'
  await screen.rerender(panel(1))
  await expect.element(screen.getByText('Accepted. Your calendar server')).not.toBeInTheDocument()

  vi.mocked(source.respond).mockRejectedValueOnce(new Error('This invitation changed elsewhere.'))
  await accept.click()
  await expect.element(screen.getByRole('alert')).toHaveTextContent('This invitation changed elsewhere.')
  await expect.element(accept).toBeDisabled()
  // Changing the scope loads the invitation again, which clears the error.
  await screen.getByLabelText('Invitation response scope').selectOptions('series')
  await expect.element(accept).toBeEnabled()
})
