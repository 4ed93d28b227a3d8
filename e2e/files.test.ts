/*
 * Runs end-to-end tests of downloading, uploading, replacing and sharing files through a Tavro
 * server backed by a test mail server. The tests share one pair of servers and two signed-in
 * clients, so what one changes stays for the next: the film is replaced, a page is added, then
 * Films is shared with the second user. Storing a file takes two calls: an upload sends the bytes
 * and returns an uploadId, then a file action uses that id to create or replace the file. The
 * tests also look directly into the mail server to find ids and count requests.
 */
import { hash, randomBytes } from 'node:crypto'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { ben } from '../mailserver/test-people.ts'
import type { FileItem, FilePage, FileShareDetail, UploadReceipt } from '../shared/files/files.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

/**
 * The film is large enough to be cut off midway, and its random bytes make a gap or overlap show
 * up in a hash. The diary sits in a separate folder, so sharing Films leaves it out.
 */
const ann = {
  login: 'ann@tavro.test',
  password: 'tavro',
  displayName: 'Ann',
  files: [
    { path: 'Films/lake.mov', content: { source: randomBytes(20_000_000) } },
    { path: 'Private/diary.txt', content: 'secret' },
  ],
}

let mail: MailServer
let tavro: Tavro
let owner: Client
let other: Client
/**
 * Ann's account, which the helpers send for both clients, so requests from `other` also address
 * her files.
 */
let accountId: string

// Order matters: Tavro needs the mail server's URL, and signing in needs both servers running.
beforeAll(async () => {
  mail = await startMailServer({ accounts: [ann, ben], rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  owner = new Client(tavro.url)
  accountId = (await owner.signIn(ann.login, ann.password)).primaryFileAccountId!
  other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
})
// If startup failed, either variable may still be unset; `?.` keeps cleanup from adding a second
// error.
afterAll(async () => {
  await tavro?.close()
  await mail?.close()
})

/**
 * Searches the mail server's own data at call time, so results reflect earlier changes. A path
 * that doesn't exist gives undefined despite the `!`.
 */
const findFile = (path: string) => mail.account(ann.login).files.find(path)!
const list = async (client: Client, parentId = '') =>
  (await client.get<FilePage>('api/files', { accountId, parentId })).body

/**
 * Uses plain fetch to get the raw Response with its body still unread, so the client's cookies
 * have to be copied in by hand.
 */
function download(client: Client, { id, revision }: FileItem, headers: Record<string, string> = {}): Promise<Response> {
  const cookie = Array.from(client.cookies, ([name, value]) => `${name}=${value}`).join('; ')
  const query = new URLSearchParams({ accountId, id, revision })
  return fetch(`${tavro.url}api/file-download?${query}`, { headers: { cookie, ...headers } })
}

/**
 * `query` is spread last so that a test can override the true size with a wrong one.
 */
async function upload(client: Client, bytes: Buffer, query: Record<string, string>) {
  const all = new URLSearchParams({ accountId, size: String(bytes.length), ...query })
  return client.request<UploadReceipt & Record<string, unknown>>(`api/file-upload?${all}`, {
    method: 'POST',
    body: new Uint8Array(bytes),
  })
}

describe('downloads', () => {
  test('resumes an interrupted download, and starts again when the file was replaced', async () => {
    const [film] = (await list(owner, findFile('Films').id)).items
    const { source } = ann.files[0]!.content as { source: Buffer }
    mail.faults.add({ at: 'download', effect: 'break', after: 12_000_000 })
    const first = await download(owner, film!)
    const etag = first.headers.get('etag')!
    const chunks: Uint8Array[] = []
    // Chunks received before the break stay in the array even though the loop throws. The check
    // below asks for less than the 12,000,000 bytes sent, as the last ones may not arrive.
    await expect(
      (async () => {
        for await (const chunk of first.body!) chunks.push(chunk)
      })(),
    ).rejects.toThrow()
    const part = Buffer.concat(chunks)
    expect(part.length).toBeGreaterThan(10_000_000)

    // Offsets start at zero, so after 11,000,000 bytes the first missing one is at offset
    // 11,000,000. The range applies only while the etag still matches.
    const resume = { range: `bytes=${part.length}-`, 'if-range': etag }
    const rest = await download(owner, film!, resume)
    expect(rest.status).toBe(206)
    expect(hash('sha256', Buffer.concat([part, Buffer.from(await rest.arrayBuffer())]))).toBe(hash('sha256', source))

    const bytes = Buffer.from('another film')
    const { id, revision, name } = film!
    const place = { parentId: findFile('Films').id, name }
    const receipt = await upload(owner, bytes, { ...place, replaceId: id, revision })
    const { uploadId } = receipt.body
    const action = { kind: 'replace', operationId: crypto.randomUUID(), id, revision, ...place, uploadId }
    expect((await owner.post('api/file-action', { accountId, action })).body).toEqual({ id })
    // `film` still holds the old revision, so the request conflicts instead of returning the new
    // content.
    expect((await download(owner, film!, resume)).status).toBe(409)
    const [replaced] = (await list(owner, findFile('Films').id)).items
    // Here the revision is current but the etag is old, so the range is ignored and the whole file
    // comes back with 200.
    const newDownload = await download(owner, replaced!, resume)
    expect([newDownload.status, await newDownload.text()]).toEqual([200, 'another film'])
  })

  test('never lets the browser open a file as a page, whatever its name', async () => {
    const receipt = await upload(owner, Buffer.from('<script>'), { name: 'é"; a.html', type: 'text/html' })
    expect(receipt.body).toMatchObject({ code: 'INVALID_FILE_NAME' })
    // Swaps the rejected double quote for an apostrophe, which is accepted but still needs
    // escaping in the header.
    const place = { name: "é'; a.html", parentId: null }
    const { uploadId } = (await upload(owner, Buffer.from('<script>'), { name: place.name, type: 'text/html' })).body
    const action = { kind: 'upload', operationId: crypto.randomUUID(), uploadId, ...place }
    await owner.post('api/file-action', { accountId, action })
    const page = (await list(owner)).items.find(({ name }) => name === place.name)!
    const { headers } = await download(owner, page)
    expect(headers.get('content-type')).toBe('application/octet-stream')
    // The name is percent-encoded as UTF-8: é becomes %C3%A9 and the semicolon %3B. The apostrophe
    // must become %27 because it is a delimiter in this form.
    expect(headers.get('content-disposition')).toBe(
      `attachment; filename="File"; filename*=UTF-8''%C3%A9%27%3B%20a.html`,
    )
    expect(headers.get('content-security-policy')).toBe("sandbox; default-src 'none'")
  })
})

test('gives other users access to shared files only, even if they know the ids of others', async () => {
  const diary = (await list(owner, findFile('Private').id)).items[0]!
  const statusesOfOther = async () => [
    (await other.get('api/files', { accountId })).status,
    (await other.get('api/file-inspect', { accountId, id: diary.id })).status,
    (await download(other, diary)).status,
  ]
  expect(await statusesOfOther()).toEqual([403, 403, 403])

  const { revision } = (await owner.get<FileShareDetail>('api/file-sharing', { accountId, id: findFile('Films').id }))
    .body
  const share = {
    id: findFile('Films').id,
    revision,
    principalId: mail.account(ben.login).id,
    rights: { mayRead: true },
  }
  expect((await owner.post('api/file-share', { accountId, action: share })).status).toBe(200)
  // Ben signed in before the share existed, so his session is refreshed before listing.
  await other.get('api/session', { refresh: '1' })
  expect((await list(other)).items.map(({ name }) => name)).toEqual(['Films'])
  // The account now opens for him, but the diary is reported as not found.
  expect(await statusesOfOther()).toEqual([200, 404, 404])
  for (const [kind, more] of [
    ['delete', {}],
    ['update', { name: 'mine.txt', parentId: null }],
    ['copy', { name: 'mine.txt', parentId: findFile('Films').id }],
  ] as const) {
    // Real values from Ann's own listing, so a wrong id can't be what causes the refusal.
    const { id, revision } = diary
    const action = { kind, operationId: crypto.randomUUID(), id, revision, ...more }
    expect((await other.post('api/file-action', { accountId, action })).status).toBeGreaterThanOrEqual(400)
  }
  expect(findFile('Private/diary.txt').name).toBe('diary.txt')
})

test('rejects invalid uploads before anything is sent to the mail server', async () => {
  // Earlier tests have uploaded too, so the count is compared with its starting value, not with
  // zero.
  const uploads = () => mail.seen.filter(({ at }) => at === 'upload').length
  const before = uploads()
  const bytes = Buffer.from('12345')
  const foreign = await owner.request('api/file-upload', {
    method: 'POST',
    headers: { origin: 'https://evil.example' },
  })
  const stale = await owner.request('api/file-upload', { method: 'POST', headers: { 'x-tavro-csrf': 'guessed' } })
  const rejected = [foreign, stale]
  // Declares 4 bytes but sends 5. The cases below use a name already taken by a folder, an unknown
  // parent and a type with a parameter.
  rejected.push(await upload(owner, bytes, { name: 'a.txt', size: '4' }))
  rejected.push(await upload(owner, bytes, { name: 'Films' }))
  rejected.push(await upload(owner, bytes, { name: 'a.txt', parentId: 'none' }))
  rejected.push(await upload(owner, bytes, { name: 'a.txt', type: 'text/plain; charset=utf-8' }))
  // Codes are matched by position, so a new case must be added at the same place in both lists.
  expect(rejected.map(({ body }) => body.code)).toEqual([
    'INVALID_ORIGIN',
    'INVALID_CSRF',
    'FILE_SIZE_MISMATCH',
    'FILE_EXISTS',
    'FILE_PERMISSION',
    'INVALID_FILE_TYPE',
  ])
  expect(uploads()).toBe(before)
})
