/*
 * Connects the HTTP routes for folder uploads with `FileFolderService`. Each request builds its
 * own service for the requested account, so progress is carried between requests only by the
 * journal and the staging store. Two routes read uploads, and the four that change them also check
 * the origin and the CSRF token.
 */
import { body, csrf, largeBody, longWork, noIdleLimit, originCheck, vault } from '../../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { runFairly } from '../../lib/concurrency.ts'
import { FilesJmap } from '../files-jmap.ts'
import type { FileStaging } from '../staging/file-staging.ts'
import type { FileFolderJournal } from './file-folder-journal.ts'
import { FileFolderService } from './file-folder-service.ts'

/**
 * 2 MiB, which is less than the 3 MiB that the journal allows for a record, since the progress is
 * stored along with the plan.
 */
const MAX_PLAN_BYTES = 2_097_152

const requiresVault = vault('FOLDER_PLAN_UNAVAILABLE', 'Folder recovery requires server storage.')
/**
 * Every route needs `requiresVault`, in this list or directly, because the handlers use both
 * stores without checking them.
 */
const changeGuards = [originCheck, csrf('Reconnect before changing files.'), requiresVault]

export function folderUploadRoutes(journal?: FileFolderJournal, staging?: FileStaging): Route[] {
  /** `requiresVault` has checked that the stores exist. */
  const folders = ({ app, connection }: Pick<SignedInExchange, 'app' | 'connection'>, accountId: unknown) =>
    new FileFolderService(new FilesJmap(connection, accountId, app.fileCoordinator), journal!, staging!)
  return [
    // The list may be long, so users take turns.
    get('api/file-folder-plans', [requiresVault], (exchange) =>
      runFairly('folder uploads', 1, async () => ({
        items: await folders(exchange, exchange.query.get('accountId')).list(),
      })),
    ),
    get('api/file-folder-plan', [requiresVault], (exchange) =>
      folders(exchange, exchange.query.get('accountId')).get(exchange.query.get('id')),
    ),
    post('api/file-folder-create', [...changeGuards, ...largeBody(MAX_PLAN_BYTES)], (exchange) =>
      folders(exchange, exchange.body.accountId).create(exchange.body.id, exchange.body.plan),
    ),
    post('api/file-folder-advance', [...changeGuards, noIdleLimit, longWork, body()], (exchange) => {
      const { app, session, body } = exchange
      // Passed on as a function because only publishing a file receives it. Creating a folder or
      // finding an incomplete stage doesn't begin a transfer.
      const begin = () => app.transfers.begin('upload', session, 'FILE_TRANSFER_BUSY')
      return folders(exchange, body.accountId).advance(body.id, body.entryId, { begin })
    }),
    post('api/file-folder-skip', [...changeGuards, body()], (exchange) => {
      const { accountId, id, entryId, revision } = exchange.body
      return folders(exchange, accountId).skip(id, entryId, revision)
    }),
    post('api/file-folder-discard', [...changeGuards, body()], (exchange) =>
      folders(exchange, exchange.body.accountId).discard(exchange.body.id, exchange.body.revision),
    ),
  ]
}
