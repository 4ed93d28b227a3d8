/*
 * Exports and imports mail over Tavro's HTTP interface for other tests. An export first asks for a
 * ticket, downloads the archive with it and unpacks it in memory, with strict checks. An import
 * sends its steps through one shared request method that adds the account.
 */
import { BlobReader, BlobWriter, type FileEntry, TextWriter, ZipReader } from '@zip.js/zip.js'
import type { MailBackup } from '../shared/mail/mail-backup.ts'
import { parseMailBackup } from '../shared/mail/mail-backup.ts'
import type { ExportTicket, ImportReceipt, ImportReview, ImportUpload } from '../shared/mail/mail-transfer.ts'
import type { Client, Reply } from './tavro.ts'

/** A downloaded backup, opened with a library that rejects invalid archives. */
export interface Archive {
  index: MailBackup
  /** The messages by file name. */
  files: Map<string, Buffer>
  length: number
  /**
   * The size that the server announced, to compare with the bytes received. It is 0 if the header
   * is missing.
   */
  declaredLength: number
}

export async function exportMail(client: Client, accountId: string, options: object): Promise<Archive> {
  const prepared = await client.post<ExportTicket>('api/mail-export-prepare', { accountId, ...options })
  if (prepared.status !== 200) throw new Error(JSON.stringify(prepared.body))
  const reply = await download(client, accountId, prepared.body.ticket)
  const bytes = new Blob([await reply.arrayBuffer()])
  // With these checks a damaged entry or an irregular name makes the export throw instead of
  // giving doubtful content.
  const reader = new ZipReader(new BlobReader(bytes), {
    strictness: 'strict',
    filenameValidation: 'strict',
    checkCrc32: true,
    useWebWorkers: false,
  })
  const entries = (await reader.getEntries()).filter((entry): entry is FileEntry => !entry.directory)
  // The index has to be the last file in the archive. Taking it off the list here, before the
  // loop, keeps it out of the messages.
  const index = parseMailBackup(await entries.pop()!.getData(new TextWriter()))
  const files = new Map<string, Buffer>()
  for (const entry of entries) {
    const content = await entry.getData(new BlobWriter())
    files.set(entry.filename, Buffer.from(await content.arrayBuffer()))
  }
  return { index, files, length: bytes.size, declaredLength: Number(reply.headers.get('content-length')) }
}

/**
 * Plain fetch knows nothing of the client's cookies, so they are written into the header by hand.
 * The status is not checked here; callers get the response as it is.
 */
export function download(client: Client, accountId: string, ticket: string): Promise<Response> {
  const cookie = Array.from(client.cookies, ([name, value]) => `${name}=${value}`).join('; ')
  return fetch(`${client.url}api/mail-export?${new URLSearchParams({ accountId, ticket })}`, { headers: { cookie } })
}

/** Imports mail with the same requests as the page. */
export class Importer {
  readonly client: Client
  readonly accountId: string

  constructor(client: Client, accountId: string) {
    this.client = client
    this.accountId = accountId
  }

  upload(name: string, source: Buffer | string): Promise<Reply<ImportUpload>> {
    const bytes = Buffer.from(source)
    // The size counts bytes, not characters: "é" is one character but two bytes in UTF-8.
    const query = new URLSearchParams({ accountId: this.accountId, name, size: String(bytes.length) })
    return this.client.request(`api/mail-import-upload?${query}`, { method: 'POST', body: bytes })
  }

  review(action: object): Promise<Reply<ImportReview>> {
    return this.postAction('review', action)
  }

  /**
   * Takes the whole receipt but sends only id and revision, so the receipt of an earlier step can
   * be passed on directly.
   */
  execute({ id, revision }: ImportReceipt): Promise<Reply<ImportReceipt>> {
    return this.post('execute', { id, revision })
  }

  check({ id }: ImportReceipt): Promise<Reply<ImportReceipt>> {
    return this.post('check', { id })
  }

  postAction<T>(step: string, action: object): Promise<Reply<T>> {
    return this.post(step, { action })
  }

  /**
   * The fields of the body come after the account and would replace it if they had the same name.
   */
  post<T>(step: string, body: object): Promise<Reply<T>> {
    return this.client.post<T>(`api/mail-import-${step}`, { accountId: this.accountId, ...body })
  }
}
