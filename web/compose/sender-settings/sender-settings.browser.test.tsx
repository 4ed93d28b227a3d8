/*
 * Runs the sender dialogs in a real browser against a mail account that exists only in memory.
 * Each test calls `open`, which starts with the same two senders, renders a dialog and returns the
 * mail mocks with the queries. Saving or creating changes the senders in that account, so the
 * options that are read afterwards contain the result. The tests can therefore check both the
 * request that was sent and what the dialog shows next.
 */
import '../../styles/index.css'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { IdentityCreateAction, IdentitySaveAction } from '../../../shared/mail/identities.ts'
import type { SenderIdentity, WritingOptions } from '../../../shared/mail/mail.ts'
import { ApiError } from '../../api/request.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { WorkspaceContext } from '../../workspace/use-workspace.ts'
import { NewSenderDialog } from './NewSenderDialog.tsx'
import { SenderSettingsDialog } from './SenderSettingsDialog.tsx'

/**
 * Has a plain signature of two lines but no formatted one, so the formatted editor has text to
 * start from.
 */
const mira: SenderIdentity = {
  id: 'mira',
  name: 'Mira',
  email: 'mira@tavro.test',
  replyTo: [{ email: 'desk@tavro.test' }],
  bcc: [],
  textSignature: 'Mira\nTavro',
  htmlSignature: '',
}
/**
 * Has no name, so a test can tell when one has been stored.
 */
const shop: SenderIdentity = { ...mira, id: 'shop', name: '', email: 'shop@tavro.test' }

/** The sender as the server stores it. */
function savedIdentity(identity: SenderIdentity, action: IdentitySaveAction): SenderIdentity {
  // Trims the name, so that the stored sender differs from what was typed. Fields left out of the
  // action keep their old values, while an empty string or list is a value and replaces the old
  // one.
  return {
    ...identity,
    name: action.name.trim(),
    textSignature: action.textSignature.replaceAll('\r\n', '\n'),
    htmlSignature: action.htmlSignature ?? identity.htmlSignature,
    replyTo: action.replyTo ?? identity.replyTo,
    bcc: action.bcc ?? identity.bcc,
  }
}

async function open(dialog: React.ReactNode, identityEditingEnabled = true, identityCreationEnabled = true) {
  let identities = [mira, shop]
  // A function, so that each call sees the current senders rather than those from the start.
  const options = () => ({ identities, identityEditingEnabled, identityCreationEnabled }) as WritingOptions
  // Returns just the id, as the full sender is available from the options.
  const change = (id: string, changed: (identity: SenderIdentity) => SenderIdentity) => {
    identities = identities.map((identity) => (identity.id === id ? changed(identity) : identity))
    return { id }
  }
  // `createIdentity` renames `shop` instead of adding a sender, as if its address had already
  // existed.
  const mail = {
    writingOptions: async () => options(),
    saveIdentity: vi.fn(async (action: IdentitySaveAction) => change(action.id, (old) => savedIdentity(old, action))),
    createIdentity: vi.fn(async ({ name }: IdentityCreateAction) => change(shop.id, (old) => ({ ...old, name }))),
  }
  const workspace = testWorkspace(mail, options())
  workspace.start()
  const screen = await render(<WorkspaceContext value={workspace}>{dialog}</WorkspaceContext>)
  // Without `exact`, "Add sender" would also match the "Close add sender" button.
  const button = (name: string) => screen.getByRole('button', { name, exact: true })
  return { ...screen, mail, button }
}

test('a request whose outcome is unknown is repeated unchanged', async () => {
  const created = vi.fn()
  const { mail, button, getByLabelText, getByRole } = await open(
    <NewSenderDialog initialEmail="Shop@tavro.test" onClose={() => {}} onCreated={created} />,
  )
  const name = getByLabelText('New sender display name')
  // The spaces must be gone from the request.
  await name.fill(' Shop ')
  // Applies to the next call only; later calls work normally again. The code isn't among the
  // dialog's rejections, so the request stays pending and the name can't be edited.
  mail.createIdentity.mockRejectedValueOnce(new ApiError(409, 'IDENTITY_UNCERTAIN', 'Nobody knows.'))
  await button('Add sender').click()
  await expect.element(getByRole('alert')).toHaveTextContent(/Nobody knows\. These details are kept/)
  await expect.element(name).toHaveAttribute('readonly')

  // This code is a definite refusal. The note about kept details disappears, the name can be
  // edited, and the button says "Add sender" again.
  mail.createIdentity.mockRejectedValueOnce(new ApiError(409, 'IDENTITY_LIMIT', 'There are too many.'))
  await button('Check sender').click()
  await expect.element(getByRole('alert')).toHaveTextContent(/^There are too many\.\s*$/)
  await name.fill('The shop')
  await button('Add sender').click()
  // The second call repeats the first exactly, and only the third has the edited name. The address
  // keeps its capital letter in all three.
  expect(mail.createIdentity.mock.calls).toEqual(
    ['Shop', 'Shop', 'The shop'].map((called) => [{ name: called, email: 'Shop@tavro.test' }]),
  )
  // The callback gets the stored sender, with its address in lower case, and isn't called for the
  // two failures.
  expect(created).toHaveBeenCalledExactlyOnceWith({ ...shop, name: 'The shop' })
})

test('saves only what has changed, and asks before edits are discarded', async () => {
  const closed = vi.fn()
  const { mail, button, getByLabelText } = await open(<SenderSettingsDialog onClose={closed} />)
  const name = getByLabelText('Sender display name')
  // Waits for the sender to load, because the field is read-only until then.
  await expect.element(name).toHaveValue('Mira')
  await name.fill('Mira K ')
  await expect.element(getByLabelText('Sender to configure')).toBeDisabled()
  // With unsaved changes, Escape leads to a question instead of closing the dialog.
  await userEvent.keyboard('{Escape}')
  await button('Keep editing').click()
  expect(closed).not.toHaveBeenCalled()
  const { id, textSignature, htmlSignature, replyTo, bcc } = mira
  const expected = { name: 'Mira', textSignature, htmlSignature, replyTo, bcc }
  await button('Save changes').click()
  // The formatted signature and the address lists are left out because they weren't changed. The
  // name still has its trailing space, which the server removes.
  expect(mail.saveIdentity).toHaveBeenLastCalledWith({ id, name: 'Mira K ', textSignature, expected })

  await expect.element(name).toHaveValue('Mira K')
  // Semicolons separate addresses as well as commas, and the repeated address is dropped: three
  // are typed and two are saved.
  await getByLabelText('Sender Reply-To').fill('a@tavro.test; a@tavro.test, b@tavro.test')
  // This isn't an address, so the save must fail before a request is sent.
  await getByLabelText('Sender automatic Bcc').fill('nobody')
  await button('Save changes').click()
  // The button is enabled again once the failed attempt is over and the edits are still there.
  // Only then does the count below prove anything; its one call is the earlier save.
  await expect.element(button('Save changes')).toBeEnabled()
  expect(mail.saveIdentity).toHaveBeenCalledOnce()
  // Back to the stored value, so Bcc no longer counts as changed.
  await getByLabelText('Sender automatic Bcc').fill('')
  await button('Save changes').click()
  // The expected name is the one from the first save, which shows that the form now starts from
  // the stored sender.
  expect(mail.saveIdentity.mock.lastCall).toMatchObject([
    { replyTo: [{ email: 'a@tavro.test' }, { email: 'b@tavro.test' }], expected: { name: 'Mira K' } },
  ])
  await button('Done').click()
  expect(closed).toHaveBeenCalledOnce()
})

test('shows on a small phone why an image can’t be in the signature', async () => {
  // The tests share one window, so its size is put back at the end.
  const { innerWidth, innerHeight } = window
  await page.viewport(375, 548)
  const { button, getByLabelText, getByRole } = await open(<SenderSettingsDialog onClose={() => {}} />)
  await button('Add formatted signature').click()
  // Waits for the lazily loaded editor. A file chosen before it is ready would be ignored.
  await getByRole('textbox', { name: 'Formatted signature' }).click()
  // Small enough for the limits, but its content isn't a GIF, which produces the error.
  await userEvent.upload(
    getByLabelText('Choose signature image'),
    new File(['text'], 'logo.gif', { type: 'image/gif' }),
  )
  await expect.element(getByRole('alert')).toBeInViewport()
  await page.viewport(innerWidth, innerHeight)
})

test('a new formatted signature starts with the plain one, and embeds its images', async () => {
  const { mail, button, getByLabelText, getByRole, getByText } = await open(<SenderSettingsDialog onClose={() => {}} />)
  await button('Add formatted signature').click()
  // The two lines run together because a line break adds no text.
  await expect.element(getByRole('textbox', { name: 'Formatted signature' })).toHaveTextContent('MiraTavro')
  // Pads the content with spaces to the exact number of bytes, as each of these characters takes
  // one. The first six are enough for the file to be accepted as a GIF.
  const logo = (size: number, content = 'GIF89a') => new File([content.padEnd(size)], 'logo.gif', { type: 'image/gif' })
  const choose = (...file: Parameters<typeof logo>) =>
    userEvent.upload(getByLabelText('Choose signature image'), logo(...file))
  // One byte more than 128 KiB, which is 131,072 bytes.
  await choose(131_073)
  await expect.element(getByText('Choose a signature image no larger than 128 KiB.')).toBeVisible()
  // Passes the size check, so the content is what gets refused.
  await choose(20, 'text')
  await expect.element(getByText('Choose a PNG, JPEG, GIF or WebP image.')).toBeVisible()
  const clipboardData = new DataTransfer()
  clipboardData.items.add(logo(20))
  const signature = getByRole('textbox', { name: 'Formatted signature' }).element()
  // The event has to bubble to reach React's listener, which is further up in the document.
  signature.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  await expect.poll(() => document.querySelectorAll('figure').length).toBe(1)
  // Waits for each image to appear before choosing the next, since a file chosen while another is
  // being read is ignored.
  for (let count = 2; count <= 4; count++) {
    await choose(20)
    await expect.poll(() => document.querySelectorAll('figure').length).toBe(count)
  }
  // Five images of 20 bytes make only 100 bytes, so it is the count that is over the limit.
  await choose(20)
  await expect.element(getByText('Use up to four images, totaling no more than 256 KiB.')).toBeVisible()

  await button('Save changes').click()
  const [saved] = mail.saveIdentity.mock.lastCall as unknown as [{ htmlSignature: string }]
  // The images are embedded as data URLs, each in its own paragraph, and the text of the plain
  // signature follows them.
  expect(saved.htmlSignature).toMatch(
    /^(<p><img src="data:image\/gif;base64,[^"]+" alt="logo.gif" width="480"><\/p>){4}<p>Mira<br>Tavro<\/p>$/,
  )
  // Saving resets the form, which closes the editor and brings back the preview.
  await expect.element(getByRole('region', { name: 'Signature preview' })).toHaveTextContent('MiraTavro')
})

test('nothing can be saved without permission to edit senders', async () => {
  // Editing is off but creation is on, so the add button is shown but disabled. `senderId` selects
  // the second sender instead of the first.
  const { button, getByLabelText } = await open(<SenderSettingsDialog senderId="shop" onClose={() => {}} />, false)
  await expect.element(getByLabelText('Sender to configure')).toHaveValue('shop')
  // Typing is still possible. With a change in the form, only the missing permission can keep the
  // save button disabled.
  await getByLabelText('Sender display name').fill('Other')
  await expect.element(button('Save changes')).toBeDisabled()
  await expect.element(button('Add sender')).toBeDisabled()
})

test('no sender can be added to a mailbox with a fixed sender', async () => {
  // Editing is on and creation is off. The button is then absent rather than disabled, and the
  // text names a different place where changes are saved.
  const { button, getByText } = await open(<SenderSettingsDialog onClose={() => {}} />, true, false)
  await expect.element(getByText(/Changes are saved in Tavro for this mailbox\.$/)).toBeVisible()
  await expect.element(button('Add sender')).not.toBeInTheDocument()
})
