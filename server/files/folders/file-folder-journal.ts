import type { FolderEntryProgress, FolderPlan } from '../../../shared/files/folder-uploads.ts'
import { Failure } from '../../lib/failure.ts'
import { logOncePerMinute } from '../../lib/log.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { EncryptedRecords, type RecordName } from '../../vault/encrypted-records.ts'
import type { Scope } from '../../vault/scope-files.ts'
import type { PreparedFileWrite } from '../file-change.ts'
import { recordOwner, uploadRecordName } from '../upload-record-name.ts'
import { invalidPlan } from './folder-plan.ts'

const MAX_RECORD_BYTES = 3_145_728
/** Per user. */
const MAX_UNFINISHED = 100
const MAX_FINISHED = 50
/** All plans of a user together, in characters, since the list of uploads needs all of them. */
const MAX_TOTAL_PLAN_LENGTH = 4_194_304
/** How long finished uploads can still be viewed. */
const FINISHED_LIFETIME_MS = 7 * 24 * 60 * 60_000

export interface EntryProgress extends FolderEntryProgress {
  /** For a folder: its creation, which was sent or is about to be sent. */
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
  /** Changes with each write. */
  revision: string
}

/** Stores the progress of folder uploads, both before each write on the mail server and after its response. */
export class FileFolderJournal {
  readonly #records: EncryptedRecords<FolderUpload>
  readonly #now: () => number
  readonly #busyUploads = new Set<string>()

  constructor(directory: string, key: Buffer, now: () => number) {
    this.#now = now
    this.#records = new EncryptedRecords(directory, key, {
      label: 'file-folders-1',
      maxBytes: MAX_RECORD_BYTES,
      parse: (content) => content as FolderUpload,
      failed: () => new Failure(503, 'FOLDER_PLAN_STORAGE', 'Folder upload recovery could not be read or saved.'),
    })
  }

  /** Returns the upload if the page has already created it. Throws if it had a different plan. */
  findExisting(scope: Scope, id: unknown, plan: FolderPlan): JournalEntry | undefined {
    const upload = this.#read(recordName(scope, id))
    if (upload && canonicalJson(upload.plan) !== canonicalJson(plan)) throw journalChanged()
    return upload
  }

  create(scope: Scope, id: unknown, plan: FolderPlan): JournalEntry {
    const name = recordName(scope, id)
    const existing = this.findExisting(scope, id, plan)
    if (existing) return existing
    const uploads = this.#records.list(name.owner).records.map(({ content }) => content)
    const finished = uploads.filter(isFinished).sort((a, b) => b.updated - a.updated)
    const unfinished = uploads.filter((upload) => !isFinished(upload))
    let remainingLength =
      MAX_TOTAL_PLAN_LENGTH - lengthOf(plan) - unfinished.reduce((sum, { plan }) => sum + lengthOf(plan), 0)
    if (unfinished.length >= MAX_UNFINISHED || (unfinished.length > 0 && remainingLength < 0))
      throw new Failure(429, 'FOLDER_PLAN_LIMIT', 'Clear completed folder uploads before adding more.')
    const [sessionUrl, username] = scope
    for (const [index, { accountId, id, plan }] of finished.entries()) {
      remainingLength -= lengthOf(plan)
      if (index >= MAX_FINISHED || remainingLength < 0) this.delete([sessionUrl, username, accountId], id)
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
    const records = await this.#records.listAsync(recordOwner(scope))
    return records
      .filter(({ content }) => content.accountId === scope[2])
      .map(({ content, revision }) => ({ ...content, revision }))
  }

  /** Saves the progress of some entries. If it is undefined, an entry counts as not started. */
  saveProgress(scope: Scope, id: string, steps: Record<string, EntryProgress | undefined>): JournalEntry {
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

  /** Runs one step of an upload. Throws if another one is still running. */
  async runExclusively<Result>(scope: Scope, id: unknown, busy: string, step: () => Promise<Result>): Promise<Result> {
    const key = JSON.stringify(recordName(scope, id))
    if (this.#busyUploads.has(key)) throw new Failure(409, 'FILE_TRANSFER_BUSY', busy)
    this.#busyUploads.add(key)
    try {
      return await step()
    } finally {
      this.#busyUploads.delete(key)
    }
  }

  /** Deletes uploads that were finished long ago. */
  async prune(): Promise<void> {
    const isExpired = (upload: FolderUpload) =>
      isFinished(upload) && upload.updated + FINISHED_LIFETIME_MS <= this.#now()
    for (const file of await this.#records.pruneAsync(isExpired))
      logOncePerMinute(file, `A folder upload is damaged. Its file was renamed to ${file}.`)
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
  return uploadRecordName(scope, id, invalidPlan)
}

export function journalChanged(): Failure {
  return new Failure(409, 'FOLDER_PLAN_CHANGED', 'This folder upload changed. Reload its progress.')
}
