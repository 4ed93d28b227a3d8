import { isWholeNumber, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import { idsIn, invalidResponse, isIdList, objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { draftChanged, draftIdHeader, emailState, operationHeader, replacedHeader } from './stored-draft.ts'

const MAX_DRAFTS = 1000
const PAGE_SIZE = 500
const MAX_ATTEMPTS = 10

interface Revisions {
  ids: string[]
  /** Those that another revision has replaced, but that couldn't be removed yet. `ids` doesn't include them. */
  replacedIds: string[]
  /** Those that were saved with the operation id. */
  savedByOperation: string[]
  /** The state of the account's messages before the first of the reads. */
  state: string
}

/**
 * Finds the revisions of a draft, and which of them were saved with an operation id. It reads all drafts, since not
 * every mail server can search for Tavro's headers, and those that can't may just return an empty result.
 */
export async function findRevisions(mail: ReadOnlyJmap, draftId: string, operationId?: string): Promise<Revisions> {
  for (let attempts = 1; ; attempts++) {
    const revisions = await readRevisions(mail, draftId, operationId)
    if (revisions) return revisions
    if (attempts === MAX_ATTEMPTS) throw draftChanged('Drafts changed while checking this save. Retry to check again.')
  }
}

/** Returns undefined if a draft was added or removed meanwhile. */
async function readRevisions(
  mail: ReadOnlyJmap,
  draftId: string,
  operationId?: string,
): Promise<Revisions | undefined> {
  const trashRequest = awaitLater(readTrashIds(mail))
  const seenIds = new Set<string>()
  const revisions: JsonObject[] = []
  let firstPage: DraftPage | undefined
  /**
   * Drafts in these folders are excluded from the search. That needs another request, so it is only done if there are
   * too many.
   */
  let excludedFolderIds: string[] = []
  for (;;) {
    const page = await readPage(mail, seenIds.size, excludedFolderIds)
    if (!page) return undefined
    const trashIds = await trashRequest
    if (page.total > MAX_DRAFTS && excludedFolderIds.length < trashIds.length) {
      excludedFolderIds = trashIds
      continue
    }
    firstPage ??= page
    const { ids, total } = page
    if (total > MAX_DRAFTS)
      throw new Failure(
        409,
        'DRAFT_SCAN_LIMIT',
        'This account has more than 1,000 drafts. Reduce the saved drafts before saving or sending in this preview.',
      )
    if (page.total !== firstPage.total || ids.some((id) => seenIds.has(id))) return undefined
    if (ids.length === 0 && seenIds.size < total) throw invalidResponse('The server returned an incomplete draft list.')
    for (const draft of page.drafts) {
      const isInTrash = trueKeys(draft.mailboxIds).some((id) => trashIds.includes(id))
      if (draft[draftIdHeader] !== draftId || isInTrash) continue
      revisions.push(draft)
    }
    for (const id of ids) seenIds.add(id)
    if (seenIds.size >= total) return { ...sortRevisions(revisions, operationId), state: firstPage.state }
  }
}

function sortRevisions(revisions: JsonObject[], operationId: string | undefined): Omit<Revisions, 'state'> {
  const replaced = new Set<unknown>(revisions.flatMap((revision) => String(revision[replacedHeader]).split(/\s+/)))
  // One that is being sent counts, so that the message isn't sent a second time.
  const isReplaced = ({ id, keywords }: JsonObject) => replaced.has(id) && !trueKeys(keywords).includes(SEND_PENDING)
  const idsOf = (some: JsonObject[]) => some.map(({ id }) => String(id))
  return {
    ids: idsOf(revisions.filter((revision) => !isReplaced(revision))),
    replacedIds: idsOf(revisions.filter(isReplaced)),
    savedByOperation: idsOf(
      revisions.filter((revision) => operationId !== undefined && revision[operationHeader] === operationId),
    ),
  }
}

/** Drafts in the trash are ignored. */
async function readTrashIds(mail: ReadOnlyJmap): Promise<string[]> {
  return idsIn(await mail.call('Mailbox/query', { filter: { role: 'trash' } }), 'Invalid mailbox data.')
}

interface DraftPage {
  ids: string[]
  total: number
  drafts: JsonObject[]
  state: string
}

async function readPage(
  mail: ReadOnlyJmap,
  position: number,
  excludedFolderIds: string[],
): Promise<DraftPage | undefined> {
  const isDraft = { hasKeyword: '$draft' }
  const notExcluded = { operator: 'NOT', conditions: excludedFolderIds.map((inMailbox) => ({ inMailbox })) }
  // Read before the list, so that the state also detects a draft that is saved while the list is read.
  const stateRequest = mail.call('Email/get', { ids: [], properties: ['id'] })
  const query = mail.call('Email/query', {
    filter: excludedFolderIds.length > 0 ? { operator: 'AND', conditions: [isDraft, notExcluded] } : isDraft,
    position,
    limit: PAGE_SIZE,
    calculateTotal: true,
  })
  const emails = mail.call('Email/get', {
    ids: resultReference(query, '/ids'),
    properties: ['id', 'keywords', 'mailboxIds', draftIdHeader, operationHeader, replacedHeader],
  })
  const { ids, total } = await query
  const isComplete = isIdList(ids) && new Set(ids).size === ids.length && isWholeNumber(total, position + ids.length)
  if (!isComplete) throw invalidResponse('The server did not provide a complete draft list.')

  const state = emailState(await stateRequest)
  const response = await emails
  const drafts = objectsIn(response, 'The server did not provide a complete draft list.')
  const isCurrent =
    drafts.length === ids.length &&
    new Set(ids).isSubsetOf(new Set(drafts.map(({ id }) => id))) &&
    drafts.every(({ keywords }) => trueKeys(keywords).includes('$draft'))
  return isCurrent ? { ids, total, drafts, state } : undefined
}
