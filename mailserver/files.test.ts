import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { JsonObject } from '../shared/lib/json.ts'
import { TestClient } from './client.ts'
import { type MailServer, startMailServer } from './server.ts'
import { READ_ONLY_RIGHTS } from './store/files.ts'

const accounts = [
  {
    login: 'ann@example.org',
    password: 'secret',
    displayName: 'Ann',
    files: [
      { path: 'Shared', shareWith: { 'bob@example.org': READ_ONLY_RIGHTS } },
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
  for (const client of [ann, bob]) client.using = [...client.using, 'urn:ietf:params:jmap:filenode']
})
afterEach(() => server.close())

const findNode = (path: string) => server.account('ann@example.org').files.find(path)!
const getNamesForBob = async () => {
  const { list } = await bob.call<{ list: JsonObject[] }>('FileNode/get', { accountId: ann.accountId })
  return list.map(({ name }) => name)
}
const getDownloadStatus = async (user: TestClient, blobId: string | null) =>
  (await user.fetch(`/jmap/download/${ann.accountId}/${blobId}/x`)).status

test('a shared folder opens what lies directly in it; in the newer form all below', async () => {
  expect(await getNamesForBob()).toEqual(['Shared', 'top.txt', 'Deep'])
  expect(await getDownloadStatus(bob, findNode('Shared/top.txt').blobId)).toBe(200)
  expect(await getDownloadStatus(bob, findNode('Shared/Deep/low.txt').blobId)).toBe(404)
  server.faults.switches.newerFiles = true
  expect(await getNamesForBob()).toEqual(['Shared', 'top.txt', 'Deep', 'low.txt'])
  expect(await getDownloadStatus(bob, findNode('Shared/Deep/low.txt').blobId)).toBe(200)
})

test('what is made in a shared folder stays open to its people when it leaves', async () => {
  const folder = findNode('Shared').id
  await ann.call('FileNode/set', { create: { k: { name: 'New', parentId: folder } } })
  const { id } = findNode('Shared/New')
  await ann.call('FileNode/set', { update: { [id]: { parentId: null }, [folder]: { shareWith: null } } })
  expect(await getNamesForBob()).toEqual(['New'])
})

describe('content', () => {
  const upload = async (text: string) => {
    const response = await ann.fetch(`/jmap/upload/${ann.accountId}/`, { method: 'POST', body: text })
    return (await response.json()).blobId as string
  }

  test('gets a blob of its own, which stays with equal bytes and ends with others', async () => {
    const { id, blobId } = findNode('Shared/top.txt')
    const replace = async (text: string) =>
      await ann.call('FileNode/set', { update: { [id]: { blobId: await upload(text) } } })
    await replace('top')
    expect(findNode('Shared/top.txt').blobId).toBe(blobId)
    await replace('other')
    expect([await getDownloadStatus(ann, blobId), await getDownloadStatus(ann, findNode('Shared/top.txt').blobId)]).toEqual([404, 200])
  })
})

test('the newer form names its types, and has links', async () => {
  server.faults.switches.newerFiles = true
  const create = { old: { nodeType: 'directory', name: 'a' }, link: { '@type': 'SymLink', name: 'b', target: ['c'] } }
  const response = await ann.call<Record<string, JsonObject>>('FileNode/set', { create })
  expect(Object.keys(response.created!)).toEqual(['link'])
  const { list } = await ann.call<{ list: JsonObject[] }>('FileNode/get', { ids: [findNode('b').id] })
  expect(list).toMatchObject([{ '@type': 'SymLink', target: ['c'], mediaType: null, myRights: null }])
})
