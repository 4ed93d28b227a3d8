import type { FileAccount } from '../../shared/accounts/session.ts'
import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { BLOB, FILES } from '../jmap/capabilities.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import { isId } from '../jmap/ids.ts'
import { type ReadCall, type ReadRules, readCall } from '../jmap/read-call.ts'
import { Failure } from '../lib/failure.ts'
import type { FileCoordinator } from './coordination/file-coordinator.ts'
import { isFileNode } from './file-node.ts'
import { FileTree } from './file-tree.ts'

const MAX_NODES = 4000

const DENIED = [403, 'FILE_PERMISSION', 'This account does not permit reading these files.'] as const
const readRules: ReadRules = {
  methods: {
    'FileNode/query': [FILES],
    'FileNode/get': [FILES],
    'FileNode/changes': [FILES],
    'Blob/get': [BLOB],
  },
  readOnly: [405, 'READ_ONLY', 'This operation only reads files.'],
  errors: {
    forbidden: DENIED,
    accountReadOnly: DENIED,
    accountNotFound: DENIED,
    anchorNotFound: [409, 'FILES_CHANGED', 'Files changed while loading. Refresh this folder before continuing.'],
  },
  failed: [502, 'FILES_FAILED', 'Files could not load from this server.'],
}

export interface ReadFiles {
  tree: FileTree
  /** The state for a write that is based on these nodes. */
  state: string
  /** The requested ids that don't exist. */
  missingIds: string[]
}

/** Reads the file storage of one account. */
export class FilesJmap {
  readonly connection: JmapConnection
  readonly account: FileAccount
  readonly call: ReadCall
  /** Undefined if there is no document editor, for which changes would have to wait. */
  readonly coordinator?: FileCoordinator

  constructor(connection: JmapConnection, accountId: unknown, coordinator?: FileCoordinator) {
    const { fileAccounts, capabilities } = connection.session
    const account = fileAccounts.find(({ id }) => id === accountId)
    if (!account || !capabilities.includes(FILES))
      throw new Failure(403, 'FILES_UNAVAILABLE', 'File storage is unavailable for this account.')
    this.connection = connection
    this.account = account
    this.coordinator = coordinator
    this.call = readCall(connection, account.id, readRules)
  }

  /** Identifies the account among those of all mail servers. */
  get address(): { serverUrl: string; accountId: string } {
    return { serverUrl: this.connection.server.sessionUrl, accountId: this.account.id }
  }

  /** The account's capability for files. */
  get capability(): JsonObject {
    const capability = this.connection.session.accountCapabilities[this.account.id]?.[FILES]
    return objectOf(capability)
  }

  get writable(): boolean {
    return this.connection.server.mailActions === true && !this.account.readOnly
  }

  get canUpload(): boolean {
    return this.connection.session.uploadUrl !== null
  }

  /** The maximum size of a file, in bytes. */
  get uploadLimit(): number {
    const { maxSizeUpload } = this.connection.session.coreLimits
    return isWholeNumber(maxSizeUpload, 1) ? maxSizeUpload : ATTACHMENT_LIMIT
  }

  checkWritable(): void {
    if (!this.writable)
      throw new Failure(403, 'FILE_WRITES_DISABLED', 'File changes are unavailable for this connection.')
  }

  /** Reads nodes together with all folders above them. `ids` can be a result reference. */
  async get(ids: unknown): Promise<ReadFiles> {
    const response = await this.call('FileNode/get', { ids, fetchParents: true })
    const { list, state, notFound } = response
    // If the nodes were read in several batches, folders occur more than once.
    const nodes = Array.isArray(list)
      ? [...new Map(list.map((node) => [isObject(node) ? node.id : node, node])).values()]
      : []
    if (!Array.isArray(list) || nodes.length > MAX_NODES || !isNonEmptyString(state) || !nodes.every(isFileNode))
      throw invalidFiles('The server returned invalid file details.')
    return { tree: this.createTree(nodes), state, missingIds: Array.isArray(notFound) ? notFound.filter(isId) : [] }
  }

  createTree(nodes: ConstructorParameters<typeof FileTree>[0]): FileTree {
    const { account, writable, canUpload, connection } = this
    return new FileTree(nodes, {
      account,
      writable,
      canUpload,
      canDownload: connection.session.downloadUrl !== null,
    })
  }
}

export function invalidFiles(message: string): Failure {
  return new Failure(502, 'INVALID_FILE_DATA', message)
}

export function filesChanged(): Failure {
  return new Failure(...readRules.errors.anchorNotFound!)
}
