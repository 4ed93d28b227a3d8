import { body, csrf, largeBody, longWork, noIdleLimit, originCheck, vault } from '../../http/guards.ts'
import { type Route, get, type SignedInExchange, post } from '../../http/route.ts'
import { runFairly } from '../../lib/concurrency.ts'
import { FilesJmap } from '../files-jmap.ts'
import type { FileStaging } from '../staging/file-staging.ts'
import type { FileFolderJournal } from './file-folder-journal.ts'
import { FileFolderService } from './file-folder-service.ts'

const PLAN_BYTES = 2_097_152

const storage = vault('FOLDER_PLAN_UNAVAILABLE', 'Folder recovery requires server storage.')
const changing = [originCheck, csrf('Reconnect before changing files.'), storage]

export function folderUploadRoutes(journal?: FileFolderJournal, staging?: FileStaging): Route[] {
  /** The guards have seen to it that there are stores. */
  const folders = ({ app, mailServer }: Pick<SignedInExchange, 'app' | 'mailServer'>, accountId: unknown) =>
    new FileFolderService(new FilesJmap(mailServer, accountId, app.fileTurns), journal!, staging!)
  return [
    // They may be long: whoever asks for them again and again lets others come in between.
    get('api/file-folder-plans', [storage], (exchange) =>
      runFairly('folder uploads', 1, async () => ({
        items: await folders(exchange, exchange.query.get('accountId')).list(),
      })),
    ),
    get('api/file-folder-plan', [storage], (exchange) =>
      folders(exchange, exchange.query.get('accountId')).get(exchange.query.get('id')),
    ),
    post('api/file-folder-create', [...changing, ...largeBody(PLAN_BYTES)], (exchange) =>
      folders(exchange, exchange.body.accountId).create(exchange.body.id, exchange.body.plan),
    ),
    post('api/file-folder-advance', [...changing, noIdleLimit, longWork, body()], (exchange) => {
      const { app, session, body } = exchange
      const begin = () => app.transfers.begin('upload', session, 'FILE_TRANSFER_BUSY')
      return folders(exchange, body.accountId).advance(body.id, body.entryId, { begin })
    }),
    post('api/file-folder-skip', [...changing, body()], (exchange) => {
      const { accountId, id, entryId, revision } = exchange.body
      return folders(exchange, accountId).skip(id, entryId, revision)
    }),
    post('api/file-folder-discard', [...changing, body()], (exchange) =>
      folders(exchange, exchange.body.accountId).discard(exchange.body.id, exchange.body.revision),
    ),
  ]
}
