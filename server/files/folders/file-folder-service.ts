/*
 * Uploads a folder tree to the mail server entry by entry, keeping enough on disk to resume after
 * a lost response or a restart. A plan is stored first. Its entries are then advanced with parents
 * before their contents, and each moves from no progress through `pending` to `saved`, or to
 * `skipped`. Files pass through a staged upload that has the same id as their entry, while folders
 * are created directly by a `FileWriter`. Advancing, skipping and discarding share one lock per
 * upload and read the journal only once they hold it.
 */
import type { StagedFile, UploadStage } from '../../../shared/files/file-uploads.ts'
import type { FileActionResult } from '../../../shared/files/files.ts'
import type {
  FolderEntryProgress,
  FolderPlanEntry,
  FolderStep,
  FolderUploadView,
} from '../../../shared/files/folder-uploads.ts'
import { parentPath } from '../../../shared/files/folder-uploads.ts'
import { isSameFileName } from '../../jmap/file-names.ts'
import { Failure } from '../../lib/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { isNewEmptyFolder } from '../created-since.ts'
import type { Place, PreparedFileWrite } from '../file-change.ts'
import { fileKind } from '../file-node.ts'
import type { FilesJmap } from '../files-jmap.ts'
import type { FileStaging } from '../staging/file-staging.ts'
import { FileStagingService, type PublishOptions } from '../staging/file-staging-service.ts'
import { checkPlace, findByName, parseAllowedName } from '../writing/destinations.ts'
import { FileWriter } from '../writing/file-writer.ts'
import { type EntryProgress, type FileFolderJournal, type JournalEntry, journalChanged } from './file-folder-journal.ts'
import { folderPlan, nameOf } from './folder-plan.ts'

type FileEntry = Extract<FolderPlanEntry, { kind: 'file' }>

/**
 * Uploads a folder with its contents, one entry per request. If a request is repeated, its entry isn't created again.
 * Contents are only saved in folders that this upload has created itself.
 */
export class FileFolderService {
  readonly #files: FilesJmap
  readonly #journal: FileFolderJournal
  readonly #staging: FileStaging
  readonly #stages: FileStagingService
  readonly #scope: Scope

  constructor(files: FilesJmap, journal: FileFolderJournal, staging: FileStaging) {
    this.#files = files
    this.#journal = journal
    this.#staging = staging
    this.#stages = new FileStagingService(files, staging)
    // Journal records and staged uploads are looked up under the same scope, so both belong to the
    // same account.
    this.#scope = this.#stages.scope
  }

  async list(): Promise<FolderUploadView[]> {
    return (await this.#journal.list(this.#scope)).map(toView)
  }

  get(id: unknown): FolderUploadView {
    return toView(this.#journal.get(this.#scope, id))
  }

  async create(id: unknown, input: unknown): Promise<FolderUploadView> {
    const plan = folderPlan(input)
    // Must come before the check of the place. Once the root has been uploaded, its own name is
    // taken, and a repeated request would fail instead of returning the stored upload.
    const existing = this.#journal.findExisting(this.#scope, id, plan)
    if (existing) return toView(existing)
    // Only the root is checked here. Other entries are checked when they are uploaded, so that one invalid name doesn't
    // prevent the whole upload.
    const name = parseAllowedName(this.#files, nameOf(plan.entries[0]!))
    // Another request may store the same id during this wait. `create` in the journal therefore
    // looks for an existing upload again.
    await checkPlace(this.#files, { name, parentId: plan.parentId })
    return toView(this.#journal.create(this.#scope, id, plan))
  }

  /** Creates a folder, or saves a file once all its chunks have arrived. */
  async advance(id: unknown, entryId: unknown, options?: PublishOptions): Promise<FolderStep> {
    this.#files.checkWritable()
    const busy = 'This folder upload is already processing an item.'
    return this.#journal.runExclusively(this.#scope, id, busy, async () => {
      // Read inside the lock, so that the progress includes whatever the previous step has saved.
      const upload = this.#journal.get(this.#scope, id)
      const entry = findEntry(upload, entryId)
      const progress = upload.progress[entry.id]
      // A repeated request gets the stored result without asking the mail server, so it succeeds
      // even if the item has since been moved or deleted there.
      if (progress?.phase === 'saved' || progress?.phase === 'skipped') return { progress: withoutWrite(progress) }
      const parentId = await this.#findParent(upload, entry)
      return entry.kind === 'file'
        ? this.#advanceFile(upload, entry, parentId, options)
        : { progress: await this.#createFolder(upload, entry, parentId) }
    })
  }

  /** Skips an entry that hasn't been started, together with its contents, or cancels the upload of a file. */
  async skip(id: unknown, entryId: unknown, revision: unknown): Promise<FolderUploadView> {
    return this.#runExclusively(id, async () => {
      const upload = this.#getReviewed(id, revision)
      const entry = findEntry(upload, entryId)
      const { progress, plan } = upload
      const isPending = ({ id }: FolderPlanEntry) => progress[id]?.phase === 'pending'
      const isCanceled = entry.kind === 'file' && isPending(entry)
      // The slash keeps siblings out: skipping `Tour/In` includes `Tour/In/a`, but not
      // `Tour/Inner`. For a file, only the file itself matches.
      const contents = plan.entries.filter(({ path }) => path === entry.path || path.startsWith(`${entry.path}/`))
      // Only a pending file can be canceled. A pending folder may already exist on the mail
      // server, so neither it nor a folder above it can be skipped until its creation is settled.
      if (isCanceled) await this.#cancelFile(entry)
      else if (contents.some(isPending)) throw journalChanged()
      // Entries that have progress keep it. If a folder and one of its three files are saved,
      // skipping the folder only marks the other two files.
      const skipped = isCanceled ? [entry] : contents.filter(({ id }) => !progress[id])
      const steps = skipped.map(({ id }): [string, EntryProgress] => [id, { phase: 'skipped' }])
      return toView(this.#journal.saveProgress(this.#scope, upload.id, Object.fromEntries(steps)))
    })
  }

  /** Removes an upload from the list. Items that were already saved remain. */
  async discard(id: unknown, revision: unknown): Promise<{ discarded: true }> {
    return this.#runExclusively(id, async () => {
      const { progress } = this.#getReviewed(id, revision)
      // The journal holds what is needed to recover a pending entry, so it must not be deleted
      // before that entry is saved or skipped.
      if (Object.values(progress).some(({ phase }) => phase === 'pending')) throw journalChanged()
      this.#journal.delete(this.#scope, id)
      return { discarded: true }
    })
  }

  /**
   * Uses the same lock as `advance`. A second request fails at once instead of waiting.
   */
  #runExclusively<Result>(id: unknown, task: () => Promise<Result>): Promise<Result> {
    return this.#journal.runExclusively(this.#scope, id, 'This folder upload is processing an item.', task)
  }

  /**
   * The caller must pass the revision it last saw. Since each write changes it, a decision based
   * on outdated progress is refused.
   */
  #getReviewed(id: unknown, revision: unknown): JournalEntry {
    const upload = this.#journal.get(this.#scope, id)
    if (upload.revision !== revision) throw planChanged()
    return upload
  }

  /** Returns the id of the folder for an entry. Throws if it or a folder above it was renamed, moved or deleted. */
  async #findParent({ plan, progress }: JournalEntry, { path }: FolderPlanEntry): Promise<string | null> {
    // Pending, skipped and unstarted entries have no result, so their paths lead to undefined
    // here.
    const createdIds = new Map(plan.entries.map((entry) => [entry.path, progress[entry.id]?.result?.id]))
    const parent = parentPath(path)
    if (parent === '') return plan.parentId
    const parentId = createdIds.get(parent)
    if (!parentId)
      throw new Failure(409, 'FOLDER_PARENT_PENDING', 'Finish the parent folder before uploading its contents.')
    const { tree } = await this.#files.get([parentId])
    let currentId: string | null = parentId
    // Walks up from the parent to the root of the upload. For `Tour/Inner/a`, it checks `Inner`,
    // then `Tour`, and each must still have the id and name that this upload gave it.
    for (let folder = parent; folder !== ''; folder = parentPath(folder)) {
      const node = tree.find(currentId)
      const isSame = node?.id === createdIds.get(folder) && isSameFileName(node?.name, nameOf({ path: folder }))
      if (!node || !isSame || fileKind(node) !== 'folder') throw planChanged()
      if (!tree.item(node).rights.mayRead)
        throw new Failure(403, 'FILE_PERMISSION', 'The parent folder is no longer readable.')
      currentId = tree.parentIdOf(node)
    }
    // `currentId` is now the folder that contains the root, which differs from the destination if
    // the root was moved.
    if (currentId !== plan.parentId) throw planChanged()
    return parentId
  }

  async #advanceFile(
    { id }: JournalEntry,
    entry: FileEntry,
    parentId: string | null,
    options?: PublishOptions,
  ): Promise<FolderStep> {
    const { size, mediaType, lastModified } = entry
    // The first request creates the stage and returns it, so that chunks can be sent. A later
    // request finds it complete and publishes it.
    const stage = await this.#getStage(entry.id, { name: nameOf(entry), mediaType, size, parentId, lastModified })
    const pending = { phase: 'pending', stageId: entry.id } as const
    // Saved before publishing, so that the entry stays pending if the outcome is lost. `skip` then
    // has to cancel the stage instead of just marking the entry.
    this.#journal.saveProgress(this.#scope, id, { [entry.id]: pending })
    if (!stage.complete) return { progress: pending, stage }

    const result = await this.#stages.publish(entry.id, options)
    const progress = { ...pending, phase: 'saved', result } as const
    // Must come before the stage is discarded. In the opposite order, a crash in between would
    // leave no trace of the saved file, and the next request would upload it again.
    this.#journal.saveProgress(this.#scope, id, { [entry.id]: progress })
    // From now on the journal proves the result. If this fails, the staged upload expires later.
    await this.#stages.discard(entry.id).catch(() => {})
    return { progress, stage }
  }

  /** Returns the staged upload of a file. If the previous one has expired, creates a new one. */
  async #getStage(id: string, file: StagedFile): Promise<UploadStage> {
    const existing = this.#findStage(id)
    if (!existing) return this.#stages.create(id, file)
    // The id comes from the plan, so a stage with this id may have been made for another
    // destination or file. It must not be continued then.
    const isSame = existing.parentId === file.parentId && existing.size === file.size && !existing.replacement
    if (!isSame || existing.lastModified !== file.lastModified) throw planChanged()
    return existing
  }

  #findStage(id: string): UploadStage | undefined {
    try {
      return this.#stages.evidence(id).item
    } catch (error) {
      // Only a missing stage may lead to a new one. Other failures don't show whether one exists.
      if (error instanceof Failure && error.status === 404) return undefined
      throw error
    }
  }

  async #cancelFile({ id }: FileEntry): Promise<void> {
    try {
      await this.#staging.discard(this.#scope, id, ['pending', 'saved'])
    } catch (error) {
      // Storage failures and a running transfer are passed on, which leaves the entry pending. Any
      // `Failure` not handled here or below is dropped, and the caller marks the file as skipped.
      if (!(error instanceof Failure) || error.status === 503 || error.code === 'FILE_TRANSFER_BUSY') throw error
      if (error.code === 'FILE_STAGE_CHANGED')
        throw new Failure(
          409,
          'FILE_SAVE_UNCERTAIN',
          'This file has a save receipt to verify. Retry the upload before cancelling.',
        )
    }
  }

  async #createFolder(
    upload: JournalEntry,
    entry: FolderPlanEntry,
    parentId: string | null,
  ): Promise<FolderEntryProgress> {
    const saveProgress = (progress?: EntryProgress) =>
      this.#journal.saveProgress(this.#scope, upload.id, { [entry.id]: progress })
    // Present if an earlier attempt ended without a certain outcome. It has to be recovered before
    // anything is created, or the folder could exist twice.
    const pendingWrite = upload.progress[entry.id]?.write
    // On a first attempt, a name that isn't allowed throws before any progress is saved, so the
    // entry can still be skipped.
    const place = { name: parseAllowedName(this.#files, nameOf(entry)), parentId }
    const recovered = pendingWrite && (await this.#recover(pendingWrite, place))
    const saved = { phase: 'saved', result: recovered ?? (await this.#saveFolder(place, saveProgress)) } as const
    saveProgress(saved)
    return saved
  }

  async #saveFolder(place: Place, saveProgress: (progress?: EntryProgress) => unknown): Promise<FileActionResult> {
    const savePending = (write: PreparedFileWrite) => saveProgress({ phase: 'pending', write })
    // The first call stores the write before its outcome is known. The second stores it again
    // after creation, so that `#recover` can use `createdId` instead of searching by name.
    const writer = new FileWriter(this.#files, { onPrepared: savePending, onCreated: savePending })
    try {
      return await writer.save({ kind: 'folder', ...place })
    } catch (error) {
      // In these cases the folder may exist, so the pending write is kept for `#recover`. After a
      // rate limit, for example, the progress is removed and the entry counts as not started.
      const isUncertain = error instanceof Failure && (error.status === 401 || error.code === 'FILE_SAVE_UNCERTAIN')
      // After any other failure, nothing was created.
      if (!isUncertain) saveProgress()
      throw error
    }
  }

  /** Returns the folder that an earlier attempt has created, or undefined if it certainly didn't create one. */
  async #recover(write: PreparedFileWrite, place: Place): Promise<FileActionResult | undefined> {
    const uncertain = new Failure(
      409,
      'FOLDER_CREATE_UNCERTAIN',
      'Folder creation could not be confirmed. No children will be uploaded until its original receipt is verified.',
    )
    const node = write.createdId ? undefined : (await findByName(this.#files, place)).node
    // A folder with the right name is only taken for our own if it is empty and has appeared since
    // the state in the write. Otherwise, contents could end up in somebody else's folder.
    if (node && !(await isNewEmptyFolder(this.#files, node, write.state))) throw uncertain
    const ownWrite = node ? { ...write, createdId: node.id } : write
    try {
      return await new FileWriter(this.#files).recover(ownWrite)
    } catch (error) {
      throw error instanceof Failure && error.code === 'FILES_CHANGED' ? uncertain : error
    }
  }
}

/**
 * Leaves out the account id and the prepared writes, which are only needed on the server.
 */
function toView({ id, revision, created, updated, plan, progress }: JournalEntry): FolderUploadView {
  const steps = Object.entries(progress).map(([entryId, step]) => [entryId, withoutWrite(step)])
  return { id, revision, created, updated, plan, progress: Object.fromEntries(steps) }
}

function withoutWrite({ write: _, ...progress }: EntryProgress): FolderEntryProgress {
  return progress
}

/**
 * The id comes from the request. Any value that isn't in the plan, whatever its type, is answered
 * like an outdated plan.
 */
function findEntry({ plan }: JournalEntry, id: unknown): FolderPlanEntry {
  const entry = plan.entries.find((each) => each.id === id)
  if (entry) return entry
  throw planChanged()
}

function planChanged(): Failure {
  return new Failure(
    409,
    'FOLDER_PLAN_CHANGED',
    'The reviewed folder tree changed. Check this upload before continuing.',
  )
}
