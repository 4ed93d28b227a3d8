import { type JsonObject, trueKeys, isWholeNumber } from '../../../shared/lib/json.ts'
import { idsIn, objectsIn, invalidResponse, isIdList } from '../../jmap/responses.ts'
import { resultReference, awaitLater } from '../../jmap/batched-reads.ts'
import { Failure } from '../../lib/failure.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { draftChanged, draftIdHeader, emailState, operationHeader } from './stored-draft.ts'

const MOST_DRAFTS = 1000
const LARGEST_PAGE = 500
const MOST_TRIES = 10

interface Revisions {
  ids: string[]
  /** Those that were saved with the operation id. */
  saved: string[]
  /** The state of the account's messages before the first of the reads. */
  state: string
}

/**
 * Finds the revisions of a draft, and which of them were saved with an operation id. It reads all drafts, since not
 * every mail server can search for Tavro's headers, and those that can't may just return an empty result.
 */
export async function draftRevisions(mail: ReadOnlyJmap, draftId: string, operationId?: string): Promise<Revisions> {
  for (let tries = 1; ; tries++) {
    const revisions = await readRevisions(mail, draftId, operationId)
    if (revisions) return revisions
    if (tries === MOST_TRIES) throw draftChanged('Drafts changed while checking this save. Retry to check again.')
  }
}

/** Returns undefined if a draft was added or removed meanwhile. */
async function readRevisions(
  mail: ReadOnlyJmap,
  draftId: string,
  operationId?: string,
): Promise<Revisions | undefined> {
  const trash = awaitLater(trashFolders(mail))
  const seen = new Set<string>()
  const found: string[] = []
  const saved: string[] = []
  let first: DraftPage | undefined
  /**
   * Drafts in these folders are excluded from the search. That needs another request, so it is only done if there are
   * too many.
   */
  let leftOut: string[] = []
  for (;;) {
    const page = await readPage(mail, seen.size, leftOut)
    if (!page) return undefined
    const discarded = await trash
    if (page.total > MOST_DRAFTS && leftOut.length < discarded.length) {
      leftOut = discarded
      continue
    }
    first ??= page
    const { ids, total } = page
    if (total > MOST_DRAFTS)
      throw new Failure(
        409,
        'DRAFT_SCAN_LIMIT',
        'This account has more than 1,000 drafts. Reduce the saved drafts before saving or sending in this preview.',
      )
    if (page.total !== first.total || ids.some((id) => seen.has(id))) return undefined
    if (ids.length === 0 && seen.size < total) throw invalidResponse('The server returned an incomplete draft list.')
    for (const draft of page.drafts) {
      const isDiscarded = trueKeys(draft.mailboxIds).some((id) => discarded.includes(id))
      if (draft[draftIdHeader] !== draftId || isDiscarded) continue
      found.push(String(draft.id))
      if (operationId !== undefined && draft[operationHeader] === operationId) saved.push(String(draft.id))
    }
    for (const id of ids) seen.add(id)
    if (seen.size >= total) return { ids: found, saved, state: first.state }
  }
}

/** Drafts in the trash are ignored. */
async function trashFolders(mail: ReadOnlyJmap): Promise<string[]> {
  return idsIn(await mail.call('Mailbox/query', { filter: { role: 'trash' } }), 'Invalid mailbox data.')
}

interface DraftPage {
  ids: string[]
  total: number
  drafts: JsonObject[]
  state: string
}

async function readPage(mail: ReadOnlyJmap, position: number, leftOut: string[]): Promise<DraftPage | undefined> {
  const isDraft = { hasKeyword: '$draft' }
  const elsewhere = { operator: 'NOT', conditions: leftOut.map((inMailbox) => ({ inMailbox })) }
  // Read before the list, so that the state also detects a draft that is saved while the list is read.
  const before = mail.call('Email/get', { ids: [], properties: ['id'] })
  const query = mail.call('Email/query', {
    filter: leftOut.length > 0 ? { operator: 'AND', conditions: [isDraft, elsewhere] } : isDraft,
    position,
    limit: LARGEST_PAGE,
    calculateTotal: true,
  })
  const emails = mail.call('Email/get', {
    ids: resultReference(query, '/ids'),
    properties: ['id', 'keywords', 'mailboxIds', draftIdHeader, operationHeader],
  })
  const { ids, total } = await query
  const valid = isIdList(ids) && new Set(ids).size === ids.length && isWholeNumber(total, position + ids.length)
  if (!valid) throw invalidResponse('The server did not provide a complete draft list.')

  const state = emailState(await before)
  const answer = await emails
  const drafts = objectsIn(answer, 'The server did not provide a complete draft list.')
  const complete =
    drafts.length === ids.length &&
    new Set(ids).isSubsetOf(new Set(drafts.map(({ id }) => id))) &&
    drafts.every(({ keywords }) => trueKeys(keywords).includes('$draft'))
  return complete ? { ids, total, drafts, state } : undefined
}
