import { isDeepStrictEqual } from 'node:util'
import type { ImapAttribute, ImapFlow, ImapResponse } from 'imapflow'
import { countRange, packMessageRange } from 'imapflow/lib/tools.js'
import { waitForUserTurn } from '../../lib/concurrency.ts'
import { BridgeError } from '../bridge-error.ts'
import { isRefusal } from './classify.ts'
import { toDovecotSearch } from './dovecot-search.ts'
import { expandRange, sortAscending } from './expand-range.ts'
import { atom } from './imapflow-internals.ts'
import { type SearchResult, searchOlder, toSearchResult, type UidRange } from './message-limit.ts'
import type { ResponseLimit } from './response-limit.ts'
import { type SearchNode, searchKeys, withoutTildes, withoutUids } from './search-node.ts'
import type { ImapFlowExecutor, SelectedFolder } from './selected-folder.ts'
import type { ServerQuirks } from './server-quirks.ts'

/** Honest responses are smaller: the UIDs of all messages in a folder. */
const MAX_UIDS_BYTES = 8_000_000
/** Processing more UIDs than this takes long enough to let other requests in between. */
const MANY_UIDS = 50_000

/** Searches and sorts the messages of a folder, also at servers that don't support the whole search. */
export class ImapSearch {
  readonly #client: ImapFlow & ImapFlowExecutor
  readonly #folder: SelectedFolder
  readonly #responseLimit: ResponseLimit
  readonly #quirks: ServerQuirks

  constructor(
    client: ImapFlow & ImapFlowExecutor,
    folder: SelectedFolder,
    responseLimit: ResponseLimit,
    quirks: ServerQuirks,
  ) {
    this.#client = client
    this.#folder = folder
    this.#responseLimit = responseLimit
    this.#quirks = quirks
  }

  search(path: string, node: SearchNode): Promise<number[]> {
    return this.#retryWithoutTildes(node, (accepted) => this.#searchAll(path, accepted))
  }

  async #searchAll(path: string, node: SearchNode): Promise<number[]> {
    const newest = await this.#searchFresh(path, () => this.#search(node)).catch(async (error) => {
      const simpler = isRefusal(error) ? withoutUids(node) : undefined
      if (!simpler) throw error
      return { uids: (await this.search(path, simpler.node)).filter(simpler.matches) }
    })
    const searchRange = ({ first, last }: UidRange) => this.#search({ and: [node, { uid: `${first}:${last}` }] })
    const searchRanges = (ranges: UidRange[]) =>
      this.#folder.readFresh(path, () => Promise.all(ranges.map(searchRange)))
    return sortAscending(await searchOlder(newest, searchRanges))
  }

  sort(path: string, node: SearchNode): Promise<number[]> {
    return this.#retryWithoutTildes(node, (accepted) => this.#sortAll(path, accepted))
  }

  async #retryWithoutTildes<T>(node: SearchNode, search: (node: SearchNode) => Promise<T>): Promise<T> {
    try {
      return await search(node)
    } catch (error) {
      const accepted = withoutTildes(node)
      if (!isRefusal(error) || isDeepStrictEqual(accepted, node)) throw error
      return search(accepted)
    }
  }

  async #sortAll(path: string, node: SearchNode): Promise<number[]> {
    const { charset, keys } = this.#searchKeys(node)
    // Once UTF-8 folder names are enabled, Courier accepts no other charset.
    const supportedCharset = this.#client.enabled.has('UTF8=ACCEPT') ? 'UTF-8' : charset
    // Messages of the same second come with the oldest first, even if REVERSE is requested.
    const sort = () => this.#readUids('SORT', [[atom('ARRIVAL')], atom(supportedCharset), ...keys])
    return (await this.#searchFresh(path, sort)).uids.reverse()
  }

  /** Returns those of the messages that still exist. */
  existingUids(path: string, uids: readonly number[]): Promise<number[]> {
    return this.search(path, { uid: packMessageRange([...uids]) })
  }

  /** Runs a search, and repeats it in the traditional form if the server has returned only a count. */
  async #searchFresh<T>(path: string, search: () => Promise<T>): Promise<T> {
    const { sendsSearchRanges } = this.#quirks
    const result = await this.#folder.readFresh(path, search)
    return this.#quirks.sendsSearchRanges === sendsSearchRanges ? result : this.#folder.readFresh(path, search)
  }

  #search(node: SearchNode): Promise<SearchResult> {
    const { charset, keys } = this.#searchKeys(node)
    // With UTF-8 enabled, a search must not specify a charset (RFC 9755, section 3).
    const needsCharset = charset === 'UTF-8' && !this.#client.enabled.has('UTF8=ACCEPT')
    return this.#readUids('SEARCH', needsCharset ? [atom('CHARSET'), atom(charset), ...keys] : keys)
  }

  #searchKeys(node: SearchNode) {
    return searchKeys(/^dovecot/i.test(String(this.#client.serverInfo?.name)) ? toDovecotSearch(node) : node)
  }

  /**
   * Runs SEARCH or SORT and returns the UIDs in the server's order. In a large folder, the numbers take long to send
   * and to parse, so ranges are requested if the server can return them.
   */
  async #readUids(command: 'SEARCH' | 'SORT', attributes: ImapAttribute[]): Promise<SearchResult> {
    const uidLists: number[][] = []
    const responseLimit = this.#responseLimit
    const noteUids = async ({ numbers, attributes = [] }: ImapResponse) => {
      if (!responseLimit.takeUids((numbers ?? attributes).length)) return
      uidLists.push(numbers ?? attributes.map((attribute) => Number(attribute?.value)).filter(Number.isSafeInteger))
    }
    const untagged = {
      // `shortenResponse` turns long responses to SORT into SEARCH.
      ...{ SEARCH: noteUids, SORT: noteUids },
      ESEARCH: async ({ attributes = [] }: ImapResponse) => {
        const returned = (name: string) => {
          const index = attributes.findIndex((attribute) => attribute?.value === name)
          return index < 0 ? '' : String(attributes[index + 1]?.value)
        }
        const range = returned('ALL')
        if (!range && Number(returned('COUNT')) > 0) this.#quirks.sendsSearchRanges = false
        // A range of a few bytes can contain more UIDs than fit into memory.
        const count = countRange(range)
        if (!responseLimit.takeUids(count)) return
        if (count > MANY_UIDS) await waitForUserTurn()
        uidLists.push(expandRange(range))
      },
    }
    const requestsRanges = this.#client.capabilities.has(`E${command}`) && this.#quirks.sendsSearchRanges
    const returnOptions = requestsRanges ? [atom('RETURN'), [atom('ALL')]] : []
    const response = await responseLimit.enforce({ extraBytes: MAX_UIDS_BYTES }, () =>
      this.#folder.command(`UID ${command}`, [...returnOptions, ...attributes], untagged),
    )
    if (responseLimit.isExceeded) throw new BridgeError('limit')
    // The caller will need a while to process so many.
    if (uidLists.reduce((sum, { length }) => sum + length, 0) > MANY_UIDS) await waitForUserTurn()
    return toSearchResult(this.#client, uidLists.length === 1 ? uidLists[0]! : uidLists.flat(), response)
  }
}
