/*
 * Renders due reminders in a real browser and drives them with broadcastReminder, the way the
 * app's other code would announce them. The fetch stub plays the server: it is set before each
 * test, and a test that calls serve again changes the answers from then on. Tests render first and
 * broadcast afterwards, because DueReminders subscribes in an effect once it is mounted. The
 * notices share one event and differ in scope or alertId, which decide whether a reminder replaces
 * another or is shown beside it.
 */
import { useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { broadcastReminder, type DueReminder } from '../../api/reminder-notices.ts'
import { Modal } from '../../ui/Modal.tsx'
import { ConnectionNotifier } from './connection-notifier.ts'
import { DueReminders } from './DueReminders.tsx'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/** Signs in somebody who sees Anna's calendar. */
function notifierOf(scope: string): ConnectionNotifier {
  // The scope doubles as the primary calendar, so only 'anna' matches the accountId of the notice
  // and counts as its owner. 'ben' and 'cy' merely see her calendar.
  const calendars = { calendarAccounts: [{ id: 'anna' }], primaryCalendarAccountId: scope }
  const session = { username: `${scope}@tavro.test`, accounts: [], contactAccounts: [], ...calendars }
  const notifier = new ConnectionNotifier(session as unknown as PublicSession, () => {})
  // DueReminders looks up the notifier by state.scope and drops a reminder for which it finds
  // none.
  notifier.set({ scope })
  return notifier
}

function taskWith(title: string): DueReminder['about'] {
  const item = { title, start: '2032-05-04T10:00:00', due: '', timeZone: null }
  return { kind: 'task', item } as unknown as DueReminder['about']
}

const about = taskWith('Flight')
const notice = {
  kind: 'calendar' as const,
  accountId: 'anna',
  id: 'e',
  uid: 'flight',
  recurrenceId: null,
  alertId: '1',
}

/** Responds with the current version of the task. */
function serve(task: DueReminder['about']): void {
  const options = { active: true, canChange: true }
  // Requests are told apart by their URL alone: those containing 'alert-detail' get the task,
  // others get the options.
  vi.stubGlobal('fetch', async (url: string) => Response.json(url.includes('alert-detail') ? task : options))
}

beforeEach(() => serve(about))

// First, because the cards are loaded only once.
test('shows when an event starts in browsers without Temporal, such as Safari', async () => {
  // Has to happen before rendering, because the lazy component calls loadTemporal() while it loads
  // the cards.
  Reflect.deleteProperty(globalThis, 'Temporal')
  const event = { ...about, kind: 'event' } as DueReminder['about']
  serve(event)
  const page = await render(<DueReminders signedIn={[notifierOf('anna')]} />)
  broadcastReminder({ due: { notice: { ...notice, scope: 'anna' }, about: event } })
  await expect.element(page.getByText('2032')).toBeVisible()
})

test.each([
  ['the owner of a shared calendar is signed in as well', ['anna', 'ben']],
  ['two people who share a calendar are signed in', ['cy', 'ben']],
])('shows a reminder once, and whose it is, if %s', async (_, scopes) => {
  // The sign-in order is the reverse of the broadcast order, so neither order alone explains the
  // result. In the first case the list becomes ben, anna, and Anna's card wins as the owner's. In
  // the second nobody is the owner, so the stable sort keeps ben, the latest, in front.
  const page = await render(<DueReminders signedIn={scopes.toReversed().map(notifierOf)} />)
  for (const scope of scopes) broadcastReminder({ due: { notice: { ...notice, scope }, about } })
  const cards = page.getByRole('article')
  await expect.element(cards).toBeVisible()
  expect(cards.elements()).toHaveLength(1)
  // The address appears because two connections are signed in. With a single one, isNamed is
  // false.
  await expect.element(page.getByText('@tavro.test')).toBeVisible()
  await page.getByRole('button', { name: 'Close reminder: Flight' }).click()
  // Both stored reminders have to go. If only the visible one were removed, the other person's
  // would take its place.
  await expect.element(cards).not.toBeInTheDocument()
})

test('shows only the latest of several reminders of an event', async () => {
  const page = await render(<DueReminders signedIn={[notifierOf('anna')]} />)
  // Set before the broadcasts, so that a request for details made by a card gets the later title.
  serve(taskWith('In 15 minutes'))
  // The alert ids differ, but they are blanked when a new reminder is compared with earlier ones
  // of the same scope. The second therefore replaces the first.
  for (const title of ['In an hour', 'In 15 minutes'])
    broadcastReminder({ due: { notice: { ...notice, scope: 'anna', alertId: title }, about: taskWith(title) } })
  await expect.element(page.getByText('In 15 minutes')).toBeVisible()
  expect(page.getByRole('article').elements()).toHaveLength(1)
})

test('updates a reminder when its task has changed on another device, and closes it when it no longer exists', async () => {
  // Only setTimeout is faked, so the minute can be skipped below while Date and other timers stay
  // real.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const page = await render(<DueReminders signedIn={[notifierOf('anna')]} />)
  broadcastReminder({ due: { notice: { ...notice, scope: 'anna' }, about } })
  await expect.element(page.getByText('Flight')).toBeVisible()
  serve(taskWith('Train'))
  vi.advanceTimersByTime(60_000)
  await expect.element(page.getByText('Train')).toBeVisible()
  // A response without an item stands for a task that no longer exists.
  serve({ item: null } as unknown as DueReminder['about'])
  vi.advanceTimersByTime(60_000)
  await expect.element(page.getByRole('article')).not.toBeInTheDocument()
})

/** A page with a dialog that closes when the user has chosen something there. */
function PageWithDialog({ signedIn }: { signedIn: ConnectionNotifier[] }) {
  const [isOpen, setOpen] = useState(true)
  // DueReminders is a sibling of the dialog, so its state survives when the dialog is unmounted.
  return (
    <>
      {isOpen && (
        <Modal labelledBy="" className="">
          <button type="button" onClick={() => setOpen(false)}>
            Switch account
          </button>
        </Modal>
      )}
      <DueReminders signedIn={signedIn} />
    </>
  )
}

test('keeps a reminder when the dialog below it closes, and has screen readers read it only once', async () => {
  const page = await render(<PageWithDialog signedIn={[notifierOf('anna')]} />)
  // Orca only announces texts that become readable when their element already exists.
  const becomesReadable = new Promise((resolve) => {
    // Has to observe before the broadcast, or the change could be missed.
    new MutationObserver(resolve).observe(document.body, { subtree: true, attributeFilter: ['aria-hidden'] })
  })
  broadcastReminder({ due: { notice: { ...notice, scope: 'anna' }, about } })
  await becomesReadable
  const announcedText = () => document.querySelector('[aria-live="assertive"]')?.textContent
  expect(announcedText()).toContain(about.item.title)
  await page.getByRole('button', { name: 'Switch account' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(page.getByRole('article')).toBeVisible()
  // Undefined means that the live region itself is gone. An empty one would give an empty string.
  expect(announcedText()).toBeUndefined()
})

test('returns the focus to the text that somebody is writing', async () => {
  const page = await render(
    <>
      <Modal labelledBy="" className="">
        <textarea />
        <button type="button">Send</button>
      </Modal>
      <DueReminders signedIn={[notifierOf('anna')]} />
    </>,
  )
  const text = page.getByRole('textbox')
  for (const name of ['Close reminder: Flight', 'Dismiss reminder']) {
    // Gives the text field the focus before the reminder appears, so there is something to return
    // to. Both ways of closing run on the same page, one after the other.
    await text.click()
    broadcastReminder({ due: { notice: { ...notice, scope: 'anna' }, about } })
    await page.getByRole('button', { name }).click()
    await expect.element(page.getByRole('article')).not.toBeInTheDocument()
    await expect.element(text).toHaveFocus()
  }
})
