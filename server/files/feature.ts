/*
 * Assembles the routes for files and owns the two stores behind uploads, which exist only if there
 * is a vault. Both are pruned at the start and then by a timer until `close` stops it. Without a
 * vault the routes are still registered, but the session reports both upload features as
 * unavailable.
 */
import type { AppContext, Feature } from '../app-context.ts'
import { fileBrowsingRoutes } from './browsing/browsing-routes.ts'
import { fileExportRoutes } from './export/export-routes.ts'
import { FileFolderJournal } from './folders/file-folder-journal.ts'
import { folderUploadRoutes } from './folders/folder-upload-routes.ts'
import { fileSharingRoutes } from './sharing/sharing-routes.ts'
import { FileStaging } from './staging/file-staging.ts'
import { stagingRoutes } from './staging/staging-routes.ts'
import { fileWritingRoutes } from './writing/writing-routes.ts'

const PRUNE_INTERVAL_MS = 5 * 60_000

export function files({ vault, now }: AppContext): Feature {
  const staging = vault?.store('file-staging', (directory, key) => new FileStaging(directory, key, { now }))
  const folders = vault?.store('file-folders', (directory, key) => new FileFolderJournal(directory, key, now))
  const prune = () => {
    // If the disk fails, the next upload reports it.
    for (const store of [staging, folders]) store?.prune().catch(() => {})
  }
  // The interval first fires after five minutes, so leftovers from an earlier run are handled now.
  prune()
  // `unref` lets the process exit although the timer is still active.
  const timer = setInterval(prune, PRUNE_INTERVAL_MS).unref()
  return {
    routes: [
      ...fileBrowsingRoutes,
      ...fileExportRoutes(now),
      ...fileWritingRoutes,
      ...fileSharingRoutes,
      ...stagingRoutes(staging),
      ...folderUploadRoutes(folders, staging),
    ],
    // Both facts share one condition, since folder uploads need the staging store too.
    sessionFacts: ({ server, jmap }) => {
      const isAvailable = vault !== undefined && server.mailActions === true && jmap.fileAccounts.length > 0
      return { fileStagesAvailable: isAvailable, fileFoldersAvailable: isAvailable }
    },
    close: () => clearInterval(timer),
  }
}
