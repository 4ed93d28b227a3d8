import { createHmac } from 'node:crypto'
import type { AppContext, Feature } from '../app-context.ts'
import { FileStaging } from '../files/staging/file-staging.ts'
import { OfficeDiscovery } from './discovery/office-discovery.ts'
import { OfficeDocuments } from './documents.ts'
import { Launcher } from './launch.ts'
import { OfficeFiles } from './office-files.ts'
import { OfficeGrants } from './office-grants.ts'
import { officeRoutes } from './office-routes.ts'
import { officeTemporaryDirectory } from './saving/body-folders.ts'
import { LateSaves } from './saving/late-saves.ts'
import { SaveAs } from './saving/save-as.ts'
import { DocumentSaves } from './saving/save-document.ts'
import { wopiRoute } from './wopi-route.ts'

const MOST_UPLOADS = 256
const TIDYING = 5 * 60_000
const MONTH = 30 * 24 * 60 * 60_000

/** Lets people work on documents in an editor that the operator runs beside this server. */
export function office(app: AppContext): Feature {
  const { config, vault, sessions, fetcher, fileTurns, now } = app
  const settings = config.office
  if (settings && !vault) console.error('Documents have no editor: "office" takes TAVRO_SESSION_DIR as well.')
  if (!settings || !vault || !fileTurns) return { routes: officeRoutes() }

  /** Uploads of each kind open in their own store alone. */
  const uploads = (name: string, openFor?: number) =>
    vault.store(name, (directory, key) => {
      const own = createHmac('sha256', key).update(`${name}-1`).digest()
      return new FileStaging(directory, own, { now, most: MOST_UPLOADS, openFor })
    })
  // What was refused may have to wait for somebody who is away.
  const staging = uploads('office-staging', MONTH)
  const copies = uploads('office-relative')
  const directory = vault.store('office-temporary', officeTemporaryDirectory)

  const grants = new OfficeGrants(sessions, fileTurns, now)
  const documents = new OfficeDocuments(grants, app, directory)
  const late = new LateSaves(documents, staging, now)
  const discovery = new OfficeDiscovery(settings, fetcher, now)
  const tidy = () => {
    // A disk that fails now is told to whoever saves.
    for (const store of [staging, copies]) store.prune().catch(() => {})
  }
  tidy()
  // Whoever is still signed in need not come back for it.
  for (const session of sessions.values()) late.resume(session)
  const tidying = setInterval(tidy, TIDYING).unref()
  return {
    publicRoutes: [
      wopiRoute({
        files: new OfficeFiles(documents, late, config),
        saves: new DocumentSaves(documents, staging, late),
        saveAs: new SaveAs(documents, copies),
        publicBaseUrl: settings.publicBaseUrl,
      }),
    ],
    routes: officeRoutes(new Launcher({ settings, discovery, grants, late })),
    framedOrigins: settings.editorOrigins,
    sessionFacts: (session) => {
      late.resume(session)
      return { officeEditorOrigins: settings.editorOrigins }
    },
    close() {
      clearInterval(tidying)
      late.close()
    },
  }
}
