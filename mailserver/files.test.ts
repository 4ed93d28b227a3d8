import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { JsonObject } from '../shared/lib/json.ts'
import { TestClient } from './client.ts'
import { type MailServer, startMailServer } from './server.ts'
import { readOnly } from './store/files.ts'

const accounts = [
  {
    login: 'ann@example.org',
    password: 'secret',
    displayName: 'Ann',
    files: [
      { path: 'Shared', shareWith: { 'bob@example.org': readOnly } },
      { path: 'Shared/top.txt', content: 'top' },
      { path: 'Shared/Deep/low.txt', content: 'low' },
    ],
  },
  { login: 'bob@example.org', password: 'secret', displayName: 'Bob' },
]

let server: MailServer
let ann: TestClient
let bob: TestClient
beforeEach(async () => {
  server = await startMailServer({ accounts })
  ann = new TestClient(server, 'ann@example.org', 'secret')
  bob = new TestClient(server, 'bob@example.org', 'secret')
  for (const one of [ann, bob]) one.using = [...one.using, 'urn:ietf:params:jmap:filenode']
})
afterEach(() => server.close())

const held = (path: string) => server.account('ann@example.org').files.find(path)!
const seenByBob = async () => {
  const { list } = await bob.call<{ list: JsonObject[] }>('FileNode/get', { accountId: ann.accountId })
  return list.map(({ name }) => name)
}
const read = async (user: TestClient, blobId: string | null) =>
  (await user.fetch(`/jmap/download/${ann.accountId}/${blobId}/x`)).status

test('a shared folder opens what lies directly in it; in the newer form all below', async () => {
  expect(await seenByBob()).toEqual(['Shared', 'top.txt', 'Deep'])
  expect(await read(bob, held('Shared/top.txt').blobId)).toBe(200)
  expect(await read(bob, held('Shared/Deep/low.txt').blobId)).toBe(404)
  server.faults.switches.newerFiles = true
  expect(await seenByBob()).toEqual(['Shared', 'top.txt', 'Deep', 'low.txt'])
  expect(await read(bob, held('Shared/Deep/low.txt').blobId)).toBe(200)
})

test('what is made in a shared folder stays open to its people when it leaves', async () => {
  const folder = held('Shared').id
  await ann.call('FileNode/set', { create: { k: { name: 'New', parentId: folder } } })
  const { id } = held('Shared/New')
  await ann.call('FileNode/set', { update: { [id]: { parentId: null }, [folder]: { shareWith: null } } })
  expect(await seenByBob()).toEqual(['New'])
})

describe('content', () => {
  const upload = async (text: string) => {
    const response = await ann.fetch(`/jmap/upload/${ann.accountId}/`, { method: 'POST', body: text })
    return (await response.json()).blobId as string
  }

  test('gets a blob of its own, which stays with equal bytes and ends with others', async () => {
    const { id, blobId } = held('Shared/top.txt')
    const replace = async (text: string) =>
      await ann.call('FileNode/set', { update: { [id]: { blobId: await upload(text) } } })
    await replace('top')
    expect(held('Shared/top.txt').blobId).toBe(blobId)
    await replace('other')
    expect([await read(ann, blobId), await read(ann, held('Shared/top.txt').blobId)]).toEqual([404, 200])
  })
})

test('the newer form names its types, and has links', async () => {
  server.faults.switches.newerFiles = true
  const create = { old: { nodeType: 'directory', name: 'a' }, link: { '@type': 'SymLink', name: 'b', target: ['c'] } }
  const made = await ann.call<Record<string, JsonObject>>('FileNode/set', { create })
  expect(Object.keys(made.created!)).toEqual(['link'])
  const { list } = await ann.call<{ list: JsonObject[] }>('FileNode/get', { ids: [held('b').id] })
  expect(list).toMatchObject([{ '@type': 'SymLink', target: ['c'], mediaType: null, myRights: null }])
})
