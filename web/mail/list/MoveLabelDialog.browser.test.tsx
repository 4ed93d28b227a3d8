import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { MailFolder } from '../../api/source.ts'
import { testMessage, withMail } from '../test-mail.ts'
import { MoveLabelDialog } from './MoveLabelDialog.tsx'

test.each([
  ['messages of a folder can go to all others', false, ['Choose a folder', 'Archive']],
  ['what was found can go back to the folder that was viewed before', true, ['Choose a folder', 'Inbox', 'Archive']],
])('%s', async (_, searching, offered) => {
  const myRights = { mayReadItems: true, mayAddItems: true }
  const folders = ['Inbox', 'Archive'].map((name) => {
    return { id: name, name, role: name.toLowerCase(), parentId: null, myRights } as MailFolder
  })
  const mail = { searching, folder: 'Inbox', checkedRows: [testMessage()], bulkOrganizeMailboxes: folders }
  const screen = await render(withMail(mail, <MoveLabelDialog bulk mode="move" onClose={() => {}} />))
  const destinations = screen.getByLabelText('Destination').element() as HTMLSelectElement
  expect([...destinations.options].map(({ text }) => text)).toEqual(offered)
  expect(document.activeElement).toBe(destinations)
})
