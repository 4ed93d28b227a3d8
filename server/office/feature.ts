import { createHmac } from 'node:crypto'
import type { AppContext, Feature } from '../app-context.ts'
import { FileStaging } from '../files/staging/file-staging.ts'
import { OfficeDiscovery } from './discovery/office-discovery.ts'
import { Launcher } from './launcher.ts'
import { OfficeDocuments } from './office-documents.ts'
import { OfficeFiles } from './office-files.ts'
import { OfficeGrants } from './office-grants.ts'
import { officeRoutes } from './office-routes.ts'
import { DocumentSaves } from './saving/document-saves.ts'
import { LateSaves } from './saving/late-saves.ts'
import { SaveAs } from './saving/save-as.ts'
import { officeTemporaryDirectory } from './saving/temporary-directory.ts'
import { wopiRoute } from './wopi-route.ts'

const MAX_UPLOADS = 256
const PRUNE_INTERVAL_MS = 5 * 60_000
const MONTH_MS = 30 * 24 * 60 * 60_000

/** Lets users edit documents in an external editor, which the operator runs next to this server. */
export function office(app: AppContext): Feature {
  const { config, vault, sessions, fetcher, fileCoordinator, now } = app
  const settings = config.office
  if (settings && !vault)
    console.error('The document editor is disabled, since the setting "office" also requires TAVRO_SESSION_DIR.')
  if (!settings || !vault || !fileCoordinator) return { routes: officeRoutes() }

  /** Each kind of upload has its own store and key. */
  const openStaging = (name: string, unfinishedLifetimeMs?: number) =>
    vault.store(name, (directory, key) => {
      const storeKey = createHmac('sha256', key).update(`${name}-1`).digest()
      return new FileStaging(directory, storeKey, { now, maxUnfinished: MAX_UPLOADS, unfinishedLifetimeMs })
    })
  // Saves that the mail server has rejected may have to wait until their user signs in again.
  const staging = openStaging('office-staging', MONTH_MS)
  const copies = openStaging('office-relative')
  const directory = vault.store('office-temporary', officeTemporaryDirectory)

  const grants = new OfficeGrants(sessions, fileCoordinator, now)
  const documents = new OfficeDocuments(grants, app, directory)
  const lateSaves = new LateSaves(documents, staging, now)
  const discovery = new OfficeDiscovery(settings, fetcher, now)
  const prune = () => {
    // If the disk fails, the next save reports it.
    for (const store of [staging, copies]) store.prune().catch(() => {})
  }
  prune()
  // Continues the late saves of users who are still signed in.
  for (const session of sessions.values()) lateSaves.resume(session)
  const timer = setInterval(prune, PRUNE_INTERVAL_MS).unref()
  return {
    publicRoutes: [
      wopiRoute({
        files: new OfficeFiles(documents, lateSaves, config),
        saves: new DocumentSaves(documents, staging, lateSaves),
        saveAs: new SaveAs(documents, copies),
        publicBaseUrl: settings.publicBaseUrl,
      }),
    ],
    routes: officeRoutes(new Launcher({ settings, discovery, grants, lateSaves })),
    framedOrigins: settings.editorOrigins,
    sessionFacts: (session) => {
      lateSaves.resume(session)
      return { officeEditorOrigins: settings.editorOrigins }
    },
    close() {
      clearInterval(timer)
      lateSaves.close()
    },
  }
}
