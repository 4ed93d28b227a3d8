import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { freePorts } from '../e2e/daemon.ts'
import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import { FILES } from '../server/jmap/capabilities.ts'
import type { FileActionOutcome, FileItem, FilePage } from '../shared/files/files.ts'
import { askDirectly, type GreatMailServer, greatFile, startGreatMailServer, user } from './mail-server.ts'
import { ratio } from './ratio.ts'
import type { Measurement } from './run.ts'

const MANY = 200
const MOVES = 21
const TRANSFERS = 64
/** What Tavro may take up beside what it needs when nobody does anything. */
const MEMORY = 100_000

/** Moving many files, and what three gigabytes in each direction take up. */
export async function files(): Promise<Measurement[]> {
  const mail = await startGreatMailServer({ files: MANY })
  const moving = {
    name: `moving ${MANY} files, over the mail server's own time`,
    ratio: await moveMany(mail),
    most: 2,
  }
  const memory = await transferMuch(mail)
  await mail.close()
  return [moving, ...memory.map(({ name, kilobytes }) => ({ name, ratio: kilobytes / MEMORY, most: 1 }))]
}

async function moveMany(mail: GreatMailServer): Promise<number> {
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  const client = new Client(tavro.url, { keepAlive: true, packed: false })
  const accountId = (await client.signIn(user.login, user.password)).primaryFileAccountId!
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
  const moved = async () => {
    const actions = items.map(({ id, revision, name }) => {
      return { kind: 'update', operationId: crypto.randomUUID(), id, revision, name, parentId: to }
    })
    const { body } = await client.post<{ outcomes: FileActionOutcome[] }>('api/file-actions', { accountId, actions })
    if (body.outcomes.length !== MANY || body.outcomes.some((outcome) => 'code' in outcome))
      throw new Error(`Not all files were moved: ${JSON.stringify(body).slice(0, 300)}`)
  }
  const ids = (await list(folder('Other'))).map(({ id }) => id)
  let parentId = to
  const movedDirectly = async () => {
    const get = ['FileNode/get', { accountId, ids, fetchParents: true }, 'g'] as const
    const update = Object.fromEntries(ids.map((id) => [id, { parentId }]))
    for (const call of [get, ['FileNode/set', { accountId, update }, 's'], get]) await askDirectly(mail, FILES, call)
    parentId = parentId === to ? from : to
  }
  const work = await ratio(MOVES, moved, movedDirectly, {
    async between() {
      ;[from, to] = [to, from]
      items = (await list(from)).filter(({ name }) => name.startsWith('mine'))
    },
  })
  await tavro.close()
  return work
}

async function transferMuch(mail: GreatMailServer) {
  const folder = mkdtempSync(join(tmpdir(), 'tavro-files-'))
  const [port] = await freePorts(1)
  const url = `http://127.0.0.1:${port}/`
  const config = join(folder, 'config.json')
  writeFileSync(join(folder, 'index.html'), '')
  const servers = [testServer(`${mail.url}/jmap/session`)]
  writeFileSync(config, JSON.stringify({ publicUrl: url, development: true, servers }))
  const env = { ...process.env, TAVRO_CONFIG: config, TAVRO_STATIC: folder, PORT: String(port) }
  const starter = fork(join(import.meta.dirname, '../tools/run.mjs'), ['server/main.ts'], { env, silent: true })
  await once(starter.stdout!, 'data')
  const server = Number.parseInt(readFileSync(`/proc/${starter.pid}/task/${starter.pid}/children`, 'utf8'), 10)

  const client = new Client(url)
  const accountId = (await client.signIn(user.login, user.password)).primaryFileAccountId!
  const film = (await client.get<FilePage>('api/files', { accountId, query: greatFile.path })).body.items[0]!
  const cookie = Array.from(client.cookies, ([name, value]) => `${name}=${value}`).join('; ')
  const query = new URLSearchParams({ accountId, id: film.id, revision: film.revision })
  const download = async () => {
    const { body } = await fetch(`${url}api/file-download?${query}`, { headers: { cookie } })
    let size = 0
    for await (const chunk of body!) size += chunk.length
    if (size !== film.size) throw new Error(`Only ${size} bytes arrived`)
  }
  const bytes = new Uint8Array(film.size!)
  const upload = async (index: number) => {
    const place = new URLSearchParams({ accountId, name: `film ${index}`, size: String(bytes.length) })
    const { status, body } = await client.request(`api/file-upload?${place}`, { method: 'POST', body: bytes })
    if (status !== 200) throw new Error(JSON.stringify(body))
    mail.forgetUploads()
  }
  const idle = memoryOf(server)
  const measured = []
  for (const [name, transfer] of [
    ['3 GiB down', download],
    ['3 GiB up', upload],
  ] as const) {
    let most = 0
    const looking = setInterval(() => {
      most = Math.max(most, memoryOf(server))
    }, 20)
    for (let index = 0; index < TRANSFERS; index++) await transfer(index)
    clearInterval(looking)
    measured.push({ name: `memory of Tavro during ${name}, over 100 MB more than idle`, kilobytes: most - idle })
  }
  starter.kill()
  await once(starter, 'exit')
  rmSync(folder, { recursive: true })
  return measured
}

function memoryOf(pid: number): number {
  return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1])
}
