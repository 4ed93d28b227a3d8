import { randomBytes } from 'node:crypto'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { open, sealInPieces } from '../vault/seal.ts'

const FOLDER = 'tavro-mail-'
/** What it locks is of no use to anybody after this process. */
const key = randomBytes(32)
let folder: string | undefined
/** Nobody has to clear up: the file goes some time after the last one who could read it. */
const files = new FinalizationRegistry<string>((path) => void rm(path, { force: true }).catch(() => {}))

/** Large bytes that wait for somebody. They lie on the disk, where only this process can read them. */
export class SetAside {
  readonly size: number
  readonly #path: string

  private constructor(size: number, path: string) {
    this.size = size
    this.#path = path
  }

  static async put(bytes: Buffer): Promise<SetAside> {
    folder ??= makeFolder()
    const path = join(folder, randomBytes(16).toString('hex'))
    await writeFile(path, sealInPieces(key, path, bytes), { mode: 0o600, flag: 'wx' })
    const kept = new SetAside(bytes.length, path)
    files.register(kept, path)
    return kept
  }

  async read(): Promise<Buffer> {
    const sealed = await readFile(this.#path)
    return open(key, this.#path, sealed)
  }
}

function makeFolder(): string {
  for (const name of readdirSync(tmpdir())) {
    const [, owner] = /^tavro-mail-(\d+)-\w{6}$/.exec(name) ?? []
    if (owner && !isRunning(Number(owner))) rmSync(join(tmpdir(), name), { recursive: true, force: true })
  }
  const made = mkdtempSync(join(tmpdir(), `${FOLDER}${process.pid}-`))
  process.once('exit', () => rmSync(made, { recursive: true, force: true }))
  return made
}

function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
