import type { DavRequest } from './calendar/caldav.ts'
import { type Reply, reply } from './http.ts'
import type { Account } from './store/account.ts'
import { emptyNode, type FileNode } from './store/files.ts'
import type { Store } from './store/store.ts'

/** The files of an account over WebDAV, as far as other programs create, replace and read them. */
export class FileDav {
  readonly #store: Store
  readonly #decodesNames: () => boolean

  constructor(store: Store, decodesNames: () => boolean) {
    this.#store = store
    this.#decodesNames = decodesNames
  }

  /** Returns undefined for other paths. */
  handle(user: Account, { method, url, headers, body }: DavRequest): Reply | undefined {
    const [, , kind, login = '', ...path] = url.pathname.replace(/\/$/, '').split('/')
    const owner = kind === 'file' ? this.#store.findByLogin(decodeURIComponent(login)) : undefined
    if (!owner) return undefined
    if (owner !== user) return reply(403, '')
    // Stalwart uses names exactly as the URL encodes them, so it only finds files whose names are stored like that.
    const names = this.#decodesNames() ? path.map(decodeURIComponent) : path
    const { files } = owner
    const node = files.findByStoredNames(names)
    switch (method) {
      case 'PROPFIND':
        return reply(node || names.length === 0 ? 207 : 404, '')
      case 'GET':
        return node?.blobId ? reply(200, files.contentOf(node) ?? '') : reply(404, '')
      case 'PUT':
        return this.#put(owner, names, node, body, headers['content-type'])
      case 'MKCOL':
        if (node) return reply(405, '')
        return this.#add(owner, names, 'directory') ? reply(201, '') : reply(409, '')
      default:
        return undefined
    }
  }

  #put(owner: Account, names: string[], existing: FileNode | undefined, source: Buffer, type: unknown): Reply {
    const node = existing ?? this.#add(owner, names, 'file')
    if (!node) return reply(409, '')
    owner.files.setContent(node, { source })
    owner.files.change(node, { modified: this.#store.clock.now(), type: typeof type === 'string' ? type : null })
    return reply(existing ? 204 : 201, '')
  }

  /** Adds a node. A file gets the shares of its folder, a new folder gets none. */
  #add({ files }: Account, names: string[], kind: FileNode['kind']): FileNode | undefined {
    const parent = names.length > 1 ? files.findByStoredNames(names.slice(0, -1)) : undefined
    if (names.length > 1 && parent?.kind !== 'directory') return undefined
    const shareWith = new Map(kind === 'file' ? parent?.shareWith : [])
    return files.add({
      ...emptyNode(this.#store.clock.now()),
      ...{ kind, shareWith, name: names.at(-1)!, parentId: parent?.id ?? null },
    })
  }
}
