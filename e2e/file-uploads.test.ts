/*
 * Tests chunked uploads and the export of ZIP archives through Tavro's HTTP interface, without a
 * browser. `start` launches Tavro, signs Ann in and sets the variables that the tests and `chunk`
 * share. Calling it again after `close` simulates a restart, in which `sessionDirectory` preserves
 * the unfinished upload. The results are compared with the files on the mail server, which runs on
 * throughout.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { ben } from '../mailserver/test-people.ts'
import { FILE_CHUNK_SIZE } from '../shared/files/file-uploads.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

const ann = {
  login: 'ann@tavro.test',
  password: 'tavro',
  displayName: 'Ann',
  files: [{ path: 'Filme 映画/a', content: 'a' }],
}
/**
 * One byte more than a chunk holds, so the upload takes two chunks, the second with a single byte.
 */
const film = Buffer.alloc(FILE_CHUNK_SIZE + 1, 'film')
const id = crypto.randomUUID()

let mail: MailServer
let tavro: Tavro
let client: Client
let accountId: string
const sessionDirectory = mkdtempSync(join(tmpdir(), 'tavro-'))

/**
 * Needs a running mail server. It creates a new client each time, as Tavro's address can differ
 * after a restart.
 */
async function start(): Promise<void> {
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { sessionDirectory })
  client = new Client(tavro.url)
  accountId = (await client.signIn(ann.login, ann.password)).primaryFileAccountId!
}
beforeAll(async () => {
  mail = await startMailServer({ accounts: [ann, ben], rateLimits: false })
  await start()
})
// If the start fails, one or both variables are still undefined, hence the `?.`.
afterAll(async () => {
  await tavro?.close()
  await mail?.close()
})

/**
 * By default, sends the part of the film that belongs at the offset. The offset is text, so that
 * malformed numbers can be sent as well.
 */
function chunk(offset: string, body = film.subarray(Number(offset), Number(offset) + FILE_CHUNK_SIZE), type?: string) {
  const query = new URLSearchParams({ accountId, id, offset })
  const headers = { 'content-type': type ?? 'application/octet-stream' }
  return client.request(`api/file-stage-chunk?${query}`, { method: 'POST', body: new Uint8Array(body), headers })
}

test('uploads a file in chunks, continues after a restart, and gives other users no access', async () => {
  const file = { name: 'film', mediaType: 'video/mp4', size: film.length, parentId: null, lastModified: 1 }
  expect((await client.post('api/file-stage-create', { accountId, id, file })).body).toMatchObject({ received: 0 })
  expect((await chunk('0', film, 'text/plain')).status).toBe(415)
  // One byte less than the full chunk that is due at offset 0.
  expect((await chunk('0', film.subarray(2))).body).toMatchObject({ code: 'FILE_SIZE_MISMATCH' })
  expect((await chunk('00')).body).toMatchObject({ code: 'INVALID_FILE_STAGE' })
  expect((await chunk('1048576')).body).toMatchObject({ code: 'FILE_STAGE_CHANGED' })
  // The four rejected requests have not advanced the upload: offset 0 is still accepted.
  expect((await chunk('0')).body).toMatchObject({ received: FILE_CHUNK_SIZE })
  await tavro.close()
  await start()
  expect((await chunk(String(FILE_CHUNK_SIZE))).body).toMatchObject({ complete: true })

  const other = new Client(tavro.url)
  const { primaryFileAccountId = '' } = await other.signIn(ben.login, ben.password)
  // Ben tries it with Ann's account and with his own. Ann's success afterwards shows that his
  // attempts haven't used up the upload.
  for (const account of [accountId, String(primaryFileAccountId)])
    expect((await other.post('api/file-stage-publish', { accountId: account, id })).status).toBeGreaterThan(400)
  expect((await client.post('api/file-stage-publish', { accountId, id })).status).toBe(200)
  const { files } = mail.account(ann.login)
  expect(files.contentOf(files.find('film')!)?.equals(film)).toBe(true)
})

test('lets only the session that has prepared a ZIP archive download it', async () => {
  const ids = [mail.account(ann.login).files.find('Filme 映画')!.id]
  const { body } = await client.post<{ ticket: string }>('api/file-export-prepare', { accountId, ids })
  expect(body).toMatchObject({ name: 'Filme 映画.zip', count: 1, folders: 1, renamed: 0, bytes: 1 })
  const { ticket } = body
  const archive = await client.get<string>('api/file-export', { accountId, ticket })
  // The client would have rejected a response of a different length.
  expect(Number(archive.headers.get('content-length'))).toBeGreaterThan(0)
  // The name is percent-encoded as UTF-8, since a header can't carry these characters directly.
  expect(archive.headers.get('content-disposition')).toContain(`UTF-8''Filme%20%E6%98%A0%E7%94%BB.zip`)
  // The same user in a second session: the ticket belongs to the session, not to the account.
  const other = new Client(tavro.url)
  await other.signIn(ann.login, ann.password)
  expect((await other.get('api/file-export', { accountId, ticket })).body).toMatchObject({ code: 'EXPORT_EXPIRED' })
})
