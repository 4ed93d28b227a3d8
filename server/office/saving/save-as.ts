import type { IncomingHttpHeaders } from 'node:http'
import type { Readable } from 'node:stream'
import { contentRevision, type FileNode } from '../../files/file-node.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import type { FileStaging } from '../../files/staging/file-staging.ts'
import { FileStagingService } from '../../files/staging/file-staging-service.ts'
import { contentHash } from '../../files/writing/content-hash.ts'
import { findByName } from '../../files/writing/places.ts'
import { isSameFileName } from '../../jmap/file-names.ts'
import { Failure } from '../../lib/failure.ts'
import { revisionOf } from '../../lib/revision.ts'
import { documentType, fileChanged, type OfficeDocuments, readDocument } from '../documents.ts'
import type { OfficeAccess, OfficeGrant } from '../office-grants.ts'
import { copyBody } from './copy-body.ts'
import { typeOfExtension } from './document-types.ts'
import { isPassing } from './late-saves.ts'
import type { OfficeBody } from './office-body.ts'
import { planOfficeRelative } from './relative-plan.ts'
import { type OfficeRelativeRequest, officeRelativeRequest, splitName } from './relative-request.ts'

const MOST_ROUNDS = 32

interface CopiedDocument {
  name: string
  version: string
  access: OfficeAccess
}

/**
 * Puts what an editor has into a further document. Its staged upload has an id that follows from what was asked for: a
 * repeated request finds it, and with it the document that it has made.
 */
export class SaveAs {
  readonly #documents: OfficeDocuments
  readonly #staging: FileStaging

  constructor(documents: OfficeDocuments, staging: FileStaging) {
    this.#documents = documents
    this.#staging = staging
  }

  async putRelativeFile(
    token: string,
    fileId: string,
    stream: Readable,
    headers: IncomingHttpHeaders,
  ): Promise<CopiedDocument> {
    const { grants } = this.#documents
    const grant = grants.resolve(token, fileId)
    if (!grant.relativeWritable) throw disabled(501)
    const { revision } = grant
    const { item } = await this.#documents.ask(grant, (files) =>
      this.#documents.current(files, grant, { allowChanged: true }),
    )
    const request = officeRelativeRequest(headers, item.name)
    return this.#documents.receive(grant, stream, headers['content-length'], async (body) => {
      if (request.size !== undefined && request.size !== body.size)
        throw new Failure(400, 'OFFICE_SIZE_INVALID', 'The document body does not match its declared size.')
      const { mode, name, overwrite } = request
      const id = uploadIdOf([grant.nodeId, revision, mode, name, overwrite, body.hash, body.size])
      // A document that may be written over has its own editors, whose turn this has to wait for.
      const target = overwrite
        ? await this.#documents.ask(grant, (files) => findByName(files, { name, parentId: item.parentId }))
        : undefined
      const targets = target?.node ? [target.node.id] : []
      return this.#documents.withFile(token, fileId, { targets }, async (current, files) => {
        if (!current.relativeWritable) throw disabled(403)
        const upload = { id, body, stages: new FileStagingService(files, this.#staging) }
        const known = await this.#made(files, upload)
        const node =
          known ??
          (await this.#make(files, current, request, upload, targets).catch((error: unknown) => {
            // Another look tells what became of it.
            if ((error as Failure).code === 'FILE_SAVE_UNCERTAIN') return this.#made(files, upload)
            throw error
          }))
        if (!node) throw fileChanged()
        return this.#opened(files, current, node, id)
      })
    })
  }

  /** The document that an earlier request for the same has made, unless somebody has changed or deleted it since. */
  async #made(files: FilesJmap, { id, body, stages }: Upload): Promise<FileNode | undefined> {
    const stage = stages.list().find((each) => each.id === id)
    if (!stage) return undefined
    if (stage.phase === 'pending')
      try {
        return await published(stages, id)
      } catch (error) {
        // Only what nobody can tell yet has to be asked again.
        if (isPassing(error)) throw error
      }
    const found = stage.result && (await files.get([stage.result.id])).tree.find(stage.result.id)
    const isSame = found && isSameFileName(found.name, stage.name) && found.size === body.size
    if (isSame && (await contentHash(files, found)) === body.hash) return found
    await this.#staging.discard(stages.scope, id, [])
    return undefined
  }

  /**
   * It does not matter whether the document is still as the editor knows it: a further one is what saves the work of
   * somebody whom another change has overtaken.
   */
  async #make(
    files: FilesJmap,
    grant: OfficeGrant,
    request: OfficeRelativeRequest,
    { id, body, stages }: Upload,
    targets: string[],
  ): Promise<FileNode> {
    const { grants } = this.#documents
    const source = await this.#documents.current(files, grant, { allowChanged: true })
    const lockOf = (nodeId: string) => grants.turns.locks.find({ ...files.address, nodeId })
    let isStaged = false
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const { name, parentId, replacement } = await planOfficeRelative(files, source.item.parentId, request, lockOf)
      if (replacement && !targets.includes(replacement.id)) throw fileChanged()
      try {
        if (isStaged) await stages.rename(id, name)
        else {
          const { size } = body
          const { extension } = splitName(name)
          const isAlike = extension === splitName(source.item.name).extension
          const mediaType = isAlike ? documentType(source) : typeOfExtension(extension)
          await stages.create(id, {
            name,
            parentId,
            mediaType,
            size,
            lastModified: 0,
            ...(replacement && { replacement }),
          })
          await copyBody(this.#staging, stages.scope, id, body)
          isStaged = true
        }
        return await published(stages, id, async () => grants.assertActive(grant))
      } catch (error) {
        const isTaken = error instanceof Failure && ['FILE_EXISTS', 'FILES_CHANGED'].includes(error.code)
        if (request.mode === 'suggested' && isTaken) continue
        if (!isPassing(error)) await stages.discard(id).catch(() => {})
        throw error
      }
    }
    throw new Failure(503, 'OFFICE_RELATIVE_BUSY', 'The destination keeps changing. Try again shortly.')
  }

  async #opened(files: FilesJmap, grant: OfficeGrant, node: FileNode, reuseKey: string): Promise<CopiedDocument> {
    const { session, accountId, relativeWritable, ends } = grant
    const document = await readDocument(files, node.id)
    const { item } = document
    const revision = contentRevision(node)
    const { name, parentId } = item
    const place = { nodeId: node.id, name, parentId, mediaType: documentType(document) }
    const opened = { session, accountId, ...place, revision, writable: item.replaceable, relativeWritable }
    return { name, version: revision, access: this.#documents.grants.issue(opened, { ends, reuseKey }) }
  }
}

interface Upload {
  id: string
  body: OfficeBody
  stages: FileStagingService
}

async function published(stages: FileStagingService, id: string, beforeWrite?: () => Promise<void>): Promise<FileNode> {
  let node: FileNode | undefined
  await stages.publish(id, {
    beforeWrite,
    confirmed: (found) => {
      node = found
    },
  })
  // Whoever may add to a folder without looking into it cannot go on in what lies there.
  if (node) return node
  throw new Failure(404, 'OFFICE_FILE_UNAVAILABLE', 'This document is unavailable or no longer shared with you.')
}

/** The same for the same request. */
function uploadIdOf(request: unknown): string {
  const digest = revisionOf(request)
  const parts = [digest.slice(0, 8), digest.slice(8, 12), `8${digest.slice(13, 16)}`, `8${digest.slice(17, 20)}`]
  return [...parts, digest.slice(20, 32)].join('-')
}

function disabled(status: number): Failure {
  return new Failure(status, 'OFFICE_RELATIVE_DISABLED', 'This document session does not permit Save As.')
}
