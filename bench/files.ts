/*
 * Compares Tavro with a large mail server in two ways, and returns the results as ratios with
 * limits. First, files are moved through Tavro and others by direct calls, back and forth between
 * the same two folders. Then a second Tavro runs in a process of its own, so that its memory can
 * be read without that of the benchmark, while files pass through it in both directions. Both
 * parts share one mail server, which is closed after the second.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { freePorts } from '../e2e/daemon.ts'
import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import { FILES } from '../server/jmap/capabilities.ts'
import type { FileActionOutcome, FileItem, FilePage } from '../shared/files/files.ts'
import { callDirectly, type LargeMailServer, largeFile, startLargeMailServer, user } from './mail-server.ts'
import { ratio } from './ratio.ts'
import type { Measurement } from './run.ts'

const FILE_COUNT = 200
const MOVE_RUNS = 21
/**
 * The result names promise 3 GiB, which is this count times the size of the large file: 64 times
 * 48 MiB. Change the two together.
 */
const TRANSFER_COUNT = 64
/** How much more memory Tavro may use during transfers than when it is idle. */
const MEMORY_LIMIT_KB = 100_000

/** Measures moving many files, and the memory that transfers of 3 GiB in each direction need. */
export async function files(): Promise<Measurement[]> {
  const mail = await startLargeMailServer({ files: FILE_COUNT })
  const moving = {
    name: `time to move ${FILE_COUNT} files, relative to the mail server's own time`,
    ratio: await measureMoving(mail),
    limit: 2,
  }
  const memory = await measureTransferMemory(mail)
  await mail.close()
  return [moving, ...memory.map(({ name, kilobytes }) => ({ name, ratio: kilobytes / MEMORY_LIMIT_KB, limit: 1 }))]
}

async function measureMoving(mail: LargeMailServer): Promise<number> {
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  const client = new Client(tavro.url, { keepAlive: true, acceptsCompression: false })
  const accountId = (await client.signIn(user.login, user.password)).primaryFileAccountId!
  // Collects all pages of a folder. The first request has no position. Later ones send the next
  // position with the query state of the page before, until that position is null.
  const list = async (parentId: string) => {
    const items: FileItem[] = []
    for (let place: Record<string, string> = {}; ; ) {
      const { body } = await client.get<FilePage>('api/files', { accountId, parentId, ...place })
      items.push(...body.items)
      if (body.nextPosition === null) return items
      place = { position: String(body.nextPosition), queryState: body.queryState }
    }
  }
  const top = await list('')
  const folder = (name: string) => top.find((item) => item.name === name)!.id

  let [from, to] = [folder('From'), folder('To')]
  let items = await list(from)
  const moveFiles = async () => {
    const actions = items.map(({ id, revision, name }) => {
      return { kind: 'update', operationId: crypto.randomUUID(), id, revision, name, parentId: to }
    })
    const { body } = await client.post<{ outcomes: FileActionOutcome[] }>('api/file-actions', { accountId, actions })
    // A partly failed request must not pass as a fast one. An outcome with a code is a failure,
    // and the count catches a list of the wrong length.
    if (body.outcomes.length !== FILE_COUNT || body.outcomes.some((outcome) => 'code' in outcome))
      throw new Error(`Not all files were moved: ${JSON.stringify(body).slice(0, 300)}`)
  }
  const ids = (await list(folder('Other'))).map(({ id }) => id)
  let parentId = to
  const moveDirectly = async () => {
    const get = ['FileNode/get', { accountId, ids, fetchParents: true }, 'g'] as const
    const update = Object.fromEntries(ids.map((id) => [id, { parentId }]))
    // The baseline is three requests in sequence: read, move, read again.
    for (const call of [get, ['FileNode/set', { accountId, update }, 's'], get]) await callDirectly(mail, FILES, call)
    // Picks whichever of the two folders isn't the current one, so it works no matter how often
    // from and to have been swapped.
    parentId = parentId === to ? from : to
  }
  const work = await ratio(MOVE_RUNS, moveFiles, moveDirectly, {
    async between() {
      ;[from, to] = [to, from]
      // Reads the files again, so that the next move sends the revisions they have now. The
      // directly moved files use the same two folders, and without the filter they would be moved
      // too and break the count of 200.
      items = (await list(from)).filter(({ name }) => name.startsWith('mine'))
    },
  })
  await tavro.close()
  return work
}

async function measureTransferMemory(mail: LargeMailServer) {
  const folder = mkdtempSync(join(tmpdir(), 'tavro-files-'))
  const [port] = await freePorts(1)
  const url = `http://127.0.0.1:${port}/`
  const config = join(folder, 'config.json')
  writeFileSync(join(folder, 'index.html'), '')
  const servers = [testServer(`${mail.url}/jmap/session`)]
  writeFileSync(config, JSON.stringify({ publicUrl: url, development: true, servers }))
  const env = { ...process.env, TAVRO_CONFIG: config, TAVRO_STATIC: folder, PORT: String(port) }
  // Silent mode gives the starter a piped stdout, whose first output is taken as the sign that the
  // server is ready.
  const starter = fork(join(import.meta.dirname, '../tools/run.mjs'), ['server/main.ts'], { env, silent: true })
  await once(starter.stdout!, 'data')
  // The forked process is the starter, and the server is its child. Linux lists the child IDs
  // separated by spaces, so parsing yields the first.
  const server = Number.parseInt(readFileSync(`/proc/${starter.pid}/task/${starter.pid}/children`, 'utf8'), 10)

  const client = new Client(url)
  const accountId = (await client.signIn(user.login, user.password)).primaryFileAccountId!
  const file = (await client.get<FilePage>('api/files', { accountId, query: largeFile.path })).body.items[0]!
  const cookie = Array.from(client.cookies, ([name, value]) => `${name}=${value}`).join('; ')
  const query = new URLSearchParams({ accountId, id: file.id, revision: file.revision })
  const download = async () => {
    const { body } = await fetch(`${url}api/file-download?${query}`, { headers: { cookie } })
    let size = 0
    for await (const chunk of body!) size += chunk.length
    if (size !== file.size) throw new Error(`Only ${size} bytes arrived`)
  }
  const bytes = new Uint8Array(file.size!)
  const upload = async (index: number) => {
    const place = new URLSearchParams({ accountId, name: `film ${index}`, size: String(bytes.length) })
    const { status, body } = await client.request(`api/file-upload?${place}`, { method: 'POST', body: bytes })
    if (status !== 200) throw new Error(JSON.stringify(body))
    mail.expireUploads()
  }
  // Read after signing in and finding the file, so that this work isn't counted as part of a
  // transfer. Both directions are compared with this one value.
  const idle = readMemory(server)
  const results = []
  for (const [name, transfer] of [
    ['a 3 GiB download', download],
    ['a 3 GiB upload', upload],
  ] as const) {
    let peak = 0
    // Keeps the highest of the samples taken every 20 ms. With 80,000 kB when idle and a peak of
    // 125,000 kB, the result is 45,000 kB, or a ratio of 0.45.
    const sampling = setInterval(() => {
      peak = Math.max(peak, readMemory(server))
    }, 20)
    for (let index = 0; index < TRANSFER_COUNT; index++) await transfer(index)
    clearInterval(sampling)
    results.push({ name: `additional memory during ${name}, relative to 100 MB`, kilobytes: peak - idle })
  }
  starter.kill()
  await once(starter, 'exit')
  rmSync(folder, { recursive: true })
  return results
}

/** Returns the memory that a process uses, in kB. */
function readMemory(pid: number): number {
  return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1])
}
