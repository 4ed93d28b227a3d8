/*
 * Turns a request from the page into an editor address with an access token, or tells which
 * actions the editor offers for a file. Both ways check the input first, then read the document
 * through the given mail connection and look for a matching action in the discovery. A launch
 * reads the document a second time within the turn for its node, and only the values from that
 * reading go into the grant.
 */
import type { OfficeLaunch, OfficeOptions } from '../../shared/files/office.ts'
import { exactRecord, oneOf, optional } from '../../shared/lib/record.ts'
import { FilesJmap } from '../files/files-jmap.ts'
import { checkDestination } from '../files/writing/places.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import { isId } from '../jmap/ids.ts'
import { Failure } from '../lib/failure.ts'
import { isRevision } from '../lib/revision.ts'
import type { OfficeHostSettings } from '../office-settings.ts'
import type { SignInSession } from '../session-types.ts'
import { isLanguageTag, officeActionUrl } from './discovery/action-url.ts'
import { type OfficeDiscovery, selectOfficeAction } from './discovery/office-discovery.ts'
import type { OfficeActionName } from './discovery/parse-discovery.ts'
import { documentType, type OfficeDocument, readDocument } from './documents.ts'
import type { OfficeGrants } from './office-grants.ts'
import type { LateSaves } from './saving/late-saves.ts'

/** What an editor may want of this server. */
const CAPABILITIES = ['locks', 'update']

interface LaunchRequest {
  accountId: string
  id: string
  /** As the page lists the file. */
  revision: string
  action: OfficeActionName
  language?: string
}

/**
 * The mapped type makes `language` a required key whose value may still be undefined. So the table
 * has to name a check for the optional field too, and leaving one out is a type error.
 */
const isLaunchRequest = exactRecord<{ [Field in keyof Required<LaunchRequest>]: LaunchRequest[Field] }>({
  accountId: isId,
  id: isId,
  revision: isRevision,
  action: oneOf('view', 'edit'),
  language: optional(isLanguageTag),
})

interface LaunchPlace {
  settings: OfficeHostSettings
  discovery: OfficeDiscovery
  grants: OfficeGrants
  late: LateSaves
}

/** Opens documents in the editor. */
export class Launcher {
  readonly #place: LaunchPlace

  constructor(place: LaunchPlace) {
    this.#place = place
  }

  async officeOptions(mailServer: JmapConnection, given: object): Promise<OfficeOptions> {
    // The action comes after the spread, so it replaces one in the input. With 'view', a file that
    // can't be replaced doesn't fail with 403 here but is reported with `edit: false`.
    const request = checked({ ...given, action: 'view' })
    const files = new FilesJmap(mailServer, request.accountId)
    const { item } = await this.#current(files, request)
    const actions = await this.#place.discovery.get()
    const offers = (action: OfficeActionName) =>
      selectOfficeAction(actions, item.name, action, CAPABILITIES) !== undefined
    const savedAt = this.#place.late.expected({ ...files.address, nodeId: request.id })
    return { view: offers('view'), edit: item.replaceable && offers('edit'), ...(savedAt !== undefined && { savedAt }) }
  }

  async launchOffice(session: SignInSession, mailServer: JmapConnection, given: unknown): Promise<OfficeLaunch> {
    const { grants, discovery, late, settings } = this.#place
    const request = checked(given)
    const { accountId, id, action, language } = request
    const files = new FilesJmap(mailServer, accountId)
    const writable = action === 'edit'
    // Only its failures matter here: a missing document or one that can't be edited is refused
    // before late saves are delivered. The result is dropped, since the document may change until
    // the turn begins.
    await this.#current(files, request)
    const actions = await discovery.get()
    // Has to finish before the reading below, so that the grant gets the revision that includes
    // these saves.
    if (writable) await late.deliver(files, id)
    const { turns } = grants
    // What a colleague saves meanwhile moves on all who have the document, so nothing may come between reading and issuing.
    return turns.withNodes(files.address, [id], async () => {
      const document = await this.#current(files, request)
      const { item, revision } = document
      const { name, parentId } = item
      const chosen = selectOfficeAction(actions, name, action, CAPABILITIES)
      if (!chosen)
        throw new Failure(
          415,
          'OFFICE_FORMAT_UNAVAILABLE',
          'The configured editor does not support this document action.',
        )
      // Viewing skips the folder lookup, since a read-only grant never permits copies next to the
      // document.
      const relativeWritable = writable && (await mayAddTo(files, parentId))
      const place = { nodeId: id, name, parentId, mediaType: documentType(document) }
      const access = grants.issue({ session, accountId, ...place, revision, writable, relativeWritable })
      try {
        // The id is resolved relative to the base, so the end of the base's path matters: /a/b/
        // gives /a/b/ID, but /a/b gives /a/ID.
        const wopiSrc = new URL(access.fileId, settings.publicBaseUrl).href
        const url = officeActionUrl(chosen.urlTemplate, { language, wopiSrc })
        return { name, action, url, accessToken: access.token, accessTokenExpires: access.expires }
      } catch (error) {
        grants.revoke(access.token)
        throw error
      }
    })
  }

  /** The document as it is now: editors save it also after they were closed, and the page learns of that later. */
  async #current(files: FilesJmap, { id, action }: LaunchRequest): Promise<OfficeDocument> {
    const document = await readDocument(files, id)
    if (action === 'edit' && !document.item.replaceable)
      throw new Failure(403, 'OFFICE_READ_ONLY', 'This file no longer permits editing.')
    return document
  }
}

function checked(given: unknown): LaunchRequest {
  if (isLaunchRequest(given)) return given
  throw new Failure(400, 'OFFICE_LAUNCH_INVALID', 'Choose a current document and editor action.')
}

/**
 * Learns the answer from whether `checkDestination` throws. A 403 only means that copies can't be
 * stored there, and the document still opens. Other errors end the launch before a grant exists.
 * Without a parent folder, no ids are requested.
 */
async function mayAddTo(files: FilesJmap, parentId: string | null): Promise<boolean> {
  const { tree } = await files.get(parentId === null ? [] : [parentId])
  try {
    checkDestination(files, tree, parentId)
    return true
  } catch (error) {
    if (error instanceof Failure && error.status === 403) return false
    throw error
  }
}
