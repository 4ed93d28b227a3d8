/*
 * Validates what the page asks for, matches the document's name with the actions of the configured
 * editor, and issues the grant with which the editor then reaches the document. Asking for the
 * options issues no grant. A launch first delivers late saves if it is for editing, then reads,
 * chooses the action and issues the grant while it holds the document in the coordinator. If the
 * address can't be built afterwards, the grant is revoked again.
 */
import type { OfficeLaunch, OfficeOptions } from '../../shared/files/office.ts'
import { exactRecord, oneOf, optional } from '../../shared/lib/record.ts'
import { FilesJmap } from '../files/files-jmap.ts'
import { checkDestination } from '../files/writing/destinations.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import { isId } from '../jmap/ids.ts'
import { Failure } from '../lib/failure.ts'
import { isRevision } from '../lib/revision.ts'
import type { OfficeHostSettings } from '../office-settings.ts'
import type { SignInSession } from '../session-types.ts'
import { isLanguageTag, officeActionUrl } from './discovery/action-url.ts'
import { type OfficeDiscovery, selectOfficeAction } from './discovery/office-discovery.ts'
import type { OfficeActionName } from './discovery/parse-discovery.ts'
import { documentType, type OfficeDocument, readDocument } from './office-documents.ts'
import type { OfficeGrants } from './office-grants.ts'
import type { LateSaves } from './saving/late-saves.ts'

/** The WOPI capabilities of this server, which an editor may require. */
const CAPABILITIES = ['locks', 'update']

interface LaunchRequest {
  accountId: string
  id: string
  /** The revision in the page's list of files. */
  revision: string
  action: OfficeActionName
  language?: string
}

/**
 * Each field needs a check here, even the optional `language`, because the mapped type removes the
 * optional marks from the keys but keeps undefined as a possible value.
 */
const isLaunchRequest = exactRecord<{ [Field in keyof Required<LaunchRequest>]: LaunchRequest[Field] }>({
  accountId: isId,
  id: isId,
  revision: isRevision,
  action: oneOf('view', 'edit'),
  language: optional(isLanguageTag),
})

interface LauncherOptions {
  settings: OfficeHostSettings
  discovery: OfficeDiscovery
  grants: OfficeGrants
  lateSaves: LateSaves
}

/** Opens documents in the editor. */
export class Launcher {
  readonly #options: LauncherOptions

  constructor(options: LauncherOptions) {
    this.#options = options
  }

  async officeOptions(connection: JmapConnection, input: object): Promise<OfficeOptions> {
    const request = parseRequest({ ...input, action: 'view' })
    const files = new FilesJmap(connection, request.accountId)
    const { item } = await this.#readCurrent(files, request)
    const actions = await this.#options.discovery.get()
    // Availability depends on the file's name, the action and the capabilities, not on the user's
    // rights. That is why `edit` also needs `item.replaceable`.
    const isAvailable = (action: OfficeActionName) =>
      selectOfficeAction(actions, item.name, action, CAPABILITIES) !== undefined
    const savedAt = this.#options.lateSaves.expectedTime({ ...files.address, nodeId: request.id })
    return {
      view: isAvailable('view'),
      edit: item.replaceable && isAvailable('edit'),
      ...(savedAt !== undefined && { savedAt }),
    }
  }

  async launchOffice(session: SignInSession, connection: JmapConnection, input: unknown): Promise<OfficeLaunch> {
    const { grants, discovery, lateSaves, settings } = this.#options
    const request = parseRequest(input)
    const { accountId, id, action, language } = request
    const files = new FilesJmap(connection, accountId)
    const writable = action === 'edit'
    // Fails early with 403 or an unavailable document, before anything is delivered. It can't
    // replace the reading under the coordinator, since a delivery or another user's save may
    // follow it.
    await this.#readCurrent(files, request)
    const actions = await discovery.get()
    if (writable) await lateSaves.deliver(files, id)
    const { coordinator } = grants
    // Each save updates the revision in all grants for the document. So nobody may save it after it was read and before
    // the new grant exists.
    return coordinator.withNodes(files.address, [id], async () => {
      // Suppose this read revision A outside the coordinator and a save then moved the existing
      // grants from A to B. The new grant would still be issued with A, miss that update, and be
      // told at its first request that the document changed outside the editor.
      const document = await this.#readCurrent(files, request)
      const { item, revision } = document
      const { name, parentId } = item
      const officeAction = selectOfficeAction(actions, name, action, CAPABILITIES)
      if (!officeAction)
        throw new Failure(
          415,
          'OFFICE_FORMAT_UNAVAILABLE',
          'The configured editor does not support this document action.',
        )
      const relativeWritable = writable && (await canAddTo(files, parentId))
      const documentProperties = { nodeId: id, name, parentId, mediaType: documentType(document) }
      // Without a `reuseKey`, each launch gets a new token and counts towards the user's limit of
      // grants, even for a document that is already open. The `fileId` stays the same for
      // everybody who opens this document.
      const access = grants.issue({ session, accountId, ...documentProperties, revision, writable, relativeWritable })
      try {
        const wopiSrc = new URL(access.fileId, settings.publicBaseUrl).href
        const url = officeActionUrl(officeAction.urlTemplate, { language, wopiSrc })
        // The token's time is the earlier of the grant's end and the sign-in's end. With a grant
        // of 8 hours and a sign-in that lasts 3 more, the editor is told 3 hours.
        return { name, action, url, accessToken: access.token, accessTokenExpires: access.expires }
      } catch (error) {
        // Nobody has received the token yet, so the grant would be useless but still count towards
        // the user's limit until it ends.
        grants.revoke(access.token)
        throw error
      }
    })
  }

  /**
   * Ignores the requested revision, since editors may save a document after they were closed, when the page doesn't
   * know its new revision yet.
   */
  async #readCurrent(files: FilesJmap, { id, action }: LaunchRequest): Promise<OfficeDocument> {
    const document = await readDocument(files, id)
    if (action === 'edit' && !document.item.replaceable)
      throw new Failure(403, 'OFFICE_READ_ONLY', 'This file no longer permits editing.')
    return document
  }
}

function parseRequest(input: unknown): LaunchRequest {
  if (isLaunchRequest(input)) return input
  throw new Failure(400, 'OFFICE_LAUNCH_INVALID', 'Choose a current document and editor action.')
}

async function canAddTo(files: FilesJmap, parentId: string | null): Promise<boolean> {
  const { tree } = await files.get(parentId === null ? [] : [parentId])
  try {
    checkDestination(files, tree, parentId)
    return true
  } catch (error) {
    // Missing permission is an answer, not a failure: the document opens without the right to save
    // copies. Anything else is thrown on and stops the launch.
    if (error instanceof Failure && error.status === 403) return false
    throw error
  }
}
