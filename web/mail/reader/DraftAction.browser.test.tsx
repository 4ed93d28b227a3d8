/*
 * Checks which action a draft gets outside the trash. Editing in place needs both an editable
 * draft and a folder with the drafts role. The second and third case each lack one of the two, so
 * they offer a copy.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { MailFolder } from '../../api/source.ts'
import { testMessage, withMail } from '../test-mail.ts'
import { DraftAction } from './DraftAction.tsx'

test.each([
  ['the Drafts folder', 'drafts', true, 'Edit draft'],
  ['the Drafts folder, written in another program', 'drafts', false, 'Edit a copy'],
  ["a colleague's folder", 'shared', true, 'Edit a copy'],
])('a draft in %s', async (_, folder, editableDraft, name) => {
  const message = testMessage({ isDraft: true, editableDraft, mailboxIds: { [folder]: true } })
  // The shared folder has no role, so a draft in it doesn't count as being in Drafts.
  const mailboxes = [{ id: 'drafts', role: 'drafts' }, { id: 'shared' }] as MailFolder[]
  const screen = await render(withMail({ draftsEnabled: true, mailboxes }, <DraftAction message={message} />))
  await expect.element(screen.getByRole('button', { name })).toBeVisible()
})
