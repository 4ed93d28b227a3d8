/*
 * Runs the folder methods against a simulated mailbox and checks both their answers and what
 * happened at the server. Tests change the mailbox directly to play another mail program, advance
 * the clock to let a shared listing expire, and queue faults to make the next command fail. The
 * ids in the expectations are computed from paths, which is how a test can name a folder before it
 * has been listed.
 */
import { expect, test } from 'vitest'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import type { Mailbox } from '../../../shared/mail/mail.ts'
import { mailboxId } from '../ids.ts'
import { testAccount } from '../testing.ts'

const MESSAGE = 'Subject: Hello\r\n\r\nHello\r\n'

/**
 * Adds the prefix, so that `run('get')` calls `Mailbox/get`, and passes on everything else that
 * the test account offers.
 */
function accountWith(folders: Parameters<typeof testAccount>[0]) {
  const { run: runMethod, ...rest } = testAccount(folders)
  const run = (method: string, args?: JsonObject) => runMethod(`Mailbox/${method}`, args)
  const list = async () => (await run('get')).list as Mailbox[]
  return { ...rest, run, list }
}

test('shares one listing between requests within seconds, and reads again after a change', async () => {
  const { mailbox, run, advanceTime } = accountWith({ INBOX: {} })
  await Promise.all([run('get'), run('query'), run('get')])
  // One millisecond short of the three seconds after which other tests here expect a new listing.
  advanceTime(2999)
  await run('get')
  expect(mailbox.calls).toEqual(['list'])
  await run('set', { create: { new: { name: 'New' } } })
  expect(await run('get')).toMatchObject({ list: [{ name: 'Inbox' }, { name: 'New' }] })
  // The second listing is the one that `set` starts with, and the third gives its new state. The
  // `get` that follows shares the third and adds no call.
  expect(mailbox.calls).toEqual(['list', 'list', 'createFolder', 'list'])
})

test('changes the state with new mail, which does not prevent changes to folders, and with other folders', async () => {
  const { run, mailbox, account } = accountWith({ INBOX: {}, Projects: { flags: ['\\UnMarked'] } })
  const state = async () => {
    // Without this, the calls would share one listing and could not see what changed in between.
    account.folders.invalidate()
    return (await run('get', { ids: [] })).state
  }
  const first = await state()
  mailbox.folders.get('Projects')!.flags = ['\\Marked']
  expect(await state()).toBe(first)
  mailbox.deliver('Projects', MESSAGE)
  expect(await state()).not.toBe(first)
  // New mail has changed only the second part of the state, and `set` compares the first. Creating
  // the folder changes that one, so the same old state is refused afterwards.
  expect(await run('set', { ifInState: first, create: { new: { name: 'New' } } })).toMatchObject({
    created: { new: {} },
  })
  await expect(run('set', { ifInState: first })).rejects.toMatchObject({ type: 'stateMismatch' })
})

test('adds parents without mail for a folder whose parents are not listed', async () => {
  // Only the deepest folder is listed, so `A/B` and `A` have to be added. The name of 601 letters
  // is too long and is missing from the result.
  const { list } = accountWith({ INBOX: {}, 'A/B/C': {}, ['x'.repeat(601)]: {} })
  const folders = await list()
  expect(folders.map(({ name, parentId }) => [name, parentId])).toEqual([
    ['Inbox', null],
    ['C', mailboxId('A/B')],
    ['B', mailboxId('A')],
    ['A', null],
  ])
  const { mayReadItems, mayAddItems, mayCreateChild, mayRename } = folders[3]!.myRights
  expect([mayReadItems, mayAddItems, mayCreateChild, mayRename]).toEqual([false, false, true, false])
})

test("names the owner of a shared folder unless a folder above it shows that, so that it can't be taken for one's own", async () => {
  const costa = { owner: 'costa' }
  const lima = { owner: 'lima' }
  // Nobody can open `shared/costa`, so its archive has to carry the owner's name. `shared/lima`
  // can be opened and is shown above its archive, which makes the addition unnecessary there.
  const { list } = accountWith({
    ...{ INBOX: {}, Archive: {}, shared: { flags: ['\\Noselect'] } },
    ...{ 'shared/costa': { ...costa, flags: ['\\Noselect'] }, 'shared/costa/Archive': costa },
    ...{ 'shared/lima': lima, 'shared/lima/Archive': lima },
  })
  const names = (await list()).filter(({ myRights }) => myRights.mayReadItems).map(({ name }) => name)
  expect(names).toEqual(['Inbox', 'Archive', 'Archive (costa)', 'lima', 'Archive'])
})

const parent = mailboxId('Projects')
const child = mailboxId('Projects/Garden')
const sent = mailboxId('Sent')

// Each row holds the arguments and a part of the one error they must cause. The long path stays
// within 200 letters, but each of them takes three bytes in UTF-8: 600 bytes and the nine of
// `Projects/` make 609, over the limit of 600.
test.each([
  ['a role that its name does not give', { create: { x: { name: 'Bin', role: 'trash' } } }, { properties: ['role'] }],
  ['a blank name', { create: { x: { name: ' ' } } }, { properties: ['name'] }],
  ['a name of 201 letters', { create: { x: { name: 'x'.repeat(201) } } }, { properties: ['name'] }],
  [
    'a path of more than 600 bytes',
    { create: { x: { name: '漢'.repeat(200), parentId: parent } } },
    { properties: ['name'] },
  ],
  ['a separator', { create: { x: { name: 'a/b' } } }, { description: 'The name contains the folder separator.' }],
  [
    'a name that is taken',
    { create: { x: { name: 'projects' } } },
    { description: 'A folder with this name already exists.' },
  ],
  ['an unknown parent', { create: { x: { name: 'y', parentId: 'bx' } } }, { properties: ['parentId'] }],
  ['itself as the parent', { update: { [parent]: { parentId: parent } } }, { properties: ['parentId'] }],
  ['its own child as the parent', { update: { [parent]: { parentId: child } } }, { properties: ['parentId'] }],
  ['a role to change', { update: { [sent]: { name: 'Out' } } }, { type: 'forbidden' }],
  ['another property', { update: { [parent]: { role: 'archive' } } }, { properties: ['role'] }],
  ['nothing to change', { update: { bx: { name: 'y' } } }, { type: 'notFound' }],
  ['a child to delete', { destroy: [parent] }, { type: 'mailboxHasChild' }],
  ['mail to delete', { destroy: [child] }, { type: 'mailboxHasEmail' }],
  ['a role to delete', { destroy: [sent] }, { type: 'forbidden' }],
])('refuses a folder with %s', async (_, args, error) => {
  const { mailbox, run } = accountWith({ INBOX: {}, Projects: {}, 'Projects/Garden': {}, Sent: {} })
  mailbox.deliver('Projects/Garden', MESSAGE)
  const { notCreated, notUpdated, notDestroyed, oldState, newState } = await run('set', args)
  const errors = [notCreated, notUpdated, notDestroyed].flatMap((each) => (isObject(each) ? Object.values(each) : []))
  expect(errors).toEqual([expect.objectContaining(error)])
  // An unchanged state and the same folders show that a refused change leaves nothing behind.
  expect(newState).toBe(oldState)
  expect([...mailbox.folders.keys()]).toEqual(['INBOX', 'Projects', 'Projects/Garden', 'Sent'])
})

test('says that the name is the reason if a provider refuses a folder with a dot, slash or quotation marks', async () => {
  const { mailbox, run } = accountWith({ INBOX: {}, Projects: {}, 'Season 25.26': {} })
  for (const name of ['Season 26.27', 'House "Foz"']) {
    // Makes the next attempt fail at the provider, after the name has passed the checks made here.
    mailbox.faults.push({ method: 'createFolder', kind: 'rejected' })
    const { notCreated } = await run('set', { create: { x: { name } } })
    expect(notCreated).toMatchObject({ x: { type: 'invalidProperties', properties: ['name'] } })
  }
  // Moving keeps the name.
  mailbox.faults.push({ method: 'renameFolder', kind: 'rejected' })
  // The name contains a dot but stays as it is, so it must not be given as the reason.
  const moved = mailboxId('Season 25.26')
  const { notUpdated } = await run('set', { update: { [moved]: { name: 'Season 25.26', parentId: parent } } })
  expect(notUpdated).toMatchObject({ [moved]: { type: 'forbidden' } })
})

test('creates a missing archive, as its name determines the role', async () => {
  const { mailbox, run, list } = accountWith({ INBOX: {} })
  const archive = { name: 'Archive', parentId: null, role: 'archive' }
  expect(await run('set', { create: { a: archive } })).toMatchObject({ created: { a: { id: mailboxId('Archive') } } })
  expect(await list()).toMatchObject([{ role: 'inbox' }, { name: 'Archive', role: 'archive' }])
  // If two computers create it at the same moment, both get the same folder.
  const again = { created: { a: { id: mailboxId('Archive') } } }
  // The role decides: a folder for the archive exists, so it is returned although another name was
  // asked for.
  expect(await run('set', { create: { a: { ...archive, name: 'Archives' } } })).toMatchObject(again)
  await mailbox.deleteFolder('Archive')
  await run('get')
  // Plays the other computer, which creates the folder after this one has read its listing. The
  // refusal then counts as success.
  mailbox.faults.push({ method: 'createFolder', kind: 'exists' })
  expect(await run('set', { create: { a: archive } })).toMatchObject(again)
})

test('finds a folder by its old id after it was renamed several times', async () => {
  const { mailbox, run, advanceTime } = accountWith({ INBOX: {}, Projects: {}, 'Projects/Garden': {} })
  // The second name differs from the original only in its case. It must not be mistaken for a name
  // that is already taken.
  for (const name of ['aside', 'projects']) {
    expect(await run('set', { update: { [parent]: { name } } })).toMatchObject({ updated: { [parent]: null } })
  }
  expect([...mailbox.folders.keys()]).toEqual(['INBOX', 'projects', 'projects/Garden'])
  // `child` is asked for twice but returned once, and each folder keeps the id that was used to
  // ask for it.
  expect(await run('get', { ids: [child, parent, child, 'x'], properties: ['name'] })).toMatchObject({
    list: [
      { id: child, name: 'Garden' },
      { id: parent, name: 'projects' },
    ],
    notFound: ['x'],
  })
  // A folder that really has this path takes precedence over the renamed one that used to have it.
  await mailbox.createFolder('Projects')
  advanceTime(3000)
  expect(await run('get', { ids: [parent] })).toMatchObject({ list: [{ name: 'Projects' }] })
})

test.each<[string, (mailbox: ReturnType<typeof testAccount>['mailbox']) => Promise<void>]>([
  ['renames it back', (mailbox) => mailbox.renameFolder('Old', 'Year')],
  [
    'creates another one, which gets the same UIDVALIDITY at some servers',
    async (mailbox) => {
      await mailbox.createFolder('Year')
      // The new folder now looks like the old one by path and UIDVALIDITY, so these two alone
      // cannot tell their messages apart.
      mailbox.folders.get('Year')!.uidValidity = 1
      mailbox.deliver('Year', 'Subject: New\r\n\r\n')
    },
  ],
])('opens the right messages if a folder was renamed and another program %s', async (_, change) => {
  const { mailbox, run, advanceTime } = testAccount({ Year: { uidValidity: 1 } })
  mailbox.deliver('Year', MESSAGE)
  await run('Mailbox/set', { update: { [mailboxId('Year')]: { name: 'Old' } } })
  await run('Email/query')
  await change(mailbox)
  advanceTime(3000)
  // Compares with what each folder really holds, so a message opened from the wrong folder shows
  // up as a different subject.
  for (const [path, folder] of mailbox.folders) {
    const { ids } = await run('Email/query', { filter: { inMailbox: mailboxId(path) } })
    const subject = /Subject: (.*)\r/.exec(String(folder.messages[0]!.source))![1]
    expect(await run('Email/get', { ids, properties: ['subject'] })).toMatchObject({ list: [{ subject }] })
  }
})

test('deletes a folder only if it is really empty', async () => {
  const { mailbox, run } = accountWith({ INBOX: {}, Projects: {} })
  // Reads a listing in which the folder is still empty. The mail arrives after that, and the
  // deletion has to notice it.
  await run('get')
  mailbox.deliver('Projects', MESSAGE)
  expect(await run('set', { destroy: [parent] })).toMatchObject({ destroyed: [], notDestroyed: { [parent]: {} } })
  expect(await run('set', { destroy: [parent], onDestroyRemoveEmails: true })).toMatchObject({ destroyed: [parent] })
  expect(mailbox.folders.has('Projects')).toBe(false)
})

test('refuses a change when somebody else has changed the folders', async () => {
  const { mailbox, run } = accountWith({ INBOX: {} })
  const { state } = await run('get')
  // Bypasses the account, so its listing knows nothing of the new folder. The change is refused
  // only because `set` reads the folders again.
  await mailbox.createFolder('Other')
  await expect(run('set', { ifInState: state, create: { x: { name: 'y' } } })).rejects.toMatchObject({
    type: 'stateMismatch',
  })
})
