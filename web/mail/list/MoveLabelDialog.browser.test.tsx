/*
 * Renders the bulk move dialog in a browser with two folders and one checked message, then reads
 * the options of its destination list. The two cases differ only in whether a search is active.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { MailFolder } from '../../api/source.ts'
import { testMessage, withMail } from '../test-mail.ts'
import { MoveLabelDialog } from './MoveLabelDialog.tsx'

test.each([
  ['messages of a folder can be moved to all other folders', false, ['Choose a folder', 'Archive']],
  [
    'search results can also be moved to the folder that was open before',
    true,
    ['Choose a folder', 'Inbox', 'Archive'],
  ],
])('%s', async (_, searching, expected) => {
  // The dialog requires both rights of a destination, so without them neither folder would be
  // offered.
  const myRights = { mayReadItems: true, mayAddItems: true }
  const folders = ['Inbox', 'Archive'].map((name) => {
    return { id: name, name, role: name.toLowerCase(), parentId: null, myRights } as MailFolder
  })
  // Inbox is the open folder in both cases. Outside a search it is the source and therefore
  // missing from the list.
  const mail = { searching, folder: 'Inbox', checkedRows: [testMessage()], bulkOrganizeMailboxes: folders }
  const screen = await render(withMail(mail, <MoveLabelDialog bulk mode="move" onClose={() => {}} />))
  const destinations = screen.getByLabelText('Destination').element() as HTMLSelectElement
  expect([...destinations.options].map(({ text }) => text)).toEqual(expected)
  expect(document.activeElement).toBe(destinations)
})
