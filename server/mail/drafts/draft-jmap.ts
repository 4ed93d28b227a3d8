import { type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import type { DraftRecord, SavedDraft } from '../../../shared/mail/drafts.ts'
import type { WritingOptions } from '../../../shared/mail/mail.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { MAIL } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { type Basis, stateIfUnchanged } from '../../jmap/guarded-write.ts'
import { isId } from '../../jmap/ids.ts'
import {
  createObject,
  destroyObject,
  updateObject,
  type WriteFailures,
  type WriteResult,
  type WriteTarget,
} from '../../jmap/object-write.ts'
import { REQUEST_TIMEOUT_MS } from '../../jmap/protocol.ts'
import { objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { checkDraftInput, checkStoredDraft } from './check-draft.ts'
import { contentFingerprint, contentManifest, type HashedFile } from './draft-file-list.ts'
import { attachMessagesAsFiles, attachmentUnavailable, DraftFiles } from './draft-files.ts'
import { type DraftContext, type DraftInput, draftContext } from './draft-input.ts'
import { draftMessage } from './draft-message.ts'
import { findRevisions } from './draft-revisions.ts'
import { checkReplaceable, hasSameContents, isSavedAsWritten } from './revision-checks.ts'
import {
  attachmentParts,
  draftChanged,
  draftIdHeader,
  draftRecord,
  emailState,
  filesChanged,
  STORED_DRAFT,
  type StoredDraft,
  type StoredDraftFile,
  storedFiles,
} from './stored-draft.ts'

const MAX_REMOVAL_ATTEMPTS = 4
const EARLIER_REVISION_WARNING = 'The saved revision was recovered. An earlier revision may still be in Drafts.'

/** The keywords and folders of a revision, and the state at which they were read. */
export interface RevisionMetadata {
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
    const response = await this.mail.call('Email/get', { ids: [id], ...STORED_DRAFT })
    const state = emailState(response)
    const email = objectIn(response, id)
    if (!email)
      throw draftChanged(
        'This draft changed or was removed in another session. Your current text is still in this tab.',
      )
    return { email: await checkStoredDraft(email, await this.#readFiles(id, email)), state }
  }

  async load(id: unknown): Promise<DraftRecord> {
    const options = awaitLater(this.mail.writingOptions())
    const { email } = await this.record(id)
    return draftRecord(email, await options)
  }

  /** Loads a draft that another device may have saved again. */
  async loadCurrent(draftId: string): Promise<DraftRecord> {
    const { ids } = await findRevisions(this.mail, draftId)
    return this.load(ids.at(-1))
  }

  /** Returns undefined if the revision no longer exists or belongs to another draft. */
  async readMetadata(id: string, draftId: string): Promise<RevisionMetadata | undefined> {
    const properties = ['id', 'keywords', 'mailboxIds', draftIdHeader]
    const response = await this.mail.call('Email/get', { ids: [id], properties })
    const state = emailState(response)
    const email = objectIn(response, id)
    if (email?.[draftIdHeader] !== draftId) return undefined
    return { state, keywords: trueKeys(email.keywords), mailboxIds: trueKeys(email.mailboxIds) }
  }

  /** Changes the keywords or folders of a revision, unless somebody has changed it since `state`. */
  updateMetadata(
    id: string,
    state: string,
    patch: JsonObject,
    conditions?: Pick<WriteTarget, 'basis' | 'timeout'>,
  ): Promise<WriteResult> {
    return reportBusyAsUnconfirmed(
      updateObject(this.mail.connection, { ...this.#writeTarget(state), ...conditions }, id, patch, failures),
    )
  }

  /** Returns false if the mail server can't tell. */
  async isUnchanged(id: string, state: unknown): Promise<boolean> {
    return (
      (await stateIfUnchanged([id], state, { connection: this.mail.connection, ...this.#writeTarget() })) !== undefined
    )
  }

  /**
   * Saves a new revision. If no response arrives, the same request can be sent again: it finds the revision that it has
   * already saved.
   */
  async save(input: unknown): Promise<SavedDraft> {
    const checked = await checkDraftInput(input)
    const adaptFiles = this.mail.connection.isStalwart ? attachMessagesAsFiles : <File>(files: File[]) => files
    const draft = { ...checked, files: adaptFiles(checked.files) }
    // These reads are sent in one request.
    const requests = {
      options: awaitLater(this.mail.writingOptions()),
      revisions: awaitLater(findRevisions(this.mail, draft.draftId, draft.operationId)),
      replaced: draft.id === undefined ? undefined : awaitLater(this.record(draft.id)),
    }
    const options = await requests.options
    const context = draftContext(draft, options)

    const { ids, replacedIds, savedByOperation, state } = await requests.revisions
    const [recoveredId, ...duplicates] = savedByOperation
    if (duplicates.length > 0)
      throw draftChanged('Multiple saved copies of this revision exist. Reopen the draft before continuing.')
    if (recoveredId !== undefined) {
      const record = await this.#loadRecovered(recoveredId, draft, context)
      // Unless an earlier attempt was interrupted before this step, there is nothing to remove.
      const isOnlyRevision = (await this.removeRevisions(draft.draftId, replacedIds, state)) && ids.length < 2
      return isOnlyRevision
        ? { ...record, recovered: true }
        : { ...record, recovered: true, warning: EARLIER_REVISION_WARNING }
    }

    const replaced = await requests.replaced
    if (replaced) checkReplaceable(replaced.email, draft, context)
    const files = adaptFiles(await this.files.resolve(draft.attachments, options))
    const idsToRemove = replaced ? [...new Set([...replacedIds, replaced.email.id])] : []
    const basis: Basis = { ids: 'all', reread: () => this.#readNewState(draft, context, new Set(ids)) }
    const created = await this.#createRevision(
      { ...this.#writeTarget(state), basis },
      draftMessage(draft, context, files, idsToRemove, replaced?.email.keywords),
      files,
    )

    const record = await this.#readBack(created.id, options)
    if (!isSavedAsWritten(record, draft, context, files))
      throw saveUncertain(
        'The server did not preserve the message contents or delivery options. The earlier draft has been kept.',
      )
    // In a separate request, since a request can be carried out partially.
    const isOnlyRevision = await this.removeRevisions(draft.draftId, idsToRemove, created.state)
    return isOnlyRevision ? record : { ...record, warning: 'Saved. The earlier revision was kept in Drafts.' }
  }

  /** Removes revisions that others have replaced. Returns false if one remains. */
  async removeRevisions(draftId: string, ids: string[], newState?: unknown): Promise<boolean> {
    let isOnlyRevision = true
    for (const id of ids) isOnlyRevision = (await this.#removeRevision(id, draftId, newState)) && isOnlyRevision
    return isOnlyRevision
  }

  /**
   * Called when mail has changed since the first read. Returns the new state, or undefined if somebody has saved
   * another revision of the draft meanwhile.
   */
  async #readNewState(draft: DraftInput, context: DraftContext, knownIds: Set<string>): Promise<string | undefined> {
    const revisions = awaitLater(findRevisions(this.mail, draft.draftId, draft.operationId))
    const replaced = draft.id === undefined ? undefined : awaitLater(this.record(draft.id))
    const { ids, state } = await revisions
    if (!new Set(ids).isSubsetOf(knownIds)) return undefined
    if (replaced) checkReplaceable((await replaced).email, draft, context)
    return state
  }

  #createRevision(target: WriteTarget, message: JsonObject, files: HashedFile[]): Promise<WriteResult> {
    const rejected = () =>
      new Failure(
        400,
        'DRAFT_REJECTED',
        'The server could not save this draft. Your current text is still in this tab.',
      )
    return reportBusyAsUnconfirmed(
      createObject(this.mail.connection, { ...target, timeout: timeoutForFiles(files) }, message, {
        ...failures,
        // Mail servers delete uploads that no message contains, usually after an hour.
        rejected: ({ type }) => (type === 'blobNotFound' ? attachmentUnavailable() : rejected()),
        notListed: rejected,
      }),
    )
  }

  #writeTarget(state?: string): WriteTarget {
    return { type: 'Email', using: [MAIL], accountId: this.mail.account.id, state }
  }

  /** Returns the files of a stored draft. Throws if their contents have changed. */
  async #readFiles(sourceId: string, email: JsonObject): Promise<StoredDraftFile[]> {
    const parts = attachmentParts(email)
    try {
      const files = storedFiles(email, parts)
      const saved = email[contentManifest] ?? undefined
      if (saved === undefined) return files
      await this.files.readMany(sourceId, files)
      const digested = await Promise.all(
        files.map(async (file): Promise<HashedFile> => {
          const { size, contentDigest, inlineSafe } = await this.files.evidence({ ...file, sourceId })
          if (file.cid && !inlineSafe) throw filesChanged()
          return { ...file, size, contentDigest }
        }),
      )
      if (contentFingerprint(digested) !== saved) throw filesChanged()
      return files
    } catch (error) {
      throw isTemporary(error) || (error instanceof Failure && error.status === 401) ? error : filesChanged()
    }
  }

  /** Loads the revision that an earlier attempt with the same operation id has saved. */
  async #loadRecovered(id: string, draft: DraftInput, context: DraftContext): Promise<DraftRecord> {
    const record = await this.load(id).catch((error: unknown) => {
      if (!isTemporary(error)) throw error
      throw saveUncertain(
        'The saved attachment contents could not be checked. Retry this same save when the server is available.',
      )
    })
    if (!hasSameContents(record, draft, context))
      throw new Failure(
        409,
        'REVISION_REUSED',
        'This save identifier belongs to different text. Reopen the saved draft before continuing.',
      )
    return record
  }

  async #readBack(id: string, options: WritingOptions): Promise<DraftRecord> {
    try {
      return draftRecord((await this.record(id)).email, options)
    } catch {
      throw saveUncertain('The draft was created but could not be verified. Retry to recover it.')
    }
  }

  /** Returns false if another device has saved the draft at the same time, and so replaced the same revision. */
  #isOnlyRevision(draftId: string): Promise<boolean> {
    return findRevisions(this.mail, draftId).then(
      ({ ids }) => ids.length < 2,
      () => true,
    )
  }

  /**
   * Removes the revision that a new one has replaced. Returns false if there are still two revisions. As these couldn't
   * be sent, it tries again when other mail has changed or a response is lost, after looking at the revision again.
   */
  async #removeRevision(id: string, draftId: string, newState: unknown): Promise<boolean> {
    let state = newState
    for (let attempts = 0; attempts < MAX_REMOVAL_ATTEMPTS; attempts++) {
      const isRemoved = typeof state === 'string' && (await this.#tryDestroy(id, state))
      const metadata = isRemoved ? undefined : await this.readMetadata(id, draftId).catch(() => null)
      if (metadata === undefined) return isRemoved || this.#isOnlyRevision(draftId)
      if (!metadata?.keywords.includes('$draft') || metadata.keywords.includes(SEND_PENDING)) return false
      state = metadata.state
    }
    return false
  }

  #tryDestroy(id: string, state: string): Promise<boolean> {
    return destroyObject(this.mail.connection, this.#writeTarget(state), id, failures).then(
      () => true,
      () => false,
    )
  }
}

/**
 * The timeout for writing a message with these files. The bridge uploads them to the mail provider with each new
 * message.
 */
export function timeoutForFiles(files: readonly { size: number }[]): number {
  return transferTimeout(
    files.reduce((sum, { size }) => sum + size, 0),
    REQUEST_TIMEOUT_MS,
  )
}

const saveUnconfirmed = () =>
  saveUncertain('The save could not be confirmed. Retry to check the server before saving another copy.')

const changedBeforeSending = () => draftChanged('The draft changed before sending. Refresh before continuing.')

const failures: WriteFailures = {
  changed: () =>
    draftChanged('Mail changed during the save. Your current text is still in this tab; retry to check the draft.'),
  noResponse: saveUnconfirmed,
  unconfirmed: () => saveUncertain('The save could not be confirmed. Retry to check the server.'),
  rejected: changedBeforeSending,
  notListed: changedBeforeSending,
}

/**
 * Reports a busy server like a lost response. When the user tries again, the save then first checks whether it has
 * already been carried out.
 */
function reportBusyAsUnconfirmed<T>(write: Promise<T>): Promise<T> {
  return write.catch((error: unknown) => {
    throw error instanceof Failure && error.status === 429 ? saveUnconfirmed() : error
  })
}

/** Whether the mail server just can't respond at the moment. */
function isTemporary(error: unknown): boolean {
  return error instanceof Failure && (error.status === 429 || error.status >= 500)
}

function saveUncertain(message: string): Failure {
  return new Failure(409, 'SAVE_UNCERTAIN', message)
}
