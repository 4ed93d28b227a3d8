import type { StagedFile, UploadStage } from '../../../shared/files/file-uploads.ts'
import type { FileActionResult } from '../../../shared/files/files.ts'
import type {
  FolderEntryProgress,
  FolderPlanEntry,
  FolderStep,
  FolderUploadView,
} from '../../../shared/files/folder-uploads.ts'
import { folderOf } from '../../../shared/files/folder-uploads.ts'
import { isSameFileName } from '../../jmap/file-names.ts'
import { Failure } from '../../lib/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { isFreshFolder } from '../created-since.ts'
import type { Place, PreparedFileWrite } from '../file-change.ts'
import { fileKind } from '../file-node.ts'
import type { FilesJmap } from '../files-jmap.ts'
import type { FileStaging } from '../staging/file-staging.ts'
import { FileStagingService, type PublishOptions } from '../staging/file-staging-service.ts'
import { FileWriter } from '../writing/file-writer.ts'
import { checkedName, checkPlace, findByName } from '../writing/places.ts'
import { type EntryProgress, type FileFolderJournal, type JournalEntry, journalChanged } from './file-folder-journal.ts'
import { folderPlan, nameOf } from './folder-plan.ts'

type FileEntry = Extract<FolderPlanEntry, { kind: 'file' }>

/**
 * Uploads a folder with all that is in it, one entry for each request. Whatever comes in between, an entry that is asked
 * for again is never made twice, and nothing is put into a folder that this upload has not made itself.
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
    this.#scope = this.#stages.scope
  }

  async list(): Promise<FolderUploadView[]> {
    return (await this.#journal.list(this.#scope)).map(view)
  }

  get(id: unknown): FolderUploadView {
    return view(this.#journal.get(this.#scope, id))
  }

  async create(id: unknown, given: unknown): Promise<FolderUploadView> {
    const plan = folderPlan(given)
    const known = this.#journal.known(this.#scope, id, plan)
    if (known) return view(known)
    // What is wrong with another entry is told in its turn: one forbidden name would else stop them all.
    const name = checkedName(this.#files, nameOf(plan.entries[0]!))
    await checkPlace(this.#files, { name, parentId: plan.parentId })
    return view(this.#journal.create(this.#scope, id, plan))
  }

  /** Makes a folder, or saves a file as soon as all its bytes are there. */
  async advance(id: unknown, entryId: unknown, options?: PublishOptions): Promise<FolderStep> {
    this.#files.checkWritable()
    const busy = 'This folder upload is already processing an item.'
    return this.#journal.alone(this.#scope, id, busy, async () => {
      const upload = this.#journal.get(this.#scope, id)
      const entry = entryOf(upload, entryId)
      const known = upload.progress[entry.id]
      if (known?.phase === 'saved' || known?.phase === 'skipped') return { progress: told(known) }
      const parentId = await this.#parentOf(upload, entry)
      return entry.kind === 'file'
        ? this.#advanceFile(upload, entry, parentId, options)
        : { progress: await this.#makeFolder(upload, entry, parentId) }
    })
  }

  /** Leaves out an entry that nobody has begun, with all that is in it, or gives up a file that is on its way. */
  async skip(id: unknown, entryId: unknown, revision: unknown): Promise<FolderUploadView> {
    return this.#unbusy(id, async () => {
      const upload = this.#current(id, revision)
      const entry = entryOf(upload, entryId)
      const { progress, plan } = upload
      const isUnderWay = ({ id }: FolderPlanEntry) => progress[id]?.phase === 'pending'
      const isCancelled = entry.kind === 'file' && isUnderWay(entry)
      const below = plan.entries.filter(({ path }) => path === entry.path || path.startsWith(`${entry.path}/`))
      if (isCancelled) await this.#giveUp(entry)
      else if (below.some(isUnderWay)) throw journalChanged()
      const left = isCancelled ? [entry] : below.filter(({ id }) => !progress[id])
      const steps = left.map(({ id }): [string, EntryProgress] => [id, { phase: 'skipped' }])
      return view(this.#journal.note(this.#scope, upload.id, Object.fromEntries(steps)))
    })
  }

  /** Forgets an upload. What is saved stays. */
  async discard(id: unknown, revision: unknown): Promise<{ discarded: true }> {
    return this.#unbusy(id, async () => {
      const { progress } = this.#current(id, revision)
      if (Object.values(progress).some(({ phase }) => phase === 'pending')) throw journalChanged()
      this.#journal.delete(this.#scope, id)
      return { discarded: true }
    })
  }

  #unbusy<Result>(id: unknown, work: () => Promise<Result>): Promise<Result> {
    return this.#journal.alone(this.#scope, id, 'This folder upload is processing an item.', work)
  }

  #current(id: unknown, revision: unknown): JournalEntry {
    const upload = this.#journal.get(this.#scope, id)
    if (upload.revision !== revision) throw planChanged()
    return upload
  }

  /** The folder that an entry goes into, when it and all above it are still as this upload has made them. */
  async #parentOf({ plan, progress }: JournalEntry, { path }: FolderPlanEntry): Promise<string | null> {
    const made = new Map(plan.entries.map((entry) => [entry.path, progress[entry.id]?.result?.id]))
    const parent = folderOf(path)
    if (parent === '') return plan.parentId
    const parentId = made.get(parent)
    if (!parentId)
      throw new Failure(409, 'FOLDER_PARENT_PENDING', 'Finish the parent folder before uploading its contents.')
    const { tree } = await this.#files.get([parentId])
    let at: string | null = parentId
    for (let folder = parent; folder !== ''; folder = folderOf(folder)) {
      const node = tree.find(at)
      const isSame = node?.id === made.get(folder) && isSameFileName(node?.name, nameOf({ path: folder }))
      if (!node || !isSame || fileKind(node) !== 'folder') throw planChanged()
      if (!tree.item(node).rights.mayRead)
        throw new Failure(403, 'FILE_PERMISSION', 'The parent folder is no longer readable.')
      at = tree.placeOf(node)
    }
    if (at !== plan.parentId) throw planChanged()
    return parentId
  }

  async #advanceFile(
    { id }: JournalEntry,
    entry: FileEntry,
    parentId: string | null,
    options?: PublishOptions,
  ): Promise<FolderStep> {
    const { size, mediaType, lastModified } = entry
    const stage = await this.#stageOf(entry.id, { name: nameOf(entry), mediaType, size, parentId, lastModified })
    const pending = { phase: 'pending', stageId: entry.id } as const
    this.#journal.note(this.#scope, id, { [entry.id]: pending })
    if (!stage.complete) return { progress: pending, stage }

    const result = await this.#stages.publish(entry.id, options)
    const progress = { ...pending, phase: 'saved', result } as const
    this.#journal.note(this.#scope, id, { [entry.id]: progress })
    // The journal is the receipt from now on; one that stays lapses.
    await this.#stages.discard(entry.id).catch(() => {})
    return { progress, stage }
  }

  /** The file's staged upload; another one when nobody went on with it for too long. */
  async #stageOf(id: string, file: StagedFile): Promise<UploadStage> {
    const known = this.#known(id)
    if (!known) return this.#stages.create(id, file)
    const isSame = known.parentId === file.parentId && known.size === file.size && !known.replacement
    if (!isSame || known.lastModified !== file.lastModified) throw planChanged()
    return known
  }

  #known(id: string): UploadStage | undefined {
    try {
      return this.#stages.evidence(id).item
    } catch (error) {
      if (error instanceof Failure && error.status === 404) return undefined
      throw error
    }
  }

  async #giveUp({ id }: FileEntry): Promise<void> {
    try {
      await this.#staging.discard(this.#scope, id, ['pending', 'saved'])
    } catch (error) {
      if (!(error instanceof Failure) || error.status === 503 || error.code === 'FILE_TRANSFER_BUSY') throw error
      if (error.code === 'FILE_STAGE_CHANGED')
        throw new Failure(
          409,
          'FILE_SAVE_UNCERTAIN',
          'This file has a save receipt to verify. Retry the upload before cancelling.',
        )
    }
  }

  async #makeFolder(
    upload: JournalEntry,
    entry: FolderPlanEntry,
    parentId: string | null,
  ): Promise<FolderEntryProgress> {
    const note = (progress?: EntryProgress) => this.#journal.note(this.#scope, upload.id, { [entry.id]: progress })
    const pending = upload.progress[entry.id]?.write
    const place = { name: checkedName(this.#files, nameOf(entry)), parentId }
    const found = pending && (await this.#recovered(pending, place))
    const made = { phase: 'saved', result: found ?? (await this.#create(place, note)) } as const
    note(made)
    return made
  }

  async #create(place: Place, note: (progress?: EntryProgress) => unknown): Promise<FileActionResult> {
    const notePending = (write: PreparedFileWrite) => note({ phase: 'pending', write })
    const writer = new FileWriter(this.#files, { prepared: notePending, created: notePending })
    try {
      return await writer.save({ kind: 'folder', ...place })
    } catch (error) {
      const isOpen = error instanceof Failure && (error.status === 401 || error.code === 'FILE_SAVE_UNCERTAIN')
      // Any other failure proves that nothing was made.
      if (!isOpen) note()
      throw error
    }
  }

  /** The folder that an earlier step has made; nothing when it certainly has made none. */
  async #recovered(write: PreparedFileWrite, place: Place): Promise<FileActionResult | undefined> {
    const uncertain = new Failure(
      409,
      'FOLDER_CREATE_UNCERTAIN',
      'Folder creation could not be confirmed. No children will be uploaded until its original receipt is verified.',
    )
    const node = write.createdId ? undefined : (await findByName(this.#files, place)).node
    if (node && !(await isFreshFolder(this.#files, node, write.state))) throw uncertain
    const known = node ? { ...write, createdId: node.id } : write
    try {
      return await new FileWriter(this.#files).recover(known)
    } catch (error) {
      throw error instanceof Failure && error.code === 'FILES_CHANGED' ? uncertain : error
    }
  }
}

function view({ id, revision, created, updated, plan, progress }: JournalEntry): FolderUploadView {
  const steps = Object.entries(progress).map(([entryId, step]) => [entryId, told(step)])
  return { id, revision, created, updated, plan, progress: Object.fromEntries(steps) }
}

function told({ write: _, ...progress }: EntryProgress): FolderEntryProgress {
  return progress
}

function entryOf({ plan }: JournalEntry, id: unknown): FolderPlanEntry {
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
