import { body, csrf, downloadGate, downloadGateCheck, originCheck } from '../../http/guards.ts'
import { type Route, get, type SignedInExchange, post } from '../../http/route.ts'
import { sendDownload } from '../../http/send-download.ts'
import { Failure } from '../../lib/failure.ts'
import { FilesJmap } from '../files-jmap.ts'
import { chosenFiles, inspectFile } from './chosen-files.ts'
import { downloadInfo, openFile } from './file-download.ts'
import { filePage } from './file-page.ts'

const SELECTION_BYTES = 524_288

export const fileBrowsingRoutes: Route[] = [
  get('api/files', [], (exchange) => {
    const { query } = exchange
    const given = (name: string) => query.get(name) ?? undefined
    return filePage(files(exchange), {
      parentId: given('parentId'),
      query: given('query'),
      sort: given('sort'),
      descending: direction(query.get('descending')),
      position: Number(query.get('position') || 0),
      queryState: given('queryState'),
    })
  }),
  get('api/file-inspect', [], (exchange) => inspectFile(files(exchange), exchange.query.get('id'))),
  post(
    'api/file-collection',
    [originCheck, csrf('Reconnect before opening saved files.'), body(SELECTION_BYTES)],
    ({ mailServer, body }) => chosenFiles(new FilesJmap(mailServer, body.accountId), body.ids),
  ),
  get('api/file-download-check', [downloadGateCheck('DOWNLOAD_BUSY')], async (exchange) => {
    const { id, revision } = quoted(exchange)
    const { name, size } = await downloadInfo(files(exchange), id, revision)
    return { name, size }
  }),
  get('api/file-download', [downloadGate('DOWNLOAD_BUSY')], (exchange) =>
    sendDownload(exchange, 'File', (signal, headers) => openFile(files(exchange), quoted(exchange), signal, headers)),
  ),
]

function files({ mailServer, query }: SignedInExchange): FilesJmap {
  return new FilesJmap(mailServer, query.get('accountId'))
}

function quoted({ query }: SignedInExchange) {
  return { id: query.get('id'), revision: query.get('revision') }
}

function direction(descending: string | null): boolean {
  if (descending === null || descending === 'true' || descending === 'false') return descending === 'true'
  throw new Failure(400, 'INVALID_FILE_QUERY', 'Choose a valid file order.')
}
