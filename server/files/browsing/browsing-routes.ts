/*
 * Maps the HTTP requests for listing, inspecting and downloading files to the functions that do
 * the work. Each handler makes its own `FilesJmap` from the connection of the signed-in user and
 * an account id, which comes from the query string, or from the body where a list of ids is
 * posted.
 */
import { body, csrf, downloadGate, downloadGateCheck, originCheck } from '../../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { sendDownload } from '../../http/send-download.ts'
import { Failure } from '../../lib/failure.ts'
import { FilesJmap } from '../files-jmap.ts'
import { inspectFile, readFileCollection } from './file-collection.ts'
import { downloadInfo, openFile } from './file-download.ts'
import { readFilePage } from './file-page.ts'

const MAX_SELECTION_BYTES = 524_288

export const fileBrowsingRoutes: Route[] = [
  get('api/files', [], (exchange) => {
    // `get` returns null for an absent parameter, which becomes undefined here, so that it counts
    // as left out. An absent or empty position becomes 0.
    const { query } = exchange
    const param = (name: string) => query.get(name) ?? undefined
    return readFilePage(files(exchange), {
      parentId: param('parentId'),
      query: param('query'),
      sort: param('sort'),
      descending: parseDescending(query.get('descending')),
      position: Number(query.get('position') || 0),
      queryState: param('queryState'),
    })
  }),
  get('api/file-inspect', [], (exchange) => inspectFile(files(exchange), exchange.query.get('id'))),
  post(
    'api/file-collection',
    [originCheck, csrf('Reconnect before opening saved files.'), body(MAX_SELECTION_BYTES)],
    ({ connection, body }) => readFileCollection(new FilesJmap(connection, body.accountId), body.ids),
  ),
  get('api/file-download-check', [downloadGateCheck('DOWNLOAD_BUSY')], async (exchange) => {
    // Takes the same parameters as the download itself, but answers with name and size and opens
    // no stream.
    const { id, revision } = reviewedFile(exchange)
    const { name, size } = await downloadInfo(files(exchange), id, revision)
    return { name, size }
  }),
  get('api/file-download', [downloadGate('DOWNLOAD_BUSY')], (exchange) =>
    sendDownload(exchange, 'File', (signal, headers) =>
      openFile(files(exchange), reviewedFile(exchange), signal, headers),
    ),
  ),
]

function files({ connection, query }: SignedInExchange): FilesJmap {
  return new FilesJmap(connection, query.get('accountId'))
}

function reviewedFile({ query }: SignedInExchange) {
  return { id: query.get('id'), revision: query.get('revision') }
}

/**
 * Absent means ascending. Other spellings, such as `1` or an empty string, get status 400 instead
 * of being read as false.
 */
function parseDescending(descending: string | null): boolean {
  if (descending === null || descending === 'true' || descending === 'false') return descending === 'true'
  throw new Failure(400, 'INVALID_FILE_QUERY', 'Choose a valid file order.')
}
