import { type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import type { DraftRecord, SavedDraft } from '../../../shared/mail/drafts.ts'
import type { WritingOptions } from '../../../shared/mail/mail.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { objectIn } from '../../jmap/responses.ts'
import { MAIL } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { type Basis, stateIfUnchanged } from '../../jmap/guarded-write.ts'
import { isId } from '../../jmap/ids.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import {
  type WriteResult,
  createObject,
  destroyObject,
  updateObject,
  type WriteFailures,
  type WriteTarget,
} from '../../jmap/object-write.ts'
import { REQUEST_TIMEOUT_MS } from '../../jmap/protocol.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { checkedInput, checkedStored } from './check-draft.ts'
import { contentFingerprint, contentManifest, type DigestedFile } from './draft-file-list.ts'
import { DraftFiles, unavailable } from './draft-files.ts'
import { type DraftInput, type DraftPlace, draftPlace } from './draft-input.ts'
import { draftMessage } from './draft-message.ts'
import { draftRevisions } from './draft-revisions.ts'
import { checkReplaceable, savedAsWritten, savedBefore } from './revision-checks.ts'
import {
  draftChanged,
  draftIdHeader,
  draftParts,
  draftRecord,
  emailState,
  filesChanged,
  STORED_DRAFT,
  type StoredDraft,
  type StoredDraftFile,
  storedFiles,
} from './stored-draft.ts'

const MOST_REMOVALS = 4
const MOST_NOTED = 100
const EARLIER_MAY_REMAIN = 'The saved revision was recovered. An earlier revision may still be in Drafts.'

/** By draft id, the replaced revisions that haven't been removed yet. */
const replacedRevisions = perSignIn(() => new ExpiringCache<Set<string>>({ maxSize: MOST_NOTED }))

/** The keywords and folders of a revision, and the state at which they were read. */
export interface RevisionMarks {
  state: string
  keywords: string[]
  mailboxIds: string[]
}

/** Stores drafts on the mail server. Each save creates a new revision before it removes the previous one. */
export class DraftJmap {
  readonly mail: ReadOnlyJmap
  readonly files: DraftFiles

  /** Throws if drafts can't be saved in the account. */
  constructor(connection: JmapConnection, accountId: unknown) {
    this.mail = new ReadOnlyJmap(connection, accountId)
    this.files = new DraftFiles(this.mail)
    if (this.mail.account.readOnly || connection.server.drafts !== true)
      throw new Failure(403, 'DRAFTS_DISABLED', 'Draft saving is not enabled for this connection.')
  }

  /** Reads a revision. Throws if it is no longer as Tavro has saved it. */
  async record(id: unknown): Promise<{ email: StoredDraft; state: string }> {
    if (!isId(id)) throw new Failure(400, 'INVALID_ID', 'Invalid draft.')
    const answer = await this.mail.call('Email/get', { ids: [id], ...STORED_DRAFT })
    const state = emailState(answer)
    const email = objectIn(answer, id)
    if (!email)
      throw draftChanged(
        'This draft changed or was removed in another session. Your current text is still in this tab.',
      )
    return { email: await checkedStored(email, await this.#filesOf(id, email)), state }
  }

  async load(id: unknown): Promise<DraftRecord> {
    const options = awaitLater(this.mail.writingOptions())
    const { email } = await this.record(id)
    return draftRecord(email, await options)
  }

  /** Returns undefined if the revision no longer exists or belongs to another draft. */
  async marks(id: string, draftId: string): Promise<RevisionMarks | undefined> {
    const properties = ['id', 'keywords', 'mailboxIds', draftIdHeader]
    const answer = await this.mail.call('Email/get', { ids: [id], properties })
    const state = emailState(answer)
    const email = objectIn(answer, id)
    if (email?.[draftIdHeader] !== draftId) return undefined
    return { state, keywords: trueKeys(email.keywords), mailboxIds: trueKeys(email.mailboxIds) }
  }

  /** Changes the keywords or folders of a revision, unless somebody has changed it since `state`. */
  update(
    id: string,
    state: string,
    patch: JsonObject,
    conditions?: Pick<WriteTarget, 'basis' | 'timeout'>,
  ): Promise<WriteResult> {
    return settled(updateObject(this.mail.connection, { ...this.#written(state), ...conditions }, id, patch, failures))
  }

  /** Returns false if the mail server can't tell. */
  async isUntouched(id: string, state: unknown): Promise<boolean> {
    return (await stateIfUnchanged([id], state, { connection: this.mail.connection, ...this.#written() })) !== undefined
  }

  /**
   * Saves a new revision. If no response arrives, the same request can be sent again: it finds the revision that it has
   * already saved.
   */
  async save(input: unknown): Promise<SavedDraft> {
    const draft = await checkedInput(input)
    await this.removeReplaced(draft.draftId, draft.id)
    // These reads are sent in one request.
    const reading = {
      options: awaitLater(this.mail.writingOptions()),
      revisions: awaitLater(draftRevisions(this.mail, draft.draftId, draft.operationId)),
      replaced: draft.id === undefined ? undefined : awaitLater(this.record(draft.id)),
    }
    const options = await reading.options
    const place = draftPlace(draft, options)

    const { ids, saved, state } = await reading.revisions
    const [earlier, ...others] = saved
    if (others.length > 0)
      throw draftChanged('Multiple saved copies of this revision exist. Reopen the draft before continuing.')
    if (earlier !== undefined) {
      const record = await this.#recovered(earlier, draft, place)
      const alone = draft.id === undefined || (await this.#finishRemoval(reading.replaced!, draft, place, state))
      return alone ? { ...record, recovered: true } : { ...record, recovered: true, warning: EARLIER_MAY_REMAIN }
    }

    const replaced = await reading.replaced
    if (replaced) checkReplaceable(replaced.email, draft, place)
    const files = await this.files.resolve(draft.attachments, options)
    const basis: Basis = { ids: 'all', reread: () => this.#stateToSaveAt(draft, place, new Set(ids)) }
    const created = await this.#create({ ...this.#written(state), basis }, draftMessage(draft, place, files), files)

    const record = await this.#readBack(created.id, options)
    if (!savedAsWritten(record, draft, place, files))
      throw saveUncertain(
        'The server did not preserve the message contents or delivery options. The earlier draft has been kept.',
      )
    // In a separate request, since a request can be carried out partially.
    const alone = draft.id === undefined || (await this.#remove(draft, created.state))
    return alone ? record : { ...record, warning: 'Saved. The earlier revision was kept in Drafts.' }
  }

  /** Removes replaced revisions that couldn't be removed earlier. A draft with two revisions can't be sent. */
  async removeReplaced(draftId: string, kept: unknown): Promise<void> {
    for (const id of replacedRevisions(this.mail.connection.session).get(draftId) ?? []) {
      if (id === kept) continue
      const isKept = await this.marks(String(kept), draftId).catch(() => undefined)
      if (isKept) await this.#remove({ id, draftId })
    }
  }

  /**
   * Called when mail has changed since the first read. Returns the new state, or undefined if somebody has saved
   * another revision of the draft meanwhile.
   */
  async #stateToSaveAt(draft: DraftInput, place: DraftPlace, known: Set<string>): Promise<string | undefined> {
    const revisions = awaitLater(draftRevisions(this.mail, draft.draftId, draft.operationId))
    const replaced = draft.id === undefined ? undefined : awaitLater(this.record(draft.id))
    const { ids, state } = await revisions
    if (!new Set(ids).isSubsetOf(known)) return undefined
    if (replaced) checkReplaceable((await replaced).email, draft, place)
    return state
  }

  #create(written: WriteTarget, message: JsonObject, files: DigestedFile[]): Promise<WriteResult> {
    const refused = () =>
      new Failure(
        400,
        'DRAFT_REJECTED',
        'The server could not save this draft. Your current text is still in this tab.',
      )
    return settled(
      createObject(this.mail.connection, { ...written, timeout: filesTimeout(files) }, message, {
        ...failures,
        // Mail servers delete uploads that no message contains, usually after an hour.
        rejected: ({ type }) => (type === 'blobNotFound' ? unavailable() : refused()),
        notListed: refused,
      }),
    )
  }

  #written(state?: string): WriteTarget {
    return { type: 'Email', using: [MAIL], accountId: this.mail.account.id, state }
  }

  /** Returns the files of a stored draft. Throws if their contents have changed. */
  async #filesOf(sourceId: string, email: JsonObject): Promise<StoredDraftFile[]> {
    const parts = draftParts(email)
    try {
      const files = storedFiles(email, parts)
      const saved = email[contentManifest] ?? undefined
      if (saved === undefined) return files
      const digested = await Promise.all(
        files.map(async (file): Promise<DigestedFile> => {
          const { size, contentDigest, inlineSafe } = await this.files.evidence({ ...file, sourceId })
          if (file.cid && !inlineSafe) throw filesChanged()
          return { ...file, size, contentDigest }
        }),
      )
      if (contentFingerprint(digested) !== saved) throw filesChanged()
      return files
    } catch (error) {
      throw passing(error) || (error instanceof Failure && error.status === 401) ? error : filesChanged()
    }
  }

  /** Loads the revision that an earlier attempt with the same operation id has saved. */
  async #recovered(id: string, draft: DraftInput, place: DraftPlace): Promise<DraftRecord> {
    const record = await this.load(id).catch((error: unknown) => {
      if (!passing(error)) throw error
      throw saveUncertain(
        'The saved attachment contents could not be checked. Retry this same save when the server is available.',
      )
    })
    if (!savedBefore(record, draft, place))
      throw new Failure(
        409,
        'REVISION_REUSED',
        'This save identifier belongs to different text. Reopen the saved draft before continuing.',
      )
    return record
  }

  /** Removes the replaced revision if an earlier attempt has saved the new one but was interrupted before this step. */
  async #finishRemoval(
    replaced: Promise<{ email: StoredDraft }>,
    draft: DraftInput,
    place: DraftPlace,
    state: string,
  ): Promise<boolean> {
    try {
      checkReplaceable((await replaced).email, draft, place)
    } catch {
      return (await this.marks(String(draft.id), draft.draftId).catch(() => null)) === undefined
    }
    return this.#remove(draft, state)
  }

  async #readBack(id: string, options: WritingOptions): Promise<DraftRecord> {
    try {
      return draftRecord((await this.record(id)).email, options)
    } catch {
      throw saveUncertain('The draft was created but could not be verified. Retry to recover it.')
    }
  }

  /** Returns false if another device has saved the draft at the same time, and so replaced the same revision. */
  #isOnly(draftId: string): Promise<boolean> {
    return draftRevisions(this.mail, draftId).then(
      ({ ids }) => ids.length < 2,
      () => true,
    )
  }

  /**
   * Removes the revision that a new one has replaced. Returns false if there are still two revisions. As these couldn't
   * be sent, it tries again when other mail has changed or a response is lost, after looking at the revision again.
   */
  async #remove({ id, draftId }: Pick<DraftInput, 'id' | 'draftId'>, newState?: unknown): Promise<boolean> {
    const replaced = replacedRevisions(this.mail.connection.session)
    const revision = String(id)
    const ofDraft = replaced.get(draftId) ?? new Set()
    replaced.set(draftId, ofDraft.add(revision))
    let state = newState
    for (let tries = 0; tries < MOST_REMOVALS; tries++) {
      const isRemoved = typeof state === 'string' && (await this.#destroyed(revision, state))
      const now = isRemoved ? undefined : await this.marks(revision, draftId).catch(() => null)
      if (now === undefined) {
        ofDraft.delete(revision)
        if (ofDraft.size === 0) replaced.delete(draftId)
        return isRemoved || this.#isOnly(draftId)
      }
      if (!now?.keywords.includes('$draft') || now.keywords.includes(SEND_PENDING)) return false
      state = now.state
    }
    return false
  }

  #destroyed(id: string, state: string): Promise<boolean> {
    return destroyObject(this.mail.connection, this.#written(state), id, failures).then(
      () => true,
      () => false,
    )
  }
}

/**
 * The timeout for writing a message with these files. The bridge uploads them to the mail provider with each new
 * message.
 */
export function filesTimeout(files: readonly { size: number }[]): number {
  return transferTimeout(
    files.reduce((sum, { size }) => sum + size, 0),
    REQUEST_TIMEOUT_MS,
  )
}

const lost = () =>
  saveUncertain('The save could not be confirmed. Retry to check the server before saving another copy.')

const overtaken = () => draftChanged('The draft changed before sending. Refresh before continuing.')

const failures: WriteFailures = {
  changed: () =>
    draftChanged('Mail changed during the save. Your current text is still in this tab; retry to check the draft.'),
  noResponse: lost,
  unconfirmed: () => saveUncertain('The save could not be confirmed. Retry to check the server.'),
  rejected: overtaken,
  notListed: overtaken,
}

/**
 * Reports a busy server like a lost response. When the user tries again, the save then first checks whether it has
 * already been carried out.
 */
function settled<T>(write: Promise<T>): Promise<T> {
  return write.catch((error: unknown) => {
    throw error instanceof Failure && error.status === 429 ? lost() : error
  })
}

/** Whether the mail server just can't respond at the moment. */
function passing(error: unknown): boolean {
  return error instanceof Failure && (error.status === 429 || error.status >= 500)
}

function saveUncertain(message: string): Failure {
  return new Failure(409, 'SAVE_UNCERTAIN', message)
}
