/*
 * Plans a merge of contacts, stores it in a journal and carries it out on the mail server, one
 * write per step. The review and the later preparation both read the cards and plan from scratch,
 * and a hash ties the two together. A step compares the cards with the stored plan, is marked as
 * pending in the journal, is sent, and is then confirmed by reading the card again. Removing the
 * duplicates needs a separate approval once the updates are confirmed. Progress is held in the
 * journal and not in the class, so a later request can continue a merge.
 */
import type {
  MergeBackup,
  MergeReview,
  MergeSelection,
  MergeStepView,
  MergeView,
  RemovalCheck,
  RemovalReview,
} from '../../../shared/contacts/contact-merges.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { CONTACTS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { type GuardFailures, guardedWrite } from '../../jmap/guarded-write.ts'
import { outcomeOf } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { cardPatch } from '../cards/card-patch.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'
import { contactSummary } from '../cards/contact-summary.ts'
import { ContactsJmap, DELETION_FORBIDDEN } from '../cards/contacts-jmap.ts'
import {
  checkBooks,
  findReferringCards,
  isUpdated,
  mergeChanged,
  readMergeCards,
  stateIfUnaffected,
  withEmbeddedMedia,
} from './merge-cards.ts'
import { type MergeItem, type MergeJournal, nextStepIndex } from './merge-journal.ts'
import { type Card, invalidMerge, MERGE_RULES_VERSION } from './merge-plan.ts'
import { planRecoveryInThread, planReviewInThread } from './plan-in-thread.ts'
import { isTextId, type MergeInput, type MergeStep, removedUids } from './recovery-plan.ts'

const MAX_CONTACTS = 10
/** These errors prove that nothing was written. After any other one, the card is read to find out. */
const REJECTION_TYPES = [
  'stateMismatch',
  'forbidden',
  'accountReadOnly',
  'overQuota',
  'tooLarge',
  'invalidProperties',
  'notFound',
]
const REJECTED = 'The server rejected this step.'
const PHOTOS_TOO_LARGE =
  'Together, the photos of these contacts are too large for one contact. Remove one of the photos, then merge the contacts again.'
/**
 * The error type becomes the code of the failure, so `#send` can turn it back into a rejection and
 * `step` can look it up in `REJECTION_TYPES`.
 */
const rejection = (type: string) => new Failure(409, type, REJECTED)
/**
 * A changed state counts as a rejection. A missing response leaves the result open: its code isn't
 * in `REJECTION_TYPES`, so the card is read.
 */
const GUARD_FAILURES: GuardFailures = {
  changed: () => rejection('stateMismatch'),
  noResponse: () => new Failure(502, 'MERGE_UNCONFIRMED', 'This step is not confirmed.'),
  methodError: rejection,
}
const BACKUP_NAME = 'Tavro-contact-merge-originals.json'
const UNNAMED = 'Unnamed contact'
const REFRESHED = 'Status refreshed. Review it before continuing.'

/** The `SetError` of a step. */
interface Rejection extends JsonObject {
  type: string
}

/** Merges duplicates into the contact that is kept. Each write has to be confirmed before the next one. */
export class ContactMerges {
  readonly #contacts: ContactsJmap
  readonly #journal: MergeJournal
  readonly #scope: Scope

  constructor(connection: JmapConnection, accountId: unknown, journal: MergeJournal) {
    this.#contacts = new ContactsJmap(connection, accountId)
    this.#journal = journal
    const { server, session } = connection
    this.#scope = [server.sessionUrl, session.username, this.#contacts.accountId]
  }

  /**
   * Writes nothing. Media are replaced in what is shown, while `reviewHash` is passed on as
   * planned and has to be returned to `prepare`.
   */
  async review(selection: Partial<Record<keyof MergeSelection, unknown>>): Promise<MergeReview> {
    const { input, plan, reviewHash } = await this.#plan(selection)
    return {
      reviewHash,
      complete: plan.complete,
      keeperId: plan.keeperId,
      contacts: input.originals!.map(contactSummary),
      conflicts: withoutMedia(plan.conflicts),
      combined: withoutMedia(plan.desired),
      referenceCount: input.references.length,
      references: input.references.map(({ id, name, kind }) => ({
        id,
        name: isObject(name) && isNonEmptyString(name.full) ? name.full : UNNAMED,
        kind: isNonEmptyString(kind) ? kind : 'individual',
      })),
    }
  }

  /** Stores a merge that the user has reviewed, unless the contacts have changed since. */
  async prepare(selection: Partial<Record<keyof MergeSelection, unknown>>, reviewHash: unknown): Promise<MergeView> {
    // Plans everything again instead of accepting a plan from the client. A different hash shows
    // that the reviewed plan is out of date.
    const currentPlan = await this.#plan(selection)
    if (currentPlan.reviewHash !== reviewHash) throw mergeChanged()
    // If the same plan is already stored and not abandoned, the journal returns that merge, so a
    // repeated request doesn't create a second one.
    return mergeView(this.#journal.prepare(this.#scope, await planRecoveryInThread(currentPlan.input)))
  }

  /** Sends the next write, or checks whether the previous one was successful. */
  async step(id: unknown, revision: unknown): Promise<MergeView> {
    this.#contacts.checkWritable()
    const item = this.#journal.get(this.#scope, id)
    // Comes before the check of the revision: while a step is pending, even a request with an old
    // revision can only look at its result.
    if (item.pending) return this.#confirmPending(item)
    // After a double click, the second request can have an old revision. It gets the current
    // status instead of sending the following step.
    if (item.revision !== revision || ['complete', 'blocked', 'abandoned'].includes(item.phase))
      return mergeView(item, REFRESHED)
    const index = nextStepIndex(item)
    const step = item.plan.steps[index]
    if (!step) return mergeView(item)
    // Before a removal, no other card may refer to the duplicates any more. Before an update,
    // references that aren't updated yet are still expected.
    const { checked, cards } = await this.#check(item, step.kind === 'destroy')
    const { state } = checked
    // Saved before anything is sent, so a crash in between leaves a pending step, which is checked
    // and not repeated. `#send` uses the same state as its condition.
    const started = this.#journal.begin(this.#scope, item.id, item.revision, index, state)
    const setError = started.send ? await this.#send(item.plan, step, state, cards) : undefined
    // Without an error, or with one that proves nothing, the card itself has to show whether the
    // write took place.
    if (setError === undefined || !REJECTION_TYPES.includes(setError.type)) return this.#confirmPending(started.item)
    const blocked = this.#journal.reject(this.#scope, item.id, started.item.revision, setError.type)
    return mergeView(blocked, `${rejectionNotice(step, setError)} Originals and recovery data are retained.`)
  }

  /** Checks whether the step that was sent was successful. */
  async resolve(id: unknown): Promise<MergeView> {
    return this.#confirmPending(this.#journal.get(this.#scope, id))
  }

  async removalReview(id: unknown): Promise<RemovalReview> {
    this.#contacts.checkWritable()
    const item = this.#journal.get(this.#scope, id)
    // `removing` is allowed too, so the remaining duplicates can be reviewed again after some of
    // them are gone.
    if (item.pending || !['updates-confirmed', 'removing'].includes(item.phase))
      throw new Failure(
        409,
        'MERGE_REMOVAL_REVIEW',
        'Confirm all contact and reference updates before reviewing duplicate removal.',
      )
    const { checked } = await this.#check(item, true)
    const removed = removedIds(item)
    // The kept contact comes first in `originals`, so the rest are the duplicates.
    const [, ...sources] = item.plan.originals
    // The hash covers the fingerprint of the cards but not the state. Unrelated changes in the
    // account therefore don't invalidate the review, while a new revision of the merge does.
    return {
      id: item.id,
      revision: item.revision,
      reviewHash: contactFingerprint([item.id, item.revision, checked.referenceFingerprint]),
      contacts: sources.filter((card) => !removed.has(card.id)).map(contactSummary),
      checked,
    }
  }

  async approveRemoval(id: unknown, revision: unknown, reviewHash: unknown): Promise<MergeView> {
    // Runs the whole review again, so the approval is stored only if the cards are still as the
    // user saw them.
    const review = await this.removalReview(id)
    if (review.revision !== revision || review.reviewHash !== reviewHash) throw mergeChanged()
    return mergeView(this.#journal.approveRemoval(this.#scope, review.id, review.revision, review.checked))
  }

  history(): MergeView[] {
    return this.#journal.list(this.#scope).map((item) => mergeView(item))
  }

  /** The original contacts in a form that can be imported. */
  backup(id: unknown): MergeBackup {
    const { cards, references, referenceBackups = references } = this.#journal.get(this.#scope, id).plan.input
    // Ids of cards and address books belong to the account they come from, so they are left out.
    const portable = [...cards, ...referenceBackups].map(({ id: _, addressBookIds: _books, ...card }) => card)
    // For 3 contacts and 2 groups that refer to them, `count` is 5 and `selectedCount` is 3.
    return {
      name: BACKUP_NAME,
      text: JSON.stringify(portable, null, 2),
      count: portable.length,
      selectedCount: cards.length,
    }
  }

  abandon(id: unknown, revision: unknown): MergeView {
    const item = this.#journal.abandon(this.#scope, String(id), String(revision))
    return mergeView(item, 'Confirmed changes remain on the server. Original records are retained in this history.')
  }

  /**
   * Deletes the stored plan and with it the originals that `backup` returns. The journal refuses
   * this unless the merge is complete or abandoned.
   */
  forget(id: unknown, revision: unknown): { removed: true } {
    this.#journal.forget(this.#scope, String(id), String(revision))
    return { removed: true }
  }

  /** Reads everything that a merge depends on, and plans it. */
  async #plan(selection: Partial<Record<keyof MergeSelection, unknown>>) {
    this.#contacts.checkWritable()
    const { ids, keeperId, choices = {} } = selection
    if (!isSelection(ids) || !ids.includes(keeperId as string))
      throw invalidMerge('Select 2 to 10 contacts and choose the identity to keep.')
    const { cards, notFound } = await readMergeCards(this.#contacts, ids)
    if (notFound.size > 0) throw mergeChanged()
    // Restores the order of the selection. No card can be missing here, because `readMergeCards`
    // throws if an id is neither returned nor reported as not found.
    const originals = ids.map((id) => cards.find((card) => card.id === id)!)
    // The sort is stable: for the selection a, b, c with c as the keeper, the result is c, a, b.
    const keeperFirst = originals.toSorted((a, b) => Number(b.id === keeperId) - Number(a.id === keeperId))
    const references = await findReferringCards(this.#contacts, removedUids(keeperFirst), new Set(ids))
    await checkBooks(this.#contacts, [...originals, ...references], keeperFirst.slice(1))
    // Holds the originals first and then the references, because it is split at `ids.length`
    // below.
    const portable: Card[] = []
    for (const card of [...originals, ...references]) portable.push(await withEmbeddedMedia(this.#contacts, card))
    const input: MergeInput = {
      cards: portable.slice(0, ids.length),
      originals,
      keeperId: keeperId as string,
      choices: choices as JsonObject,
      references,
      referenceBackups: portable.slice(ids.length),
      rules: MERGE_RULES_VERSION,
    }
    const planned = await planReviewInThread(input)
    // Finding references, embedding media and planning take time. If a selected contact changed in
    // the meantime, the plan would be based on old content.
    const after = await readMergeCards(this.#contacts, ids)
    const areUnchanged = originals.every((card) => isUnchanged(card, after.cards))
    if (!areUnchanged) throw mergeChanged()
    return { input, ...planned }
  }

  /**
   * Checks that all cards are as expected before this step, and that no other card refers to a contact that will be
   * removed.
   */
  async #check(item: MergeItem, removal: boolean): Promise<{ checked: RemovalCheck; cards: Card[] }> {
    const { originals, references, steps } = item.plan
    const [combined] = steps
    // A confirmed step changes what is expected of its card: before the step it must be as it was,
    // afterwards it must contain the patch.
    const isDone = (id: string) => item.results[steps.findIndex((step) => step.id === id)] !== null
    const removed = removedIds(item)
    const remaining = originals.filter(({ id }) => !removed.has(id))
    const merged = await readMergeCards(this.#contacts, idsOf(remaining))
    const [keeper] = originals
    // Comes from the first read, so a change during the later reads also makes this state outdated
    // when the step is sent.
    const { state } = merged
    const others = await readMergeCards(this.#contacts, idsOf(references.map(({ card }) => card)))
    if (merged.notFound.size > 0 || others.notFound.size > 0) throw mergeChanged()
    for (const card of remaining) {
      const isMerged = card === keeper && isDone(card.id)
      if (!(isMerged ? await this.#isUpdated(card, merged.cards, patchOf(combined)) : isUnchanged(card, merged.cards)))
        throw mergeChanged()
    }
    for (const { card, patch } of references)
      if (!(isDone(card.id) ? await this.#isUpdated(card, others.cards, patch) : isUnchanged(card, others.cards)))
        throw mergeChanged()

    const referringNow = await findReferringCards(this.#contacts, removedUids(originals), new Set(idsOf(originals)))
    // With 3 references, of which 1 is done, exactly the other 2 have to be found. A further one
    // would be new, and the plan doesn't cover it.
    const expected = references.filter(({ card }) => !isDone(card.id)).map(({ card }) => card.id)
    const isExpected = referringNow.length === expected.length && referringNow.every(({ id }) => expected.includes(id))
    if (!isExpected || (removal && referringNow.length > 0)) throw mergeChanged()
    await checkBooks(this.#contacts, [...merged.cards, ...others.cards])
    // Sorted by id, so the fingerprint doesn't depend on the order in which the cards were read.
    const checkedCards = { contacts: byId(merged.cards), references: byId(others.cards), holders: [] }
    const checked = { state, referenceFingerprint: contactFingerprint(checkedCards) }
    return { checked, cards: [...merged.cards, ...others.cards] }
  }

  #isUpdated({ id }: Card, cards: Card[], patch: JsonObject): Promise<boolean> {
    return isUpdated(
      this.#contacts,
      cards.find((card) => card.id === id),
      patch,
    )
  }

  /**
   * Sends a step. Returns the error if the mail server rejects it, and undefined if the result is unknown or
   * successful.
   */
  async #send(plan: MergeItem['plan'], step: MergeStep, state: string, cards: Card[]): Promise<Rejection | undefined> {
    const { connection, accountId } = this.#contacts
    // The plan was made from cards with embedded media, so the current card is brought into the
    // same form before `cardPatch` gets both.
    const card = await withEmbeddedMedia(this.#contacts, cards.find(({ id }) => id === step.id)!)
    const change =
      step.kind === 'update'
        ? { update: { [step.id]: cardPatch(card, step.patch, this.#contacts.isStalwart) } }
        : { destroy: [step.id] }
    // In JMAP, `ifInState` covers all cards of the account, so even a change to an unrelated
    // contact makes the write fail.
    const args = { ifInState: state, ...change }
    const call = { method: 'ContactCard/set', accountId, args, using: [CONTACTS], callId: 'contact-merge' }
    const dependencies = { ids: idsOf(cards), uids: removedUids(plan.originals) }
    let since: string | undefined = state
    // Gives a newer state if the changes in between don't affect the merge. It continues from the
    // last state it checked, and once a change does affect the merge, `since` stays undefined.
    const reread = async () => {
      since = since && (await stateIfUnaffected(this.#contacts, { since, ...dependencies }))
      return since
    }
    try {
      const response = await guardedWrite(connection, call, GUARD_FAILURES, { ids: 'all', reread })
      const setError = outcomeOf(response, step.kind === 'update' ? 'notUpdated' : 'notDestroyed', step.id)?.value
      return isObject(setError) ? { ...setError, type: String(setError.type) } : undefined
    } catch (error) {
      // An error that isn't a `Failure` doesn't show whether the write arrived, so the result
      // counts as unknown.
      return error instanceof Failure ? { type: error.code } : undefined
    }
  }

  /** Confirms the pending step if reading the card shows that it was successful. It is never sent again. */
  async #confirmPending(item: MergeItem): Promise<MergeView> {
    if (!item.pending) return mergeView(item)
    const { index } = item.pending
    const step = item.plan.steps[index]!
    const { state, cards, notFound } = await readMergeCards(this.#contacts, [step.id])
    const [card] = cards
    // A removal is proven by the card being gone, an update by its content.
    const done = step.kind === 'destroy' ? notFound.has(step.id) : await isUpdated(this.#contacts, card, step.patch)
    if (!done)
      return mergeView(
        item,
        'This step is not confirmed. Its saved request will not be sent again. Check its status or retain the backup for recovery.',
      )
    const observedFingerprint = contactFingerprint(card ?? { notFound: step.id })
    const proof = { id: step.id, state, observedFingerprint }
    // If another request has changed the merge in the meantime, the revision is outdated and the
    // journal throws.
    return mergeView(this.#journal.confirm(this.#scope, item.id, item.revision, index, proof))
  }
}

function rejectionNotice(step: MergeStep, { type, properties }: Rejection): string {
  if (step.kind === 'destroy') return type === 'forbidden' ? DELETION_FORBIDDEN : REJECTED
  // Some mail servers report cards that are too large only as invalid.
  const isTooLarge = type === 'tooLarge' || (type === 'invalidProperties' && properties === undefined)
  // Removing a photo helps only if there are several. For `tooLarge` with 2 media in the patch,
  // the notice is about photos; with 1 it is the general one.
  return isTooLarge && Object.keys(objectOf(step.patch.media)).length > 1 ? PHOTOS_TOO_LARGE : REJECTED
}

function isSelection(ids: unknown): ids is string[] {
  const valid = Array.isArray(ids) && ids.length >= 2 && ids.length <= MAX_CONTACTS && new Set(ids).size === ids.length
  return valid && ids.every((id) => isTextId(id) && id.length <= 1024)
}

function patchOf(step: MergeStep | undefined): JsonObject {
  return step?.kind === 'update' ? step.patch : {}
}

function idsOf(cards: readonly Card[]): string[] {
  return cards.map(({ id }) => id)
}

function byId(cards: Card[]): Card[] {
  return cards.toSorted((a, b) => (a.id < b.id ? -1 : 1))
}

function isUnchanged(card: Card, currentCards: Card[]): boolean {
  const current = currentCards.find(({ id }) => id === card.id)
  return current !== undefined && contactFingerprint(current) === contactFingerprint(card)
}

/** The contacts that were removed by confirmed steps. */
function removedIds({ plan, results }: MergeItem): Set<string> {
  return new Set(plan.steps.filter(({ kind }, index) => kind === 'destroy' && results[index]).map(({ id }) => id))
}

function mergeView(item: MergeItem, notice = ''): MergeView {
  const { id, revision, phase, createdAt, updatedAt, plan } = item
  // Names come from the stored originals, so contacts that are already removed keep theirs.
  const cards = new Map([...plan.originals, ...plan.references.map(({ card }) => card)].map((card) => [card.id, card]))
  const steps = plan.steps.map(({ id, kind }, index) => {
    const card = cards.get(id)
    return { id, name: (card && contactSummary(card).name) || UNNAMED, kind, status: statusOf(item, index) }
  })
  const contacts = plan.originals.map(contactSummary)
  return { id, revision, phase, createdAt, updatedAt, keeperId: plan.keeperId, contacts, steps, notice }
}

/**
 * For three steps with the first one confirmed and a pending index of 1, the statuses are
 * confirmed, unconfirmed and waiting.
 */
function statusOf({ results, pending, failure }: MergeItem, index: number): MergeStepView['status'] {
  if (results[index]) return 'confirmed'
  if (pending?.index === index) return 'unconfirmed'
  return failure?.index === index ? 'rejected' : 'waiting'
}

/** Replaces the content of photos and sounds, which is too large for a review. */
function withoutMedia<T>(value: T): T {
  const text = JSON.stringify(value, (name, member) => {
    if (name === 'blobId' && typeof member === 'string') return '[Stored media]'
    return name === 'uri' && typeof member === 'string' && member.startsWith('data:') ? '[Embedded media]' : member
  })
  return JSON.parse(text) as T
}
