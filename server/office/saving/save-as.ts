/*
 * Saves what an editor sends as another document and returns access to it. The body is received
 * first because its hash and size are part of the upload id. Then an earlier copy with this id is
 * looked up; if there is none, a destination is planned and the body is staged and published
 * there. Finally, the copy is opened with a grant of its own. The stage connects repeated
 * requests, so it stays after temporary failures and is discarded after lasting ones.
 */
import type { IncomingHttpHeaders } from 'node:http'
import type { Readable } from 'node:stream'
import { contentRevision, type FileNode } from '../../files/file-node.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import type { FileStaging } from '../../files/staging/file-staging.ts'
import { FileStagingService } from '../../files/staging/file-staging-service.ts'
import { contentHash } from '../../files/writing/content-hash.ts'
import { findByName } from '../../files/writing/destinations.ts'
import { isSameFileName } from '../../jmap/file-names.ts'
import { Failure } from '../../lib/failure.ts'
import { revisionOf } from '../../lib/revision.ts'
import { documentType, fileChanged, type OfficeDocuments, readDocument } from '../office-documents.ts'
import type { OfficeAccess, OfficeGrant } from '../office-grants.ts'
import { copyBody } from './copy-body.ts'
import { typeOfExtension } from './document-types.ts'
import { isTemporary } from './late-saves.ts'
import type { OfficeBody } from './office-body.ts'
import { planOfficeRelative } from './relative-plan.ts'
import { type OfficeRelativeRequest, officeRelativeRequest, splitName } from './relative-request.ts'

/**
 * Limits how often a destination is planned anew because it was taken between planning and
 * publishing. Each plan may try several names itself.
 */
const MAX_ATTEMPTS = 32

interface CopiedDocument {
  name: string
  version: string
  access: OfficeAccess
}

/**
 * Saves the contents of an editor as a copy. The id of the staged upload is derived from the request. So a repeated
 * request finds the upload and the document that was created from it.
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
    // Refuses before the body is received. The same permission is checked again in withFile, since
    // the grant may have changed by then.
    if (!grant.relativeWritable) throw disabled(501)
    // Read before the body arrives, so a later change of the grant's revision doesn't alter the
    // upload id.
    const { revision } = grant
    const { item } = await this.#documents.runWithGrant(grant, (files) =>
      this.#documents.current(files, grant, { allowChanged: true }),
    )
    const request = officeRelativeRequest(headers, item.name)
    return this.#documents.receive(grant, stream, headers['content-length'], async (body) => {
      if (request.size !== undefined && request.size !== body.size)
        throw new Failure(400, 'OFFICE_SIZE_INVALID', 'The document body does not match its declared size.')
      const { mode, name, overwrite } = request
      // A different name, mode, overwrite choice, revision or body gives a different id, so only a
      // true repeat finds the earlier upload.
      const id = uploadIdOf([grant.nodeId, revision, mode, name, overwrite, body.hash, body.size])
      // If an existing document is overwritten, other editors may be using it, so this has to wait for them as well.
      const target = overwrite
        ? await this.#documents.runWithGrant(grant, (files) => findByName(files, { name, parentId: item.parentId }))
        : undefined
      // Stays empty if the name is still free. #createCopy then refuses to replace a document that
      // appears there later.
      const targets = target?.node ? [target.node.id] : []
      return this.#documents.withFile(token, fileId, { targets }, async (current, files) => {
        if (!current.relativeWritable) throw disabled(403)
        const upload = { id, body, stages: new FileStagingService(files, this.#staging) }
        const existing = await this.#findCopy(files, upload)
        const node =
          existing ??
          (await this.#createCopy(files, current, request, upload, targets).catch((error: unknown) => {
            // Check whether the copy was created.
            if ((error as Failure).code === 'FILE_SAVE_UNCERTAIN') return this.#findCopy(files, upload)
            throw error
          }))
        // Reached when the result of publishing was uncertain and no matching copy was found
        // afterwards.
        if (!node) throw fileChanged()
        return this.#openCopy(files, current, node, id)
      })
    })
  }

  /** Returns the document that an earlier request has created, unless somebody has changed or deleted it since. */
  async #findCopy(files: FilesJmap, { id, body, stages }: Upload): Promise<FileNode | undefined> {
    const stage = stages.list().find((each) => each.id === id)
    if (!stage) return undefined
    // A pending stage is published again under its id instead of being uploaded a second time.
    // After a lasting error, the code below checks for a result and otherwise discards the stage.
    if (stage.phase === 'pending')
      try {
        return await publish(stages, id)
      } catch (error) {
        // If the result is still unknown, the editor has to repeat the request.
        if (isTemporary(error)) throw error
      }
    const copy = stage.result && (await files.get([stage.result.id])).tree.find(stage.result.id)
    // Name and size are compared first, so the hash is needed only if both match.
    const isSame = copy && isSameFileName(copy.name, stage.name) && copy.size === body.size
    if (isSame && (await contentHash(files, copy)) === body.hash) return copy
    // Frees the id, under which #createCopy then stages the body again.
    await this.#staging.discard(stages.scope, id, [])
    return undefined
  }

  /**
   * The original may have changed since the editor loaded it. A copy is how users save their work after such a
   * conflict.
   */
  async #createCopy(
    files: FilesJmap,
    grant: OfficeGrant,
    request: OfficeRelativeRequest,
    { id, body, stages }: Upload,
    targets: string[],
  ): Promise<FileNode> {
    const { grants } = this.#documents
    const source = await this.#documents.current(files, grant, { allowChanged: true })
    const lockOf = (nodeId: string) => grants.coordinator.locks.find({ ...files.address, nodeId })
    // The body is copied only once. Later rounds just rename the stage, which is enough because
    // suggested names keep their extension and therefore their media type.
    let isStaged = false
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
      const { name, parentId, replacement } = await planOfficeRelative(files, source.item.parentId, request, lockOf)
      // Only a document that was passed to withFile as a target may be replaced. One that has
      // taken the name since then was not included there.
      if (replacement && !targets.includes(replacement.id)) throw fileChanged()
      try {
        if (isStaged) await stages.rename(id, name)
        else {
          const { size } = body
          const { extension } = splitName(name)
          // A copy with the same extension keeps the type of the original. If "Report.docx" is
          // saved as "Report.pdf", the type is derived from ".pdf" instead.
          const hasSameType = extension === splitName(source.item.name).extension
          const mediaType = hasSameType ? documentType(source) : typeOfExtension(extension)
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
        // Copying the body can take a while, so beforeWrite checks that the grant is still active.
        return await publish(stages, id, async () => grants.assertActive(grant))
      } catch (error) {
        const isTaken = error instanceof Failure && ['FILE_EXISTS', 'FILES_CHANGED'].includes(error.code)
        // The next plan finds the taken name and moves on to another number. A specific name must
        // not be changed, so its error goes to the editor.
        if (request.mode === 'suggested' && isTaken) continue
        // After a temporary failure the stage remains for a repeated request. An error while
        // discarding is ignored, so that the editor gets the original one.
        if (!isTemporary(error)) await stages.discard(id).catch(() => {})
        throw error
      }
    }
    throw new Failure(503, 'OFFICE_RELATIVE_BUSY', 'The destination keeps changing. Try again shortly.')
  }

  async #openCopy(files: FilesJmap, grant: OfficeGrant, node: FileNode, reuseKey: string): Promise<CopiedDocument> {
    const { session, accountId, relativeWritable, ends } = grant
    const document = await readDocument(files, node.id)
    const { item } = document
    // Taken from the node that was published or compared, not from the document just read. A
    // change in between is thus not recorded as what the editor saved.
    const revision = contentRevision(node)
    const { name, parentId } = item
    const documentProperties = { nodeId: node.id, name, parentId, mediaType: documentType(document) }
    const newGrant = {
      session,
      accountId,
      ...documentProperties,
      revision,
      writable: item.replaceable,
      relativeWritable,
    }
    // The new access takes over the end of the original grant. The upload id serves as the reuse
    // key, so a repeated request passes the same one.
    return { name, version: revision, access: this.#documents.grants.issue(newGrant, { ends, reuseKey }) }
  }
}

interface Upload {
  id: string
  body: OfficeBody
  stages: FileStagingService
}

async function publish(stages: FileStagingService, id: string, beforeWrite?: () => Promise<void>): Promise<FileNode> {
  let node: FileNode | undefined
  await stages.publish(id, {
    beforeWrite,
    onConfirmed: (confirmedNode) => {
      node = confirmedNode
    },
  })
  // If the user may add to the folder but not read it, the copy can't be opened.
  if (node) return node
  throw new Failure(404, 'OFFICE_FILE_UNAVAILABLE', 'This document is unavailable or no longer shared with you.')
}

/** Returns the same id for the same request. */
function uploadIdOf(request: unknown): string {
  const digest = revisionOf(request)
  // Cuts the digest into the UUID layout of 8-4-4-4-12 characters. The two fixed 8s fill the
  // places of the version and the variant, so the digest's characters at index 12 and 16 are left
  // out. The digest needs at least 32 characters.
  const parts = [digest.slice(0, 8), digest.slice(8, 12), `8${digest.slice(13, 16)}`, `8${digest.slice(17, 20)}`]
  return [...parts, digest.slice(20, 32)].join('-')
}

function disabled(status: number): Failure {
  return new Failure(status, 'OFFICE_RELATIVE_DISABLED', 'This document session does not permit Save As.')
}
