/*
 * Renders the dialog for scheduled mail in a browser and works it through its buttons, with
 * accounts made of mocks. The helper open gives the first account the items of the test and the
 * second an empty list, and returns the mocks along with the screen. Tests queue an answer before
 * the click that uses it, or hold it back to look at the state in between. The last test starts
 * from the sidebar entry instead of the dialog.
 */
import '../../styles/index.css'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { ScheduledItem, ScheduledPage } from '../../../shared/mail/drafts.ts'
import type { WritingOptions } from '../../../shared/mail/mail.ts'
import type { LiveSource } from '../../api/source.ts'
import { recoverFocus } from '../../ui/page/recover-focus.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { ScheduledEntry } from '../sidebar/ScheduledEntry.tsx'
import { withMail } from '../test-mail.ts'
import { ScheduledDialog } from './ScheduledDialog.tsx'

recoverFocus()

/**
 * The default is a pending message far in the future that can be edited. Its second recipient has
 * no name, so the address must appear in its place.
 */
const item = (id: string, parts: Partial<ScheduledItem> = {}): ScheduledItem => ({
  id,
  emailId: `email-${id}`,
  sendAt: '2099-01-02T10:00:00Z',
  status: 'pending',
  subject: `Subject ${id}`,
  to: [{ name: 'Mara', email: 'mara@tavro.test' }, { email: 'jon@tavro.test' }],
  draftId: `draft-${id}`,
  editable: true,
  ...parts,
})

/**
 * A nextPosition other than null means that the list goes on, which the tests need for "Load
 * more".
 */
async function open(items: ScheduledItem[], nextPosition: number | null = null) {
  const source = {
    draftScope: 'one',
    accountName: 'Work',
    username: 'mira@tavro.test',
    scheduled: vi.fn(async (): Promise<ScheduledPage> => ({ items, queryState: 's', nextPosition })),
    cancelScheduled: vi.fn(),
  }
  const other = {
    ...source,
    draftScope: 'two',
    accountName: 'Home',
    scheduled: vi.fn(async () => ({ items: [], nextPosition: null })),
  }
  const sources = [source, other] as unknown as LiveSource[]
  const workspace = testWorkspace({ unified: { sources } as LiveSource['unified'] })
  const editDraft = vi.fn(async () => {})
  // The dialog reaches editDraft as a workspace command, so the mock has to be set before
  // rendering.
  workspace.commands.set({ editDraft })
  const reload = vi.spyOn(workspace.account, 'reload')
  const onClose = vi.fn()
  const screen = await render(withMail({}, <ScheduledDialog onClose={onClose} />, workspace))
  // Finds a row by its accessible name, which is the subject.
  const row = (name: string) => screen.getByRole('listitem', { name })
  return { ...screen, source, editDraft, reload, onClose, row }
}

test('each message shows its status and the available actions', async () => {
  // Message a is past its time but still pending, b lacks a time, recipients and a draft, and c
  // has already left. The patterns for b and c end with $, so no button text may follow the
  // explanation.
  const { row, getByRole, getByText } = await open([
    item('a', { sendAt: '2001-01-01T00:00:00Z' }),
    item('b', { sendAt: '', draftId: undefined, to: [] }),
    item('c', { status: 'final' }),
  ])
  await expect
    .element(row('Subject a'))
    .toHaveTextContent(/Mara, jon@tavro\.test.*Awaiting server delivery.*Cancel delivery/)
  // Several rows can have a button with the same label, so its description has to say which
  // message it belongs to.
  await expect.element(row('Subject a').getByRole('button')).toHaveAccessibleDescription('Subject a')
  await expect
    .element(row('Subject b'))
    .toHaveTextContent(
      /No recipients available.*Delivery time unavailable Scheduled.*Use the client that scheduled it\.$/,
    )
  await expect.element(row('Subject c')).toHaveTextContent(/Released by server.*can no longer be canceled\.$/)
  await getByRole('combobox', { name: 'Scheduled account' }).selectOptions('Home (mira@tavro.test)')
  await expect.element(getByText('No pending deliveries for this account.')).toBeVisible()
})

test('a canceled message can be edited once it is a draft again', async () => {
  // The second message and the next position are there for the buttons that must be locked later
  // on.
  const { row, source, editDraft, reload, onClose, getByRole, getByText } = await open([item('a'), item('b')], 2)
  // cancelScheduled has no default answer, so one is queued before each click that calls it.
  source.cancelScheduled.mockRejectedValueOnce(new Error('No confirmation.'))
  const button = row('Subject a').getByRole('button')
  await button.click()
  await expect.element(getByText('No confirmation.')).toBeVisible()

  // Here the call succeeds but the draft is not back, so the same button then offers to restore
  // it.
  source.cancelScheduled.mockResolvedValueOnce({ restoredDraft: false, warning: 'Try to restore it.' })
  await button.click()
  await expect.element(getByText('Try to restore it.')).toBeVisible()
  await expect.element(button).toHaveTextContent('Restore draft')

  // Keeps the resolve function, so the request stays open until the test calls respond.
  let respond = (_: object) => {}
  source.cancelScheduled.mockReturnValueOnce(new Promise((resolve) => (respond = resolve)))
  await button.click()
  await expect.element(button).toHaveTextContent('Checking...')
  // "Cancel delivery" is the button of message b: one running request locks the other row and the
  // dialog too.
  for (const name of ['Cancel delivery', 'Load more', 'Refresh', 'Close scheduled mail'])
    await expect.element(getByRole('button', { name })).toBeDisabled()
  respond({ restoredDraft: true })
  await expect.element(button).toHaveTextContent('Edit / reschedule')
  const { id, emailId, draftId, sendAt } = item('a')
  expect(source.cancelScheduled).toHaveBeenLastCalledWith({ id, emailId, draftId, sendAt })
  // Of the three calls the first was rejected. The one with the warning and the one that restored
  // the draft each reload the mail.
  expect(reload).toHaveBeenCalledTimes(2)

  editDraft.mockRejectedValueOnce(new Error('Writing is unavailable for this mailbox.'))
  await button.click()
  await expect.element(getByText('Writing is unavailable for this mailbox.')).toBeVisible()
  // The dialog closes only once the draft has opened, so a failure stays readable and the button
  // can be tried again.
  expect(onClose).not.toHaveBeenCalled()
  await button.click()
  // The draft is opened by the id of the email, not by that of the delivery, and in the account it
  // came from.
  expect(editDraft).toHaveBeenLastCalledWith('email-a', { source })
  expect(onClose).toHaveBeenCalledOnce()
})

test('a list that has changed on the server stays visible', async () => {
  const { row, source, getByRole, getByText } = await open([item('a')], 1)
  // Waits for the first load. Otherwise that load would use up the rejection queued next, and not
  // "Load more".
  await expect.element(row('Subject a')).toBeVisible()
  source.scheduled.mockRejectedValueOnce(new Error('The list has changed. Refresh it.'))
  await getByRole('button', { name: 'Load more' }).click()
  await expect.element(getByText('The list has changed. Refresh it.')).toBeVisible()
  source.scheduled.mockResolvedValueOnce({ items: [item('b')], queryState: 's', nextPosition: null })
  await getByRole('button', { name: 'Load more' }).click()
  await expect.element(row('Subject b')).toBeVisible()
  // The second try asks for the same position and query state as the failed one, so no message is
  // skipped.
  expect(source.scheduled).toHaveBeenLastCalledWith({ status: 'pending', position: 1, queryState: 's' }, undefined)
  await expect.element(row('Subject a')).toBeVisible()
})

test('"Refresh" has the focus again after the list has loaded', async () => {
  const { source, getByRole, row } = await open([item('a')])
  const refresh = getByRole('button', { name: 'Refresh' })
  // The first load must be over before the next answer is queued, or it would take that answer
  // itself.
  await expect.element(refresh).toBeEnabled()
  let respond = (_: ScheduledPage) => {}
  source.scheduled.mockReturnValueOnce(new Promise((resolve) => (respond = resolve)))
  await refresh.click()
  await expect.element(refresh).toBeDisabled()
  // The browser removes the focus from a disabled button on the next repaint.
  await expect.poll(() => document.activeElement).toBe(document.body)
  // The answer comes only after the focus has been lost. Otherwise the last check would pass
  // without the focus ever being brought back.
  respond({ items: [item('b')], queryState: 's', nextPosition: null })
  await expect.element(row('Subject b')).toBeVisible()
  await expect.element(refresh).toHaveFocus()
})

test('replies to messages in a shared mailbox are listed there, although they leave from the own account', async () => {
  const page = async (): Promise<ScheduledPage> => ({ items: [item('a')], queryState: 's', nextPosition: null })
  // Only the members that this test needs are given, hence the cast.
  const ownAccount = { draftScope: 'own', scheduled: page, cancelScheduled: vi.fn() } as Partial<LiveSource>
  // Sending is off for the mailbox itself, yet the entry must be there and list what the own
  // account has scheduled.
  const workspace = testWorkspace({ ownAccount: ownAccount as LiveSource }, { sendingEnabled: false } as WritingOptions)
  const { getByRole } = await render(withMail({}, <ScheduledEntry />, workspace))
  await getByRole('button', { name: 'Scheduled' }).click()
  await expect.element(getByRole('listitem', { name: 'Subject a' })).toBeVisible()
})
