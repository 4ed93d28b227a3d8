import { type JsonObject, trueKeys, whole } from '../../../shared/json.ts'
import { foundObjects, invalidAnswer, isIdList } from '../../jmap/answers.ts'
import { Failure } from '../../jmap/failure.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { draftChanged, draftIdHeader, emailState, operationHeader } from './stored-draft.ts'

const MOST_DRAFTS = 1000
const LARGEST_PAGE = 50

export interface Revisions {
  ids: string[]
  /** The one state of the account's mail at which all drafts were read. */
  state: string
}

/**
 * Finds the revisions of a draft, or only those of one attempt to save it.
 * Not every server can search in our headers, and an empty search would prove nothing: so all drafts are looked at.
 */
export async function draftRevisions(
  mail: ReadOnlyJmap,
  accountId: string,
  draftId: string,
  operationId?: string,
): Promise<Revisions> {
  const state = emailState(await mail.call('Email/get', accountId, { ids: [], properties: ['id'] }))
  const seen = new Set<string>()
  const found: string[] = []
  let first: DraftPage | undefined
  for (;;) {
    const page = await readPage(mail, accountId, seen.size)
    first ??= page
    if (page.total > MOST_DRAFTS)
      throw new Failure(
        409,
        'DRAFT_SCAN_LIMIT',
        'This account has more than 1,000 drafts. Reduce the saved drafts before saving or sending in this preview.',
      )
    if (page.queryState !== first.queryState || page.ids.some((id) => seen.has(id))) throw changed()
    if (page.ids.length === 0) {
      if (seen.size < page.total) throw invalidAnswer('The server returned an incomplete draft list.')
      return { ids: found, state }
    }
    for (const draft of await readDrafts(mail, accountId, page.ids, state)) {
      const isAttempt = operationId === undefined || draft[operationHeader] === operationId
      if (draft[draftIdHeader] === draftId && isAttempt) found.push(String(draft.id))
    }
    for (const id of page.ids) seen.add(id)
    if (seen.size >= page.total) return { ids: found, state }
  }
}

interface DraftPage {
  ids: string[]
  queryState: string
  total: number
}

async function readPage(mail: ReadOnlyJmap, accountId: string, position: number): Promise<DraftPage> {
  const { ids, queryState, total } = await mail.call('Email/query', accountId, {
    filter: { hasKeyword: '$draft' },
    position,
    limit: Math.min(mail.session.batchSize || LARGEST_PAGE, LARGEST_PAGE),
    calculateTotal: true,
  })
  const valid =
    isIdList(ids) &&
    new Set(ids).size === ids.length &&
    typeof queryState === 'string' &&
    whole(total, position + ids.length)
  if (!valid) throw invalidAnswer('The server did not provide a complete draft list.')
  return { ids, queryState, total }
}

/** The drafts of one page, as long as no mail of the account has changed since the scan began. */
async function readDrafts(mail: ReadOnlyJmap, accountId: string, ids: string[], state: string): Promise<JsonObject[]> {
  const properties = ['id', 'keywords', draftIdHeader, operationHeader]
  const answer = await mail.call('Email/get', accountId, { ids, properties })
  const drafts = foundObjects(answer, 'The server did not provide a complete draft list.')
  const complete =
    answer.state === state &&
    drafts.length === ids.length &&
    new Set(ids).isSubsetOf(new Set(drafts.map(({ id }) => id))) &&
    drafts.every(({ keywords }) => trueKeys(keywords).includes('$draft'))
  if (!complete) throw changed()
  return drafts
}

function changed(): Failure {
  return draftChanged('Drafts changed while checking this save. Retry to check again.')
}
