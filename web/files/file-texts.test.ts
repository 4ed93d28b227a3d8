/*
 * Checks `moveNotice` with items read through a test server, so `keepsPeople` has the value that
 * the server code derives for each user. Each case starts its own server, which is closed
 * afterwards.
 */
import { afterEach, expect, test } from 'vitest'
import type { MailServer } from '../../mailserver/server.ts'
import { readFilePage } from '../../server/files/browsing/file-page.ts'
import { ANN, BOB, fileServer, filesOf, READ } from '../../server/files/testing.ts'
import { moveNotice } from './file-texts.ts'

let server: MailServer
afterEach(() => server.close())

const RIGHTS = { ...READ, mayAddChildren: true, mayRename: true }

test.each([
  ['a guest', BOB, {}, false, [/move, and nobody else/, /move\./]],
  ['a guest who may share', BOB, { mayShare: true }, false, [/^$/, /^$/]],
  ['the owner', ANN, {}, false, [/^$/, /^$/]],
  // There, a move changes who has access.
  ['a guest on a server with the current form', BOB, {}, true, [/^$/, /^$/]],
  ['the owner on a server with the current form', ANN, {}, true, [/^$/, /^$/]],
])('explains the access after a move to %s', async (_, user, more, isCurrentForm, expected) => {
  const shareWith = { [BOB.login]: { ...RIGHTS, ...more } }
  const seeds = ['Team', 'Team/Plans', 'Team/plan.txt'].map((path) => ({ path, shareWith }))
  // The third seed alone gets content, which makes it the file beside the folder "Plans".
  server = await fileServer([...seeds.slice(0, 2), { ...seeds[2]!, content: 'plan' }], isCurrentForm)
  const parentId = server.account(ANN.login).files.find('Team')!.id
  const { items } = await readFilePage(await filesOf(server, user), { parentId })
  const folders = items.filter(({ kind }) => kind === 'folder')
  // Guards the cases that expect no text: an empty list would also give one, and they would pass
  // without testing anything.
  expect([folders.length, items.length]).toEqual([1, 2])
  expect(moveNotice(folders)).toMatch(expected[0]!)
  // With the file included, not every item is a folder, so the part about nobody else is dropped.
  expect(moveNotice(items)).toMatch(expected[1]!)
})
