import type { ImapFlow, ImapResponse } from 'imapflow'
import { isRefusal } from './classify.ts'
import { folderArgument, type ImapFlowInternals, isValidFolderName } from './imapflow-internals.ts'

/** How many folders are checked again with each list. People with hundreds of them shouldn't notice any delay. */
const BATCH_SIZE = 30

type Client = ImapFlow & ImapFlowInternals

/**
 * Knows which shared folders the user may read (RFC 4314). Some can only be seen, but several servers report their
 * STATUS all the same.
 */
export class ReadRights {
  /** By path. Those that were checked last are at the end. */
  readonly #mayRead = new Map<string, boolean>()

  mayRead(path: string): boolean {
    return this.#mayRead.get(path) !== false
  }

  /** Checks known folders again, as their owner may have changed the rights. */
  async recheck(client: Client): Promise<void> {
    await this.#check(client, [...this.#mayRead.keys()].slice(0, BATCH_SIZE))
  }

  /** Checks the folders that were listed for the first time. */
  async checkNew(client: Client, listedPaths: string[]): Promise<void> {
    const paths = new Set(client.capabilities.has('ACL') ? listedPaths.filter((path) => isShared(client, path)) : [])
    for (const path of this.#mayRead.keys()) if (!paths.has(path)) this.#mayRead.delete(path)
    await this.#check(
      client,
      [...paths].filter((path) => !this.#mayRead.has(path)),
    )
  }

  async #check(client: Client, paths: string[]): Promise<void> {
    await Promise.all(paths.map((path) => this.#checkFolder(client, path)))
  }

  async #checkFolder(client: Client, path: string): Promise<void> {
    const before = this.mayRead(path)
    this.#mayRead.delete(path)
    this.#mayRead.set(path, before)
    const note = async ({ attributes: [, rights] = [] }: ImapResponse) => {
      this.#mayRead.set(path, String(rights?.value).includes('r'))
    }
    try {
      const { next } = await client.exec('MYRIGHTS', [folderArgument(client, path)], { untagged: { MYRIGHTS: note } })
      next()
    } catch (error) {
      // The folder may have been deleted.
      if (!isRefusal(error)) throw error
    }
  }
}

function isShared({ namespaces }: Client, path: string): boolean {
  const shared = [namespaces?.other, namespaces?.shared].flatMap((group) => group || [])
  return isValidFolderName(path) && shared.some(({ prefix }) => prefix !== '' && path.startsWith(prefix))
}
