/*
 * Connects the addresses for drafts, sending and scheduled delivery to the services that do the
 * work. Guards run on the exchange first, and their order matters where one uses what an earlier
 * one has prepared, such as the parsed body. A handler then creates a service for its request
 * alone. The only state that outlives a request here is the set of accounts with a save in
 * progress, which the save route holds through its lock.
 */
import { readFileBody } from '../../http/body.ts'
import { body, csrf, noIdleLimit, originCheck, uploadGate } from '../../http/guards.ts'
import { type Guard, type Route, read, type SignedInExchange, write } from '../../http/route.ts'
import { Failure } from '../../jmap/failure.ts'
import { ScheduledJmap } from '../sending/scheduled-jmap.ts'
import { SubmissionJmap } from '../sending/submission-jmap.ts'
import { DraftJmap } from './draft-jmap.ts'

/** A message with its formatted and its plain body. */
const DRAFT_LIMIT = 1_048_576

export function draftRoutes(): Route[] {
  // Created once for the whole list, so all saves share one set. A lock created per request would
  // start empty and block nothing.
  const draftLock = lockedAccounts()
  return [
    read('api/draft', [], ({ service, query }) =>
      new DraftJmap(...service).load(query.get('accountId'), query.get('id')),
    ),
    write(
      'api/draft-save',
      [
        originCheck,
        csrf('Reconnect before saving a draft.'),
        body(DRAFT_LIMIT),
        draftsOf(({ body }) => body.accountId),
        draftLock,
      ],
      ({ service, body }) => new DraftJmap(...service).save(body.accountId, body.draft),
    ),
    write(
      'api/draft-upload',
      [
        originCheck,
        csrf('Reconnect before attaching a file.'),
        draftsOf(({ query }) => query.get('accountId')),
        uploadGate('UPLOAD_BUSY'),
        noIdleLimit,
      ],
      uploadFile,
    ),
    write('api/send', [originCheck, csrf('Reconnect before sending.'), body()], ({ service, body, app }) =>
      new SubmissionJmap(...service).send(body.accountId, body.draft, app.now()),
    ),
    read('api/send-status', [], ({ service, query, app }) =>
      new SubmissionJmap(...service).status(query.get('accountId'), query.get('id'), query.get('draftId'), app.now()),
    ),
    read('api/scheduled', [], ({ service, query }) =>
      new ScheduledJmap(...service).list(query.get('accountId'), {
        status: query.get('status') ?? undefined,
        position: Number(query.get('position') ?? 0),
        queryState: query.get('queryState') || undefined,
      }),
    ),
    write(
      'api/scheduled-cancel',
      [originCheck, csrf('Reconnect before canceling scheduled delivery.'), body()],
      ({ service, body }) => new ScheduledJmap(...service).cancel(body.accountId, body.action),
    ),
  ]
}

/**
 * Takes a function for the account id, since a save has it in the body and an upload in the query.
 */
function draftsOf(account: (exchange: SignedInExchange) => unknown): Guard<SignedInExchange> {
  return (exchange) => {
    const drafts: DraftJmap = new DraftJmap(...exchange.service)
    drafts.enabled(account(exchange))
  }
}

/** Saves of one account would only make each other fail, since each checks that no mail has changed meanwhile. */
function lockedAccounts(): Guard<SignedInExchange> {
  // Two saves can't both pass the check, since nothing is awaited between it and `add`.
  const saving = new Set<string>()
  return ({ session, body }) => {
    // As JSON, the two ids can't run together: "a" and "bc" differ from "ab" and "c".
    const key = JSON.stringify([session.server.id, body.accountId])
    if (saving.has(key)) throw new Failure(409, 'DRAFT_BUSY', 'Another draft is saving. Retry shortly.')
    saving.add(key)
    // Releases the account. Until this is called, further saves of it are answered with 409.
    return () => void saving.delete(key)
  }
}

async function uploadFile({ service, query, request }: SignedInExchange) {
  const accountId = query.get('accountId') ?? ''
  const drafts = new DraftJmap(...service)
  // Read before the body, since they contain its size limit.
  const options = await drafts.writingOptions(accountId)
  if (!options.draftsEnabled || !options.uploadsEnabled)
    throw new Failure(403, 'UPLOAD_DISABLED', 'File uploads are unavailable for this connection.')
  const tooLarge = () => new Failure(413, 'ATTACHMENT_TOO_LARGE', 'This file exceeds the upload limit.')
  const bytes = await readFileBody(request, options.limits.uploadBytes, tooLarge)
  // An empty type counts as a missing one, too.
  const type = query.get('type') || 'application/octet-stream'
  return drafts.upload(accountId, query.get('name'), type, bytes, options)
}
