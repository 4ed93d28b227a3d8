import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import type { Failure } from '../../lib/failure.ts'
import type { DraftJmap } from '../drafts/draft-jmap.ts'
import { findRevisions } from '../drafts/draft-revisions.ts'
import type { StoredDraft } from '../drafts/stored-draft.ts'
import { isUnprocessed } from './send-attempt.ts'
import { sendRejected, sendUncertain, TAG_LIMIT } from './send-status.ts'

const MAX_RELEASES = 3
/**
 * If the response to a reservation is lost, nobody can tell later whose it is, and the draft stays reserved. So this is
 * longer than usual.
 */
const RESERVATION_TIMEOUT_MS = 30_000
const MAX_REMEMBERED_DRAFTS = 100
/** Drafts whose reservation could not be released yet, although nothing was submitted. */
const unreleasedDrafts = perSignIn(() => new ExpiringCache<true>({ maxSize: MAX_REMEMBERED_DRAFTS }))

export function hasUnreleasedDrafts(session: JmapDiscovery): boolean {
  return unreleasedDrafts(session).count() > 0
}

export type Revision = Pick<StoredDraft, 'id' | 'draftId'>

export function isOnlyRevision(id: string, revisions: string[]): boolean {
  return revisions.length === 1 && revisions[0] === id
}

/** Makes sure that only one tab or device sends a draft, by a keyword of the draft. */
export class DraftReservations {
  readonly #drafts: DraftJmap

  constructor(drafts: DraftJmap) {
    this.#drafts = drafts
  }

  /** Reserves a revision for a single attempt to send it. Throws if somebody else has reserved it. */
  async reserve(revision: Revision, state: string): Promise<void> {
    const { id, draftId } = revision
    const result = await this.#drafts.updateMetadata(
      id,
      state,
      { [`keywords/${SEND_PENDING}`]: true },
      { basis: { ids: 'all', reread: () => this.#readNewState(revision) }, timeout: RESERVATION_TIMEOUT_MS },
    )
    // Check that the reservation is effective. Some servers accept a keyword but don't save it. Others check the state
    // a moment before they write, so that two devices can reserve a draft at the same time. The one that didn't write
    // last releases it.
    const metadata = await this.#drafts.readMetadata(id, draftId).catch(() => null)
    const isOwnReservation =
      metadata && (metadata.state === result.state || (await this.#drafts.isUnchanged(id, result.state)))
    if (isOwnReservation && [SEND_PENDING, '$draft'].every((each) => metadata.keywords.includes(each))) return
    // With IMAP providers, only one device can reserve a draft. So even if the connection breaks here, the reservation
    // can be released later.
    const canReleaseLater = metadata === null && this.#drafts.mail.connection.server.kind === 'imap'
    const isReleased = await (canReleaseLater ? this.releaseUnsubmitted(revision) : this.#release(revision))
    if (isOwnReservation && !metadata.keywords.includes(SEND_PENDING) && isReleased)
      throw sendRejected(`Nothing was sent: ${TAG_LIMIT}`)
    throw sendUncertain()
  }

  get #unreleasedDrafts(): ExpiringCache<true> {
    return unreleasedDrafts(this.#drafts.mail.connection.session)
  }

  #cacheKey({ id }: Revision): string {
    return `${this.#drafts.mail.account.id} ${id}`
  }

  /**
   * Releases the reservation of a draft that was not submitted. If that fails, it is tried again the next time somebody
   * requests its status.
   */
  async releaseUnsubmitted(revision: Revision): Promise<boolean> {
    const isReleased = await this.#release(revision)
    if (isReleased === false) this.#unreleasedDrafts.set(this.#cacheKey(revision), true)
    return isReleased === true
  }

  /** Releases the reservation of a draft if that has failed before. Returns whether it was released now. */
  async releaseRemaining(revision: Revision): Promise<boolean> {
    const cacheKey = this.#cacheKey(revision)
    if (!this.#unreleasedDrafts.get(cacheKey)) return false
    this.#unreleasedDrafts.delete(cacheKey)
    return this.releaseUnsubmitted(revision)
  }

  /**
   * Releases a reservation. Only call this for a reservation that this server has made, and only if nothing was
   * submitted. Returns undefined if it may have been released, so that somebody else may have reserved the draft by
   * now.
   */
  async #release({ id, draftId }: Revision): Promise<boolean | undefined> {
    let unconfirmedState: string | undefined
    for (let attempts = 0; attempts < MAX_RELEASES; attempts++) {
      try {
        const metadata = await this.#drafts.readMetadata(id, draftId)
        if (!metadata?.keywords.includes(SEND_PENDING)) return true
        if (unconfirmedState !== undefined && unconfirmedState !== metadata.state) return undefined
        await this.#drafts
          .updateMetadata(id, metadata.state, { [`keywords/${SEND_PENDING}`]: null })
          .catch((error: Failure) => {
            if (error.code !== 'DRAFT_CHANGED' && !isUnprocessed(error)) unconfirmedState = metadata.state
            throw error
          })
        return true
      } catch {
        // Other mail has changed or the response was lost. The next read shows the current keywords.
      }
    }
    return unconfirmedState === undefined ? false : undefined
  }

  /**
   * Called when mail has changed since the first read. Returns the new state, or undefined if the draft has another
   * revision or is already being sent.
   */
  async #readNewState({ id, draftId }: Revision): Promise<string | undefined> {
    const revisions = awaitLater(findRevisions(this.#drafts.mail, draftId))
    const metadataRequest = awaitLater(this.#drafts.readMetadata(id, draftId))
    const { ids, state } = await revisions
    const canBeReserved = isOnlyRevision(id, ids) && (await metadataRequest)?.keywords.includes(SEND_PENDING) === false
    return canBeReserved ? state : undefined
  }
}
