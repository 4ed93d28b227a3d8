import { afterEach, expect, test } from 'vitest'
import type { MailServer } from '../../mailserver/server.ts'
import { readFilePage } from '../../server/files/browsing/file-page.ts'
import { ANN, BOB, fileServer, filesOf, READ } from '../../server/files/testing.ts'
import { moveNotice } from './file-texts.ts'

let server: MailServer
afterEach(() => server.close())

const RIGHTS = { ...READ, mayAddChildren: true, mayRename: true }

test.each([
  ['a colleague', BOB, {}, false, [/there, and nobody else;/, /there;/]],
  ['one who may share', BOB, { mayShare: true }, false, [/^$/, /^$/]],
  ['the owner', ANN, {}, false, [/^$/, /^$/]],
  // There a move does change who can open something.
  ['a colleague at a newer server', BOB, {}, true, [/^$/, /^$/]],
  ['the owner at a newer server', ANN, {}, true, [/^$/, /^$/]],
])('%s who moves a folder, or a file with it, learns no more than is true', async (_, user, more, isNewer, said) => {
  const shareWith = { [BOB.login]: { ...RIGHTS, ...more } }
  const seeds = ['Team', 'Team/Plans', 'Team/plan.txt'].map((path) => ({ path, shareWith }))
  server = await fileServer([...seeds.slice(0, 2), { ...seeds[2]!, content: 'plan' }], isNewer)
  const parentId = server.account(ANN.login).files.find('Team')!.id
  const { items } = await readFilePage(await filesOf(server, user), { parentId })
  const folders = items.filter(({ kind }) => kind === 'folder')
  expect([folders.length, items.length]).toEqual([1, 2])
  expect(moveNotice(folders)).toMatch(said[0]!)
  expect(moveNotice(items)).toMatch(said[1]!)
})
