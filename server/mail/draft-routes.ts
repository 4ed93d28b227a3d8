import { receiveFile } from '../http/body.ts'
import { body, csrf, noIdleLimit, originCheck, uploadGate } from '../http/guards.ts'
import { type Guard, get, post, type Route, type SignedInExchange } from '../http/route.ts'
import { Failure } from '../lib/failure.ts'
import { DraftJmap } from './drafts/draft-jmap.ts'
import { ScheduledJmap } from './sending/scheduled-jmap.ts'
import { SubmissionJmap, sendStatus } from './sending/submission-jmap.ts'

/** In bytes. Enough for a message with both a formatted and a plain body. */
const MAX_DRAFT_BYTES = 1_048_576

export function draftRoutes(): Route[] {
  const draftLock = accountLock()
  return [
    get('api/draft', [noIdleLimit], ({ connection, query }) => {
      const drafts = new DraftJmap(connection, query.get('accountId'))
      const draftId = query.get('draftId')
      return draftId === null ? drafts.load(query.get('id')) : drafts.loadCurrent(draftId)
    }),
    post(
      'api/draft-save',
      [
        originCheck,
        csrf('Reconnect before saving a draft.'),
        body(MAX_DRAFT_BYTES),
        requireDrafts(({ body }) => body.accountId),
        draftLock,
        noIdleLimit,
      ],
      ({ connection, body }) => new DraftJmap(connection, body.accountId).save(body.draft),
    ),
    post(
      'api/draft-upload',
      [
        originCheck,
        csrf('Reconnect before attaching a file.'),
        requireDrafts(({ query }) => query.get('accountId')),
        uploadGate('UPLOAD_BUSY'),
        noIdleLimit,
      ],
      uploadFile,
    ),
    post(
      'api/send',
      [originCheck, csrf('Reconnect before sending.'), body(), noIdleLimit],
      ({ connection, body, app }) => new SubmissionJmap(connection, body.accountId).send(body.draft, app.now()),
    ),
    get('api/send-status', [], ({ connection, query, app }) =>
      sendStatus(connection, query.get('accountId'), query.get('id'), query.get('draftId'), app.now()),
    ),
    get('api/scheduled', [], ({ connection, query }) =>
      new ScheduledJmap(connection, query.get('accountId')).list({
        status: query.get('status') ?? undefined,
        position: Number(query.get('position') ?? 0),
        queryState: query.get('queryState') || undefined,
      }),
    ),
    post(
      'api/scheduled-cancel',
      [originCheck, csrf('Reconnect before canceling scheduled delivery.'), body()],
      ({ connection, body }) => new ScheduledJmap(connection, body.accountId).cancel(body.action),
    ),
  ]
}

/** Rejects requests for accounts in which drafts can't be saved. */
function requireDrafts(getAccountId: (exchange: SignedInExchange) => unknown): Guard<SignedInExchange> {
  return (exchange) => {
    new DraftJmap(exchange.connection, getAccountId(exchange))
  }
}

/**
 * Allows one save per account at a time. Parallel ones would make each other fail, since each save checks that no mail
 * has changed meanwhile.
 */
function accountLock(): Guard<SignedInExchange> {
  const lockedKeys = new Set<string>()
  return ({ session, body }) => {
    const key = JSON.stringify([session.server.id, body.accountId])
    if (lockedKeys.has(key)) throw new Failure(409, 'DRAFT_BUSY', 'Another draft is saving. Retry shortly.')
    lockedKeys.add(key)
    return () => void lockedKeys.delete(key)
  }
}

async function uploadFile(exchange: SignedInExchange) {
  const { connection, query } = exchange
  const { mail, files } = new DraftJmap(connection, query.get('accountId'))
  const options = await mail.writingOptions()
  if (!options.draftsEnabled || !options.uploadsEnabled)
    throw new Failure(403, 'UPLOAD_DISABLED', 'File uploads are unavailable for this connection.')
  const tooLarge = () => new Failure(413, 'ATTACHMENT_TOO_LARGE', 'This file exceeds the upload limit.')
  const bytes = await receiveFile(exchange, options.limits.uploadBytes, tooLarge)
  const type = query.get('type') || 'application/octet-stream'
  return files.upload(query.get('name'), type, bytes, options)
}
