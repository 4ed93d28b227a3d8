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
  /** Those that one attempt to save has made. */
  saved: string[]
  /** The earliest state of the account's mail at which any of it was read. */
  state: string
}

/**
 * Finds the revisions of a draft, and among them those of one attempt to save it.
 * Not every server can search in our headers, and an empty search would prove nothing: so all drafts are looked at.
 */
export async function draftRevisions(mail: ReadOnlyJmap, draftId: string, operationId?: string): Promise<Revisions> {
  for (let tries = 1; ; tries++) {
    const revisions = await readRevisions(mail, draftId, operationId)
    if (revisions) return revisions
    if (tries === MOST_TRIES) throw draftChanged('Drafts changed while checking this save. Retry to check again.')
  }
}

/** Nothing when a draft came or went in the middle. */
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
  /** Only when there are too many is it worth another request to leave them out. */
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

/** What a user has thrown away stands in nobody's way. */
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
  // Before the list: a draft that is saved while that is read would be missing from it.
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
