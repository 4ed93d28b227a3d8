import type { FolderEntryProgress, FolderPlan } from '../../../shared/files/folder-uploads.ts'
import { Failure } from '../../lib/failure.ts'
import { logOncePerMinute } from '../../lib/log.ts'
import { canonicalJson } from '../../lib/revision.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { type RecordName, EncryptedRecords } from '../../vault/encrypted-records.ts'
import type { PreparedFileWrite } from '../file-change.ts'
import { ownerOf, uploadName } from '../upload-name.ts'
import { invalidPlan } from './folder-plan.ts'

const LARGEST = 3_145_728
/** Of one person. */
const MOST_OPEN = 100
const MOST_FINISHED = 50
/** Characters of all plans of one person, since every look at them reads them all. */
const LARGEST_TOGETHER = 4_194_304
/** For which one that is finished can still be looked at. */
const FINISHED_LIFETIME = 7 * 24 * 60 * 60_000

export interface EntryProgress extends FolderEntryProgress {
  /** Of a folder: its creation, which was sent or is about to be. */
  write?: PreparedFileWrite
}

interface FolderUpload {
  accountId: string
  id: string
  created: number
  updated: number
  plan: FolderPlan
  progress: Record<string, EntryProgress>
}

export interface JournalEntry extends FolderUpload {
  /** Another one after each change. */
  revision: string
}

/** How far each upload of a folder has come, noted before each write on the mail server and after its answer. */
export class FileFolderJournal {
  readonly #records: EncryptedRecords<FolderUpload>
  readonly #now: () => number
  readonly #held = new Set<string>()

  constructor(directory: string, key: Buffer, now: () => number) {
    this.#now = now
    this.#records = new EncryptedRecords(directory, key, {
      label: 'file-folders-1',
      maxBytes: LARGEST,
      parse: (content) => content as FolderUpload,
      failed: () => new Failure(503, 'FOLDER_PLAN_STORAGE', 'Folder upload recovery could not be read or saved.'),
    })
  }

  /** The upload that the page has sent before, if it is the same. */
  known(scope: Scope, id: unknown, plan: FolderPlan): JournalEntry | undefined {
    const upload = this.#read(recordName(scope, id))
    if (upload && canonicalJson(upload.plan) !== canonicalJson(plan)) throw journalChanged()
    return upload
  }

  create(scope: Scope, id: unknown, plan: FolderPlan): JournalEntry {
    const name = recordName(scope, id)
    const known = this.known(scope, id, plan)
    if (known) return known
    const uploads = this.#records.list(name.owner).records.map(({ content }) => content)
    const finished = uploads.filter(isFinished).sort((a, b) => b.updated - a.updated)
    const open = uploads.filter((upload) => !isFinished(upload))
    let room = LARGEST_TOGETHER - lengthOf(plan) - open.reduce((sum, { plan }) => sum + lengthOf(plan), 0)
    if (open.length >= MOST_OPEN || (open.length > 0 && room < 0))
      throw new Failure(429, 'FOLDER_PLAN_LIMIT', 'Clear completed folder uploads before adding more.')
    const [sessionUrl, username] = scope
    for (const [index, { accountId, id, plan }] of finished.entries()) {
      room -= lengthOf(plan)
      if (index >= MOST_FINISHED || room < 0) this.delete([sessionUrl, username, accountId], id)
    }
    const created = this.#now()
    return this.#write(name, { accountId: scope[2], id: String(id), created, updated: created, plan, progress: {} })
  }

  get(scope: Scope, id: unknown): JournalEntry {
    const upload = this.#read(recordName(scope, id))
    if (upload) return upload
    throw new Failure(404, 'FOLDER_PLAN_MISSING', 'This folder upload is no longer available.')
  }

  async list(scope: Scope): Promise<JournalEntry[]> {
    const records = await this.#records.listAsync(ownerOf(scope))
    return records
      .filter(({ content }) => content.accountId === scope[2])
      .map(({ content, revision }) => ({ ...content, revision }))
  }

  /** Notes how far some entries are; without a progress, one is as if nobody had begun it. */
  note(scope: Scope, id: string, steps: Record<string, EntryProgress | undefined>): JournalEntry {
    const { revision: _, ...upload } = this.get(scope, id)
    const { progress } = upload
    for (const [entryId, step] of Object.entries(steps))
      if (step) progress[entryId] = step
      else delete progress[entryId]
    return this.#write(recordName(scope, id), { ...upload, updated: this.#now() })
  }

  delete(scope: Scope, id: unknown): void {
    this.#records.delete(recordName(scope, id))
  }

  /** Does one step of an upload, unless another one is under way. */
  async alone<Result>(scope: Scope, id: unknown, busy: string, step: () => Promise<Result>): Promise<Result> {
    const key = JSON.stringify(recordName(scope, id))
    if (this.#held.has(key)) throw new Failure(409, 'FILE_TRANSFER_BUSY', busy)
    this.#held.add(key)
    try {
      return await step()
    } finally {
      this.#held.delete(key)
    }
  }

  /** Deletes what was finished long ago. */
  async prune(): Promise<void> {
    const isOver = (upload: FolderUpload) => isFinished(upload) && upload.updated + FINISHED_LIFETIME <= this.#now()
    for (const file of await this.#records.pruneAsync(isOver))
      logOncePerMinute(file, `A folder upload cannot be read and was set aside as ${file}`)
  }

  #read(name: RecordName): JournalEntry | undefined {
    const record = this.#records.read(name)
    return record && { ...record.content, revision: record.revision }
  }

  #write(name: RecordName, upload: FolderUpload): JournalEntry {
    return { ...upload, revision: this.#records.write(name, upload) }
  }
}

function isFinished({ plan, progress }: FolderUpload): boolean {
  return plan.entries.every(({ id }) => progress[id] && progress[id].phase !== 'pending')
}

function lengthOf(plan: FolderPlan): number {
  return JSON.stringify(plan).length
}

function recordName(scope: Scope, id: unknown): RecordName {
  return uploadName(scope, id, invalidPlan)
}

export function journalChanged(): Failure {
  return new Failure(409, 'FOLDER_PLAN_CHANGED', 'This folder upload changed. Reload its progress.')
}
