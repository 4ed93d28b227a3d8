import type { SeedFile } from '../../../mailserver/seed.ts'
import type { MailServer } from '../../../mailserver/server.ts'
import { readFileCollection } from '../../../server/files/browsing/file-collection.ts'
import { readFilePage } from '../../../server/files/browsing/file-page.ts'
import type { FilesJmap } from '../../../server/files/files-jmap.ts'
import { ANN, fileServer, filesOf } from '../../../server/files/testing.ts'
import { FileActions } from '../../../server/files/writing/file-actions.ts'
import { Failure } from '../../../server/lib/failure.ts'
import type { FileItem } from '../../../shared/files/files.ts'
import { ApiError } from '../../api/request.ts'
import type { ReviewedRow, RunContext } from '../../api/write-sequentially.ts'
import type { Clock } from '../../lib/clock.ts'
import type { FileAccount } from './reviewed-place.ts'

/** Ann's files as the page reaches them, at a mail server of their own. */
export class TestFiles {
  readonly server: MailServer
  #files: FilesJmap
  readonly account: FileAccount
  /** How many actions came with each request. */
  readonly sent: number[] = []
  /** So many answers get lost on the way back to the page. */
  lost = 0
  /** What somebody else does just before each request arrives. */
  before = () => {}

  static async start(seeds: SeedFile[]): Promise<TestFiles> {
    const server = await fileServer(seeds)
    return new TestFiles(server, await filesOf(server))
  }

  private constructor(server: MailServer, files: FilesJmap) {
    this.server = server
    this.#files = files
    this.account = {
      accountId: files.account.id,
      source: {
        collection: (_, ids) => asInPage(readFileCollection(this.#files, ids)),
        list: (_, options) => asInPage(readFilePage(this.#files, options)),
        saveAll: async (_, actions) => {
          this.sent.push(actions.length)
          this.before()
          const outcomes = await asInPage(new FileActions(this.#files).saveAll(actions))
          if (this.lost-- > 0) throw new ApiError(503, 'CONNECTION_FAILED', 'Lost')
          return outcomes
        },
      },
    }
  }

  async signInAnew(): Promise<void> {
    this.#files = await filesOf(this.server)
  }

  get stored() {
    return this.server.account(ANN.login).files
  }

  /** All that there is, as paths, with what the files hold. */
  get all(): Record<string, string> {
    const paths = this.stored.nodes.all().map((node) => {
      const path = [node, ...this.stored.ancestorsOf(node)].map(({ name }) => decodeURIComponent(name)).reverse()
      return [path.join('/'), this.stored.contentOf(node)?.toString() ?? '']
    })
    return Object.fromEntries(paths)
  }

  id(path: string): string {
    return this.stored.find(path)!.id
  }

  select(...paths: string[]): FileItem[] {
    return paths.map((path) => ({ id: this.id(path), name: path.split('/').at(-1)! }) as FileItem)
  }
}

async function asInPage<T>(answer: Promise<T>): Promise<T> {
  return answer.catch((error: unknown) => {
    throw error instanceof Failure ? new ApiError(error.status, error.code, error.message) : error
  })
}

/** Nobody stops it, nobody hears of it, and no wait is long. */
const clock: Clock = {
  after: (_, run) => {
    const timer = setTimeout(run)
    return () => clearTimeout(timer)
  },
}
export const untold = { stop: new AbortController().signal, clock, setStatus: () => {} }

/** Runs what writes, and gives the rows as the user sees them in the end. */
export async function rowsAfter<Row extends ReviewedRow>(
  rows: Row[],
  apply: (context: RunContext<Row>) => Promise<unknown>,
): Promise<Row[]> {
  let last = rows
  const setRows = (now: Row[]) => {
    last = now
  }
  await apply({ ...untold, setRows })
  return last
}
