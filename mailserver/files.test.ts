/*
 * Checks how file nodes are shared, stored and typed, with one user who owns the files and another
 * who may only read a shared folder. A new server starts before each test, so a switch or share
 * that one test sets doesn't reach the next. The calls go through JMAP clients, while nodes are
 * looked up by path in the owner's store on the server.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { JsonObject } from '../shared/lib/json.ts'
import { type MailServer, startMailServer } from './server.ts'
import { READ_ONLY_RIGHTS } from './store/files.ts'
import { TestClient } from './test-client.ts'

/**
 * Only "Shared" has shares. "Shared/Deep" has no entry of its own: it comes from the path of
 * "low.txt", and the tests expect it as a node.
 */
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

/**
 * Bypasses JMAP and its rights, so it also yields nodes that Bob can't see, such as "low.txt".
 * Call it again after a change instead of keeping the node's old values.
 */
const findNode = (path: string) => server.account('ann@example.org').files.find(path)!
const getNamesForBob = async () => {
  const { list } = await bob.call<{ list: JsonObject[] }>('FileNode/get', { accountId: ann.accountId })
  return list.map(({ name }) => name)
}
/**
 * The account in the path is Ann's for both users, since the blobs belong to her files.
 */
const getDownloadStatus = async (user: TestClient, blobId: string | null) =>
  (await user.fetch(`/jmap/download/${ann.accountId}/${blobId}/x`)).status

test('a shared folder gives access to the nodes directly in it, and in the newer draft to everything', async () => {
  expect(await getNamesForBob()).toEqual(['Shared', 'top.txt', 'Deep'])
  expect(await getDownloadStatus(bob, findNode('Shared/top.txt').blobId)).toBe(200)
  // "Deep" itself is visible to Bob, but its content is one level too far down. The answer is 404,
  // as for a blob that doesn't exist.
  expect(await getDownloadStatus(bob, findNode('Shared/Deep/low.txt').blobId)).toBe(404)
  server.faults.switches.newerFiles = true
  expect(await getNamesForBob()).toEqual(['Shared', 'top.txt', 'Deep', 'low.txt'])
  expect(await getDownloadStatus(bob, findNode('Shared/Deep/low.txt').blobId)).toBe(200)
})

test('a node that was created in a shared folder remains shared after it was moved out', async () => {
  const folder = findNode('Shared').id
  await ann.call('FileNode/set', { create: { k: { name: 'New', parentId: folder } } })
  const { id } = findNode('Shared/New')
  // The folder loses its share in the same call, so only a share of the node's own can still show
  // "New" to Bob.
  await ann.call('FileNode/set', { update: { [id]: { parentId: null }, [folder]: { shareWith: null } } })
  expect(await getNamesForBob()).toEqual(['New'])
})

describe('content', () => {
  const upload = async (text: string) => {
    const response = await ann.fetch(`/jmap/upload/${ann.accountId}/`, { method: 'POST', body: text })
    return (await response.json()).blobId as string
  }

  test('has its own blob, which is only replaced if the bytes change', async () => {
    const { id, blobId } = findNode('Shared/top.txt')
    const replace = async (text: string) =>
      await ann.call('FileNode/set', { update: { [id]: { blobId: await upload(text) } } })
    // Uploads the same bytes again, so the node must keep its blob id.
    await replace('top')
    expect(findNode('Shared/top.txt').blobId).toBe(blobId)
    await replace('other')
    expect([
      await getDownloadStatus(ann, blobId),
      await getDownloadStatus(ann, findNode('Shared/top.txt').blobId),
    ]).toEqual([404, 200])
  })
})

test('the newer draft has other type names, and symbolic links', async () => {
  server.faults.switches.newerFiles = true
  const create = { old: { nodeType: 'directory', name: 'a' }, link: { '@type': 'SymLink', name: 'b', target: ['c'] } }
  const response = await ann.call<Record<string, JsonObject>>('FileNode/set', { create })
  // Only the link is created: "nodeType" belongs to the older draft, so the server refuses "old".
  expect(Object.keys(response.created!)).toEqual(['link'])
  const { list } = await ann.call<{ list: JsonObject[] }>('FileNode/get', { ids: [findNode('b').id] })
  expect(list).toMatchObject([{ '@type': 'SymLink', target: ['c'], mediaType: null, myRights: null }])
})
