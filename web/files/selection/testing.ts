/*
 * Joins the page's file functions to the server's own code inside a test. `TestFiles` starts a
 * seeded mail server and offers an account whose source calls the server functions directly, where
 * the page would send requests. Tests set its public fields to lose responses or to slip in
 * changes, then look at what is stored. `applyToRows` runs a reviewed change with a context that
 * doesn't cancel or wait, and returns the rows that were set last.
 */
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
import type { FileAccount } from './reviewed-folder.ts'

/** Ann's files on a mail server of this test, with the functions that the page uses. */
export class TestFiles {
  readonly server: MailServer
  /**
   * Replaced by `signInAgain`. The source reads this field at each call, so `account` stays valid
   * after that.
   */
  #files: FilesJmap
  readonly account: FileAccount
  /** The number of actions in each request. */
  readonly batchSizes: number[] = []
  /** How many of the next responses are lost. */
  lostResponses = 0
  /** Called before each request, for changes by somebody else. */
  beforeRequest = () => {}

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
        collection: (_, ids) => withApiErrors(readFileCollection(this.#files, ids)),
        list: (_, options) => withApiErrors(readFilePage(this.#files, options)),
        saveAll: async (_, actions) => {
          this.batchSizes.push(actions.length)
          this.beforeRequest()
          const outcomes = await withApiErrors(new FileActions(this.#files).saveAll(actions))
          // The changes are stored by now and only the answer is lost. With 2, the next two saves
          // end like this and the third returns its outcomes.
          if (this.lostResponses-- > 0) throw new ApiError(503, 'CONNECTION_FAILED', 'Lost')
          return outcomes
        },
      },
    }
  }

  async signInAgain(): Promise<void> {
    this.#files = await filesOf(this.server)
  }

  get stored() {
    return this.server.account(ANN.login).files
  }

  /** The contents of all files by path. Empty for folders. */
  get contents(): Record<string, string> {
    const paths = this.stored.nodes.all().map((node) => {
      // The node comes first and its ancestors follow upwards, so the reversed list of `a.txt` and
      // `Docs` gives `Docs/a.txt`.
      const path = [node, ...this.stored.ancestorsOf(node)].map(({ name }) => decodeURIComponent(name)).reverse()
      return [path.join('/'), this.stored.contentOf(node)?.toString() ?? '']
    })
    return Object.fromEntries(paths)
  }

  id(path: string): string {
    return this.stored.find(path)!.id
  }

  select(...paths: string[]): FileItem[] {
    // Only `id` and `name` are filled in: code that reads another field, such as `size`, gets
    // undefined in spite of the type.
    return paths.map((path) => ({ id: this.id(path), name: path.split('/').at(-1)! }) as FileItem)
  }
}

async function withApiErrors<T>(result: Promise<T>): Promise<T> {
  return result.catch((error: unknown) => {
    // A failure of the server becomes the error that the page knows from its requests. Other
    // errors pass unchanged.
    throw error instanceof Failure ? new ApiError(error.status, error.code, error.message) : error
  })
}

/** A context without cancellation, status or real delays. */
const clock: Clock = {
  after: (_, run) => {
    // Ignores the requested delay but still runs in a later task, so a caller can cancel it first.
    const timer = setTimeout(run)
    return () => clearTimeout(timer)
  },
}
export const context = { stop: new AbortController().signal, clock, setStatus: () => {} }

/** Applies changes, and returns the final rows. */
export async function applyToRows<Row extends ReviewedRow>(
  rows: Row[],
  apply: (context: RunContext<Row>) => Promise<unknown>,
): Promise<Row[]> {
  let last = rows
  const setRows = (now: Row[]) => {
    last = now
  }
  await apply({ ...context, setRows })
  return last
}
