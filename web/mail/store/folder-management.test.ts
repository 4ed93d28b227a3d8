/*
 * Checks what the store keeps when managing a folder has side effects: a warning about who can see
 * a new folder, and the open folder, message and searches when a rename changes ids. The rename
 * tests replace the folders in a hook that runs before the folder list is answered. The store thus
 * learns the new ids only from the list it loads after the rename, and has to find the old folder
 * in it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises } from '../../lib/test-clock.ts'
import { currentScope } from '../../workspace/account.ts'
import { readSavedSearches } from './saved-searches.ts'
import { openMailbox } from './test-mail-store.ts'

test.each([
  ['owner', 'The folder “Bills” is not shared. Others who use the folder above it cannot see it.'],
  ['creatorAndOwner', 'Only you and the owner of this mailbox can see the folder “Bills”.'],
] as const)(
  'a warning stays if only the %s can see a new folder, since the dialog covers notices',
  async (visibleTo, text) => {
    const server = new TestServer(1)
    const source = server.source()
    // Pins one source object, so that the manageMailbox replaced below is the one the store calls.
    server.source = () => source
    const { mail, notices } = await openMailbox(server)
    source.manageMailbox = async () => ({ id: 'bills', visibleTo })
    await mail().manageMailbox({ kind: 'create', name: 'Bills', parentId: 'archive' })
    expect(notices.state.warnings).toMatchObject([{ text }])
  },
)

test.each([
  ['its id, as at IMAP providers', 'm2'],
  ['all ids, as at Courier', 'new m2'],
])('a folder and a message stay open when it is renamed, even if that changes %s', async (_, newId) => {
  const server = new TestServer(3)
  const moveAll = (folderId: string) =>
    server.change((messages) => messages.map((message) => ({ ...message, mailboxIds: { [folderId]: true } })))
  moveAll('archive')
  const { mail } = await openMailbox(server)
  mail().changeFolder('archive')
  await flushPromises()
  mail().select('m2')
  const inbox = server.folders.find(({ role }) => role === 'inbox')!
  const [folder] = server.folders.filter(({ id }) => id === 'archive')
  server.beforeResponse.mailboxes = () => {
    // A decoy from another account with the same new name, listed first. Matching by name alone
    // would open "a". The renamed folder also turns up inside the inbox although the request asks
    // for no parent, so the parent cannot be relied on either.
    const other = { ...folder!, id: 'a', name: 'B', originKey: 'another account' }
    server.folders = [other, inbox, { ...folder!, id: 'b', name: 'B', parentId: inbox.id }]
    moveAll('b')
    // With "m2" the ids stay as they are. With "new m2", m1 becomes "new m1" and m2 becomes "new
    // m2", so the open message can't be found by its old id.
    server.change((messages) => messages.map((one) => ({ ...one, id: newId.replace('m2', one.id) })))
  }
  const expected = { expectedName: 'archive', expectedParentId: null }
  // The name ends with a space, but the server lists the folder as "B". The search for it must not
  // depend on that space.
  await mail().manageMailbox({ kind: 'update', id: 'archive', name: 'B ', parentId: null, ...expected })
  await flushPromises()
  expect(mail()).toMatchObject({ folder: 'b', selected: newId, mailOpen: true, message: { id: newId } })
})

test('a subfolder stays open when the folder around it is renamed, which changes both ids at IMAP providers', async () => {
  const server = new TestServer(1)
  const archive = server.folders.find(({ id }) => id === 'archive')!
  // The id of the inner folder contains that of the outer one, so renaming "years" to "old" also
  // turns "years/2023" into "old/2023". The request names only the outer folder, while the inner
  // one is open.
  const foldersIn = (id: string, name: string) => [
    { ...archive, id, name },
    { ...archive, id: `${id}/2023`, name: '2023', parentId: id },
  ]
  server.folders = foldersIn('years', 'Years')
  const { mail } = await openMailbox(server)
  mail().changeFolder('years/2023')
  server.beforeResponse.mailboxes = () => {
    server.folders = foldersIn('old', 'Old')
  }
  const expected = { expectedName: 'Years', expectedParentId: null }
  await mail().manageMailbox({ kind: 'update', id: 'years', name: 'Old', parentId: null, ...expected })
  expect(mail().folder).toBe('old/2023')
})

test('searches in a folder keep finding its mail when it is renamed, which changes its id at IMAP providers', async () => {
  vi.stubGlobal('window', new EventTarget())
  const stored = new Map<string, string>()
  // Saved searches need browser storage. Like the real one, this returns null for a key that was
  // never set.
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
  })
  onTestFinished(() => void vi.unstubAllGlobals())
  const server = new TestServer(1)
  const { workspace, mail } = await openMailbox(server)
  // The folder id is now held in two places, the stored search and the criteria in use. Both must
  // change from "archive" to "b", or one of them would point to a folder that no longer exists.
  mail().saveSearch('Deadlines', '', { mailboxId: 'archive' })
  mail().applySearch('', { mailboxId: 'archive' })
  server.beforeResponse.mailboxes = () => {
    server.folders = server.folders.map((folder) =>
      folder.id === 'archive' ? { ...folder, id: 'b', name: 'B' } : folder,
    )
  }
  const expected = { expectedName: 'archive', expectedParentId: null }
  await mail().manageMailbox({ kind: 'update', id: 'archive', name: 'B', parentId: null, ...expected })
  expect(mail().searchCriteria).toEqual({ mailboxId: 'b' })
  const [search] = readSavedSearches(currentScope(workspace.account.state.source))
  expect(search).toMatchObject({ name: 'Deadlines', criteria: { mailboxId: 'b' } })
})
